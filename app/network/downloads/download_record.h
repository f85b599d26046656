#pragma once

#include <QDeadlineTimer>
#include <QVariantMap>

#include "platform/failures/failure.h"
#include "platform/net/patience.h"

enum DownloadStatus { DownloadStopped, DownloadQueued, DownloadRunning, DownloadCompleted };

// A row of the download list. How far it has come is the size of its file, which is there from its first bytes on.
struct DownloadRecord {
    QString downloadType;      // "SMB", "FTP", "HTTP" or "Dropbox"
    QString fileURL;           // as its transport wants it; never with a password
    qint64 expectedSize = -1;  // below 0 when unknown
    QString remoteUsername;    // unless the address names the user
    QString remoteHost;        // of Dropbox: the account
    QString page;              // of the web, without its query, that led to the file
    QString userAgent;         // of the web browser that led to the file
    QString filePath;          // the row's key: below the library, such as "/Films/One.mkv"
    bool hasFile = false;      // else somebody else may have one of that name
    QString wantedName;        // for a file that is still to be made, where another row has that in its key
    QString disk;              // that holds the file (see Disks)
    DownloadStatus status = DownloadQueued;
    QVariantMap otherKeys;     // stored as they are
    Failure failure;           // why it stopped or waits for its server; not stored
    Patience patience;         // with its server, since more of it has come; not stored
    QDeadlineTimer pause;      // until the next attempt; not stored
    bool mayBeginAnew = true;  // nobody has tried since the user asked; a file that is deleted later is wanted no more

    // The full path; empty when there is none, or when that would lie outside what the library shows.
    QString localFile() const;
    // What it is called.
    QString name() const { return wantedName.isEmpty() ? filePath.section(u'/', -1) : wantedName; }
};

struct DownloadRequest {
    DownloadRecord record;  // the queue fills in its path and status
    QString name;           // as the server has it; the queue makes it safe and free
    QString password;       // goes to the credential store
    const char* folderSetting = "DownloadPath";
};
