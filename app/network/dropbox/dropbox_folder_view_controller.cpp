/*
 * Browses a Dropbox account from its root, taking the record's host as the account's id, and
 * passes no stream type, so that the base class neither plays files nor adds them to playlists.
 */
#include "app/network/dropbox/dropbox_folder_view_controller.h"

#include "app/network/dropbox/dropbox_folder.h"

DropboxFolderViewController::DropboxFolderViewController(const ServerRecord& server)
    : DropboxFolderViewController(std::make_shared<DropboxFolder>(server.host, "/")) {}

DropboxFolderViewController::DropboxFolderViewController(std::shared_ptr<const RemoteFolder> folder)
    : RemoteFolderViewController(std::move(folder), std::nullopt) {}

RemoteFolderViewController* DropboxFolderViewController::screenFor(std::shared_ptr<const RemoteFolder> folder) const {
    return new DropboxFolderViewController(std::move(folder));
}
