#pragma once

#include "app/playback/player_tracks.h"
#include "app/playback/subtitles/subtitle_names.h"

// What somebody has chosen to hear and to read, in words that fit the tracks of other films too. It tells with which
// tracks a film begins: what was chosen, else what is in the system's language, else what the film prefers. Any thread.
struct TrackChoice {
    QString sound, subtitles;  // as they are stored; empty: nothing was chosen

    void take(TrackKind kind, const PlayerTracks& tracks, const QString& film);  // what is selected there
    TrackChoice orElse(const TrackChoice& other) const;

    // The track to begin with. What is selected is what the film prefers.
    int trackIn(TrackKind kind, const PlayerTracks& tracks, const QString& film) const;
    // Which of a film's subtitle files is the one to read, if any is, and whether one that has just come is.
    qsizetype fileAmong(const QList<FilmSubtitle>& files) const;
    bool wantsFile(const QString& name, PlayerTracks tracks, const QString& film) const;
};
