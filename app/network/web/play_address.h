#pragma once

#include <QUrl>

// Plays one stream: in the system's movie player if the user wants that for its kind, else on the playback screen.
// `page` is the one that led there, and `title` what the server calls it.
void playAddress(const QString& address, const QUrl& page = {}, const QString& title = {});
