#include "platform/foundation/credentials.h"

#include <mutex>
#include <vector>

#include "platform/foundation/notification_center.h"
#include "platform/foundation/secret_service.h"

namespace {

using Attributes = SecretService::Attributes;

std::mutex credentials_mutex;
// What the desktop doesn't keep for us.
auto& remembered = *new std::vector<std::pair<Attributes, QString>>;

void forget(const Attributes& attributes) {
    std::erase_if(remembered, [&](const auto& entry) { return entry.first == attributes; });
}

Attributes attributesOf(const Credentials::Account& account) {
    return {{"xdg:schema", "org.vesmira.Server"},
            {"scheme", account.scheme},
            {"host", account.host},
            {"user", account.user}};
}

// False when it will be forgotten.
bool storePassword(const Credentials::Account& account, const QString& password, bool mayMakeKeyring) {
    const Attributes attributes = attributesOf(account);
    const QString label = QStringLiteral("Vesmira: %1://%2@%3").arg(account.scheme, account.user, account.host);
    const bool kept = SecretService::store(attributes, label, password, mayMakeKeyring);
    const std::lock_guard lock(credentials_mutex);
    forget(attributes);
    if (!kept) remembered.emplace_back(attributes, password);
    return kept;
}

}  // namespace

namespace Credentials {

std::optional<QString> password(const Account& account) {
    const Attributes attributes = attributesOf(account);
    {
        const std::lock_guard lock(credentials_mutex);
        for (const auto& [whose, password] : remembered) {
            if (whose == attributes) return password;
        }
    }
    return SecretService::secret(attributes);
}

void setPassword(const Account& account, const QString& password) {
    if (!storePassword(account, password, true)) NotificationCenter::defaultCenter().post(notKept);
}

bool keepQuietly(const Account& account, const QString& password) {
    return storePassword(account, password, false);
}

void remove(const Account& account) {
    const Attributes attributes = attributesOf(account);
    SecretService::remove(attributes);
    const std::lock_guard lock(credentials_mutex);
    forget(attributes);
}

bool areKept() {
    return SecretService::isThere();
}

}  // namespace Credentials
