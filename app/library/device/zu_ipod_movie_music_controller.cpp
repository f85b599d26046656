#include "app/library/device/zu_ipod_movie_music_controller.h"

#include "app/library/device/zu_ipod_library_controller.h"
#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"

namespace {

using Kind = ZuiPodLibraryController::Kind;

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

ZuiPodMovieMusicController::ZuiPodMovieMusicController() {
    setTitle(localized("iPod Library"));
}

void ZuiPodMovieMusicController::viewDidLoad() {
    table_ = new TableView(TableStyle::Plain, view());
    table_->setSource(this);
    runInBackground([] { DeviceSongs::snapshot(); });  // it is in memory by the time that a row is tapped
}

void ZuiPodMovieMusicController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

int ZuiPodMovieMusicController::sectionCount() {
    return int(std::size(sections));
}

int ZuiPodMovieMusicController::rowCount(int section) {
    return int(sections[section].rows.size());
}

QString ZuiPodMovieMusicController::headerText(int section) {
    return localized(sections[section].header);
}

TableCell* ZuiPodMovieMusicController::cellForRow(TableView& table, RowIndex row) {
    const Row& entry = sections[row.section].rows[row.row];
    auto* cell = table.cell();
    cell->setIcon(entry.icon);
    cell->setText(localized(entry.title));
    cell->setAccessory(Accessory::Disclosure);
    return cell;
}

void ZuiPodMovieMusicController::rowTapped(RowIndex row) {
    table_->deselect();
    goTo(new ZuiPodLibraryController(sections[row.section].rows[row.row].opens));
}
