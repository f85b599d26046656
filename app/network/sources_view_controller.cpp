#include "app/network/sources_view_controller.h"

#include "app/library/local_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/stack_scroll_view_controller.h"
#include "app/shell/vesmira_app_delegate.h"
#include "platform/foundation/localization.h"

QList<SourcesViewController::Section> SourcesViewController::sections() {
    return {{"Local", {{"My Documents", "folder", []() -> ViewController* { return new LocalViewController; }}}}};
}

SourcesViewController::SourcesViewController(QObject* parent) : RightViewController(parent), sections_(sections()) {
    setTitle(localized("Sources"));
    setNarrow(true);
}

void SourcesViewController::viewDidLoad() {
    table_ = new TableView(TableStyle::Plain, view());
    table_->setSource(this);
}

void SourcesViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

void SourcesViewController::openFirst() {
    view();
    if (rowCount(0) > 0) table_->tap({0, 0});
}

int SourcesViewController::sectionCount() {
    return int(sections_.size());
}
int SourcesViewController::rowCount(int section) {
    return int(sections_[section].sources.size());
}
QString SourcesViewController::headerText(int section) {
    return localized(sections_[section].title);
}

TableCell* SourcesViewController::cellForRow(TableView& table, RowIndex row) {
    const Source& source = sections_[row.section].sources[row.row];
    auto* cell = table.cell();
    cell->setIcon(source.icon);
    cell->setText(localized(source.title));
    cell->setAccessory(Accessory::Disclosure);
    return cell;
}

void SourcesViewController::rowTapped(RowIndex row) {
    const Source& source = sections_[row.section].sources[row.row];
    ViewController* pane = source.make();
    if (pane->title().isEmpty()) pane->setTitle(localized(source.title));
    VesmiraAppDelegate::sharedAppDelegate()->rootController()->stackScrollViewController()->addViewInSlider(pane, this,
                                                                                                            false);
}
