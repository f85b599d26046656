#pragma once

#include <QFile>

#include "platform/failures/failure.h"

// A file on its way into the library. It grows under a hidden name beside its place, and takes its own only when it is
// whole; otherwise it goes with this object, or as soon as a write fails. Any thread.
class IncomingFile {
  public:
    enum class IfTaken { refuse, replace };
    enum class Result { stored = 1, taken = 2, failed = 3 };  // as the transfer page is told

    IncomingFile(const QString& wanted, IfTaken ifTaken);  // an empty path fails
    ~IncomingFile();

    bool isOpen() const { return file_.isOpen(); }
    void showInList(const QString& name, qint64 expectedSize);
    bool write(QByteArrayView bytes);
    Result finish();  // once
    void giveUp();
    bool isTooLarge() const { return isTooLarge_; }  // for this disk

    // Whether something else has this name. Such a file is refused when it comes, but its sender may rather ask before.
    static bool isTaken(const QString& wanted);
    // What was left in this folder when we were ended in the middle of an upload.
    static void removeLeftovers(const QString& folder);

  private:
    void discard(const Failure& ofDisk = {}, const QString& why = {});

    const QString path_;
    const IfTaken ifTaken_;
    int folder_ = -1;
    QByteArray place_;  // on the disk
    QFile file_;
    QString listedPath_;  // of the growing file
    Result failure_ = Result::failed;
    bool isTooLarge_ = false;
};
