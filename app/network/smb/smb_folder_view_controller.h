#pragma once

#include "app/network/remote_folder_view_controller.h"
#include "app/network/servers/server_record.h"

// The shares of an SMB server, or a folder in one.
class SmbFolderViewController : public RemoteFolderViewController {
    Q_OBJECT
  public:
    explicit SmbFolderViewController(const ServerRecord& server);  // its first level

  protected:
    RemoteFolderViewController* screenFor(std::shared_ptr<const RemoteFolder> folder) const override;
    void openFile(const FileEntry& file) override;

  private:
    explicit SmbFolderViewController(std::shared_ptr<const RemoteFolder> folder);
};
