#include "app/network/web/open_address_view_controller.h"

#include <QRegularExpression>

#include "app/data/passwords.h"
#include "app/network/web/play_address.h"
#include "platform/foundation/localization.h"
#include "platform/ui/controls/text_field.h"

void OpenAddressViewController::viewDidLoad() {
    addressField_ = new TextField(view());
    addressField_->setAccessibleName(localized("Address"));
    addressField_->setPlaceholder("http://, rtsp://, mms://…");
    addressField_->setKeyboard(Keyboard::Url);
    addressField_->setLeadingIcon("open-url");
    addressField_->setClearButton(true);
    addressField_->setSelectsOnBegin(true);
    connect(addressField_, &TextField::returned, this, &OpenAddressViewController::playTyped);
    connect(addressField_, &TextField::edited, this,
            [this](const QString& text) { showBeginningWith(text, Qt::CaseInsensitive); });

    goButton_ = new Button("play", localized("Play"), ButtonStyle::Filled, view());
    connect(goButton_, &Button::tapped, this, &OpenAddressViewController::playTyped);

    searchBar_ = new SearchBar(view());
    searchBar_->setPlaceholder("URL&friendly_name=");
    searchBar_->field()->setKeyboard(Keyboard::Url);
    connect(searchBar_, &SearchBar::began, this, &OpenAddressViewController::search);
    connect(searchBar_, &SearchBar::edited, this, &OpenAddressViewController::search);
    connect(searchBar_, &SearchBar::cancelled, this, [this] { showEntries(history_.entries()); });

    table_ = new TableView(TableStyle::Plain, view());
    table_->setSource(this);
    showEntries(history_.entries());
}

void OpenAddressViewController::viewDidLayout() {
    constexpr int gap = 2 * measure::unit, top = 3 * measure::unit, buttonWidth = 56;
    const int width = view()->width() - 2 * measure::margin, searchTop = top + measure::touch + gap;
    addressField_->setGeometry(measure::margin, top, width - buttonWidth - gap, measure::touch);
    goButton_->setGeometry(measure::margin + width - buttonWidth, top, buttonWidth, measure::touch);
    searchBar_->setGeometry(measure::margin, searchTop, width, searchBar_->sizeHint().height());
    const int tableTop = searchBar_->geometry().bottom() + measure::unit;
    table_->setGeometry(0, tableTop, view()->width(), view()->height() - tableTop);
}

void OpenAddressViewController::playTyped() {
    addressField_->endEditing();
    const QString entry = addressField_->text().trimmed();
    QString typed = AddressList::addressOf(entry);
    if (!typed.startsWith(u'/')) typed.replace(u' ', "%20");  // a path has its spaces
    if (typed.isEmpty()) return;
    static const QRegularExpression fileOrProtocol("^(/|[a-z][a-z0-9+.-]*://)",
                                                   QRegularExpression::CaseInsensitiveOption);
    const QString address = typed.contains(fileOrProtocol) ? typed : "http://" + typed;
    const QStringList before = history_.entries();
    history_.add(entry);
    showEntries(tableData_ + history_.entries().mid(before.size()));
    Passwords::putInto(address, this, [](const QString& whole) { playAddress(whole); });
}

void OpenAddressViewController::showBeginningWith(const QString& text, Qt::CaseSensitivity sensitivity) {
    QStringList entries = history_.entries();
    entries.removeIf([&](const QString& entry) { return !text.isEmpty() && !entry.startsWith(text, sensitivity); });
    showEntries(entries);
}

void OpenAddressViewController::search() {
    searchBar_->text().isEmpty() ? showEntries({}) : showBeginningWith(searchBar_->text(), Qt::CaseSensitive);
}

void OpenAddressViewController::showEntries(const QStringList& entries) {
    tableData_ = entries;
    if (history_.entries().isEmpty()) {
        table_->setEmptyText(localized("No addresses yet"),
                             localized("Type the address of a film or a stream above. It is remembered here."));
    } else {
        table_->setEmptyText({});
    }
    table_->reload();
}

TableCell* OpenAddressViewController::cellForRow(TableView& table, RowIndex row) {
    auto* cell = table.cell();
    cell->setIcon("open-url");
    cell->setText(AddressList::addressOf(tableData_[row.row]));
    cell->setDetail(AddressList::nameOf(tableData_[row.row]).value_or(localized("Friendly Name")));
    return cell;
}

void OpenAddressViewController::rowTapped(RowIndex row) {
    const QString entry = tableData_[row.row];
    table_->deselect();
    addressField_->setText(entry);
    searchBar_->setText(entry);
    showEntries({entry});
    addressField_->beginEditing();
}

void OpenAddressViewController::deleteRow(RowIndex row) {
    history_.remove(tableData_.takeAt(row.row));
    table_->deleteRows({row});
    if (tableData_.isEmpty()) showEntries({});
}
