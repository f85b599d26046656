#include "app/launch/menu_entries.h"

#include "app/convert/converting_view_controller.h"
#include "app/library/playlists/play_list_view_controller.h"
#include "app/network/downloads/downloading_view_controller.h"
#include "app/network/sources_view_controller.h"
#include "app/network/web/browser_view_controller.h"
#include "app/settings/settings_view_controller.h"
#include "app/settings/zu_help_view_controller.h"
#include "app/shell/unlock_view_controller.h"
#include "app/store/kv_tabs_view_controller.h"
#include "app/store/store_menus.h"
#include "app/transfer/zu_wifi_transfer_view_controller.h"

QList<MenuEntry> menuEntries() {
    using Place = MenuEntry::Place;
    return {
        {"Sources", "folder", Place::top, true, true,
         [](MenuViewController& menu, QWidget*) {
             auto* sources = new SourcesViewController;
             menu.showPane(sources);
             sources->openFirst();
         }},
        {"Playlists", "playlist", Place::top, true, true,
         [](MenuViewController& menu, QWidget*) { menu.showPane(new PlayListViewController); }},
        {"Web", "web", Place::top, true, true,
         [](MenuViewController& menu, QWidget*) { menu.showPane(new BrowserViewController); }},
        {"Store", "store", Place::top, true, false,
         [](MenuViewController& menu, QWidget*) {
             menu.showPane(new KVTabsViewController({new KVMovieViewController, new KVMusicViewController}));
         }},
        {"Downloader", "downloads", Place::bottom, false, true,
         [](MenuViewController&, QWidget* button) { DownloadingViewController::presentFrom(button); }},
        {"Wi-Fi", "wifi", Place::bottom, false, false,
         [](MenuViewController& menu, QWidget*) {
             openTransferWithPasscode([&menu] { menu.showSheet(new ZuWIFITransferViewController); });
         }},
        {"Settings", "settings", Place::bottom, false, false,
         [](MenuViewController& menu, QWidget*) { menu.showSheet(new SettingsViewController); }},
        {"More", "more", Place::bottom, false, false,
         [](MenuViewController& menu, QWidget*) { menu.showSheet(new ZuHelpViewController); }},
    };
}

MenuEntry convertEntry() {
    return {
        "Converter", "hardware", MenuEntry::Place::top, false, false, [](MenuViewController& menu, QWidget* button) {
            ConvertingViewController::presentFrom(button->isVisible() ? button : menu.view());
        }};
}
