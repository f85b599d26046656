// Subtitle files: found beside films, and turned into UTF-8 for the engine. Any thread.
#pragma once

#include <QStringList>

// The subtitle files that lie beside a film and belong to it, the best first: the one of its name, whatever the case,
// or else all that add a language to it.
QStringList subtitlesBeside(const QString& filmPath);
QString subtitleBeside(const QString& filmPath);  // the best one; empty when there is none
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
