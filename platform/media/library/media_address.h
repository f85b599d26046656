// What items of the device's libraries go by in playlists and elsewhere. An address tells the file's place below its
// folder, so it needs no index, and holds when the whole folder moves. Any thread.
#pragma once

#include "platform/media/library/media_folders.h"

namespace MediaAddress {

// "ipod-library://item/item.mp3?id=..." The type only tells films from music; for the format, ask the file.
QString ofLibraryItem(const MediaFile& file, bool isMovie);
// "assets-library://asset/asset.MOV?id=...&ext=MOV"
QString ofCameraVideo(const MediaFile& file);

bool isLibraryItem(const QString& address);
bool isCameraVideo(const QString& address);

// The full path of the item's file, which may have gone. Any other text comes back as it is, and so does an address
// that names no place in one of the folders.
QString resolve(const QString& address);

}  // namespace MediaAddress
