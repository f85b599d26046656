#include "app/convert/converting_view_controller.h"

#include "app/convert/background_conversion.h"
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
                &BackgroundConversion::cancelConvert, Qt::QueuedConnection);
    }
};

}  // namespace

ConvertingViewController::ConvertingViewController() {
    setTitle(localized("Converter"));
    setPreferredSize({380, 540});
}

ConvertingViewController::~ConvertingViewController() {
    if (downloadingTableView_) downloadingTableView_->setSource(nullptr);
}

void ConvertingViewController::presentFrom(QWidget* button) {
    auto* popover = new Popover(new NavigationController(new ConvertingViewController), button);
    connect(popover, &Popover::closed, popover, &QObject::deleteLater);
    popover->present(button);
}

void ConvertingViewController::viewDidLoad() {
    downloadingTableView_ = new TableView(TableStyle::Grouped, view());
    downloadingTableView_->setEmptyText(localized("Nothing is being converted"));
    downloadingTableView_->setSource(this);
    connect(&conversion(), &BackgroundConversion::changed, this,
            &ConvertingViewController::updateCompleteMovieProgress);
}

void ConvertingViewController::viewWillAppear() {
    downloadingTableView_->reload();
}

void ConvertingViewController::viewDidLayout() {
    downloadingTableView_->setGeometry(view()->rect());
}

void ConvertingViewController::updateCompleteMovieProgress() {
    if (isVisible()) downloadingTableView_->reload();
}

int ConvertingViewController::rowCount(int) {
    return conversion().is_fullmovie_converting();
}

TableCell* ConvertingViewController::cellForRow(TableView& table, RowIndex) {
    auto* cell = table.cell<ConvertingCell>();
    const double percentage = conversion().convertPercentage();
    cell->setText(conversion().currentDestPath().section('/', -1));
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
