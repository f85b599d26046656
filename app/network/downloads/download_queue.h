#pragma once

#include <QObject>
#include <QPointer>
#include <QTimer>
#include <list>
#include <memory>

#include "app/library/files/path_records.h"
#include "app/network/downloads/download_list_store.h"
#include "app/network/downloads/transports.h"

class Alert;
class NetworkChanges;

// Runs the downloads of every kind, and alone changes their list. At most one transfer writes to a file: a row that is
// resumed waits until its old transfer has ended. Rows follow their files when those are moved or renamed. Trouble that
// may pass has the server asked again, later and later, for a day. Any other stops the row and is told in an alert,
// which asks for the password if that was refused. "NewDownloadFile" is posted at each change. Main thread; rows are
// named by their `filePath`.
class DownloadQueue : public QObject {
    Q_OBJECT
  public:
    static constexpr int transfersOfOneKind = 20;  // further rows wait

    explicit DownloadQueue(Transports transports = allTransports());
    ~DownloadQueue() override;  // ends all transfers; their rows are stopped at the next start

    static DownloadQueue& shared();  // the newest that lives; the application has one

    const QList<DownloadRecord>& rows() const { return store_.rows(); }
    const DownloadRecord* find(const QString& filePath) const { return store_.find(filePath); }
    bool isIdle() const { return transfers_.empty(); }

    void look() { store_.look(); }  // whether there is a list now

    // Gives the new row's key. That changes when its file can't have this name, or the server knows a better one.
    QString add(const DownloadRequest& request);
    void pause(const QString& filePath);
    void resume(const QString& filePath);  // one that waits for its server: at once
    void remove(const QString& filePath);  // with its file, unless that is complete
    void clearCompleted();
    // What disks have told of the files. One that is all there is complete, though its server never said so.
    void noteSizes(const QHash<QString, qint64>& sizes);

  private:
    struct Transfer;

    void deleteFile(const std::function<void()>& work);
    void follow(const PathRecords::Places& places);
    void rename(QString from, const QString& to);
    bool isUnderWay(const QString& filePath) const;
    void startWaiting();
    void start(const DownloadRecord& row);
    void stop(const QString& filePath);
    void began(Transfer& transfer, qint64 total, const QString& newKey, const QString& disk);
    enum class Came { never, before, more };  // bytes of a file
    bool mustWait(const Transfer& transfer, const Failure& failure);
    void ended(Transfer& transfer, const Failure& failure, Came came);
    bool awaitServer(const QString& filePath, const Failure& failure, Came came);
    void networkChanged();
    void tell(const DownloadRecord& row);
    void askForPassword(const QString& title, const DownloadRecord& row);

    const Transports transports_;
    DownloadQueue* const previous_;
    DownloadListStore store_;
    std::list<Transfer> transfers_;          // also those that were stopped and haven't ended yet
    QMap<QString, qsizetype> mostOfServer_;  // at a time, of servers that have refused more
    QTimer retry_;
    std::unique_ptr<NetworkChanges> networkChanges_;  // once a server has been away
    QPointer<Alert> alert_;
};
