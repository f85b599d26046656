/*
 * Shows an SMB server's shares or a folder in one, leaving all but the choice of folder, of the
 * next screen and of whether a file may open to its base class.
 */
#include "app/network/smb/samba_view_controller.h"

#include "app/network/smb/smb_folder.h"
#include "app/playback/play_request.h"
#include "app/player/smb_refusals.h"

SambaViewController::SambaViewController(const ServerRecord& server)
    : SambaViewController(std::make_shared<SmbFolder>(SmbFolder::urlOfHost(server.host),
                                                      Login{server.username, server.password.value_or(QString())})) {}

SambaViewController::SambaViewController(std::shared_ptr<const RemoteFolder> folder)
    : RemoteFolderViewController(std::move(folder), smbShare) {}

// Subfolders get this same class, so the check in openFile() holds at each level.
RemoteFolderViewController* SambaViewController::screenFor(std::shared_ptr<const RemoteFolder> folder) const {
    return new SambaViewController(std::move(folder));
}

void SambaViewController::openFile(const FileEntry& file) {
    if (SmbRefusals::mayPlayFromBrowser()) RemoteFolderViewController::openFile(file);
}
