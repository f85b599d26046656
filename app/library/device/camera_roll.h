#pragma once

#include <QByteArray>
#include <optional>

#include "platform/media/library/media_folders.h"

struct CameraVideoEntry {
    QString albumVideoName;
    QString albumVideoURL;            // see MediaAddress
    QByteArray albumVideoThumbImage;  // a JPEG picture; empty if there is none
    qint64 albumVideoDate = 0;        // when it was taken, else when its file was written; seconds since 1970
    qint64 size = 0;
};

QString cameraDateText(qint64 date);  // in the device's time zone

// The videos among the user's pictures, the oldest first. Nothing when that folder can't be read, an empty list
// when there is none. Where reading takes long, `soFar` gets now and then those that have been read. Not for the main
// thread.
using CameraVideosSoFar = std::function<void(const QList<CameraVideoEntry>& videos)>;
std::optional<QList<CameraVideoEntry>> readCameraRoll(const Cancelled& cancelled, const CameraVideosSoFar& soFar = {});
