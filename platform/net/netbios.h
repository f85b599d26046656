#pragma once

#include <QHostAddress>
#include <QMap>
#include <optional>
#include <stop_token>

// Finds SMB servers by the name service of NetBIOS, asking all hosts at once. Today's servers don't tell browse masters
// of themselves, so each one is asked for its own name. Both calls wait, for less than a second: not on the main
// thread.
namespace NetBios {

inline constexpr int mostServers = 32;

// The names of the file servers on the local networks, in the order of their answers. Each byte of a name is one
// character, whatever it means in its code page.
QStringList findHosts(std::stop_token stop);
// The addresses of these names. One that doesn't answer any of 11 queries is left out.
QMap<QString, QHostAddress> findAddresses(const QStringList& names, std::stop_token stop);

// For tests, before any search: asks there, instead of everybody on every network.
void limitTo(const std::optional<QList<QHostAddress>>& addresses);

}  // namespace NetBios
