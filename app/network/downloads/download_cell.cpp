#include "app/network/downloads/download_cell.h"

#include "app/library/file_list_view_controller.h"
#include "app/transfer/progress_text.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"

DownloadCell::DownloadCell() : progress_(new ProgressBar(content())) {
    setHighlights(false);
    detailLabel()->setTabular(true);
}

void DownloadCell::showRecord(const DownloadRecord& record) {
    const bool isCompleted = record.status == DownloadCompleted, hasFailed = !record.failure.isEmpty();
    const qint64 size = isCompleted ? 0 : qint64(DiskNames::sizeOf(record.localFile())), total = record.expectedSize;
    QString detail = progressText(size, total, "/");
    if (isCompleted) detail = record.filePath;
    const bool isWaiting = hasFailed && record.status == DownloadQueued;
    if (hasFailed) detail = isWaiting ? localized("Waiting: %1").arg(record.failure) : record.failure;

    setIcon(iconOf(record.filePath));
    setText(record.filePath.section(u'/', -1));
    setDetail(detail);
    detailLabel()->setColor(hasFailed && !isWaiting ? ColorRole::Warning : ColorRole::Secondary);
    detailLabel()->setElide(hasFailed ? Qt::ElideRight : Qt::ElideMiddle);
    progress_->setVisible(!isCompleted);
    progress_->setValue(total > 0 ? std::min(1.0, double(size) / double(total)) : 0);
    setNeedsLayout();
}

void DownloadCell::layoutContent(const QRect& content) {
    constexpr int barHeight = 3, belowBar = 7, barRoom = 8;
    FileCell::layoutContent(progress_->isHidden() ? content : content.adjusted(0, 0, 0, -barRoom));
    progress_->setGeometry(0, content.height() - belowBar - barHeight, content.width(), barHeight);
}
