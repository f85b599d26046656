#pragma once

#include "app/network/downloads/download_file.h"
#include "app/network/remote_folder.h"

// A folder of a linked Dropbox account. Paths are those in the account.
class DropboxFolder : public RemoteFolder {
  public:
    DropboxFolder(const QString& uid, const QString& path) : uid_(uid), dropboxCurrentPath_(path) {}

    std::optional<Failure> list(const Report& report, std::stop_token stop) const override;
    std::shared_ptr<const RemoteFolder> subfolder(const FileEntry& folder) const override;
    DownloadRequest downloadOf(const FileEntry& file) const override;

  private:
    const QString uid_;
    const QString dropboxCurrentPath_;  // with "/" at both ends
};

// The transport of Dropbox downloads. One that is resumed goes on, unless the file there has changed.
Failure fetchFromDropbox(const DownloadRecord& record, const QString& password, DownloadFile& file,
                         std::stop_token stop);
