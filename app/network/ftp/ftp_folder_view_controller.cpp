/*
 * Browses an FTP server and keeps the shown names in step with the chosen encoding. A change of
 * that setting renames the entries from the bytes kept in their addresses, without asking the
 * server again. Deeper levels are screens of the same class, so each one follows the setting by
 * itself.
 */
#include "app/network/ftp/ftp_folder_view_controller.h"

#include "app/data/settings_store.h"
#include "app/network/ftp/ftp_folder.h"
#include "app/network/ftp/ftp_names.h"
#include "app/playback/play_request.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/text_encoding.h"

FtpFolderViewController::FtpFolderViewController(const ServerRecord& server)
    : FtpFolderViewController(std::make_shared<FtpFolder>(server)) {}

FtpFolderViewController::FtpFolderViewController(std::shared_ptr<const RemoteFolder> folder)
    : RemoteFolderViewController(std::move(folder), ftpServer) {}

void FtpFolderViewController::viewDidLoad() {
    RemoteFolderViewController::viewDidLoad();
    NotificationCenter::defaultCenter().addObserver(
        this, SettingsStore::noticeOf("FTPEncodingKey"), [this](const Notification&) {
            // The charset is looked up once for the whole list, not for each entry.
            rename([charset = FtpNames::serverCharset()](const FileEntry& entry) {
                return FtpNames::ofAddress(entry.path, charset);
            });
        });
}

RemoteFolderViewController* FtpFolderViewController::screenFor(std::shared_ptr<const RemoteFolder> folder) const {
    return new FtpFolderViewController(std::move(folder));
}

// Whoever sees unreadable names learns here what to change.
QString FtpFolderViewController::footerText(int section) {
    return shownFiles().isEmpty() ? QString() : TextEncodings::shownName(SettingsStore::text("FTPEncodingKey"));
}
