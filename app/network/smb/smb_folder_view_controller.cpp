/*
 * Shows an SMB server's shares or a folder in one, supplying its base class with the folder, the
 * next level's screen and a check before a file opens.
 */
#include "app/network/smb/smb_folder_view_controller.h"

#include "app/network/smb/smb_folder.h"
#include "app/playback/play_request.h"
#include "app/player/smb_turns.h"

// A record without a password gives an empty one, and without a user name SmbFolder logs in as a
// guest.
SmbFolderViewController::SmbFolderViewController(const ServerRecord& server)
    : SmbFolderViewController(std::make_shared<SmbFolder>(
          SmbFolder::urlOfHost(server.host), Login{server.username, server.password.value_or(QString())})) {}

SmbFolderViewController::SmbFolderViewController(std::shared_ptr<const RemoteFolder> folder)
    : RemoteFolderViewController(std::move(folder), smbShare) {}

RemoteFolderViewController* SmbFolderViewController::screenFor(std::shared_ptr<const RemoteFolder> folder) const {
    return new SmbFolderViewController(std::move(folder));
}

void SmbFolderViewController::openFile(const FileEntry& file) {
    if (SmbTurns::mayPlayFromBrowser()) RemoteFolderViewController::openFile(file);
}
