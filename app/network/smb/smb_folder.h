#pragma once

#include "app/network/downloads/download_file.h"
#include "app/network/remote_folder.h"

// An SMB server, whose entries are its shares, or a folder on one. The login goes to this server alone.
class SmbFolder : public RemoteFolder {
  public:
    // "smb://host/share/folder", with names as they are.
    SmbFolder(const QString& url, const Login& login) : url_(url), login_(login) {}
    // The same for what people type as a host, which may be "\\host\share" too.
    static QString urlOfHost(const QString& host);

    std::optional<Failure> list(const Report& report, std::stop_token stop) const override;
    std::shared_ptr<const RemoteFolder> subfolder(const FileEntry& folder) const override;
    QString user() const override { return login_.user; }
    std::shared_ptr<const RemoteFolder> as(const Login& login) const override;
    DownloadRequest downloadOf(const FileEntry& file) const override;
    QString playlistAddressOf(const FileEntry& file) const override;

  private:
    QString urlOf(const QString& name) const { return url_ + u'/' + name; }
    QString withLogin(const QString& url) const;

    const QString url_;
    const Login login_;
};

// The transport of SMB downloads.
Failure fetchFromSmb(const DownloadRecord& record, const QString& password, DownloadFile& file, std::stop_token stop);
