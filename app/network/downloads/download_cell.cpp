/*
 * Shows a download as a row and works out the height that its text needs. moreHeightFor() measures
 * a throwaway label, so it needs no cell, while layoutContent() measures the real one. Both rely
 * on furtherLines(), and the reason comes from reasonOf() in both cases, so that the height asked
 * for matches the text shown.
 */
#include "app/network/downloads/download_cell.h"

#include "app/library/file_list_view_controller.h"
#include "app/transfer/progress_text.h"
#include "platform/foundation/localization.h"

namespace {

QString reasonOf(const DownloadRecord& record) {
    const QString reason = localized(record.failure);
    return record.status == DownloadQueued ? localized("Waiting: %1").arg(reason) : reason;
}

int furtherLines(const Label& label, int width) {
    return label.heightForWidth(width) - label.sizeHint().height();
}

}  // namespace

int DownloadCell::moreHeightFor(const DownloadRecord& record, int room) {
    if (record.failure.empty()) return 0;
    Label label(reasonOf(record), TextStyle::Detail);
    label.setLines(0);
    return furtherLines(label, room);
}

DownloadCell::DownloadCell() : progress_(new ProgressBar(content())) {
    setHighlights(false);
    detailLabel()->setTabular(true);
}

void DownloadCell::showRecord(const DownloadRecord& record, qint64 size, bool isLocked) {
    const bool isCompleted = record.status == DownloadCompleted, hasFailed = !record.failure.empty();
    const qint64 total = record.expectedSize;
    QString detail = progressText(size, total, "/");
    // The later line wins: a reason replaces the path or the progress. A locked row gets no path,
    // which would give away its name.
    if (isCompleted) detail = isLocked ? QString() : record.filePath;
    if (hasFailed) detail = reasonOf(record);

    setIcon(isLocked ? "lock" : iconOf(record.name()));
    setText(isLocked ? localized("Locked") : record.name());
    setDetail(detail);
    detailLabel()->setColor(hasFailed && record.status != DownloadQueued ? ColorRole::Warning : ColorRole::Secondary);
    detailLabel()->setLines(hasFailed ? 0 : 1);
    progress_->setVisible(!isCompleted);
    // Capped, as more may have come than was expected: 150 of 100 gives 1.0. An unknown total
    // leaves the bar empty.
    progress_->setValue(total > 0 ? std::min(1.0, double(size) / double(total)) : 0);
    setNeedsLayout();
}

void DownloadCell::layoutContent(const QRect& content) {
    constexpr int barHeight = 3, belowBar = 7, barRoom = 8;
    const int more = furtherLines(*detailLabel(), content.width());
    // With 30 for further lines and a visible bar, the base class lays out 38 less; the label then
    // gets its 30 back.
    FileCell::layoutContent(content.adjusted(0, 0, 0, -more - (progress_->isHidden() ? 0 : barRoom)));
    detailLabel()->resize(content.width(), detailLabel()->height() + more);
    progress_->setGeometry(0, content.height() - belowBar - barHeight, content.width(), barHeight);
}
