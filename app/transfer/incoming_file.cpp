#include "app/transfer/incoming_file.h"

#include <sys/file.h>
#include <unistd.h>

#include <QDir>
#include <QUuid>
#include <climits>
#include <mutex>

#include "app/library/files/file_operations.h"
#include "app/transfer/wifi_upload_record.h"
#include "platform/foundation/localization.h"

namespace {

constexpr char hiddenStart[] = ".Incoming-";

// A file in use is locked. This covers the moment between making and locking it.
std::mutex lockingMutex;

}  // namespace

IncomingFile::IncomingFile(const QString& path, IfTaken ifTaken) : path_(path), ifTaken_(ifTaken) {
    const QFileInfo target(path);
    if (path.isEmpty() || QFile::encodeName(target.fileName()).size() > NAME_MAX) return;
    if (target.exists() && (ifTaken == IfTaken::refuse || !target.isFile())) {
        failure_ = Result::taken;
        return;
    }
    removeLeftovers(target.path());
    file_.setFileName(target.path() + u'/' + hiddenStart + QUuid::createUuid().toString(QUuid::Id128));
    const std::lock_guard lock(lockingMutex);
    if (file_.open(QIODevice::WriteOnly | QIODevice::NewOnly | QIODevice::Unbuffered)) flock(file_.handle(), LOCK_EX);
}

IncomingFile::~IncomingFile() {
    if (isOpen()) discard();
}

void IncomingFile::showInList(const QString& name, qint64 desiredLength) {
    listed_ = isOpen();
    if (listed_) WIFIUploadRecord::notifyWIFIUpload(name, file_.fileName(), desiredLength);
}

bool IncomingFile::write(QByteArrayView bytes) {
    if (isOpen() && file_.write(bytes.data(), bytes.size()) != bytes.size())
        discard(errno == ENOSPC || errno == EDQUOT ? localized("There is no room left on this disk.") : QString());
    return isOpen();
}

IncomingFile::Result IncomingFile::finish() {
    if (!isOpen()) return failure_;
    const QByteArray from = QFile::encodeName(file_.fileName()), to = QFile::encodeName(path_);
    const auto takeName = [&] {
        // Some file systems tell of a failed write only when a handle is closed.
        if (close(dup(file_.handle())) != 0) return false;
        if (FileOperations::moveBytes(from, to)) return true;
        // The old file goes only for one that a power cut can't take.
        return errno == EEXIST && ifTaken_ == IfTaken::replace && fdatasync(file_.handle()) == 0 &&
               rename(from.constData(), to.constData()) == 0;
    };
    if (!takeName()) {
        const bool isTaken = errno == EEXIST;  // since it began
        if (isTaken) failure_ = Result::taken;
        discard(isTaken ? localized("This name is taken. Rename or delete the other file first.") : QString());
        return failure_;
    }
    if (listed_) WIFIUploadRecord::arrived(file_.fileName(), path_, file_.pos());
    file_.close();
    return Result::stored;
}

void IncomingFile::discard(const QString& why) {
    file_.close();
    QFile::remove(file_.fileName());  // first, since the record needs room on the disk too
    if (listed_) WIFIUploadRecord::failed(file_.fileName(), why);
}

void IncomingFile::removeLeftovers(const QString& folder) {
    const QDir place(folder);
    for (const QString& name :
         place.entryList({QString(hiddenStart) + u'*'}, QDir::Files | QDir::Hidden, QDir::Unsorted)) {
        QFile file(place.filePath(name));
        std::unique_lock lock(lockingMutex);
        const bool isLeft =
            file.open(QIODevice::ReadWrite | QIODevice::ExistingOnly) && flock(file.handle(), LOCK_EX | LOCK_NB) == 0;
        lock.unlock();
        if (isLeft) file.remove();
    }
}
