/*
 * Runs the servers and shows their addresses in a table with one row for each way in. An address
 * needs two things that arrive independently: the endpoints, from the servers' started signal, and
 * this device's IP, from a notice of LocalNetwork. Whichever comes calls showAddresses(), which
 * reloads the table, and cellForRow() has addressText() put together what is known by then.
 * start() forgets the endpoints, so the rows stay blank until the new servers report.
 */
#include "app/transfer/transfer_servers_view_controller.h"

#include <QSysInfo>
#include <QTimer>
#include <QVBoxLayout>

#include "app/shell/settings_screen.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"
#include "platform/net/local_network.h"
#include "platform/ui/layers/alert.h"

TransferServersViewController::TransferServersViewController() {
    setTitle(localized("WiFi Transfer"));
}

TransferServersViewController::~TransferServersViewController() {
    NotificationCenter::defaultCenter().removeObserver(this);
    // The table keeps a bare pointer to this object as its source. It is null here if the view was
    // never loaded or is already gone.
    if (serversTableView_) serversTableView_->setSource(nullptr);
}

View* TransferServersViewController::loadView() {
    serversTableView_ = new TableView(TableStyle::Grouped);
    serversTableView_->setSource(this);

    auto* header = new View;
    auto* column = new QVBoxLayout(header);
    column->setContentsMargins(2 * measure::margin, measure::margin, 2 * measure::margin, 0);
    describeInfo_ = new Label(QString(), TextStyle::Detail);
    describeInfo_->setLines(0);
    column->addWidget(describeInfo_);
    serversTableView_->setHeaderView(header);
    return serversTableView_;
}

void TransferServersViewController::viewDidLoad() {
    setLeftItems({closeButton(this)});
    // This can come twice for one start: first with HTTP alone, then with FTP once its password
    // has been read.
    connect(&servers_, &TransferServers::started, this, [this](TransferServers::Endpoints endpoints) {
        endpoints_ = endpoints;
        showAddresses();
    });
    NotificationCenter::defaultCenter().addObserver(
        this, LocalNetwork::addressesResolved, [this](const Notification& found) {
            // "en0" wins over "en1". With neither, the text is empty, which stands for no network.
            const QString ip = found.userInfo.value("en0", found.userInfo.value("en1")).toString();
            // Before the first answer ip_ holds nothing, which differs even from an empty text, so
            // being offline is shown too. After that, the same answer every three seconds doesn't
            // reload the table.
            if (std::exchange(ip_, ip) != ip) showAddresses();
        });
    LocalNetwork::resolveAddresses();
    // Wi-Fi may be turned on only now.
    auto* lookAgain = new QTimer(this);
    connect(lookAgain, &QTimer::timeout, LocalNetwork::resolveAddresses);
    lookAgain->start(3000);
    start(TransferServers::usualHttpPort);
}

void TransferServersViewController::start(quint16 httpPort) {
    endpoints_.reset();
    servers_.start(httpPort);
    // A restart keeps the one that is already held, so the device stays awake in between.
    if (!awake_) awake_.emplace(localized("WiFi Transfer"));
    showAddresses();
}

void TransferServersViewController::stop() {
    servers_.stop();
    awake_.reset();
}

void TransferServersViewController::useAnotherPort() {
    start(0);
}

void TransferServersViewController::offerNewPassword() {
    constexpr int cancel = 0;
    auto* alert =
        new Alert(localized("New FTP Password"),
                  localized("Wherever the old one is saved, the new one has to be entered. Transfers that are "
                            "under way stop."),
                  {localized("Cancel"), localized("OK")});
    alert->setDangerButton(1);
    connect(alert, &Alert::answered, this, [this](int button) {
        if (button == cancel) return;
        // The password has to change before start(), which copies it for the new servers.
        servers_.changeFtpPassword();
        // Keeps the port in use, even one that the system chose, so that the HTTP address stays as
        // it was. The usual port is taken while the servers are still starting, or when HTTP
        // couldn't listen.
        start(endpoints_ && endpoints_->http != 0 ? endpoints_->http : TransferServers::usualHttpPort);
    });
    alert->show(view());
}

void TransferServersViewController::showAddresses() {
    // An IP that hasn't been looked up yet doesn't count as offline, so no warning flashes up at
    // the start.
    const bool isOffline = ip_ && ip_->isEmpty();
    describeInfo_->setColor(isOffline ? ColorRole::Warning : ColorRole::Secondary);
    describeInfo_->setText(isOffline ? localized("No network. Connect this device to Wi-Fi.")
                                     : localized("Open one of these addresses on a computer in the same network."));
    serversTableView_->reload();
    // Sent after the reload, since whoever listens measures the table's rows through
    // contentHeight().
    emit contentChanged();
}

int TransferServersViewController::contentHeight() const {
    // FTP is the last section, so the bottom of its only row is where the content ends.
    return serversTableView_->rowRect({ftp, 0}).bottom() + measure::margin;
}

// An empty text means that the address isn't known yet. Without a network only the HTTP row says
// "Stopped", and the others stay blank.
QString TransferServersViewController::addressText(int section) const {
    if (!ip_ || !endpoints_) return {};
    if (ip_->isEmpty()) return section == http ? localized("Stopped") : QString();
    const quint16 port = section == ftp ? endpoints_->ftp : endpoints_->http;
    // Has to come before the check of the port: until the password is known the FTP port is 0, and
    // the row would say "Stopped" although the server is still to come.
    if (section == ftp && servers_.ftpPassword().isEmpty()) return {};  // it follows
    if (port == 0) return localized("Stopped");
    QString host = section == bonjour ? endpoints_->bonjourHost : *ip_;
    // Only the Bonjour row can get here without a host, since an empty IP has returned above. A
    // machine called "tablet.lan" becomes "tablet.local".
    if (host.isEmpty()) host = QSysInfo::machineHostName().section(u'.', 0, 0) + ".local";
    return QStringLiteral("%1://%2:%3").arg(section == ftp ? "ftp" : "http", host).arg(port);
}

int TransferServersViewController::rowHeight(RowIndex row) {
    return row.section == ftp ? measure::row : measure::touch;
}

QString TransferServersViewController::headerText(int section) {
    if (section == http) return localized("Access your device via HTTP");
    return section == bonjour ? localized("Access your device via Bonjour") : localized("Access your device via FTP");
}

TableCell* TransferServersViewController::cellForRow(TableView& table, RowIndex row) {
    TableCell* cell = table.cell(row.section == ftp ? "FtpServerCell" : "ServerSettingCellIdentifier");
    const QString address = addressText(row.section);
    // Cells are used again, so without this check each reload could add another button to the same
    // cell.
    if (row.section == ftp && !cell->findChild<Button*>())
        connect(cell->addButton("refresh", localized("New FTP Password")), &Button::tapped, this,
                &TransferServersViewController::offerNewPassword);
    cell->setHighlights(false);
    cell->setText(address);
    // Only a complete FTP address starts this way, so the password isn't shown beside a blank row
    // or "Stopped".
    cell->setDetail(address.startsWith("ftp:") ? localized("Any user name, password %1").arg(servers_.ftpPassword())
                                               : QString());
    cell->detailLabel()->setColor(ColorRole::Text);
    return cell;
}
