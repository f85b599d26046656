/*
 * Tells when a lost server is worth another try, from two sources: the kernel's messages about
 * addresses, and the system's signal after sleep. Both only start settled_, whose end emits
 * changed(). Starting it again begins the second anew, so a burst of news gives one signal.
 */
#include "platform/net/network_changes.h"

#include <linux/rtnetlink.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QDBusConnection>
#include <QNetworkInterface>
#include <algorithm>

namespace {

// Routes and name servers follow an address after a moment.
constexpr std::chrono::seconds settling(1);

int openNews() {
    // Must not block: readNews() reads until nothing is left.
    const int news = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
    sockaddr_nl wanted{};
    wanted.nl_family = AF_NETLINK;
    wanted.nl_groups = RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR;
    if (news >= 0) bind(news, reinterpret_cast<const sockaddr*>(&wanted), sizeof wanted);
    return news;
}

}  // namespace

NetworkChanges::NetworkChanges() : news_(openNews()), addresses_(QNetworkInterface::allAddresses()) {
    settled_.setSingleShot(true);
    connect(&settled_, &QTimer::timeout, this, &NetworkChanges::changed);
    if (news_ >= 0) {
        notifier_ = std::make_unique<QSocketNotifier>(news_, QSocketNotifier::Read);
        connect(notifier_.get(), &QSocketNotifier::activated, this, &NetworkChanges::readNews);
    }
    QDBusConnection::systemBus().connect({}, "/org/freedesktop/login1", "org.freedesktop.login1.Manager",
                                         "PrepareForSleep", this, SLOT(prepareForSleep(bool)));
}

NetworkChanges::~NetworkChanges() {
    // The notifier watches the descriptor, so it goes before that is closed.
    notifier_.reset();
    if (news_ >= 0) close(news_);
}

void NetworkChanges::prepareForSleep(bool begins) {
    // After waking, even if the addresses are the same.
    if (!begins) settled_.start(settling);
}

// Routers have the same addresses confirmed every few minutes, which is no news.
void NetworkChanges::readNews() {
    char message[8192];
    while (recv(news_, message, sizeof message, 0) > 0) continue;
    // The messages only say that something happened; the lists are compared instead. A lost
    // address is no news, but it is forgotten, so its return is.
    const QList<QHostAddress> before = std::exchange(addresses_, QNetworkInterface::allAddresses());
    const bool isNew =
        std::ranges::any_of(addresses_, [&](const QHostAddress& address) { return !before.contains(address); });
    if (isNew) settled_.start(settling);
}
