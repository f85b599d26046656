#pragma once

#include <QHash>

#include "app/library/device/camera_roll.h"
#include "app/library/device/device_list_view_controller.h"

// The videos that the device's camera has taken.
class CameraVideosViewController : public DeviceListViewController {
    Q_OBJECT
  public:
    CameraVideosViewController();

  protected:
    void readLibrary() override;
    void openFile(const FileEntry& file) override;
    void fillCell(FileCell& cell, const FileEntry& entry) override;
    QList<PlaylistItem> playlistItemsOf(const FileEntry& entry) override { return {{entry.name, entry.path}}; }

  private:
    void makeRows(const QList<CameraVideoEntry>& videos);
    void showDeniedAccessAlert();

    QHash<QString, QByteArray> thumbnails_;  // by address
    bool wasDenied_ = false;
};
