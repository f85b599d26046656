#pragma once

#include <atomic>

#include "app/library/file_list_view_controller.h"
#include "platform/foundation/background.h"
#include "platform/media/library/media_folders.h"

// A list of what lies in the device's own libraries. It has no folder and changes nothing: its rows are read whenever
// it comes to be seen, keep their order until a column is tapped, and can be searched, played and added to playlists.
class DeviceListViewController : public FileListViewController {
    Q_OBJECT
  public:
    DeviceListViewController();
    ~DeviceListViewController() override;

    void setEditing(bool editing) override;

  protected:
    virtual void readLibrary() = 0;  // by read(); never while rows are being chosen

    // Runs `scan` on another thread until this list has gone or the application ends, and hands its answer to `take`.
    // The list shows meanwhile that rows are on their way; one that has some, only when it takes long.
    template <class Scan, class Take>
    void read(Scan scan, Take take) {
        isUnderWay_ = true;
        setWaiting(rows_.isEmpty());
        const auto isOver = std::make_shared<bool>(false);
        QTimer::singleShot(1000, this, [this, isOver] {
            if (!*isOver) setWaiting(true);
        });
        const auto work = [scan, gone = gone_] { return scan([gone] { return gone->load(); }); };
        runInBackground(this, work, [this, take, isOver](const auto& answer) {
            isUnderWay_ = false;
            // Whoever has chosen rows keeps them, and it is read again afterwards.
            if (!isEditing() || rows_.isEmpty()) take(answer);
            *isOver = true;
            setWaiting(false);
        });
    }
    void setRows(const QList<FileEntry>& rows);
    void leaveOut(const QList<FileEntry>& rows);  // until the list is opened again
    void offerAddToPlaylist(FileCell& cell, const FileEntry& entry);

    void viewDidLoad() override;
    void viewWillAppear() override;
    Rows rowsFor(const QString& search) override;

  private:
    void readAgain();

    QList<FileEntry> rows_;
    QSet<QString> leftOut_;  // paths
    bool isUnderWay_ = false;
    const std::shared_ptr<std::atomic<bool>> gone_ = std::make_shared<std::atomic<bool>>();
};
