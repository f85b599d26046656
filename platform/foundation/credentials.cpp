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
    const Attributes attributes = attributesOf(account);
    const QString label = QStringLiteral("Vesmira: %1://%2@%3").arg(account.scheme, account.user, account.host);
    const bool isKept = SecretService::store(attributes, label, password);
    {
        const std::lock_guard lock(credentials_mutex);
        forget(attributes);
        if (!isKept) remembered.emplace_back(attributes, password);
    }
    if (!isKept) NotificationCenter::defaultCenter().post(notKept);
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
