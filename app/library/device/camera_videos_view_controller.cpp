#include "app/library/device/camera_videos_view_controller.h"

#include "app/player/system_player_view_controller.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

CameraVideosViewController::CameraVideosViewController() {
    setTitle(localized("Camera Videos"));
    setEmptyText(localized("No videos yet"),
                 localized("Videos in your folder for pictures appear here.") + "\n\n" + pathOf(MediaFolder::pictures));
}

void CameraVideosViewController::readLibrary() {
    // Whoever has chosen rows keeps them.
    const auto showSoFar = [list = QPointer(this)](const QList<CameraVideoEntry>& videos) {
        MainThread::post(qApp, [list, videos] {
            if (list && !list->isEditing() && videos.size() > list->thumbnails_.size()) list->makeRows(videos);
        });
    };
    const auto scan = [showSoFar](const Cancelled& cancelled) { return readCameraRoll(cancelled, showSoFar); };
    read(scan, [this](const std::optional<QList<CameraVideoEntry>>& videos) {
        if (videos) return makeRows(*videos);
        if (!std::exchange(wasDenied_, true)) showDeniedAccessAlert();
    });
}

void CameraVideosViewController::makeRows(const QList<CameraVideoEntry>& videos) {
    QList<FileEntry> rows;
    for (const CameraVideoEntry& video : videos) {
        rows.append({video.albumVideoURL, video.albumVideoName, quint64(video.size), false, video.albumVideoDate});
        thumbnails_.insert(video.albumVideoURL, video.albumVideoThumbImage);
    }
    setRows(rows);
}

void CameraVideosViewController::showDeniedAccessAlert() {
    (new Alert(localized("User defined access"),
               localized("The User has denied the application access to their media.\n\nGo into Privacy item of the "
                         "Settings app and make sure that Photos is allowed for the Vesmira app"),
               {localized("Close")}))
        ->show();
}

void CameraVideosViewController::fillCell(FileCell& cell, const FileEntry& entry) {
    const QImage thumbnail = QImage::fromData(thumbnails_.value(entry.path), "JPEG");
    cell.setIcon(thumbnail.isNull() ? iconOf(entry.name) : Icon(thumbnail));
    cell.setText(entry.name);
    cell.setDetail(cameraDateText(entry.date));
    cell.setAccessory(Accessory::None);
    offerAddToPlaylist(cell, entry);
}

void CameraVideosViewController::openFile(const FileEntry& file) {
    if (SystemPlayerViewController::takes(file.path))
        SystemPlayerViewController::playBySystemPlayer(file.path);
    else
        play({file});
}
