/*
 * Shows the uploads in a table, with the servers' own screen embedded as its header. A timer, the
 * notice of a changed record and the screen's appearing all lead to showTransfers(), which reads
 * the records and file sizes in the background. Its result goes to showUploads(), which replaces
 * uploads_, the list that the table's rows are made from. Apart from that, fitAddresses() keeps
 * the header as high as the addresses need.
 */
#include "app/transfer/transfer_view_controller.h"

#include <QGridLayout>

#include "app/transfer/transfer_servers_view_controller.h"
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

TransferViewController::TransferViewController() {
    setTitle(localized("WiFi Transfer"));
    // The size of a growing file is read from the disk, so looking every second shows progress
    // even when no notice comes.
    timer_.setInterval(1000);
    connect(&timer_, &QTimer::timeout, this, &TransferViewController::showTransfers);
}

TransferViewController::~TransferViewController() {
    NotificationCenter::defaultCenter().removeObserver(this);
    if (table_) table_->setSource(nullptr);
}

View* TransferViewController::loadView() {
    table_ = new TableView;
    table_->setSource(this);
    return table_;
}

void TransferViewController::viewDidLoad() {
    auto* close = new Button(localized("Close"), ButtonStyle::Bar);
    connect(close, &Button::tapped, this, &TransferViewController::closeTransfer);
    setLeftItems({close});
    auto* changePort = new Button(localized("Change Port"), ButtonStyle::Bar);
    connect(changePort, &Button::tapped, this, &TransferViewController::useAnotherPort);
    setRightItems({changePort});

    // Done before the servers' screen is made, because loading its view starts the servers, and
    // new uploads may begin from then on.
    UploadRecord::stopAll();
    NotificationCenter::defaultCenter().addObserver(this, UploadRecord::uploadChangedNotice,
                                                    [this](const Notification&) { showTransfers(); });

    header_ = new View;
    servers_ = new TransferServersViewController;
    addChild(servers_, header_);
    showChild(servers_);
    // The addresses lie inside the outer table's header and move with it, so they mustn't scroll
    // by themselves.
    servers_->serversTableView()->setScrollEnabled(false);
    connect(servers_, &TransferServersViewController::contentChanged, this, &TransferViewController::fitAddresses);
    table_->setHeaderView(header_);
    table_->setFooterView(makeFooter());
}

void TransferViewController::viewDidLayout() {
    fitAddresses();
}

void TransferViewController::fitAddresses() {
    TableView* servers = servers_->serversTableView();
    // The width comes first, because the height of the content is measured at the present width.
    // Only after the reload can contentHeight() give the height for the second resize.
    servers->resize(table_->width(), servers->height());
    servers->reload();
    servers->resize(table_->width(), servers_->contentHeight());
    // This runs after every layout, and without this check each one would reload the whole list.
    if (header_->height() == servers->height()) return;
    header_->resize(servers->size());
    table_->reload();
}

void TransferViewController::viewWillAppear() {
    timer_.start();
    showTransfers();
}

void TransferViewController::viewDidDisappear() {
    timer_.stop();
}

void TransferViewController::showTransfers() {
    // One look at a time: a call that comes during another is dropped, and the timer's next tick
    // makes up for it. showUploads() opens the way again.
    if (std::exchange(isRefreshing_, true)) return;
    const auto look = [] {
        Sections uploads;
        for (const UploadRecord& record : UploadRecord::all()) {
            // A disk that doesn't answer counts as still having the file, with size 0 if that
            // isn't known either. Only a file known to be gone gets no size.
            const bool isThere = DiskNames::exists(record.path).untilKnown(true);
            // The comparison is the index: false puts a record into section 0, true into section
            // 1. Uploads that failed are therefore listed with those under way.
            uploads[record.status == UploadRecord::completed].append(
                {record, isThere ? std::optional(qint64(DiskNames::sizeOf(record.path).untilKnown(0))) : std::nullopt});
        }
        return uploads;
    };
    runInBackground(this, look, [this](const Sections& uploads) { showUploads(uploads); });
}

// The list follows what arrives, unless the user has scrolled away from its end.
void TransferViewController::showUploads(const Sections& uploads) {
    isRefreshing_ = false;
    const int before = rowCount(0);
    // Has to be found out before uploads_ is replaced, while the table still shows the old rows.
    // An empty list counts as being at its end.
    const bool showsEnd = before == 0 || table_->visibleRows().contains(RowIndex{0, before - 1});
    uploads_ = uploads;
    table_->reload();
    // More rows than before means at least one, so last() is never asked of an empty list. Going
    // from 3 rows to 4 with row 2 in view scrolls to row 3, provided that the newcomer is still
    // being received.
    const bool hasNew = rowCount(0) > before && uploads_[0].last().record.status == UploadRecord::receiving;
    if (showsEnd && hasNew) table_->scrollToRow({0, rowCount(0) - 1}, false);
}

TableCell* TransferViewController::cellForRow(TableView& table, RowIndex row) {
    auto* cell = table.cell<UploadCell>("DownloadCell");
    cell->setUpload(uploads_[row.section][row.row]);
    return cell;
}

void TransferViewController::useAnotherPort() {
    // These are positions in the list of button titles below, and have to change along with its
    // order.
    constexpr int ok = 0, cancel = 1;
    auto* alert = new Alert(localized("Change Port"), localized("This will stop current connection, Continue?"),
                            {localized("OK"), localized("Cancel")});
    alert->setCancelButton(cancel);
    alert->setDangerButton(ok);
    connect(alert, &Alert::answered, this, [this](int button) {
        if (button == ok) servers_->useAnotherPort();
    });
    alert->show(view());
}

void TransferViewController::closeTransfer() {
    // This also lets go of what keeps the device awake.
    servers_->stop();
    UploadRecord::removeAll();
    dismiss();
}
