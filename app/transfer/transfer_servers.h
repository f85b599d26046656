#pragma once

#include <QDBusServiceWatcher>
#include <QObject>

// The HTTP and the FTP server of Wi-Fi transfer, from start() until stop() or the end of this object. There is one pair
// in the process, which goes to whoever started it last. Main thread; starting and stopping happen in the background.
class TransferServers : public QObject {
    Q_OBJECT
  public:
    static constexpr quint16 usualHttpPort = 55555, ftpPort = 2121;

    struct Endpoints {  // 0 for a server that couldn't listen
        quint16 http = 0, ftp = 0;
        QString bonjourHost;  // where Bonjour finds them; empty if that isn't known
    };

    // At launch: what half an upload left in the library when the last run was killed. It is hidden, but may be large.
    static void removeLeftovers();

    TransferServers();
    ~TransferServers() override;

    void start(quint16 httpPort);  // 0 lets the system choose; those that run are stopped first
    void stop();
    const QString& ftpPassword() const { return ftpPassword_; }  // empty until it is known
    void changeFtpPassword();                                    // counts from the next start()

  signals:
    void started(TransferServers::Endpoints endpoints);  // and again when the FTP server follows

  private:
    void startFtp();

    QString ftpPassword_;
    QDBusServiceWatcher announcer_;
    int turn_ = -1;
};
