/*
 * Fills a table with fixed sources, saved servers and discovered hosts, and opens the tapped one
 * in the next pane. The rows come from savedServers_ and discoveredServers_, copies that are
 * renewed when ServerLists or DiscoveredHosts change, and the table must be told after each
 * renewal. A tap goes through rowTapped() to openSaved() or openDiscovered(), which may wait for a
 * password, a login or the end of a search. Such waits compare choice_ with the value at their
 * tap, so that a later tap cancels them.
 */
#include "app/network/sources_view_controller.h"

#include "app/data/settings_store.h"
#include "app/library/file_cell.h"
#include "app/network/login_alert.h"
#include "app/network/servers/add_servers_view_controller.h"
#include "app/network/servers/server_lists.h"
#include "app/network/servers/server_settings_view_controller.h"
#include "app/network/smb/discovered_hosts.h"
#include "app/network/smb/smb_folder_view_controller.h"
#include "app/player/smb_turns.h"
#include "app/shell/panes_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/shared_state.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"

namespace {

RootViewController& root() {
    return *SharedState::shared()->rootController();
}

// A host without a title or hostname gets its kind's text with the address in place of "%1";
// otherwise the bare address serves.
QString titleOf(const ServerRecord& server) {
    if (!server.title.isEmpty()) return server.title;
    const std::optional<ServerKind> kind = serverKind(server.type);
    return kind && server.hostname.isEmpty() ? QString(kind->untitled).replace("%1", server.host) : server.host;
}

// A section's title with a button that searches again, or the sign that a search is on.
class RefreshHeader : public View {
  public:
    // The state is fixed here, so a search that starts or ends needs a new header, which the
    // reload in hostsChanged() is for.
    RefreshHeader(const QString& title, bool isLoading)
        : button(new Button("refresh", localized("Refresh"), ButtonStyle::Bar, this)),
          label_(new Label(title, TextStyle::Section, this)),
          busy_(new ActivityIndicator(ActivityIndicator::Size::Small, this)) {
        button->setIconSize(20);
        button->setVisible(!isLoading);
        isLoading ? busy_->start() : busy_->hide();
    }
    QSize sizeHint() const override { return {0, measure::touch}; }

    Button* const button;

  protected:
    void layoutChildren() override {
        // Button and indicator share this corner, as only one of them shows at a time.
        const QRect corner(width() - measure::touch - measure::unit, 0, measure::touch, height());
        label_->setGeometry(measure::margin, 0, corner.x() - measure::margin, height());
        button->setGeometry(corner);
        busy_->setGeometry(corner.adjusted(12, 12, -12, -12));
    }

  private:
    Label* label_;
    ActivityIndicator* busy_;
};

}  // namespace

SourcesViewController::SourcesViewController(QObject* parent)
    : PaneViewController(parent), discovery_(DiscoveredHosts::shared()) {
    setTitle(localized("File Servers"));
    setNarrow(true);
}

SourcesViewController::~SourcesViewController() {
    // The observers' callbacks hold this pointer and mustn't outlive it.
    NotificationCenter::defaultCenter().removeObserver(this);
}

void SourcesViewController::viewDidLoad() {
    auto* add = new Button("add", localized("Add"), ButtonStyle::Bar);
    add->setAccessibleDescription(localized("Add Server"));
    connect(add, &Button::tapped, this, [] { root().presentSheet(new AddServersViewController); });
    setLeftItems({add});
    setRightItems({editButton()});

    // Both lists are filled before the table gets its source, because the row methods read them.
    savedServers_ = ServerLists::saved();
    discoveredServers_ = discovery_->hosts();
    table_ = new TableView(TableStyle::Plain, view());
    table_->setSource(this);
    NotificationCenter::defaultCenter().addObserver(this, "ServerSettingsChangedKey",
                                                    [this](const Notification&) { serverSettingsChanged(); });
    connect(discovery_.get(), &DiscoveredHosts::changed, this, &SourcesViewController::hostsChanged);
    NotificationCenter::defaultCenter().addObserver(this, SettingsStore::noticeOf("AutoDiscover"),
                                                    [this](const Notification&) { discover(); });
    // Comes last: startSearch() emits changed() before it returns, and hostsChanged() needs the
    // connection and the table to be there.
    discover();
}

// Runs on loading and again when the setting changes. The refresh button doesn't come through
// here, so it works with the setting off too.
void SourcesViewController::discover() {
    if (SettingsStore::isOn("AutoDiscover") && SmbTurns::canDiscover()) discovery_->startSearch();
}

void SourcesViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

void SourcesViewController::openFirst() {
    // Called for its effect, as table_ is null until the view has loaded.
    view();
    table_->tap({local, 0});
}

// Rows

const FixedSource* SourcesViewController::fixedAt(RowIndex row) const {
    if (row.section == local) return &localSources_[row.row];
    return row.section == remote && row.row < remoteSources_.size() ? &remoteSources_[row.row] : nullptr;
}

