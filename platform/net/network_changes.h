#pragma once

#include <QHostAddress>
#include <QObject>
#include <QSocketNotifier>
#include <QTimer>
#include <memory>

// For whoever waits for a server that has gone away. While one of these lives, it tells when the server may be in reach
// again: this device has got another address, or has woken up. Main thread.
class NetworkChanges : public QObject {
    Q_OBJECT
  public:
    NetworkChanges();
    ~NetworkChanges() override;

  signals:
    void changed();

  private slots:
    void prepareForSleep(bool begins);

  private:
    void readNews();

    const int news_;
    std::unique_ptr<QSocketNotifier> notifier_;
    QList<QHostAddress> addresses_;
    QTimer settled_;
};
