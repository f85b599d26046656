/*
 * Writes a download to the disk and turns what goes wrong there into a Failure. The constructor
 * opens what the row already has, begin() or goOn() settles the total and the place to go on from,
 * write() appends, and finish() gives the result. One of the two must come before write(), which
 * reads `total_`. A new file is made by the first write(), so its name can still change in
 * begin(). `size_` follows the file's length through each write and cut, and a reason in
 * `failure_` outranks the server's.
 */
#include "app/network/downloads/download_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <cerrno>
#include <filesystem>

#include "app/data/file_kinds.h"
#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/disks.h"

namespace {

// The folder that a new download is meant for, made if need be; the library itself if it can't be used.
QString usableFolder(const QString& key) {
    const QString root = LibraryFiles::libraryFolder(), folder = LibraryPaths::confine(root, key);
    std::error_code failed;
    // The error isn't looked at, because the next line checks the folder itself.
    std::filesystem::create_directories(DiskNames::pathOnDisk(folder.isEmpty() ? root : folder).toStdString(), failed);
    return DiskNames::isSurely(DiskNames::Kind::folder, folder) ? folder : root;
}

// Nobody would find a film that has lost its ending.
QString withEnding(const QString& name, const QString& asked) {
    // Asked for "film.avi", a server's "film" becomes "film.avi", while a name with an ending of
    // its own stays as it is.
    const bool isPlayable =
        FileKinds::isFilmName(asked) || FileKinds::isMusicName(asked) || FileKinds::isSubtitleName(asked);
    return isPlayable && DiskNames::endingOf(name).isEmpty() ? name + DiskNames::endingOf(asked) : name;
}

bool isDeleted(const QString& path, const QString& disk) {
    // A file on a disk that is away isn't deleted, and one whose state isn't known yet counts as
    // existing. Only a sure answer may let the download begin anew.
    const bool isAway = Disks::holds(disk, path) && Disks::isAway(disk);
    return !isAway && !DiskNames::exists(path).untilKnown(true);
}

}  // namespace

DownloadFile::DownloadFile(const DownloadRecord& row, News news)
    : key_(row.filePath.section(u'/', 0, -2) + u'/' + row.name()), news_(std::move(news)) {
    if (!row.hasFile) return;
    const QString path = row.localFile();
    // Readable too, since beginsWith() reads through the same handle. O_APPEND puts each write at
    // the end, also after begin() has cut the file.
    const int handle =
        path.isEmpty() ? -1 : open(DiskNames::pathOnDisk(path).constData(), O_RDWR | O_APPEND | O_CLOEXEC);
    const int error = path.isEmpty() ? EACCES : errno;
    // A missing file is a failure of the disk unless it was surely deleted. If it was, a row that
    // may begin anew goes on without a failure, as if it had never had a file.
    if (handle >= 0)
        file_.open(handle, QIODevice::Append | QIODevice::Unbuffered, QFile::AutoCloseHandle);
    else if (error != ENOENT || !isDeleted(path, row.disk))
        fail(error == ENOENT ? ENODEV : error);
    else if (!row.mayBeginAnew)
        fail(ENOENT);
    size_ = file_.size();
    // Everything was there before, so isWhole() holds without begin() and no server need be asked.
    if (size_ > 0 && size_ == row.expectedSize) total_ = size_;
}

bool DownloadFile::beginsWith(QByteArrayView bytes) const {
    // With 3 bytes here and 10 given, only those 3 are compared.
    QByteArray start(std::min(bytes.size(), qsizetype(size_)), 0);
    return pread(file_.handle(), start.data(), size_t(start.size()), 0) == start.size() && bytes.startsWith(start);
}

bool DownloadFile::begin(qint64 from, qint64 total, const QString& name) {
    // Going on past the end would leave a gap. With 500 bytes here and a total of 400, the
    // server's file can't be the same one.
    if (from > size_ || (total >= 0 && from > total)) return failAsChanged();
    total_ = total;
    // Before the cut, so that a lack of room leaves the half file whole. `size_` is still the old
    // one: to start 1000 bytes anew over 400 takes only 600 more, as the old bytes make way. A new
    // file is checked in make().
    if (isThere() && !fitsInto((LibraryFiles::libraryFolder() + key_).section(u'/', 0, -2))) return false;
    if (from < size_ && ftruncate(file_.handle(), from) != 0) return fail(errno);
    if (const QString asked = key_.section(u'/', -1); !isThere() && !name.isEmpty())
        key_ = key_.chopped(asked.size()) + LibraryPaths::safeName(withEnding(name, asked));
    size_ = from;
    news_(total, {}, {});
    return true;
}

bool DownloadFile::goOn(qint64 formerTotal, qint64 total) {
    // With 300 of 1000 bytes here, a total of 1200 means another file. With none here, any length
    // will do. If the server doesn't tell the length this time, the former one is kept.
    if (size_ > 0 && formerTotal > 0 && total >= 0 && total != formerTotal) return failAsChanged();
    return begin(size_, total < 0 && formerTotal > 0 ? formerTotal : total);
}

bool DownloadFile::fitsInto(const QString& folder) {
    if (*total_ > Disks::longestFileAt(folder)) return fail(EFBIG);
    return room_.keep(folder, *total_ - size_) || fail(ENOSPC);
}

