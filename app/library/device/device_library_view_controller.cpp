#include "app/library/device/device_library_view_controller.h"

#include "app/library/device/device_media_view_controller.h"
#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"

namespace {

using Kind = DeviceMediaViewController::Kind;

struct Row {
    const char* title;
    const char* icon;
    Kind opens;
};

const struct {
    const char* header;
    std::vector<Row> rows;
} sections[] = {
    {"Movie Library", {{"Movies", "video", Kind::movies}}},
    {"Music Library", {{"Artists", "artist", Kind::artists}, {"Albums", "album", Kind::albums}}},
};

}  // namespace

DeviceLibraryViewController::DeviceLibraryViewController() {
    setTitle(localized("iPod Library"));
}

void DeviceLibraryViewController::viewDidLoad() {
    table_ = new TableView(TableStyle::Plain, view());
    table_->setSource(this);
    runInBackground([] { DeviceSongs::snapshot(); });  // it is in memory by the time that a row is tapped
}

void DeviceLibraryViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

int DeviceLibraryViewController::sectionCount() {
    return int(std::size(sections));
}

int DeviceLibraryViewController::rowCount(int section) {
    return int(sections[section].rows.size());
}

QString DeviceLibraryViewController::headerText(int section) {
    return localized(sections[section].header);
}

TableCell* DeviceLibraryViewController::cellForRow(TableView& table, RowIndex row) {
    const Row& entry = sections[row.section].rows[row.row];
    auto* cell = table.cell();
    cell->setIcon(entry.icon);
    cell->setText(localized(entry.title));
    cell->setAccessory(Accessory::Disclosure);
    return cell;
}

void DeviceLibraryViewController::rowTapped(RowIndex row) {
    table_->deselect();
    goTo(new DeviceMediaViewController(sections[row.section].rows[row.row].opens));
}