// Saved servers follow the fixed sources in the remote section. With two fixed sources, rows 0 and
// 1 give nothing and row 3 gives index 1.
std::optional<int> SourcesViewController::savedAt(RowIndex row) const {
    if (row.section != remote || fixedAt(row)) return {};
    return row.row - int(remoteSources_.size());
}

// The row mustn't be a fixed one, for which savedAt() is empty. The reference lasts only until its
// list is renewed, so whoever waits for something must take a copy.
const ServerRecord& SourcesViewController::serverAt(RowIndex row) const {
    return row.section == discovered ? discoveredServers_[row.row] : savedServers_[*savedAt(row)];
}

int SourcesViewController::rowCount(int section) {
    if (section == discovered) return int(discoveredServers_.size());
    if (section == local) return int(localSources_.size());
    return int(remoteSources_.size() + savedServers_.size());
}

QString SourcesViewController::headerText(int section) {
    return section == local ? localized("Local") : localized("Remote");
}

QWidget* SourcesViewController::headerView(int section) {
    if (section != discovered) return nullptr;
    auto* header = new RefreshHeader(localized("Auto Discovery"), discovery_->isLoading());
    connect(header->button, &Button::tapped, this, [this] {
        if (SmbTurns::mayDiscover()) discovery_->startSearch();
    });
    return header;
}

QString SourcesViewController::footerText(int section) {
    // Asked before the row count, which fixed sources can keep above zero while no server is
    // saved.
    if (section == remote && savedServers_.isEmpty()) return localized("Tap + to add a server.");
    if (rowCount(section) > 0) return {};
    return localized("Computers and drives that share files on this network appear here.");
}

TableCell* SourcesViewController::cellForRow(TableView& table, RowIndex row) {
    auto* cell = table.cell<FileCell>();
    QList<FileCell::Action> actions;
    if (const FixedSource* source = fixedAt(row)) {
        cell->setIcon(source->icon);
        cell->setText(localized(source->title));
    } else {
        const ServerRecord& server = serverAt(row);
        const std::optional<ServerKind> kind = serverKind(server.type);
        cell->setIcon(kind ? kind->icon : "server");
        cell->setText(titleOf(server));
        // A server of unknown type gets no edit action, and modify() relies on that when it uses
        // the kind unchecked.
        if (kind && isEditing())
            actions.append({"rename", localized("Edit Server"), [this, cell] {
                                // The row is looked up at the tap, since the cell may have moved
                                // since it was made.
                                if (const auto row = table_->rowOf(cell)) modify(*row);
                            }});
    }
    cell->setAccessory(isEditing() ? Accessory::None : Accessory::Disclosure);
    cell->setActions(actions);
    return cell;
}

// Opening

void SourcesViewController::rowTapped(RowIndex row) {
    // Makes earlier waits stale: if the first tap waits with 1 and a second raises this to 2, the
    // first one's password opens nothing.
    choice_++;
    if (const FixedSource* source = fixedAt(row)) return showPane(source->make(), localized(source->title));
    // A copy, because a search or a settings change can replace the lists while a login is
    // awaited.
    const ServerRecord server = serverAt(row);
    row.section == discovered ? openDiscovered(server) : openSaved(server);
}

void SourcesViewController::showPane(ViewController* pane, const QString& title) {
    if (pane->title().isEmpty()) pane->setTitle(title);
    root().panesController()->openPane(pane, this, false);
}

void SourcesViewController::openSaved(const ServerRecord& server) {
    if ((server.type == u"SAMBA" || server.type == u"WDWIFI") && discovery_->isLoading()) {
        // Showing this pane starts a search, which would refuse the tap. Its next change is its end, a moment away.
        const auto retry = [this, server, choice = choice_] {
            // The wait may have outlasted the wish: another tap, editing, a hidden pane or a
            // removed server each cancel it. The search clears its loading state before it
            // signals, so this second call doesn't wait again.
            if (choice == choice_ && !isEditing() && view()->isVisible() && savedServers_.contains(server))
                openSaved(server);
        };
        connect(discovery_.get(), &DiscoveredHosts::changed, this, retry, Qt::SingleShotConnection);
        return;
    }
    const std::optional<ServerKind> kind = serverKind(server.type);
    if (!kind || (kind->mayOpen && !kind->mayOpen())) return table_->deselect();
    // server is the record as saved, by which changeLogin() finds it; whole also carries the
    // password or login to use now. A login given later in the browser is stored, and the copy
    // here renewed.
    const auto open = [this, server, browserOf = kind->browser](const ServerRecord& whole) {
        RemoteFolderViewController* browser = browserOf(whole);
        connect(browser, &RemoteFolderViewController::loggedIn, this, [this, server](const Login& login) {
            ServerLists::changeLogin(server, login.user, login.password);
            savedServers_ = ServerLists::saved();
        });
        showPane(browser, titleOf(whole));
        return browser;
    };
    if (!kind->hasLogin) return void(open(server));
    ServerLists::withPassword(server, this, [this, open, choice = choice_](const ServerRecord& found) {
        if (choice != choice_) return;
        // Without a user name no password is needed. With one, a missing password or one noted as
        // refused leads to the login alert.
        if (found.username.isEmpty() || (found.password && !ServerLists::isRefused(found))) return void(open(found));
        // The server has refused the password. Or there is no keyring, or it has lost it.
        const std::optional<RowIndex> row = table_->selectedRow();
        table_->deselect();
        askForLogin(this, titleOf(found), {}, found.username, [this, found, open, row](const Login& login) {
            if (row) table_->select(*row);
            ServerRecord typed = found;
            typed.username = login.user;
            typed.password = login.password;
            RemoteFolderViewController* browser = open(typed);
            // A different user name is used for this browser only, and its password isn't kept
            // here.
            if (login.user != found.username) return;
            connect(browser, &RemoteFolderViewController::listed, browser, [typed](bool succeeded) {
                if (succeeded) ServerLists::keepPassword(typed);  // else it is asked for again
            });
        });
    });
}

