/*
 * Declares the FTP variant of the remote folder screen, with a public constructor for the first
 * level and a private one through which screenFor() makes the levels below it.
 */
#pragma once

#include "app/network/remote_folder_view_controller.h"
#include "app/network/servers/server_record.h"

// A folder on an FTP server.
class FtpFolderViewController : public RemoteFolderViewController {
  public:
    explicit FtpFolderViewController(const ServerRecord& server);  // its first level

  protected:
    void viewDidLoad() override;
    RemoteFolderViewController* screenFor(std::shared_ptr<const RemoteFolder> folder) const override;
    QString footerText(int section) override;

  private:
    explicit FtpFolderViewController(std::shared_ptr<const RemoteFolder> folder);
};
