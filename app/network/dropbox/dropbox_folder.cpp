#include "app/network/dropbox/dropbox_folder.h"

#include "app/network/dropbox/dropbox_accounts.h"
#include "platform/foundation/localization.h"

std::optional<RemoteFolder::Failure> DropboxFolder::list(const Report& report, std::stop_token stop) const {
    const auto take = [&](const QList<DropboxClient::Entry>& found) {
        QList<FileEntry> entries;
        for (const DropboxClient::Entry& entry : found) {
            entries.append({dropboxCurrentPath_ + entry.name, entry.name,
                            entry.size < 0 ? unknownSize : quint64(entry.size), entry.isFolder,
                            entry.date.isValid() ? entry.date.toSecsSinceEpoch() : 0});
        }
        report(entries, {});
    };
    const auto failure = DropboxAccounts::clientOf(uid_, stop).list(dropboxCurrentPath_, take);
    if (failure.empty()) return {};
    return Failure{localized("Network error"), localized(failure)};
}

std::shared_ptr<const RemoteFolder> DropboxFolder::subfolder(const FileEntry& folder) const {
    return std::make_shared<DropboxFolder>(uid_, folder.path + u'/');
}

DownloadRequest DropboxFolder::downloadOf(const FileEntry& file) const {
    return {{.downloadType = "Dropbox", .fileURL = file.path, .expectedSize = qint64(file.size), .remoteHost = uid_},
            file.name};
}

Failure fetchFromDropbox(const DownloadRecord& record, const QString&, DownloadFile& file, std::stop_token stop) {
    DropboxClient client = DropboxAccounts::clientOf(record.remoteHost, stop);
    bool isOther = false;  // than the one whose beginning is here: then it comes anew
    const auto begin = [&](const DropboxClient::Start& start) {
        const bool isAsLong = start.total < 0 || record.expectedSize < 0 || start.total == record.expectedSize;
        isOther = start.first > 0 && (!isAsLong || start.modified > file.lastWritten());
        return !isOther && file.begin(start.first, start.total);
    };
    const auto write = [&](QByteArrayView bytes) { return file.write(bytes.data(), bytes.size()); };
    const Failure failure = client.download(record.fileURL, file.size(), begin, write);
    const bool isAnew = isOther || failure.code == FailureCode::fileChanged;
    return isAnew ? client.download(record.fileURL, 0, begin, write) : failure;
}
