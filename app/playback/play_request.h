#pragma once

#include <QStringList>
#include <QUrl>
#include <memory>
#include <optional>

#include "app/convert/preview.h"
#include "app/convert/slice.h"

// Where a subtitle beside the film is fetched from.
enum RemoteStream { localItem = 0, smbShare = 1001, ftpServer = 1002, otherAddress = 1003 };

// What to play. Paths, file URLs and addresses are all fine.
struct PlayRequest {
    QStringList playlist;  // the items to step through
    int index = 0;         // the one to start with
    int userPlaylist = 0;  // that they are, by its id, so that it is marked as playing
    RemoteStream remoteStreamType = localItem;
    QStringList subtitles;        // files beside the film on its server
    QUrl page;                    // of the web, that the list was opened from
    QString title;                // of the only item, where its address may not tell it
    std::optional<double> start;  // of the first item, whatever is remembered of it
    bool keepsPlace = true;       // of local files, for the next time
    // The system player is wanted whatever the settings say. The item plays once and whole, and isn't listed as played.
    bool inMoviePlayer = false;

    // After a conversion. In hybrid playback the list holds the source itself.
    ConversionKind conversionKind = ConversionKind::none;
    QString convertedFrom;
    std::shared_ptr<const Preview> preview;  // what the list holds, then
    Slice firstSlice;
    int64_t sliceLength = 80'000'000;  // of the slices that follow
};
