#pragma once

#include "app/network/remote_folder_view_controller.h"
#include "app/network/servers/server_record.h"

// A folder of a Dropbox account. Its files can be downloaded, not played.
class DropboxFolderViewController : public RemoteFolderViewController {
  public:
    explicit DropboxFolderViewController(const ServerRecord& server);  // its first level

  protected:
    RemoteFolderViewController* screenFor(std::shared_ptr<const RemoteFolder> folder) const override;

  private:
    explicit DropboxFolderViewController(std::shared_ptr<const RemoteFolder> folder);
};
