// The subtitle file of a film that lies on a server.
#pragma once

#include <QStringList>
#include <memory>

#include "app/playback/subtitles/subtitle_files.h"

class cancel_token;

// Where it may be, the likeliest place first. `listed` are the subtitle files that the server's list showed. Where none
// of them belongs to the film, its own address with other endings is tried.
QStringList remoteSubtitleAddresses(const QString& film, const QStringList& listed);
// Those in the list that add a language to the film's name, the best first; none where one has exactly its name.
QStringList remoteSubtitlesWithLanguage(const QString& film, const QStringList& listed);

// Fetches the first one that there is, with the login of what plays now, and returns the path of a local copy; empty
// when there is none, and when it is cancelled. It waits for the server: never on the main thread.
QString fetchSubtitle(const QStringList& addresses, const std::shared_ptr<cancel_token>& cancel = nullptr,
                      OtherCopies others = OtherCopies::go);
