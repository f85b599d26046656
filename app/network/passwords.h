#pragma once

#include "platform/foundation/credentials.h"

// The credential store for screens, which mustn't wait for it: a change counts at once and is stored in the background.
namespace Passwords {

void keep(const Credentials::Account& account, const QString& password);
void forget(const Credentials::Account& account);
// The desktop may first ask its user: not on the main thread.
std::optional<QString> find(const Credentials::Account& account);

}  // namespace Passwords
