/*
 * Signs in to a Dropbox account by way of the web browser and turns the result into a saved
 * server. A tap on the sign-in row opens the authorization page and an alert for the code;
 * redeem() exchanges this code in the background, and linked() takes over the account's id and
 * token. A new account is stored in saveServer(), which the Save button allows once there is an
 * id. An entry that already has an id can only get another title.
 */
#include "app/network/dropbox/dropbox_settings_view_controller.h"

#include <QDesktopServices>

#include "app/network/dropbox/dropbox_accounts.h"
#include "app/network/servers/field_cell.h"
#include "app/network/servers/server_lists.h"
#include "platform/foundation/background.h"
#include "platform/foundation/credentials.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

namespace {

void warn(const QString& message) {
    (new Alert(localized("Warning"), message, {localized("OK")}))->show();
}

}  // namespace

ViewController* DropboxSettingsViewController::forSaved(const QString& type, std::optional<int> index) {
    // The screen works on a copy of the entry, so Cancel leaves the list as it was.
    return new DropboxSettingsViewController(index ? ServerLists::saved().value(*index) : ServerRecord{type}, index);
}

DropboxSettingsViewController::DropboxSettingsViewController(const ServerRecord& record, std::optional<int> editIndex)
    : application_(DropboxAccounts::application()), serverConfig_(record), editIndex_(editIndex) {
    setTitle(editIndex ? localized("Edit Dropbox") : localized("Add Dropbox"));
}

DropboxSettingsViewController::~DropboxSettingsViewController() {
    // Ends a code exchange that is still under way.
    requests_.request_stop();
}

void DropboxSettingsViewController::viewDidLoad() {
    saveButton_ = new Button(localized("Save"), ButtonStyle::Bar);
    // A new entry has no account yet; linked() enables the button.
    saveButton_->setEnabled(editIndex_.has_value());
    connect(saveButton_, &Button::tapped, this, &DropboxSettingsViewController::saveServer);
    setRightItems({saveButton_});
    if (editIndex_) {
        auto* closeTransfer = new Button(localized("Cancel"), ButtonStyle::Bar);
        connect(closeTransfer, &Button::tapped, this, [this] { dismiss(); });
        setLeftItems({closeTransfer});
    }
    table_ = new TableView(TableStyle::Grouped, view());
    table_->setSource(this);
    // The answer comes later, and tokensAreKept_ is true until then, so the footer warns only once
    // it is known that there is no keyring.
    runInBackground(this, Credentials::areKept, [this](bool areKept) {
        tokensAreKept_ = areKept;
        if (!areKept) table_->reload();
    });
}

void DropboxSettingsViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

// The form

QString DropboxSettingsViewController::headerText(int section) {
    return section == hostTitle ? localized("Host Title") : QString();
}

QString DropboxSettingsViewController::footerText(int section) {
    if (section != signIn || editIndex_) return {};
    if (application_.key.isEmpty())
        return localized(
            "First create an app at dropbox.com/developers, and enter its key as \"App Key\" under Settings, General.");
    return tokensAreKept_ ? QString()
                          : localized("This device has no keyring, so you stay signed in only until Vesmira ends.");
}

TableCell* DropboxSettingsViewController::cellForRow(TableView& table, RowIndex row) {
    if (row.section == signIn) {
        auto* cell = table.cell();
        cell->setStyle(CellStyle::Value);
        cell->setText(localized("Sign In"));
        cell->setDetail(isLinking_ ? localized("Receiving") : serverConfig_.username);
        cell->setAccessory(canTap(row) ? Accessory::Disclosure : Accessory::None);
        cell->setDimmed(!editIndex_ && application_.key.isEmpty());
        return cell;
    }
    auto* cell = table.cell<FieldCell>("title");
    cell->setText(localized("Title"));
    cell->edited = [this](const QString& text) { serverConfig_.title = text; };
    cell->field()->setAccessibleName(localized("Title"));
    cell->field()->setPlaceholder(localized("Optional"));
    // Text that is already there isn't set again, as that could move the cursor while the user
    // types.
    if (cell->field()->text() != serverConfig_.title) cell->field()->setText(serverConfig_.title);
    return cell;
}

// An account can't be exchanged for another once there is an id, and isLinking_ keeps a second
// sign-in from starting during the first. rowTapped() checks none of this itself.
bool DropboxSettingsViewController::canTap(RowIndex row) {
    return row.section == signIn && serverConfig_.host.isEmpty() && !isLinking_ && !application_.key.isEmpty();
}

void DropboxSettingsViewController::saveServer() {
    // Empty when only the title was edited; the stored token then stays.
    if (!refreshToken_.isEmpty()) DropboxAccounts::keep(serverConfig_.host, refreshToken_);
    ServerLists::save(serverConfig_, editIndex_);
    dismiss();
}

// Linking. The user brings the code back, which needs no address that Dropbox and the desktop both know as ours.

void DropboxSettingsViewController::rowTapped(RowIndex) {
    table_->deselect();
    // The page and redeem() must get the same secret, so each attempt carries its own into the
    // alert's handler.
    const QByteArray secret = DropboxClient::newSecret();
    if (!QDesktopServices::openUrl(DropboxClient::authorizationPage(application_, secret)))
        return warn(localized("Signing in needs a web browser, and none could be started."));
    auto* alert = new Alert(localized("Sign In"),
                            localized("Allow access in your web browser, then paste the code that Dropbox shows."),
                            {localized("Cancel"), localized("Connect")});
    alert->addField(localized("Access code"))->setKeyboard(Keyboard::Name);
    connect(alert, &Alert::answered, this, [this, alert, secret](int button) {
        const QString code = alert->fieldText(0).trimmed();
        // Button 1 is Connect. A code of nothing but spaces counts as none.
        if (button == 1 && !code.isEmpty()) redeem(secret, code);
    });
    alert->show();
}

void DropboxSettingsViewController::redeem(const QByteArray& secret, const QString& code) {
    isLinking_ = true;
    table_->refresh();
    // The job holds copies and a stop token but not the screen, which may be gone before the
    // answer comes.
    const auto ask = [application = application_, secret, code, stop = requests_.get_token()] {
        const DropboxClient::Link link = DropboxClient::link(application, secret, code, stop);
        return std::pair(link, DropboxClient(application, link.refreshToken, stop).displayName());
    };
    runInBackground(this, ask, [this](const std::pair<DropboxClient::Link, QString>& answer) {
        isLinking_ = false;
        linked(answer.first);
        // After a refusal, or for an account that is already saved, linked() leaves the host
        // empty, and the name is dropped.
        if (!serverConfig_.host.isEmpty()) serverConfig_.username = answer.second;
        table_->refresh();
    });
}

// Takes over a new account or warns, in which case the form stays as it was and the user can try
// again. The token of a known account is stored at once, since Save stays disabled then.
void DropboxSettingsViewController::linked(const DropboxClient::Link& link) {
    if (link.error.code == FailureCode::accountUnlinked) return warn(localized("Dropbox doesn't accept this code."));
    if (!link.error.empty()) return warn(localized(link.error));
    const auto isSame = [&](const ServerRecord& one) { return one.type == serverConfig_.type && one.host == link.uid; };
    if (std::ranges::any_of(ServerLists::saved(), isSame)) {
        DropboxAccounts::keep(link.uid, link.refreshToken);  // this is how one that has lost its link gets a new one
        return warn(localized("This account has been added."));
    }
    serverConfig_.host = link.uid;
    refreshToken_ = link.refreshToken;
    saveButton_->setEnabled(true);
}
