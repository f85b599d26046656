#include "app/network/downloads/downloads_view_controller.h"

#include "app/data/library_files.h"
#include "app/network/downloads/download_cell.h"
#include "app/network/downloads/download_queue.h"
#include "app/shell/settings_screen.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/layers/popover.h"
#include "platform/ui/screens/navigation_controller.h"

DownloadsViewController::DownloadsViewController()
    : unlocked_([this] {
          if (table_) table_->refresh();
      }) {
    setTitle(localized("Downloader"));
    setPreferredSize({380, 540});
}

DownloadsViewController::~DownloadsViewController() {
    NotificationCenter::defaultCenter().removeObserver(this);
}

void DownloadsViewController::presentFrom(QWidget* button) {
    auto* popover = new Popover(new NavigationController(new DownloadsViewController), button);
    connect(popover, &Popover::closed, popover, &QObject::deleteLater);
    popover->present(button);
}

void DownloadsViewController::viewDidLoad() {
    clearButton_ = new Button(localized("Clear"), ButtonStyle::Bar);
    connect(clearButton_, &Button::tapped, this, [] { DownloadQueue::shared().clearCompleted(); });
    setLeftItems({clearButton_});
    setRightItems({closeButton(this)});
    table_ = new TableView(TableStyle::Plain, view());
    table_->setEmptyText(localized("No downloads"),
                         localized("Files that you download from servers or the web appear here."));
    table_->setSource(this);
    NotificationCenter::defaultCenter().addObserver(this, "NewDownloadFile", [this](const Notification&) {
        delayed_.after(0, "changed", [this] { showTransfers(); });
    });
}

void DownloadsViewController::viewWillAppear() {
    showTransfers();
    delayed_.every(1000, "progress", [this] { showTransfers(); });
}

void DownloadsViewController::viewWillDisappear() {
    delayed_.cancel("progress");
}

void DownloadsViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

void DownloadsViewController::showTransfers() {
    DownloadQueue::shared().look();
    std::array<QStringList, 2> filePaths;
    for (const DownloadRecord& record : DownloadQueue::shared().rows())
        filePaths[record.status == DownloadCompleted ? completed : downloading].append(record.filePath);
    clearButton_->setEnabled(!filePaths[completed].isEmpty());
    std::exchange(filePaths_, filePaths) == filePaths ? table_->refresh() : table_->reload();
    readSizes();
}

void DownloadsViewController::readSizes() {
    if (filePaths_[downloading].isEmpty() || std::exchange(isReading_, true)) return;
    const auto read = [rows = DownloadQueue::shared().rows()] {
        QHash<QString, qint64> told;
        for (const DownloadRecord& row : rows) {
            if (row.status == DownloadCompleted) continue;
            if (const auto size = DiskNames::sizeOf(row.localFile()); size.isKnown())
                told[row.filePath] = qint64(size.untilKnown(0));
        }
        return told;
    };
    runInBackground(this, read, [this](const QHash<QString, qint64>& told) {
        isReading_ = false;
        QHash<QString, qint64> sizes;
        for (const QString& filePath : filePaths_[downloading])
            sizes[filePath] = told.value(filePath, sizes_.value(filePath));
        if (std::exchange(sizes_, sizes) != sizes) table_->refresh();
        DownloadQueue::shared().noteSizes(told);
    });
}

QString DownloadsViewController::headerText(int section) {
    if (filePaths_[downloading].isEmpty() && filePaths_[completed].isEmpty()) return {};
    return section == downloading ? localized("Downloading") : localized("Completed");
}

// Nothing when it lies in a locked folder.
QString DownloadsViewController::nameOf(const QString& filePath) {
    const DownloadRecord* record = DownloadQueue::shared().find(filePath);
    return record && unlocked_.has(LibraryFiles::libraryFolder() + filePath) ? record->name() : QString();
}

int DownloadsViewController::rowHeight(RowIndex row) {
    const QString filePath = filePaths_[row.section][row.row];
    const int width = table_->width(), buttons = row.section == completed ? 1 : 2;
    const int height = FileCell::heightFor(nameOf(filePath), width, buttons, false);
    const DownloadRecord* record = DownloadQueue::shared().find(filePath);
    return record ? height + DownloadCell::moreHeightFor(*record, FileCell::roomFor(width, buttons, false)) : height;
}

TableCell* DownloadsViewController::cellForRow(TableView& table, RowIndex row) {
    auto* cell = table.cell<DownloadCell>();
    const QStringList& paths = filePaths_[row.section];
    const QString filePath = paths[row.row];
    const DownloadRecord* record = DownloadQueue::shared().find(filePath);
    if (!record) return cell;
    cell->showRecord(*record, sizes_.value(filePath), nameOf(filePath).isEmpty());
    cell->setNeighbours(nameOf(paths.value(row.row - 1)), nameOf(paths.value(row.row + 1)));
    QList<FileCell::Action> actions;
    if (record->status == DownloadStopped) {
        actions.append({"play", localized("Resume"), [filePath] { DownloadQueue::shared().resume(filePath); }});
    } else if (record->status != DownloadCompleted) {
        actions.append({"pause", localized("Pause"), [filePath] { DownloadQueue::shared().pause(filePath); }});
    }
    actions.append({"close", localized("Delete"), [this, filePath] { toggleDownload(filePath); }});
    cell->setActions(actions);
    return cell;
}

void DownloadsViewController::toggleDownload(const QString& filePath) {
    const DownloadRecord* record = DownloadQueue::shared().find(filePath);
    if (!record || record->status == DownloadCompleted) return DownloadQueue::shared().remove(filePath);
    const QString name = nameOf(filePath), file = name.isEmpty() ? localized("Locked") : localized("“%1”").arg(name);
    auto* alert = new Alert(localized("Delete selected files?"), file, {localized("Cancel"), localized("OK")});
    alert->setDangerButton(1);
    connect(alert, &Alert::answered, this, [filePath](int button) {
        if (button == 1) DownloadQueue::shared().remove(filePath);
    });
    alert->show();
}
