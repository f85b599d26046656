#include "app/launch/menu_entries.h"

#include "app/convert/converting_view_controller.h"
#include "app/library/playlists/playlists_view_controller.h"
#include "app/network/downloads/downloads_view_controller.h"
#include "app/network/sources_view_controller.h"
#include "app/network/web/browser_view_controller.h"
#include "app/settings/help_menu_view_controller.h"
#include "app/settings/settings_view_controller.h"
#include "app/shell/folder_door.h"
#include "app/store/store_menus.h"
#include "app/store/store_view_controller.h"
#include "app/transfer/transfer_view_controller.h"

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
         [](MenuViewController& menu, QWidget*) { menu.showPane(new PlaylistsViewController); }},
        {"Web", "web", Place::top, true, true,
         [](MenuViewController& menu, QWidget*) {
             if (!menu.shows<BrowserViewController>()) menu.showPane(new BrowserViewController);  // the page stays
         }},
        {"Store", "store", Place::top, true, false,
         [](MenuViewController& menu, QWidget*) {
             menu.showPane(new StoreViewController({new FilmStoreViewController, new MusicStoreViewController}));
         }},
        {"Downloader", "downloads", Place::bottom, false, true,
         [](MenuViewController&, QWidget* button) { DownloadsViewController::presentFrom(button); }},
        {"Wi-Fi", "wifi", Place::bottom, false, false,
         [](MenuViewController& menu, QWidget*) {
             FolderDoor::openTransfer([&menu] { menu.showSheet(new TransferViewController); });
         }},
        {"Settings", "settings", Place::bottom, false, false,
         [](MenuViewController& menu, QWidget*) { menu.showSheet(new SettingsViewController); }},
        {"More", "more", Place::bottom, false, false,
         [](MenuViewController& menu, QWidget*) { menu.showSheet(new HelpMenuViewController); }},
    };
}

MenuEntry convertEntry() {
    return {
        "Converter", "hardware", MenuEntry::Place::top, false, false, [](MenuViewController& menu, QWidget* button) {
            ConvertingViewController::presentFrom(button->isVisible() ? button : menu.view());
        }};
}
