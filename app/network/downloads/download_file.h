#pragma once

#include <QDateTime>
#include <QFile>
#include <functional>

#include "platform/failures/failure.h"

// The local end of a download, as its transport sees it. Once a call has answered false, the transport just returns:
// the queue knows why.
class DownloadFile {
  public:
    using Began = std::function<void(qint64 total, const QString& name)>;
    // Opens the file, or makes it. failure() tells if it couldn't.
    DownloadFile(const QString& path, Began began);

    qint64 size() const { return size_; }  // at first: where to go on
    QDateTime lastWritten() const { return file_.fileTime(QFile::FileModificationTime); }

    // The server is about to send the file from byte `from` on: size(), or 0 to start anew. `total` is the whole file's
    // length, below 0 when unknown. A new download is renamed if the server has a better name for it.
    bool begin(qint64 from, qint64 total, const QString& name = {});
    // The same from size() on, unless the file is no longer as long as it was when the first bytes came.
    bool goOn(qint64 formerTotal, qint64 total);
    bool write(const char* bytes, qint64 count);
    bool failAsChanged();  // the server has another file now

    // For the queue: after a transport has ended without a failure of its own. Empty when the file is whole.
    Failure finish();
    const Failure& failure() const { return failure_; }

  private:
    bool fail(int error);

    QFile file_;
    const Began began_;
    qint64 size_ = 0;
    std::optional<qint64> total_;  // from begin() on
    Failure failure_;
};

// Makes an empty file for a name from outside and gives its full path: "film(1).avi" if "film.avi" is there or
// `isTaken`. Empty when nothing can be written to this folder of the library.
QString makeFreeFile(const QString& folder, const QString& name,
                     const std::function<bool(const QString& path)>& isTaken);
// The folder that a setting such as "DownloadPath" names, made if need be; the library itself if it can't be used.
QString downloadFolder(const char* setting);
