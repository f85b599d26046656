// Whose a subtitle file is, and what it is: both are told by its name, beside a film and on a server alike. Any thread.
#pragma once

#include "app/playback/track_label.h"

// A place to compare, whoever asks and however it is written: without its ending, and for people who don't care about
// case or the way in which accents are stored. Paths and addresses.
QString placeWithoutEnding(const QString& url);

// What the file with this name, as it is shown, is to a film. Nothing when it belongs to another one.
std::optional<TrackLabel> subtitleLabel(const QString& film, const QString& name);

struct FilmSubtitle {
    QString file;
    TrackLabel label;
};
// Those of `files` that belong to the film, in the order in which they are offered. Each belongs to the one of `films`
// with the longest name that begins its own. All are full paths or addresses.
QList<FilmSubtitle> subtitlesOf(const QString& film, const QStringList& films, const QStringList& files);
// Else it may as well tell who made the film, or hold pictures.
bool isSurelyText(const QString& file);