void SourcesViewController::openDiscovered(const ServerRecord& host) {
    if (!SmbTurns::mayOpenDiscoveredHost()) return table_->deselect();
    const auto connectAs = [this, host](const Login& login) {
        ServerRecord whole = host;
        whole.username = login.user;
        whole.password = login.password;
        // Asked again, as SMB may have been put to use while the keyring or the user was
        // answering.
        if (SmbTurns::mayOpenDiscoveredHost()) connectDiscovered(whole);
    };
    const auto ask = [this, host, connectAs](const QString& user) {
        table_->deselect();
        askForLogin(this, localized("Connect to Samba Server"), host.title, user, connectAs);
    };
    const std::optional<ServerRecord> remembered = ServerLists::remembered(host.hostname);
    if (!remembered) return ask({});
    ServerLists::withPassword(*remembered, this, [=, this, choice = choice_](const ServerRecord& found) {
        if (choice != choice_) return;
        // A remembered user whose password is missing is asked for it with the name filled in. A
        // remembered guest has no user name and connects at once.
        if (!found.password && !found.username.isEmpty()) return ask(found.username);
        connectAs({found.username, found.password.value_or(QString())});
    });
}

// The first listing shows whether the login is worth remembering.
void SourcesViewController::connectDiscovered(const ServerRecord& host) {
    auto* browser = new SmbFolderViewController(host);
    connect(browser, &SmbFolderViewController::listed, browser,
            [host](bool succeeded) { succeeded ? ServerLists::remember(host) : ServerLists::forget(host.hostname); });
    connect(browser, &SmbFolderViewController::guestRefused, browser,
            [host] { ServerLists::forget(host.hostname); });  // the next tap asks for a login
    connect(browser, &SmbFolderViewController::loggedIn, browser, [host](const Login& login) {
        ServerRecord whole = host;
        whole.username = login.user;
        whole.password = login.password;
        ServerLists::remember(whole);
    });
    // The host is searched for by name because the list may have changed during the login: what
    // was row 2 can be row 0 now, or gone.
    if (const auto row = std::ranges::find(discoveredServers_, host.hostname, &ServerRecord::hostname);
        row != discoveredServers_.end())
        table_->select({discovered, int(row - discoveredServers_.begin())});
    showPane(browser, titleOf(host));
}

// Changes

void SourcesViewController::hostsChanged() {
    const QList<ServerRecord> before = std::exchange(discoveredServers_, discovery_->hosts());
    const std::optional<RowIndex> open = table_->selectedRow();
    // value() gives an empty record beyond the end, so a shorter list counts as a change too. When
    // a search starts and empties the list, an open host's row is therefore deselected.
    if (open && open->section == discovered && before.value(open->row) != discoveredServers_.value(open->row))
        table_->deselect();
    table_->reload();
}

void SourcesViewController::setEditing(bool editing) {
    // The base class goes first, because the cells made by the reload ask isEditing() for their
    // accessory and actions.
    PaneViewController::setEditing(editing);
    table_->setEditing(editing);
    table_->reload();
}

void SourcesViewController::modify(RowIndex row) {
    const ServerRecord& server = serverAt(row);
    root().presentSheet(row.section == discovered ? ServerSettingsViewController::forDiscovered(server)
                                                  : serverKind(server.type)->editor(server.type, savedAt(row)));
}

// Only rows with a saved server get here, as editStyle() allows no others. The index is used for
// both savedServers_ and ServerLists, so the copy must keep the store's order.
void SourcesViewController::deleteRow(RowIndex row) {
    const ServerRecord server = savedServers_[*savedAt(row)];
    if (const auto kind = serverKind(server.type); kind && kind->willBeDeleted) kind->willBeDeleted(server);
    ServerLists::remove(*savedAt(row));
    // Renewed before deleteRows(), so that rowCount() already gives the new number.
    savedServers_ = ServerLists::saved();
    root().panesController()->closePanesAfter(this);
    table_->deselect();
    table_->deleteRows({row});
}

void SourcesViewController::serverSettingsChanged() {
    savedServers_ = ServerLists::saved();
    // The panes after this one may show a server with its former settings.
    root().panesController()->closePanesAfter(this);
    table_->deselect();
    table_->reload();
}
