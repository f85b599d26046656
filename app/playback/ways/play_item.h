#pragma once

#include "app/playback/item_configuration.h"
#include "app/playback/play_request.h"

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
};
