#pragma once

#include "app/playback/item_configuration.h"
#include "app/playback/play_request.h"

// One item of the list, as the ways to play get it.
struct PlayItem {
    QString url;
    bool local = false;  // a file, or a song of the device's library
    RemoteStream remoteStreamType = localItem;
    ItemConfiguration configuration;
};
