#include "app/store/store_menus.h"

#include "app/shell/root_view_controller.h"
#include "app/shell/stack_scroll_view_controller.h"
#include "app/shell/vesmira_app_delegate.h"
#include "app/store/feeds/kv_country_helper.h"
#include "app/store/kv_content_show_controller.h"
#include "app/store/kv_country_selector_controller.h"
#include "app/store/kv_genre_selector_controller.h"
#include "app/store/kv_itunes_search_view_controller.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"

namespace {

using enum StoreContentType;
using Row = StoreMenuController::Row;
using Section = StoreMenuController::Section;

Row listRow(const QString& text, const char* icon, StoreContentType type) {
    return {text, icon, [type] { return new KVContentShowController(type); }};
}

Row genreRow(const char* superGenre) {
    return {localized("Genre"), "genre", [superGenre] { return new KVGenreSelectorController(superGenre); }};
}

Row searchRow(StoreContentType type) {
    return {localized("Search"), "search", [type] { return new KViTunesSearchViewController(type); }};
}

QList<Section> movieSections() {
    return {
        {localized("Top 100 Movies"),
         {listRow(localized("Movies Purchased"), "video", topMovies),
          listRow(localized("Video Rentals"), "video", topVideoRentals)}},
        {.rows = {genreRow("Movies")}},
        {.rows = {searchRow(movieSearch)}},
    };
}

QList<Section> musicSections() {
    return {
        {localized("Top 100 Music"),
         {listRow(localized("Songs"), "music", topSongs), listRow(localized("Albums"), "album", topAlbums),
          listRow(localized("iMixes"), "playlist", topIMixes)}},
        {.rows = {listRow(localized("New Releases"), "album", newReleases),
                  listRow(localized("Just Added"), "album", justAdded),
                  listRow(localized("Featured Albums"), "album", featuredAlbums)}},
        {.rows = {genreRow("Music")}},
        {.rows = {searchRow(musicSearch)}},
    };
}

}  // namespace

KVMovieViewController::KVMovieViewController()
    : StoreMenuController(localized("Movies"), movieSections(),
                          localized("Find purchased items under  File Servers - iPod Library, and you can buy movies "
                                    "in other countries or regions")) {}

KVMusicViewController::KVMusicViewController()
    : StoreMenuController(localized("Music"), musicSections(),
                          localized("Find purchased items under File Servers - iPod Library, and you can buy musics "
                                    "in other countries or regions")) {}

StoreMenuController::StoreMenuController(const QString& title, const QList<Section>& sections, const QString& footer)
    : KVTableViewController(title), sections_(sections), footer_(footer) {
    const Row country{localized("Choose country or region"), "location",
                      [] { return new KVCountrySelectorController; }};
    sections_.append({localized("Location"), {country}});
}

StoreMenuController::~StoreMenuController() {
    NotificationCenter::defaultCenter().removeObserver(this);
}

void StoreMenuController::viewDidLoad() {
    KVTableViewController::viewDidLoad();
    NotificationCenter::defaultCenter().addObserver(this, KVCountryHelper::countryChanged, [this](const Notification&) {
        tableView()->reloadRow({locationSection(), 0});
    });
}

void StoreMenuController::viewDidDisappear() {
    tableView()->deselect();
}

QWidget* StoreMenuController::headerView(int section) {
    if (!sections_[section].header.isEmpty()) return nullptr;
    auto* gap = new View;
    gap->setFixedHeight(3 * measure::unit);
    return gap;
}

TableCell* StoreMenuController::cellForRow(TableView& table, RowIndex row) {
    const Row& entry = sections_[row.section].rows[row.row];
    auto* cell = table.cell();
    cell->setIcon(entry.icon);
    cell->setText(entry.text);
    cell->setDetail(row.section == locationSection() ? localized(KVCountryHelper::getLastCountryName()) : QString());
    cell->setAccessory(Accessory::Disclosure);
    return cell;
}

void StoreMenuController::rowTapped(RowIndex row) {
    auto* panes = VesmiraAppDelegate::sharedAppDelegate()->rootController()->stackScrollViewController();
    panes->addViewInSlider(sections_[row.section].rows[row.row].screen(), this, false);
}
