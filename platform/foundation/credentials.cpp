#include "platform/foundation/credentials.h"

#include <QHash>
#include <mutex>

namespace {

std::mutex mutex;
auto& remembered = *new QHash<QString, QString>;

QString keyOf(const Credentials::Account& account) {
    return account.scheme + u'\n' + account.host + u'\n' + account.user;
}

}  // namespace

namespace Credentials {

std::optional<QString> password(const Account& account) {
    const std::lock_guard lock(mutex);
    const auto found = remembered.constFind(keyOf(account));
    return found == remembered.cend() ? std::nullopt : std::optional(*found);
}

void setPassword(const Account& account, const QString& password) {
    const std::lock_guard lock(mutex);
    remembered.insert(keyOf(account), password);
}

void remove(const Account& account) {
    const std::lock_guard lock(mutex);
    remembered.remove(keyOf(account));
}

bool areKept() {
    return false;
}

}  // namespace Credentials
