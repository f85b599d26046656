#pragma once

#include <QString>
#include <chrono>

// Tells the local network of a service of ours (Bonjour), under this device's name, for as long as it lives. Nothing
// happens where no Avahi daemon runs, and one that is started later has to be told anew. Waits for the daemon: not for
// the main thread.
class ServiceAnnouncement {
  public:
    static constexpr char daemon[] = "org.freedesktop.Avahi";  // on the system bus

    // Of a type such as "_http._tcp.". It isn't told of by a daemon that lets one of our questions wait for longer.
    ServiceAnnouncement(const QString& type, quint16 port, std::chrono::milliseconds patience);
    ~ServiceAnnouncement();
    ServiceAnnouncement(const ServiceAnnouncement&) = delete;
    ServiceAnnouncement& operator=(const ServiceAnnouncement&) = delete;

    // This device's address there, such as "phone.local"; another one may have taken the name that the system knows.
    // Empty without a daemon.
    const QString& host() const { return host_; }

  private:
    QString group_;  // the daemon's object for it
    QString host_;
};
