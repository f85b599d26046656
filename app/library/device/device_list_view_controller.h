#pragma once

#include <atomic>

#include "app/library/file_list_view_controller.h"
#include "platform/foundation/background.h"
#include "platform/media/library/media_folders.h"

// A list of what lies in the device's own libraries. It has no folder and changes nothing: its rows are read once, keep
// their order until a column is tapped, and can be searched, played and added to playlists.
class DeviceListViewController : public FileListViewController {
    Q_OBJECT
  public:
    DeviceListViewController();
    ~DeviceListViewController() override;

  protected:
    // Runs `scan` on another thread until this list has gone or the application ends, and hands its answer to `take`.
    // A list without rows shows meanwhile that they are on their way.
    template <class Answer, class Take>
    void read(Answer (*scan)(const Cancelled&), Take take) {
        setWaiting(rows_.isEmpty());
        const auto work = [scan, gone = gone_] { return scan([gone] { return gone->load(); }); };
        runInBackground(this, work, [this, take](const Answer& answer) {
            take(answer);
            setWaiting(false);
        });
    }
    void setRows(const QList<FileEntry>& rows);
    void leaveOut(const QList<FileEntry>& rows);  // until the list is opened again
    void offerAddToPlaylist(FileCell& cell, const FileEntry& entry);

    Rows rowsFor(const QString& search) override;

  private:
    QList<FileEntry> rows_;
    const std::shared_ptr<std::atomic<bool>> gone_ = std::make_shared<std::atomic<bool>>();
};
