#pragma once

#include <memory>
#include <stop_token>

#include "app/library/file_entry.h"
#include "app/network/downloads/download_record.h"
#include "app/network/login_alert.h"

// A folder on a server: all that SMB, FTP and Dropbox do differently when they are browsed. It never changes, so any
// thread may use it.
//
// An entry's `path` is its kind's own business. Where files can be played it is the address that the player gets,
// escaped and with the login; whatever stores or shows it takes the password out.
class RemoteFolder {
  public:
    static constexpr quint64 unknownSize = ~0ull;  // and an unknown date is 0

    // All texts here are localized already.
    struct Failure {
        QString status;  // for the status line, such as "Network error"
        QString reason;  // in a sentence
        FailureCode code = FailureCode::none;
    };
    // Hands over further entries, and tells how it is going where the status isn't empty.
    using Report = std::function<void(const QList<FileEntry>& entries, const QString& status)>;

    virtual ~RemoteFolder() = default;

    // Runs on a thread of its own, and returns soon after a stop is requested, whatever it says then.
    virtual std::optional<Failure> list(const Report& report, std::stop_token stop) const = 0;
    virtual std::shared_ptr<const RemoteFolder> subfolder(const FileEntry& folder) const = 0;
    virtual QString user() const { return {}; }                                              // none for guests
    virtual std::shared_ptr<const RemoteFolder> as(const Login& login) const { return {}; }  // where guests can't enter
    virtual DownloadRequest downloadOf(const FileEntry& file) const = 0;
    virtual QString playlistAddressOf(const FileEntry& file) const { return file.path; }
};
