#pragma once

#include "app/playback/item_configuration.h"
#include "app/playback/play_request.h"
#include "platform/text/referrer.h"

// One item of the list, as the ways to play get it.
struct PlayItem {
    QString url;         // an item of the device's libraries comes as the path of its file
    bool local = false;  // a file
    RemoteStream remoteStreamType = localItem;
    ItemConfiguration configuration;
    bool inMoviePlayer = false;

    ConversionKind conversionKind = ConversionKind::none;
    QString convertedFrom;
    Slice firstSlice;
    int64_t sliceLength = 0;

    QString comingSubtitles;  // the name of the subtitle file to read, while that is still being fetched

    // What its server is told of the site that led there.
    std::string referrer() const { return referrerFor(configuration.load.origin.site, url.toStdString()); }

    // Which of these to begin with; what is selected is what the film prefers. Any thread.
    int firstSound(const PlayerTracks& tracks) const {
        return configuration.tracks.trackIn(TrackKind::audio, tracks, url);
    }
    int firstSubtitles(const PlayerTracks& tracks) const {
        const bool isThere = comingSubtitles.isEmpty() || tracks.subtitleTracks.contains(comingSubtitles);
        const TrackChoice& choice = configuration.tracks;
        if (!isThere && choice.wantsFile(comingSubtitles, tracks, url)) return -1;
        return choice.trackIn(TrackKind::subtitles, tracks, url);
    }
};
