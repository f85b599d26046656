#include "app/convert/converting_view_controller.h"

#include "app/convert/background_conversion.h"
#include "app/shell/settings_screen.h"
#include "platform/foundation/localization.h"
#include "platform/ui/controls/button.h"
#include "platform/ui/layers/popover.h"
#include "platform/ui/screens/navigation_controller.h"
#include "platform/ui/tables/table_cell.h"

namespace {

BackgroundConversion& conversion() {
    return BackgroundConversion::shared();
}

class ConvertingCell : public TableCell {
  public:
    ConvertingCell() {
        setHighlights(false);
        connect(addButton("close", localized("Cancel")), &Button::tapped, &conversion(),
                &BackgroundConversion::cancelConversion, Qt::QueuedConnection);
    }
};

}  // namespace

ConvertingViewController::ConvertingViewController() : unlocked_([this] { showConversionProgress(); }) {
    setTitle(localized("Converter"));
    setPreferredSize({380, 540});
}

ConvertingViewController::~ConvertingViewController() {
    if (table_) table_->setSource(nullptr);
}

void ConvertingViewController::presentFrom(QWidget* button) {
    auto* popover = new Popover(new NavigationController(new ConvertingViewController), button);
    connect(popover, &Popover::closed, popover, &QObject::deleteLater);
    popover->present(button);
}

void ConvertingViewController::viewDidLoad() {
    setRightItems({closeButton(this)});
    table_ = new TableView(TableStyle::Grouped, view());
    table_->setEmptyText(localized("Nothing is being converted"));
    table_->setSource(this);
    connect(&conversion(), &BackgroundConversion::changed, this, &ConvertingViewController::showConversionProgress);
}

void ConvertingViewController::viewWillAppear() {
    table_->reload();
}

void ConvertingViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

void ConvertingViewController::showConversionProgress() {
    if (isVisible()) table_->reload();
}

int ConvertingViewController::rowCount(int) {
    return conversion().isConverting();
}

TableCell* ConvertingViewController::cellForRow(TableView& table, RowIndex) {
    auto* cell = table.cell<ConvertingCell>();
    const double percentage = conversion().percentDone();
    const QString film = conversion().destination();
    cell->setText(unlocked_.has(film) ? film.section('/', -1) : localized("Locked"));
    cell->setDetail(QString::number(percentage, 'f', 0) + " %");
    cell->setProgress(percentage / 100, {});
    return cell;
}

QString ConvertingViewController::headerText(int section) {
    return rowCount(section) ? localized("Converting") : QString();
}

QString ConvertingViewController::footerText(int section) {
    return rowCount(section) ? localized("  Don't open movies with software decoding while converting!").trimmed()
                             : QString();
}
