#pragma once

#include "app/network/downloads/download_file.h"
#include "app/network/remote_folder.h"
#include "app/network/servers/server_record.h"

// A folder on an FTP server.
class FtpFolder : public RemoteFolder {
  public:
    explicit FtpFolder(const ServerRecord& server);  // where the login leads
    const QString& server() const { return server_; }

    std::optional<Failure> list(const Report& report, std::stop_token stop) const override;
    std::shared_ptr<const RemoteFolder> subfolder(const FileEntry& folder) const override;
    QString user() const override;
    std::shared_ptr<const RemoteFolder> as(const Login& login) const override;
    DownloadRequest downloadOf(const FileEntry& file) const override;

  private:
    QString addressOf(const QByteArray& name) const;

    QString server_;  // "host:port"; empty when what was typed is none
    Login login_;
    QString ftpCurrentPath_;  // escaped, with "/" at both ends
};

// The transport of FTP downloads.
Failure fetchFromFtp(const DownloadRecord& record, const QString& password, DownloadFile& file, std::stop_token stop);
