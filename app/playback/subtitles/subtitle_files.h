// Subtitle files: found beside films, and turned into UTF-8 for the engine. Any thread.
#pragma once

#include "app/playback/subtitles/subtitle_names.h"

// The subtitle files that lie beside a film and belong to it, in the order in which they are offered.
QList<FilmSubtitle> subtitlesBeside(const QString& filmPath);
// Pictures of subtitles, which the engine opens by itself. Other ".sub" files are texts.
bool isVobSub(const QString& path);

// Films may have several subtitle files. Copies of the last film's go.
enum class OtherCopies { go, stay };

struct Utf8Subtitle {
    QString path;      // a copy in UTF-8, named as the original. Empty when nothing can be read
    QString encoding;  // of the original
};
// `encoding` is the one that the user has chosen for this file, if any; `preferred` the one for all files. Both may be
// empty or "Auto Detect". What plainly is Unicode is read as such unless the user has chosen.
Utf8Subtitle subtitleAsUtf8(const QString& path, const QString& encoding, const QString& preferred,
                            OtherCopies others = OtherCopies::go);
