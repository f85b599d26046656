#pragma once

#include <QList>
#include <QString>

// One upload that has begun since the transfer list was opened. Any thread.
struct UploadRecord {
    enum Status { stopped = 0, receiving = 2, completed = 3 };

    QString name;             // as the client sent it
    QString path;             // where its bytes are now
    qint64 expectedSize = 0;  // 0 while unknown
    int status = receiving;   // stays so when the file has arrived
    QString failure;          // localized; empty unless more is known than that it didn't arrive

    static constexpr char uploadChangedNotice[] =
        "NewWIFIUploadFile";  // posted on the main thread after each of the next three
    static void uploadBegan(const QString& name, const QString& localPath, qint64 expectedSize);
    static void arrived(const QString& localPath, const QString& finalPath, qint64 length);
    static void failed(const QString& localPath, const QString& failure);

    static QString storePath();
    static QList<UploadRecord> all();  // oldest first
    static void stopAll();             // but the completed ones
    static void removeAll();
};
