/*
 * Shows the server's own screen as the header of a table that lists the uploads below it. While
 * the screen is visible, a timer and the notices of new uploads both call refreshDownloadArray,
 * which reads the records and file sizes in the background and hands them to showUploads. Section
 * 0 holds the uploads whose status isn't completed, and section 1 the completed ones. Closing the
 * screen stops the server and forgets the records.
 */
#include "app/transfer/zu_wifi_transfer_view_controller.h"

#include <QGridLayout>

#include "app/transfer/wifi_transfer_view_controller.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"
#include "platform/ui/layers/alert.h"

namespace {

View* makeFooter() {
    auto* footer = new View;
    auto* grid = new QGridLayout(footer);
    grid->setContentsMargins(20, measure::margin, measure::margin, measure::margin);  // in line with the rows
    grid->setHorizontalSpacing(18);
    grid->setVerticalSpacing(measure::unit);

    auto* picture = new ImageView;
    picture->setIcon("server", ColorRole::Accent);
    picture->setFixedSize(measure::icon, measure::icon);
    auto* why = new Label(localized("In order to prevent network connection from breaking, auto-locking feature of "
                                    "this device is being blocked while you see this window."),
                          TextStyle::Detail);
    why->setLines(0);
    why->setColor(ColorRole::Secondary);
    grid->addWidget(picture, 0, 0);
    grid->addWidget(new Label(localized("Don't close this window"), TextStyle::Title), 0, 1);
    grid->addWidget(why, 1, 1);
    return footer;
}

}  // namespace

ZuWIFITransferViewController::ZuWIFITransferViewController() {
    setTitle(localized("WiFi Transfer"));
    // Notices tell of uploads that begin or end, but not of bytes that come in between, so the
    // growing sizes have to be looked up every second.
    timer_.setInterval(1000);
    connect(&timer_, &QTimer::timeout, this, &ZuWIFITransferViewController::refreshDownloadArray);
}

ZuWIFITransferViewController::~ZuWIFITransferViewController() {
    // The observer's function and the table both point to this object, so both are cut off before
    // it goes.
    NotificationCenter::defaultCenter().removeObserver(this);
    if (table_) table_->setSource(nullptr);
}

View* ZuWIFITransferViewController::loadView() {
    table_ = new TableView;
    table_->setSource(this);
    return table_;
}

void ZuWIFITransferViewController::viewDidLoad() {
    auto* close = new Button(localized("Close"), ButtonStyle::Bar);
    connect(close, &Button::tapped, this, &ZuWIFITransferViewController::cancelView);
    setLeftItems({close});
    auto* changePort = new Button(localized("Change Port"), ButtonStyle::Bar);
    connect(changePort, &Button::tapped, this, &ZuWIFITransferViewController::dynPortView);
    setRightItems({changePort});

    // Entries left from before would otherwise look as if they were still being received. This
    // comes before the server's controller is made, so that it can't stop an upload that begins
    // through it.
    WIFIUploadRecord::stopAll();
    NotificationCenter::defaultCenter().addObserver(this, WIFIUploadRecord::newFile,
                                                    [this](const Notification&) { refreshDownloadArray(); });

    header_ = new View;
    wifiTransferViewController_ = new WIFITransferViewController;
    addChild(wifiTransferViewController_, header_);
    showChild(wifiTransferViewController_);
    // The header is made as high as the server's whole content, so only the outer table has to
    // scroll.
    wifiTransferViewController_->serversTableView()->setScrollEnabled(false);
    connect(wifiTransferViewController_, &WIFITransferViewController::contentChanged, this,
            &ZuWIFITransferViewController::fitServerScreen);
    table_->setHeaderView(header_);
    table_->setFooterView(makeFooter());
}

void ZuWIFITransferViewController::viewDidLayout() {
    fitServerScreen();
}

void ZuWIFITransferViewController::fitServerScreen() {
    TableView* servers = wifiTransferViewController_->serversTableView();
    // The width is set before the reload, because the height of the content can depend on it. Only
    // then is contentHeight asked for.
    servers->resize(table_->width(), servers->height());
    servers->reload();
    servers->resize(table_->width(), wifiTransferViewController_->contentHeight());
    // Reloading the outer table can lead to another layout, and so back to this method. Stopping
    // at an unchanged height ends that circle.
    if (header_->height() == servers->height()) return;
    header_->resize(servers->size());
    table_->reload();
}

void ZuWIFITransferViewController::viewWillAppear() {
    timer_.start();
    refreshDownloadArray();
}

void ZuWIFITransferViewController::viewDidDisappear() {
    timer_.stop();
}

void ZuWIFITransferViewController::refreshDownloadArray() {
    // Only one look runs at a time. A tick or notice that comes meanwhile is dropped, and the next
    // tick makes up for it. showUploads clears the flag.
    if (std::exchange(isRefreshing_, true)) return;
    const auto look = [] {
        Sections uploads;
        for (const WIFIUploadRecord& record : WIFIUploadRecord::all()) {
            const bool isThere = DiskNames::exists(record.path);
            // The comparison serves as the index: false is section 0, true section 1. A file that
            // isn't there gets no size, which the cell treats differently from a size of 0.
            uploads[record.status == WIFIUploadRecord::completed].append(
                {record, isThere ? std::optional(qint64(DiskNames::sizeOf(record.path))) : std::nullopt});
        }
        return uploads;
    };
    runInBackground(this, look, [this](const Sections& uploads) { showUploads(uploads); });
}

// The list follows what arrives, unless the user has scrolled away from its end.
void ZuWIFITransferViewController::showUploads(const Sections& uploads) {
    isRefreshing_ = false;
    // Both are taken before the new uploads are stored, since they describe the rows the user is
    // looking at now.
    const int before = rowCount(0);
    const bool showsEnd = before == 0 || table_->visibleCell({0, before - 1});
    uploads_ = uploads;
    table_->reload();
    // More rows than before also means that there is a last one to ask. With 3 rows before and 4
    // now, the table scrolls to row 3, but only if that upload is still being received.
    const bool hasNew = rowCount(0) > before && uploads_[0].last().record.status == WIFIUploadRecord::receiving;
    if (showsEnd && hasNew) table_->scrollToRow({0, rowCount(0) - 1}, false);
}

TableCell* ZuWIFITransferViewController::cellForRow(TableView& table, RowIndex row) {
    auto* cell = table.cell<UploadCell>("DownloadCell");
    // Cells are used again for other rows, so each one is filled anew.
    cell->setUpload(uploads_[row.section][row.row]);
    return cell;
}

void ZuWIFITransferViewController::dynPortView() {
    constexpr int tag = 3501, ok = 0, cancel = 1;
    auto* alert = new Alert(localized("Change Port"), localized("This will stop current connection, Continue?"),
                            {localized("OK"), localized("Cancel")}, tag);
    alert->setCancelButton(cancel);
    connect(alert, &Alert::answered, this, [this](int button) {
        if (button == ok) wifiTransferViewController_->dynPortView();
    });
    alert->show(view());
}

void ZuWIFITransferViewController::cancelView() {
    // The server stops before the records go. The other way round, an upload still running could
    // add an entry to the emptied store.
    wifiTransferViewController_->stop();
    WIFIUploadRecord::removeAll();
    dismiss();
}
