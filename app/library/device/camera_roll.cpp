#include "app/library/device/camera_roll.h"

#include <QBuffer>
#include <QDateTime>
#include <QLoggingCategory>

#include "app/data/file_kinds.h"
#include "platform/foundation/disk_names.h"
#include "platform/media/library/media_address.h"
#include "platform/media/library/media_notes.h"
#include "platform/media/library/media_probe.h"

namespace {

// Silent unless QT_LOGGING_RULES has "vesmira.camera.debug=true".
Q_LOGGING_CATEGORY(cameraLog, "vesmira.camera", QtWarningMsg)

constexpr int thumbnailSide = 108;  // a row's picture on the sharpest screens

// Some desktops' cameras have a folder among the films.
bool isByCamera(const MediaFile& file) {
    return file.place.startsWith(u"Camera/") || file.place.startsWith(u"Webcam/");
}

MediaNote readVideo(const QString& path) {
    MediaProbe probe(path);
    MediaNote note;
    const QDateTime recorded = QDateTime::fromString(probe.tag("creation_time"), Qt::ISODateWithMs);
    if (recorded.isValid()) note.recorded = recorded.toSecsSinceEpoch();
    QBuffer bytes(&note.thumbnail);
    if (const QImage picture = probe.thumbnail(thumbnailSide); !picture.isNull()) picture.save(&bytes, "JPEG", 85);
    return note;
}

QList<CameraVideoEntry> entriesOf(const QList<MediaFile>& files, const QList<MediaNote>& notes) {
    QList<CameraVideoEntry> videos;
    for (qsizetype i = 0; i < notes.size(); i++) {
        const MediaFile& file = files[i];
        videos.append({file.place.section(u'/', -1), MediaAddress::ofCameraVideo(file), notes[i].thumbnail,
                       notes[i].recorded > 0 ? notes[i].recorded : file.modified, file.size});
    }
    std::sort(videos.begin(), videos.end(), [](const CameraVideoEntry& a, const CameraVideoEntry& b) {
        return std::tie(a.albumVideoDate, a.albumVideoURL) < std::tie(b.albumVideoDate, b.albumVideoURL);
    });
    return videos;
}

}  // namespace

QString cameraDateText(qint64 date) {
    return QDateTime::fromSecsSinceEpoch(date).toString("yyyy-MM-dd HH:mm:ss");
}

std::optional<QList<CameraVideoEntry>> readCameraRoll(const Cancelled& cancelled, const CameraVideosSoFar& soFar) {
    MediaFiles found = findMediaFiles({MediaFolder::pictures}, FileKinds::isFilmName, cancelled);
    if (!found.readable && DiskNames::exists(pathOf(MediaFolder::pictures)).untilKnown(false)) {
        qCDebug(cameraLog, "Enumerate the asset groups failed.");
        return {};
    }
    for (const MediaFile& file : findMediaFiles({MediaFolder::movies}, FileKinds::isFilmName, cancelled).files)
        if (isByCamera(file)) found.files.append(file);
    qCDebug(cameraLog, "!!!===========> Camera roll");
    // Read in the order of the list, so that further rows come below those that are there.
    std::ranges::sort(found.files, {}, [](const MediaFile& file) { return std::pair(file.modified, file.path); });
    const auto tell = [&](const QList<MediaFile>& files, const QList<MediaNote>& notes) {
        if (soFar) soFar(entriesOf(files, notes));
    };
    const QList<MediaNote> notes =
        notesOn(found.files, "camera", readVideo, cancelled, tell).value_or(QList<MediaNote>());
    const QList<CameraVideoEntry> videos = entriesOf(found.files, notes);
    qCDebug(cameraLog, "mediaArray count:%d.", int(videos.size()));
    for (const CameraVideoEntry& video : videos) {
        qCDebug(cameraLog, "media array:%s.", qUtf8Printable(video.albumVideoURL));
        qCDebug(cameraLog, "format Date:%s.", qUtf8Printable(cameraDateText(video.albumVideoDate)));
    }
    return videos;
}
