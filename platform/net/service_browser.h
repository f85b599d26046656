#pragma once

#include <QDBusServiceWatcher>
#include <QHostAddress>
#include <QMap>
#include <QObject>

class QDBusMessage;

// Watches the local network for services of one type (Bonjour), for as long as it lives. It asks the Avahi daemon and
// never waits for it; while none runs, none is found. Main thread.
class ServiceBrowser : public QObject {
    Q_OBJECT
  public:
    struct Service {
        QString name;
        QHostAddress address;  // IPv4
        quint16 port = 0;
        QMap<QString, QString> text;  // its TXT record
        bool operator==(const Service&) const = default;
    };

    explicit ServiceBrowser(const QString& type, QObject* parent = nullptr);  // such as "_smb._tcp"
    ~ServiceBrowser() override;

    // Those whose address is known, each name once, in the order in which they were found.
    QList<Service> services() const;

  signals:
    void changed();

  private slots:
    void itemNew(int interface, int protocol, const QString& name, const QString& type, const QString& domain);
    void itemRemove(int interface, int protocol, const QString& name);
    void found(const QDBusMessage& signal);

  private:
    struct Sighting {  // a service is seen once on each interface that leads to it
        int interface;
        Service service;
        QString resolver;  // the daemon's object that tells its address, and again whenever that changes
    };

    void prepare();
    void start(const QString& path);
    void resolve(int interface, const QString& name, const QString& resolver);

    const QString type_;
    QDBusServiceWatcher daemon_;
    bool isPreparing_ = false;
    QString path_;  // of the daemon's browser
    QList<Sighting> sightings_;
};
