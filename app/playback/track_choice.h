#pragma once

#include "app/playback/player_tracks.h"

// What somebody has chosen to hear and to read, in words that fit the tracks of other films too. Main thread.
struct TrackChoice {
    QString sound, subtitles;  // empty: nothing was chosen

    void take(TrackKind kind, const PlayerTracks& tracks, const QString& url);  // what is selected there
    TrackChoice orElse(const TrackChoice& other) const;
    // What it says about another film: whoever knows a language wants no subtitles for the rest of that series.
    TrackChoice meantFor(const QString& url) const;

    // The film's own track that is meant. None where it has no such track.
    std::optional<int> trackIn(TrackKind kind, const PlayerTracks& tracks) const;
    bool wantsSubtitleFile() const;  // where there is one

    // The last choice of all, for the next film from the same folder. Servers have folders too.
    static TrackChoice lastIn(const QString& url);
    void keepAsLast(const QString& url) const;
};