// Under its name, or under a free one.
bool DownloadFile::make() {
    const QString folder = usableFolder(key_.section(u'/', 0, -2));
    if (!fitsInto(folder)) return false;
    const QString name = DiskNames::nameIn(folder, key_.section(u'/', -1));
    for (int number = 0;; number++) {
        const QString candidate = number == 0 ? name : numbered(name, number);
        struct stat status {};
        // lstat() doesn't follow links, so a dangling one takes the name as well. Should another
        // program take it after this check, O_EXCL makes open() fail and the next number is tried.
        if (lstat(DiskNames::pathOnDisk(folder + u'/' + candidate).constData(), &status) == 0) continue;
        const QString path = LibraryPaths::confine(folder, candidate);
        if (path.isEmpty()) return fail(EACCES);
        const int handle =
            open(DiskNames::pathOnDisk(path).constData(), O_WRONLY | O_CREAT | O_EXCL | O_APPEND | O_CLOEXEC, 0666);
        if (handle < 0 && errno == EEXIST) continue;
        if (handle < 0) return fail(errno == ENOENT ? ENODEV : errno);  // its folder would have been made
        file_.open(handle, QIODevice::Append | QIODevice::Unbuffered, QFile::AutoCloseHandle);
        // The folder or the number may differ from what was asked, so the key is taken from the
        // real path before write() reports it.
        key_ = path.mid(LibraryFiles::libraryFolder().size());
        return true;
    }
}

bool DownloadFile::write(const char* bytes, qint64 count) {
    const bool isNew = !isThere();
    if (isNew && !make()) return false;
    // Somebody has deleted what was there of it: all further bytes would vanish too, and pass for a file that arrived.
    struct stat status {};
    if (fstat(file_.handle(), &status) == 0 && status.st_nlink == 0) return fail(ENOENT);
    while (count > 0) {
        // It may take fewer bytes than it was given; the loop goes on with the rest.
        const ssize_t written = ::write(file_.handle(), bytes, size_t(count));
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) break;
        bytes += written;
        count -= written;
        size_ += written;
    }
    // Kept at once, as the calls below may change errno.
    const int error = errno;
    room_.needOnly(*total_ - size_);
    if (count > 0 && (error == ENOSPC || error == EDQUOT)) giveRoomBack();
    // A first write that leaves no bytes takes its file away again and reports no key. An empty
    // file that is complete comes with a count of 0 and stays.
    if (isNew && count > 0 && size_ == 0)
        discard();
    else if (isNew)
        news_(*total_, key_, Disks::folderOf(LibraryFiles::libraryFolder() + key_));
    return count == 0 || fail(error);
}

// Nobody has known how long it is, or others have filled the disk too.
void DownloadFile::giveRoomBack() {
    // If that room were 100, a file of 250 would be cut to 150 and one of 80 to 0. The download
    // can go on from there later.
    const qint64 rest = std::max(size_ - Disks::roomForStores, qint64(0));
    if (ftruncate(file_.handle(), rest) == 0) size_ = rest;
}

Failure DownloadFile::finish(const Failure& ofServer) {
    room_.giveBack();  // not only when the file is closed, for which some disks take their time
    if (!ofServer.empty() && failure_.empty() && !isWhole()) return ofServer;
    if (failure_.empty() && total_ == 0 && !isThere()) write(nullptr, 0);  // all of an empty file has come
    // Without begin() there is no total, and the download counts as cut off. An unknown total is
    // below 0, so there the end of the transfer is taken for the end of the file.
    const bool isShort = !total_ || size_ < *total_;
    return failure_.empty() && isShort ? FailureCode::connectionLost : failure_;
}

void DownloadFile::discard() {
    if (!isThere()) return;
    std::error_code failed;
    // The link of the open handle names the file's present path, even after a move. It must be
    // read before close(), which ends it.
    std::filesystem::remove(std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file_.handle()), failed),
                            failed);
    file_.close();
}

bool DownloadFile::fail(int error) {
    const auto isOneOf = [&](std::initializer_list<int> errors) { return std::ranges::count(errors, error) > 0; };
    // ENOENT comes first and means a deleted file, so callers that miss a disk or folder pass
    // ENODEV instead. What no case matches is told as a forbidden folder.
    failure_ = error == ENOENT                                              ? FailureCode::fileDeleted
               : whyItDoesntFit(error) != FailureCode::none                 ? whyItDoesntFit(error)
               : isOneOf({EIO, ENODEV, ENXIO, ENOTCONN, ESTALE, ETIMEDOUT}) ? FailureCode::diskAway
                                                                            : FailureCode::folderForbidden;
    return false;
}

bool DownloadFile::failAsChanged() {
    failure_ = FailureCode::fileChanged;
    return false;
}

QString numbered(const QString& path, int number) {
    // A dot in a folder's name doesn't count: "/a.b/film" becomes "/a.b/film(1)". Only the last
    // ending is kept apart: "film.tar.gz" becomes "film.tar(1).gz".
    const qsizetype dot = path.endsWith(u'.') ? -1 : path.lastIndexOf(u'.'), name = path.lastIndexOf(u'/') + 1;
    const QString stem = dot < name ? path : path.left(dot);
    return stem + u'(' + QString::number(number) + u')' + path.mid(stem.size());
}
