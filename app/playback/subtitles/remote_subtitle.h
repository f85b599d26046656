// The subtitle file of a film that lies on a server.
#pragma once

#include <QStringList>
#include <memory>
#include <optional>

#include "app/playback/subtitles/subtitle_files.h"
#include "engine/base/web_origin.h"

class cancel_token;

// Those in the film's folder on an SMB or FTP server. Nothing where that can't be listed, as on web servers. It waits
// for the server, as below.
std::optional<QList<FilmSubtitle>> subtitlesOnServer(const QString& film, const std::shared_ptr<cancel_token>& cancel);
// Where it may be then, the likeliest place first: the film's own address with other endings.
QStringList guessedSubtitles(const QString& film);

// Fetches the first one that there is, with the login of what plays now and the origin of the film, and returns the
// path of a local copy; empty when there is none, and when it is cancelled. It waits for the server: never on the main
// thread.
QString fetchSubtitle(const QStringList& addresses, const std::shared_ptr<cancel_token>& cancel = nullptr,
                      OtherCopies others = OtherCopies::go, const web_origin& origin = {});
