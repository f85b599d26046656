#pragma once

#include <QObject>
#include <QString>
#include <QVariantMap>
#include <functional>

struct Notification {
    QString name;
    QVariantMap userInfo;
};

// Notices by name, for whoever wants to know. Handlers run one after the other on the poster's thread, before post()
// returns; one that touches a screen hands over to MainThread itself.
//
// An observer is known by its owner, any address. After removeObserver() has returned, none of its handlers runs or
// will run, whatever the thread (but a handler may remove its own owner). Remove observers before they die.
class NotificationCenter {
  public:
    using Handler = std::function<void(const Notification&)>;

    static NotificationCenter& defaultCenter();

    void addObserver(const void* owner, const QString& name, Handler handler);
    void addObserver(QObject* owner, const QString& name, Handler handler);  // a test build ends if it dies before
    void removeObserver(const void* owner);
    void removeObserver(const void* owner, const QString& name);
    void post(const QString& name, const QVariantMap& userInfo = {});

  private:
    NotificationCenter() = default;
    void remove(const std::function<bool(const void* owner, const QString& name)>& which);
};
