/*
 * Turns an upload record, with the size its file has now, into a row of icon, name, detail text,
 * bar and percentage. The constructor sets what stays the same, and setUpload sets what depends on
 * the upload, so that a cell can be given another record later. layoutContent places the same
 * parts whether or not the bar is visible.
 */
#include "app/transfer/upload_cell.h"

#include "app/library/file_list_view_controller.h"
#include "app/transfer/progress_text.h"
#include "platform/foundation/localization.h"

UploadCell::UploadCell() : bar_(new ProgressBar(content())), percent_(new Label(content())) {
    setHighlights(false);
    textLabel()->setFont(themeFont(12, QFont::Bold));
    detailLabel()->setFont(themeFont(10));
    detailLabel()->setTabular(true);
    percent_->setFont(themeFont(12));
    percent_->setTabular(true);
    percent_->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
}

void UploadCell::setUpload(const UploadProgress& upload) {
    const UploadRecord& record = upload.record;
    const bool isCompleted = record.status == UploadRecord::completed;
    // A leading dot means the upload still has its temporary name. Once arrived() has stored the
    // final path, even a stopped record doesn't count as failed.
    const bool hasItsName = !record.path.section(u'/', -1).startsWith(u'.');
    const bool hasFailed = record.status == UploadRecord::stopped && !hasItsName;
    // One that is gone without having failed has arrived, and was moved or deleted since.
    const qint64 size = upload.size.value_or(record.expectedSize), desired = record.expectedSize;
    const bool isEmpty = desired <= 0 && hasItsName;  // and has arrived
    // Rounded down and held at 100: 999 of 1000 bytes give 99, and 1200 of 1000 give 100.
    const qint64 percent = desired > 0 ? std::min(size, desired) * 100 / desired : isEmpty * 100;

    setIcon(iconOf(record.name));
    setText(record.name.section(u'/', -1));
    if (hasFailed)
        setDetail(record.failure.isEmpty() ? localized("Didn't arrive. Send it again.") : record.failure);
    else
        setDetail(isCompleted ? record.path : progressText(size, desired, " / "));
    detailLabel()->setColor(hasFailed ? ColorRole::Warning : ColorRole::Secondary);
    bar_->setValue(hasFailed ? 0 : desired > 0 ? std::min(1.0, double(size) / double(desired)) : isEmpty);
    bar_->setVisible(!isCompleted);
    percent_->setText(isCompleted || hasFailed ? QString() : QString::number(percent) + " %");
}

void UploadCell::layoutContent(const QRect& content) {
    constexpr int percentWidth = 48, lineHeight = 16;
    // The block is 41 high, from the name's top to 25 + 16 below it, so starting 20 above the
    // middle centres it.
    const int top = content.center().y() - 20;
    textLabel()->setGeometry(content.left(), top, content.width() - percentWidth, lineHeight);
    percent_->setGeometry(content.right() + 1 - percentWidth, top, percentWidth, lineHeight);
    bar_->setGeometry(content.left(), top + 19, content.width(), bar_->sizeHint().height());
    detailLabel()->setGeometry(content.left(), top + 25, content.width(), lineHeight);
}
