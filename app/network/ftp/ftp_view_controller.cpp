/*
 * Browses an FTP server as a chain of screens, made by screenFor() level by level, and passes
 * ftpServer as the stream type so that files can be played.
 */
#include "app/network/ftp/ftp_view_controller.h"

#include "app/data/settings_store.h"
#include "app/network/ftp/ftp_folder.h"
#include "app/playback/play_request.h"
#include "platform/foundation/text_encoding.h"

FTPViewController::FTPViewController(const ServerRecord& server)
    : FTPViewController(std::make_shared<FtpFolder>(server)) {}

FTPViewController::FTPViewController(std::shared_ptr<const RemoteFolder> folder)
    : RemoteFolderViewController(std::move(folder), ftpServer) {}

RemoteFolderViewController* FTPViewController::screenFor(std::shared_ptr<const RemoteFolder> folder) const {
    return new FTPViewController(std::move(folder));
}

// Whoever sees unreadable names learns here what to change.
QString FTPViewController::footerText(int section) {
    // Without files there are no names to misread, so the encoding isn't shown.
    return fileArray().isEmpty() ? QString() : TextEncodings::shownName(SettingsStore::text("FTPEncodingKey"));
}
