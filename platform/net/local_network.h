#pragma once

#include <QHostAddress>
#include <QList>

// How this device is connected. Any thread.
namespace LocalNetwork {

struct Address {
    QHostAddress ip;
    QHostAddress broadcast;  // null on tunnels
};

// The IPv4 addresses at which others can reach us now, the likeliest first: Wi-Fi, cables, then bridges and tunnels.
// Empty without a network.
QList<Address> addresses();

// Looks in the background, then posts `addressesResolved` on the main thread. Its "en0" is the likeliest address as
// text and "en1" the next, whatever this system calls their interfaces; each is missing when there is none.
void resolveAddresses();
inline constexpr char addressesResolved[] = "LocalhostAdressesResolved";

// Whether there is a route to this host; nothing is sent to it. A name is looked up first, which can take seconds: not
// for the main thread.
bool isReachable(const QString& host);

}  // namespace LocalNetwork
