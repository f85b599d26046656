#pragma once

#include <QObject>
#include <QSocketNotifier>
#include <QTimer>

// Tells that somebody is writing files in a folder, which a QFileSystemWatcher doesn't hear of: at most once a second,
// and once more when all is written. Main thread.
class GrowthWatcher : public QObject {
    Q_OBJECT
  public:
    explicit GrowthWatcher(QObject* parent = nullptr);
    ~GrowthWatcher() override;

    void watch(const QByteArray& folder);  // by its path on the disk; no longer the one before

  signals:
    void grown();

  private:
    bool takeNews();

    const int handle_;
    int folder_ = -1;
    QSocketNotifier notifier_;
    QTimer pause_;
};
