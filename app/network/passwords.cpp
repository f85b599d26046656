/*
 * Puts password changes in a map at once and writes them to the credential store in the
 * background. find() looks in the map first, so it sees a change before the store has it. A change
 * stays there until write() has stored that very value.
 */
#include "app/network/passwords.h"

#include <QMap>
#include <QStringList>
#include <mutex>

#include "platform/foundation/background.h"

namespace {

// write() takes writingMutex first and holds it during the slow store call, but lets go of
// changesMutex, so that keep() and forget() needn't wait.
std::mutex changesMutex, writingMutex;
// No value stands for a removal. The map is never destroyed, so a write during the program's end
// still finds it.
auto& changes = *new QMap<QStringList, std::optional<QString>>;  // that haven't reached the store yet

QStringList keyOf(const Credentials::Account& account) {
    return {account.scheme, account.host, account.user};
}

// Writes the newest change, so the order in which these run doesn't matter.
void write(const Credentials::Account& account) {
    const std::lock_guard writing(writingMutex);
    std::unique_lock lock(changesMutex);
    if (!changes.contains(keyOf(account))) return;
    const std::optional<QString> password = changes.value(keyOf(account));
    lock.unlock();
    password ? Credentials::setPassword(account, *password) : Credentials::remove(account);
    lock.lock();
    // If "b" was kept while "a" was being stored, "b" stays for its own write.
    if (changes.value(keyOf(account)) == password) changes.remove(keyOf(account));
}

void change(const Credentials::Account& account, const std::optional<QString>& password) {
    const std::lock_guard lock(changesMutex);
    changes.insert(keyOf(account), password);
    runInBackground([account] { write(account); });
}

}  // namespace

void Passwords::keep(const Credentials::Account& account, const QString& password) {
    change(account, password);
}

void Passwords::forget(const Credentials::Account& account) {
    change(account, std::nullopt);
}

std::optional<QString> Passwords::find(const Credentials::Account& account) {
    {
        const std::lock_guard lock(changesMutex);
        // A removal that is still waiting gives no password here, though the store may still have
        // the old one.
        if (changes.contains(keyOf(account))) return changes.value(keyOf(account));
    }
    return Credentials::password(account);
}
