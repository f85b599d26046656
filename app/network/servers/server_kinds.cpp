/*
 * Builds the table that ties a stored type string to the texts, editor and first screen of its
 * kind. Callers list the whole table or pick one entry by its type, then call through the function
 * pointers in it. The table is built afresh at each call, so its texts are localized anew as well.
 */
#include "app/network/servers/server_kinds.h"

#include "app/network/dropbox/dropbox_accounts.h"
#include "app/network/dropbox/dropbox_folder_view_controller.h"
#include "app/network/dropbox/dropbox_settings_view_controller.h"
#include "app/network/ftp/ftp_folder_view_controller.h"
#include "app/network/servers/server_settings_view_controller.h"
#include "app/network/smb/smb_folder_view_controller.h"
#include "app/player/smb_turns.h"
#include "platform/foundation/localization.h"

namespace {

// Gives each screen a plain function for the table, since the address of a constructor can't be
// taken.
template <class Screen>
RemoteFolderViewController* browser(const ServerRecord& record) {
    return new Screen(record);
}

}  // namespace

QList<ServerKind> serverKinds() {
    // One editor serves three kinds; the type passed to it tells them apart.
    const auto editor = ServerSettingsViewController::forSaved;
    return {
        {"SAMBA", localized("Windows Host") + " (Samba)", "%1 [SAMBA]", "server", editor,
         browser<SmbFolderViewController>, true, SmbTurns::mayOpenSavedServer},
        {"FTP", localized("FTP Host"), "%1 [FTP]", "server", editor, browser<FtpFolderViewController>},
        {"DROPBOX", "Dropbox", "Dropbox", "cloud", DropboxSettingsViewController::forSaved,
         browser<DropboxFolderViewController>, false, nullptr,
         [](const ServerRecord& record) { DropboxAccounts::unlink(record.host); }},
        {"WDWIFI", localized("WD WiFi Storage"), "WD WiFi Storage", "wifi", editor, browser<SmbFolderViewController>,
         true, SmbTurns::mayOpenSavedServer},
    };
}

std::optional<ServerKind> serverKind(const QString& type) {
    for (const ServerKind& kind : serverKinds()) {
        // Returns a copy, as the list itself ends with the loop.
        if (type == QLatin1StringView(kind.type)) return kind;
    }
    return {};
}
