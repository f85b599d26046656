#pragma once

#include <QDateTime>
#include <QFile>
#include <functional>

#include "app/network/downloads/download_record.h"
#include "app/network/downloads/kept_room.h"

// The local end of a download, as its transport sees it: the half file that is there, or one that appears with its
// first bytes, so that a download which never begins leaves nothing. Once a call has answered false, the transport just
// returns: the queue knows why. Any one thread at a time.
class DownloadFile {
  public:
    // The server has agreed, or, with a `key` as in `filePath` and its `disk`, a new file has appeared.
    using News = std::function<void(qint64 total, const QString& key, const QString& disk)>;
    // failure() tells if the half file can't be used.
    DownloadFile(const DownloadRecord& row, News news);

    qint64 size() const { return size_; }  // at first: where to go on
    QDateTime lastWritten() const { return file_.fileTime(QFile::FileModificationTime); }

    bool beginsWith(QByteArrayView bytes) const;  // as far as it is here

    // The server is about to send the file from byte `from` on: size(), or 0 to start anew. `total` is the whole file's
    // length, below 0 when unknown. A new download takes the name that the server has for it, if that is better.
    bool begin(qint64 from, qint64 total, const QString& name = {});
    // The same from size() on, unless the file is no longer as long as it was when the first bytes came.
    bool goOn(qint64 formerTotal, qint64 total);
    bool write(const char* bytes, qint64 count);
    bool failAsChanged();  // the server has another file now

    // For the queue. All its bytes have come, whether its server has said so or not.
    bool isWhole() const { return failure_.empty() && size_ > 0 && total_ == size_; }
    // After a transport has ended, with what it has answered. None when the file is whole.
    Failure finish(const Failure& ofServer = {});
    const Failure& failure() const { return failure_; }
    void discard();  // from the disk, wherever it is by now

  private:
    bool isThere() const { return file_.isOpen(); }
    bool make();
    bool fitsInto(const QString& folder);
    void giveRoomBack();
    bool fail(int error);

    QString key_;
    const News news_;
    QFile file_;
    qint64 size_ = 0;
    std::optional<qint64> total_;  // from begin() on, or if all was there before
    Failure failure_;
    KeptRoom room_;
};

// "film(1).avi" for "film.avi".
QString numbered(const QString& path, int number);
