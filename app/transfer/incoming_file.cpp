#include "app/transfer/incoming_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <QFileInfo>
#include <QHash>
#include <QUuid>
#include <climits>
#include <mutex>

#include "app/library/files/file_operations.h"
#include "app/transfer/upload_record.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/disks.h"
#include "platform/foundation/localization.h"

namespace {

constexpr char hiddenStart[] = ".Incoming-";

// A file in use is locked. This covers the moment between making and locking it.
std::mutex lockingMutex;

// Looking once is enough, and takes long in a large folder.
bool mayHaveLeftovers(const QString& folder) {
    static auto& seen = *new QHash<QString, bool>;
    const std::lock_guard lock(lockingMutex);
    return !std::exchange(seen[folder], true);
}

QString folderOf(const QString& path) {
    return path.section(u'/', 0, -2);
}

QString possible(const QString& path) {
    const QString folder = folderOf(path);
    return path.isEmpty() ? path : folder + u'/' + DiskNames::nameIn(folder, path.section(u'/', -1));
}

// A disk that doesn't answer may hold anything.
DiskNames::Kind kindAt(const QString& path) {
    return DiskNames::kindOf(path).untilKnown(DiskNames::Kind::other);
}

}  // namespace

IncomingFile::IncomingFile(const QString& wanted, IfTaken ifTaken) : path_(possible(wanted)), ifTaken_(ifTaken) {
    const QByteArray place = DiskNames::pathOnDisk(path_), name = place.mid(place.lastIndexOf('/') + 1);
    if (path_.isEmpty() || name.size() > NAME_MAX) return;
    const DiskNames::Kind taken = kindAt(path_);
    if (taken != DiskNames::Kind::nothing && (ifTaken == IfTaken::refuse || taken != DiskNames::Kind::file)) {
        failure_ = Result::taken;
        return;
    }
    if (mayHaveLeftovers(folderOf(path_))) removeLeftovers(folderOf(path_));
    // By its handle the folder is found whatever it is called, now and when the file has come.
    folder_ = open(place.chopped(name.size()).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    const QByteArray folder = "/proc/self/fd/" + QByteArray::number(folder_) + '/';
    place_ = folder + name;
    file_.setFileName(folder + hiddenStart + QUuid::createUuid().toByteArray(QUuid::Id128));
    const std::lock_guard lock(lockingMutex);
    if (file_.open(QIODevice::WriteOnly | QIODevice::NewOnly | QIODevice::Unbuffered)) flock(file_.handle(), LOCK_EX);
}

IncomingFile::~IncomingFile() {
    giveUp();
    if (folder_ >= 0) close(folder_);
}

void IncomingFile::showInList(const QString& name, qint64 expectedSize) {
    if (!isOpen()) return;
    listedPath_ = folderOf(path_) + u'/' + QFileInfo(file_).fileName();
    UploadRecord::uploadBegan(name, listedPath_, expectedSize);
    if (expectedSize > Disks::longestFileAt(folderOf(path_))) discard(FailureCode::fileTooLarge);
}

bool IncomingFile::write(QByteArrayView bytes) {
    if (isOpen() && file_.write(bytes.data(), bytes.size()) != bytes.size()) discard(whyItDoesntFit(errno));
    return isOpen();
}

IncomingFile::Result IncomingFile::finish() {
    if (!isOpen()) return failure_;
    const QByteArray from = QFile::encodeName(file_.fileName());
    const auto takeName = [&] {
        // Some file systems tell of a failed write only when a handle is closed.
        if (close(dup(file_.handle())) != 0) return false;
        if (FileOperations::moveBytes(from, place_)) return true;
        // The old file goes only for one that a power cut can't take.
        return errno == EEXIST && ifTaken_ == IfTaken::replace && fdatasync(file_.handle()) == 0 &&
               rename(from.constData(), place_.constData()) == 0;
    };
    if (!takeName()) {
        const bool isTaken = errno == EEXIST;  // since it began
        if (isTaken) failure_ = Result::taken;
        discard({}, isTaken ? localized("This name is taken. Rename or delete the other file first.") : QString());
        return failure_;
    }
    if (!listedPath_.isEmpty()) UploadRecord::arrived(listedPath_, path_, file_.pos());
    file_.close();
    return Result::stored;
}

void IncomingFile::giveUp() {
    if (isOpen()) discard();
}

void IncomingFile::discard(const Failure& ofDisk, const QString& why) {
    isTooLarge_ = ofDisk.code == FailureCode::fileTooLarge;
    file_.close();
    QFile::remove(file_.fileName());  // first, since the record needs room on the disk too
    if (!listedPath_.isEmpty()) UploadRecord::failed(listedPath_, ofDisk.empty() ? why : localized(ofDisk));
}

bool IncomingFile::isTaken(const QString& wanted) {
    return !wanted.isEmpty() && kindAt(possible(wanted)) != DiskNames::Kind::nothing;
}

void IncomingFile::removeLeftovers(const QString& folder) {
    for (const auto& [name, place] : DiskNames::entriesIn(folder)) {
        if (!name.startsWith(hiddenStart)) continue;
        std::unique_lock lock(lockingMutex);
        const int file = open(place.constData(), O_RDWR | O_NOFOLLOW | O_CLOEXEC);
        const bool isLeft = file >= 0 && flock(file, LOCK_EX | LOCK_NB) == 0;
        lock.unlock();
        if (isLeft) unlink(place.constData());
        if (file >= 0) close(file);
    }
}
