#include "app/network/sources_view_controller.h"

#include "app/library/file_cell.h"
#include "app/network/login_alert.h"
#include "app/network/servers/add_servers_view_controller.h"
#include "app/network/servers/server_lists.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/stack_scroll_view_controller.h"
#include "app/shell/vesmira_app_delegate.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"

namespace {

RootViewController& root() {
    return *VesmiraAppDelegate::sharedAppDelegate()->rootController();
}

QString titleOf(const ServerRecord& server) {
    if (!server.title.isEmpty()) return server.title;
    const std::optional<ServerKind> kind = serverKind(server.type);
    return kind && server.hostname.isEmpty() ? QString(kind->untitled).replace("%1", server.host) : server.host;
}

}  // namespace

SourcesViewController::SourcesViewController(QObject* parent) : RightViewController(parent) {
    setTitle(localized("File Servers"));
    setNarrow(true);
}

SourcesViewController::~SourcesViewController() {
    NotificationCenter::defaultCenter().removeObserver(this);
}

void SourcesViewController::viewDidLoad() {
    auto* add = new Button("add", localized("Add"), ButtonStyle::Bar);
    add->setAccessibleDescription(localized("Add Server"));
    connect(add, &Button::tapped, this, [] { root().presentSheet(new AddServersViewController); });
    setLeftItems({add});
    setRightItems({editButton()});

    serverArray_ = ServerLists::saved();
    table_ = new TableView(TableStyle::Plain, view());
    table_->setSource(this);
    NotificationCenter::defaultCenter().addObserver(this, "ServerSettingsChangedKey",
                                                    [this](const Notification&) { serverSettingsChanged(); });
}

void SourcesViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

void SourcesViewController::openFirst() {
    view();
    table_->tap({local, 0});
}

// Rows

const FixedSource* SourcesViewController::fixedAt(RowIndex row) const {
    if (row.section == local) return &localSources_[row.row];
    return row.section == remote && row.row < remoteSources_.size() ? &remoteSources_[row.row] : nullptr;
}

std::optional<int> SourcesViewController::savedAt(RowIndex row) const {
    if (row.section != remote || fixedAt(row)) return {};
    return row.row - int(remoteSources_.size());
}

int SourcesViewController::rowCount(int section) {
    if (section == local) return int(localSources_.size());
    return int(remoteSources_.size() + serverArray_.size());
}

QString SourcesViewController::headerText(int section) {
    return section == local ? localized("Local") : localized("Remote");
}

QString SourcesViewController::footerText(int section) {
    return {};
}

TableCell* SourcesViewController::cellForRow(TableView& table, RowIndex row) {
    auto* cell = table.cell<FileCell>();
    QList<FileCell::Action> actions;
    if (const FixedSource* source = fixedAt(row)) {
        cell->setIcon(source->icon);
        cell->setText(localized(source->title));
    } else {
        const ServerRecord& server = serverArray_[*savedAt(row)];
        const std::optional<ServerKind> kind = serverKind(server.type);
        cell->setIcon(kind ? kind->icon : "server");
        cell->setText(titleOf(server));
        if (kind && isEditing())
            actions.append({"rename", localized("Edit Server"), [this, cell] {
                                if (const auto row = table_->rowOf(cell)) modify(*row);
                            }});
    }
    cell->setAccessory(isEditing() ? Accessory::None : Accessory::Disclosure);
    cell->setActions(actions);
    return cell;
}

// Opening

void SourcesViewController::rowTapped(RowIndex row) {
    choice_++;
    if (const FixedSource* source = fixedAt(row)) return showPane(source->make(), localized(source->title));
    openSaved(serverArray_[*savedAt(row)]);
}

void SourcesViewController::showPane(ViewController* pane, const QString& title) {
    if (pane->title().isEmpty()) pane->setTitle(title);
    root().stackScrollViewController()->addViewInSlider(pane, this, false);
}

void SourcesViewController::openSaved(const ServerRecord& server) {
    const std::optional<ServerKind> kind = serverKind(server.type);
    if (!kind || (kind->mayOpen && !kind->mayOpen())) return table_->deselect();
    const auto open = [this, kind](const ServerRecord& whole) { showPane(kind->browser(whole), titleOf(whole)); };
    if (!kind->hasLogin) return open(server);
    ServerLists::withPassword(server, this, [this, open, choice = choice_](const ServerRecord& found) {
        if (choice != choice_) return;
        if (found.password || found.username.isEmpty()) return open(found);
        // There is no keyring, or it has lost the password.
        askForLogin(this, titleOf(found), {}, found.username, [found, open](const Login& login) {
            ServerRecord typed = found;
            typed.password = login.password;
            if (login.user == found.username) ServerLists::keepPassword(typed);
            typed.username = login.user;
            open(typed);
        });
    });
}

// Changes

void SourcesViewController::setEditing(bool editing) {
    RightViewController::setEditing(editing);
    table_->setEditing(editing);
    table_->reload();
}

void SourcesViewController::modify(RowIndex row) {
    const ServerRecord& server = serverArray_[*savedAt(row)];
    root().presentSheet(serverKind(server.type)->editor(server.type, savedAt(row)));
}

void SourcesViewController::deleteRow(RowIndex row) {
    const ServerRecord server = serverArray_[*savedAt(row)];
    if (const auto kind = serverKind(server.type); kind && kind->willBeDeleted) kind->willBeDeleted(server);
    ServerLists::remove(*savedAt(row));
    serverArray_ = ServerLists::saved();
    root().stackScrollViewController()->closePanesAfter(this);
    table_->deselect();
    table_->deleteRows({row});
}

void SourcesViewController::serverSettingsChanged() {
    serverArray_ = ServerLists::saved();
    root().stackScrollViewController()->closePanesAfter(this);
    table_->deselect();
    table_->reload();
}
