/*
 * Lists this device's IPv4 addresses by how likely others can reach them, and asks the system
 * whether a host has a route. addresses() sorts by Rank, and resolveAddresses() runs it in the
 * background and posts the first two. isReachable() stands apart: it looks a name up and tries the
 * results until one is routed.
 */
#include "platform/net/local_network.h"

#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QFileInfo>
#include <QNetworkInterface>
#include <QUrl>
#include <map>

#include "platform/foundation/background.h"
#include "platform/foundation/notification_center.h"

namespace {

// The order matters: it is the order in which addresses() returns them.
enum class Rank { wifi, cable, software, selfAssigned, tunnel };

Rank rankOf(const QNetworkInterface& interface, const QHostAddress& ip) {
    // Asked first, so a tunnel stays last whatever its address looks like.
    if (interface.flags() & QNetworkInterface::IsPointToPoint) return Rank::tunnel;
    if (ip.isLinkLocal()) return Rank::selfAssigned;
    if (interface.type() == QNetworkInterface::Wifi) return Rank::wifi;
    // The bridges of containers call themselves Ethernet too, but have no hardware.
    return QFileInfo::exists("/sys/class/net/" + interface.name() + "/device") ? Rank::cable : Rank::software;
}

// Connecting a datagram socket only asks the routing table.
bool hasRoute(const addrinfo& address) {
    const int probe = socket(address.ai_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (probe < 0) return false;
    const bool routed = connect(probe, address.ai_addr, address.ai_addrlen) == 0;
    close(probe);
    return routed;
}

}  // namespace

namespace LocalNetwork {

QList<Address> addresses() {
    // Sorted by rank; addresses of equal rank keep the order in which they were inserted.
    std::multimap<Rank, Address> ranked;
    for (const QNetworkInterface& interface : QNetworkInterface::allInterfaces()) {
        if (!(interface.flags() & QNetworkInterface::IsRunning) || interface.flags() & QNetworkInterface::IsLoopBack)
            continue;
        for (const QNetworkAddressEntry& entry : interface.addressEntries()) {
            if (entry.ip().protocol() != QAbstractSocket::IPv4Protocol) continue;
            ranked.insert({rankOf(interface, entry.ip()), {entry.ip(), entry.broadcast()}});
        }
    }
    QList<Address> found;
    for (const auto& [rank, address] : ranked) found.append(address);
    return found;
}

void resolveAddresses() {
    runInBackground(qApp, &addresses, [](const QList<Address>& found) {
        QVariantMap texts;
        // The map is empty only for the first address, which thus becomes "en0".
        for (const Address& address : found.mid(0, 2))
            texts.insert(texts.isEmpty() ? "en0" : "en1", address.ip.toString());
        NotificationCenter::defaultCenter().post(addressesResolved, texts);
    });
}

bool isReachable(const QString& host) {
    // Numeric addresses are passed on as they are. Names are put into their ASCII form, which is
    // empty for an invalid one and refused below.
    const QByteArray name = QHostAddress(host).isNull() ? QUrl::toAce(host) : host.toLatin1();
    // With one socket type, no address is listed again for each of the others.
    const addrinfo wanted{.ai_socktype = SOCK_DGRAM};
    addrinfo* found = nullptr;
    if (name.isEmpty() || getaddrinfo(name.constData(), "80", &wanted, &found) != 0) return false;
    bool routed = false;
    for (const addrinfo* address = found; address && !routed; address = address->ai_next) routed = hasRoute(*address);
    freeaddrinfo(found);
    return routed;
}

}  // namespace LocalNetwork
