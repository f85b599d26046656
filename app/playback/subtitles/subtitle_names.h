// Subtitle files that add a language to their film's name, or a word like "forced": "Film.de.srt", "Film.en.sdh.srt".
// Languages are written as people read them. Any thread.
#pragma once

#include <QStringList>
#include <functional>
#include <optional>

// The language with which a name ends, for names without an extension; empty when it ends with none.
QString languageAtEnd(const QString& name);

// Those of `files` that belong to the film in this way: first in the language that was chosen last, then in the
// device's own. `nameOf` answers a file's name without its extension.
QStringList filesWithLanguage(const QString& film, const QStringList& files,
                              const std::function<QString(const QString& file)>& nameOf);

// The language of a film's subtitles that somebody has chosen last.
void rememberSubtitleLanguage(const QString& language);
