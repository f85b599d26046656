/*
 * Turns sections of rows into a settings table. Derived screens add the rows, and the table source
 * methods read them back, calling each row's functions whenever its cell is made, so a reload
 * shows the values of that moment. Switches write to the settings store in rowSwitched(), choices
 * through a picker that is opened on a tap.
 */
#include "app/shell/settings_screen.h"

#include "app/data/settings_store.h"
#include "platform/foundation/localization.h"

Button* closeButton(ViewController* screen) {
    auto* button = new Button(localized("Close"), ButtonStyle::Bar);
    // The screen is the context object, so the connection ends with it.
    QObject::connect(button, &Button::tapped, screen, [screen] { screen->dismiss(); });
    return button;
}

SettingsScreen::SettingsScreen(const QString& title) {
    setTitle(title);
}

void SettingsScreen::addSection(const QString& header, std::function<QString()> footer) {
    sections_.append({header, std::move(footer), {}});
}

SettingsScreen::Row& SettingsScreen::add(Row row) {
    // Rows added before any section get one without header and footer.
    if (sections_.isEmpty()) addSection();
    sections_.last().rows.append(std::move(row));
    return sections_.last().rows.last();
}

SettingsScreen::Row& SettingsScreen::addSwitch(const char* title, const char* key) {
    return add({Row::Kind::Switch, localized(title), key});
}

SettingsScreen::Row& SettingsScreen::addChoice(const char* title, const char* key, const Picker& picker) {
    Row& row = add({Row::Kind::Choice, localized(title), key});
    // The functions below outlive this call, so they hold copies of the name and the picker.
    const QString name = key;
    row.detail = [name, picker] { return picker.textOf(SettingsStore::text(name)); };
    row.tapped = [this, name, picker] {
        goTo(new PickerViewController(picker, SettingsStore::text(name), [name](const QString& entry) {
            // What was a number stays one.
            const bool isNumber = SettingsStore::value(name).typeId() != QMetaType::QString;
            // A stored text takes the entry as it is; any other type takes an integer, so "20"
            // replaces a stored 10 as the number 20.
            SettingsStore::set(name, isNumber ? QVariant(entry.toInt()) : QVariant(entry));
        }));
    };
    return row;
}

SettingsScreen::Row& SettingsScreen::addLink(const char* title, std::function<ViewController*()> screen) {
    // The screen is made at each tap, not when the row is added.
    return add({Row::Kind::Choice, localized(title), {}, {}, [this, screen = std::move(screen)] { goTo(screen()); }});
}

SettingsScreen::Row& SettingsScreen::addAction(const char* title, std::function<void()> tapped) {
    return add({Row::Kind::Action, localized(title), {}, {}, std::move(tapped)});
}

void SettingsScreen::reload() {
    // There is no table before viewDidLoad(), and nothing to reload until then.
    if (table_) table_->reload();
}

void SettingsScreen::viewDidLoad() {
    setRightItems({closeButton(this)});
    table_ = new TableView(TableStyle::Grouped, view());
    table_->setSource(this);
}

void SettingsScreen::viewWillAppear() {
    // Coming back from a picker or a linked screen has to show what was changed there.
    reload();
}

void SettingsScreen::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

int SettingsScreen::sectionCount() {
    return int(sections_.size());
}
int SettingsScreen::rowCount(int section) {
    return int(sections_[section].rows.size());
}
QString SettingsScreen::headerText(int section) {
    return sections_[section].header;
}
QString SettingsScreen::footerText(int section) {
    return sections_[section].footer ? sections_[section].footer() : QString();
}

TableCell* SettingsScreen::cellForRow(TableView& table, RowIndex index) {
    const Row& row = at(index);
    // A row without this function is enabled. It is asked again for each cell, so a row that
    // depends on another setting needs a reload to change its look.
    const bool enabled = !row.isEnabled || row.isEnabled();
    auto* cell = table.cell();
    cell->setStyle(CellStyle::Value);
    cell->setIcon(row.icon);
    cell->setText(row.title);
    cell->setDetail(row.detail ? row.detail() : QString());
    cell->setDimmed(!enabled);
    cell->setHighlights(row.kind != Row::Kind::Switch);
    switch (row.kind) {
        case Row::Kind::Switch:
            cell->setAccessory(Accessory::Switch);
            // A row's own isOn takes precedence; the key is looked up only without it.
            cell->setChecked(row.isOn ? row.isOn() : SettingsStore::isOn(row.key));
            cell->switchControl()->setEnabled(enabled);
            break;
        case Row::Kind::Choice:
            cell->setAccessory(Accessory::Disclosure);
            break;
        case Row::Kind::Action:
            cell->setAccessory(Accessory::None);
            break;
    }
    return cell;
}

bool SettingsScreen::canTap(RowIndex index) {
    const Row& row = at(index);
    // rowTapped() calls the function without testing it, so rows that have none must be refused
    // here, as most switches are.
    return row.tapped && (!row.isEnabled || row.isEnabled());
}

void SettingsScreen::rowTapped(RowIndex index) {
    table_->deselect();
    at(index).tapped();
}

void SettingsScreen::rowSwitched(RowIndex index, bool on) {
    // A copy, so the row stays intact while its function runs, even if that changes the list of
    // rows.
    const Row row = at(index);
    // If the store doesn't take the change, the table is refreshed and switched isn't told. Rows
    // without a key skip the store and go straight to their function.
    if (!row.key.isEmpty() && !SettingsStore::setOn(row.key, on)) return table_->refresh();
    if (row.switched) row.switched(on);
}
