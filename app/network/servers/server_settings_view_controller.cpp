/*
 * Edits the texts of one record in `values_`, which is indexed by `Field`, and builds a changed
 * record from them on "Save". The table shows the fields in the order of the enum, two to a
 * section, so that rows and fields can be computed from each other. The password arrives
 * separately, from the credential store or by typing, and "Save" stays disabled until then. A
 * record with a host name under which it was discovered goes to the remembered logins, any other
 * to the saved servers.
 */
#include "app/network/servers/server_settings_view_controller.h"

#include "app/data/settings_store.h"
#include "app/network/servers/field_cell.h"
#include "app/network/servers/server_lists.h"
#include "platform/foundation/background.h"
#include "platform/foundation/credentials.h"
#include "platform/foundation/localization.h"

namespace {

QStringList fieldLabels() {
    return {localized("Host"), localized("Port"), localized("Username"), localized("Password"), localized("Title")};
}

QString titleFor(const QString& type, bool isEdit) {
    if (type == u"FTP") return isEdit ? localized("Edit FTP Host") : localized("Add FTP Host");
    if (type == u"WDWIFI") return isEdit ? localized("Edit WD Storage") : localized("Add WD Storage");
    return isEdit ? localized("Edit Windows Host") : localized("Add Windows Host");
}

ServerRecord newRecord(const QString& type) {
    // The values go by position: type, title, host, port. A member inserted among these in
    // ServerRecord would shift them.
    if (type == u"WDWIFI") return {type, "WD WiFi Storage", SettingsStore::text("WDWiFiStorageDefaultAddress"), "139"};
    return {.type = type, .port = type == u"FTP" ? "21" : "139"};
}

}  // namespace

ViewController* ServerSettingsViewController::forSaved(const QString& type, std::optional<int> index) {
    return new ServerSettingsViewController(index ? ServerLists::saved().value(*index) : newRecord(type),
                                            index.has_value(), index);
}

ViewController* ServerSettingsViewController::forDiscovered(const ServerRecord& host) {
    // A login remembered earlier takes precedence over the record just discovered. It counts as an
    // edit, but has no index, as it isn't in the saved list.
    return new ServerSettingsViewController(ServerLists::remembered(host.hostname).value_or(host), true, {});
}

// The password's place in `values_` starts empty, whatever the record holds; viewDidLoad() has it
// filled.
ServerSettingsViewController::ServerSettingsViewController(const ServerRecord& record, bool isEdit,
                                                           std::optional<int> editIndex)
    : serverConfig_(record),
      isEdit_(isEdit),
      editIndex_(editIndex),
      values_{record.host, record.port, record.username, {}, record.title} {
    setTitle(titleFor(record.type, isEdit));
}

void ServerSettingsViewController::viewDidLoad() {
    table_ = new TableView(TableStyle::Grouped, view());
    table_->setSource(this);
    saveButton_ = new Button(localized("Save"), ButtonStyle::Bar);
    connect(saveButton_, &Button::tapped, this, &ServerSettingsViewController::saveServer);
    setRightItems({saveButton_});
    if (isEdit_) {
        auto* cancel = new Button(localized("Cancel"), ButtonStyle::Bar);
        connect(cancel, &Button::tapped, this, [this] { dismiss(); });
        setLeftItems({cancel});
    }
    updateSaveButton();
    // The table and the button must exist by now: for a record without a user name, such as a new
    // one, the callback runs within this call.
    ServerLists::withPassword(serverConfig_, this, [this](const ServerRecord& record) {
        // Typing a password sets the flag too, so an answer that comes later is dropped and can't
        // overwrite what was typed.
        if (std::exchange(hasPassword_, true)) return;
        isPasswordLost_ = !record.password && !record.username.isEmpty();
        values_[password] = record.password.value_or(QString());
        if (!values_[password].isEmpty()) table_->refresh();
        updateSaveButton();
    });
    // Until the answer is here, passwords are taken to be kept, so the footer's warning can only
    // appear with this reload.
    runInBackground(this, Credentials::areKept, [this](bool areKept) {
        passwordsAreKept_ = areKept;
        if (!areKept) table_->reload();
    });
}

void ServerSettingsViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

bool ServerSettingsViewController::isEditable(Field field) const {
    // The order decides: a WD storage stays locked even if it was discovered. Of the remaining
    // types, only a saved or new FTP server has an editable port.
    if (serverConfig_.type == u"WDWIFI") return false;
    if (isFromAutoScan()) return field == username || field == password;
    return field != port || serverConfig_.type == u"FTP";
}

void ServerSettingsViewController::updateSaveButton() {
    // A host of nothing but spaces counts as empty, because saveServer() trims it.
    saveButton_->setEnabled(hasPassword_ && !values_[host].trimmed().isEmpty());
}

QString ServerSettingsViewController::headerText(int section) {
    return QStringList{localized("Host Address"), localized("Authorization"), localized("Host Title")}[section];
}

QString ServerSettingsViewController::footerText(int section) {
    if (section != 1 || passwordsAreKept_ || !isEditable(password)) return {};
    return localized("This device has no keyring, so the password is kept only until Vesmira ends.");
}

TableCell* ServerSettingsViewController::cellForRow(TableView& table, RowIndex row) {
    constexpr const char* kinds[] = {"host", "port", "username", "password", "title"};
    constexpr Keyboard keyboards[] = {Keyboard::Url, Keyboard::Number, Keyboard::Name, Keyboard::Name, Keyboard::Name};
    // Section 1, row 1 gives 3, the password; section 2, row 0 gives 4, the title. `kinds`,
    // `keyboards` and fieldLabels() have to keep the order of the enum.
    const auto which = Field(2 * row.section + row.row);
    const QStringList labels = fieldLabels();
    int widest = 0;
    // Measured over all labels instead of this row's alone, so that each row arrives at the same
    // width.
    for (const QString& label : labels) widest = std::max(widest, Label::textWidth(label, themeFont(TextStyle::Row)));

    auto* cell = table.cell<FieldCell>(kinds[which]);
    cell->setText(labels[which]);
    cell->setLabelWidth(widest);
    cell->edited = [this, which](const QString& text) {
        values_[which] = text;
        // Emptying the field counts as typing: the password is then known to be empty, no longer
        // lost.
        if (which == password) hasPassword_ = true, isPasswordLost_ = false;
        updateSaveButton();
    };
    cell->editNext = [this, &table, which] {
        // From the host of an SMB server, port 1 is locked and skipped; field 2, the user name, is
        // row 0 of section 1. With no editable field left, the result is false and the cell ends
        // the editing.
        for (int next = which + 1; next <= title; ++next) {
            if (!isEditable(Field(next))) continue;
            const RowIndex row{next / 2, next % 2};
            table.scrollToRow(row, false);  // a keyboard may cover it
            table.withCell(row, [](TableCell& next) { static_cast<FieldCell&>(next).field()->beginEditing(); });
            return true;
        }
        return false;
    };
    TextField* field = cell->field();
    field->setAccessibleName(labels[which]);
    field->setKeyboard(keyboards[which]);
    field->setSecure(which == password);
    field->setPlaceholder(which == title ? localized("Optional") : QString());
    field->setEnabled(isEditable(which));
    field->setOpacity(isEditable(which) ? 1 : 0.5);
    // Leaves a field alone whose text is current, such as the one being typed in when the table is
    // refreshed.
    if (field->text() != values_[which]) field->setText(values_[which]);
    return cell;
}

void ServerSettingsViewController::saveServer() {
    // Starts from the original, so that what has no field here, such as the type and the
    // discovered host name, is carried over.
    ServerRecord record = serverConfig_;
    record.host = values_[host].trimmed();
    record.port = values_[port].trimmed();
    record.username = values_[username];
    // A lost password stays absent, which leaves the store untouched; the empty text would be kept
    // as if it were the password.
    if (!isPasswordLost_) record.password = values_[password];
    record.title = values_[title];
    isFromAutoScan() ? ServerLists::remember(record) : ServerLists::save(record, editIndex_);
    dismiss();
}
