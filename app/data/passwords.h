#pragma once

#include <QObject>
#include <functional>

#include "platform/foundation/credentials.h"

// The credential store for screens, which mustn't wait for it: a change counts at once and is stored in the background.
namespace Passwords {

void keep(const Credentials::Account& account, const QString& password);
void forget(const Credentials::Account& account);
// The desktop may first ask its user: not on the main thread.
std::optional<QString> find(const Credentials::Account& account);

// Many refusals in a row shut the whole device out. So whoever was refused notes it, on any thread, and the user is
// asked for the password instead of sending it once more, until one is kept again. Some servers don't tell a wrong
// password from a forbidden file: then it is refused for this `file` alone.
void noteRefusal(const Credentials::Account& account, const QString& file = {});
bool isRefused(const Credentials::Account& account, const QString& file = {});
// What somebody has typed then. Nothing stands for the one that is kept: it may have been the server's mistake.
void answerRefusal(const Credentials::Account& account, const QString& typed);

Credentials::Account accountOf(const QString& address);
QString writtenIn(const QString& address);  // letter for letter; empty when it has none
bool isMissingIn(const QString& address);   // it names a user of a server, whose password is to be found
// Keeps the password of an address, if it has one, and gives the address without it.
QString takeFrom(const QString& address);
// Hands the address to `take` with the password that was kept for its user, unless `owner` has gone meanwhile.
void putInto(const QString& address, QObject* owner, std::function<void(const QString& address)> take);

}  // namespace Passwords
