/*
 * Shows the folders of a Dropbox account as a chain of screens, the first at "/" and each next one
 * made by screenFor() for the subfolder that was opened.
 */
#include "app/network/dropbox/dropbox_view_controller.h"

#include "app/network/dropbox/dropbox_folder.h"

DropboxViewController::DropboxViewController(const ServerRecord& server)
    : DropboxViewController(std::make_shared<DropboxFolder>(server.host, "/")) {}

DropboxViewController::DropboxViewController(std::shared_ptr<const RemoteFolder> folder)
    : RemoteFolderViewController(std::move(folder), std::nullopt) {}

RemoteFolderViewController* DropboxViewController::screenFor(std::shared_ptr<const RemoteFolder> folder) const {
    return new DropboxViewController(std::move(folder));
}
