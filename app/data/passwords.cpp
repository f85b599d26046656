#include "app/data/passwords.h"

#include <QMap>
#include <QSet>
#include <QStringList>
#include <QUrl>
#include <mutex>

#include "platform/foundation/address.h"
#include "platform/foundation/background.h"

namespace {

std::mutex changesMutex, writingMutex;
auto& refused = *new QMap<QStringList, QSet<QString>>;           // for these files; an empty name stands for all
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
    if (changes.value(keyOf(account)) == password) changes.remove(keyOf(account));
}

void change(const Credentials::Account& account, const std::optional<QString>& password) {
    const std::lock_guard lock(changesMutex);
    refused.remove(keyOf(account));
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
        if (changes.contains(keyOf(account))) return changes.value(keyOf(account));
    }
    return Credentials::password(account);
}

void Passwords::noteRefusal(const Credentials::Account& account, const QString& file) {
    const std::lock_guard lock(changesMutex);
    refused[keyOf(account)].insert(file);
}

bool Passwords::isRefused(const Credentials::Account& account, const QString& file) {
    const std::lock_guard lock(changesMutex);
    const QSet<QString> files = refused.value(keyOf(account));
    return files.contains(QString()) || files.contains(file);
}

void Passwords::answerRefusal(const Credentials::Account& account, const QString& typed) {
    if (!typed.isEmpty()) return keep(account, typed);
    const std::lock_guard lock(changesMutex);
    refused.remove(keyOf(account));
}

Credentials::Account Passwords::accountOf(const QString& address) {
    const QUrl server(withoutPassword(address).section(u'/', 0, 2));  // the rest needn't be escaped
    const QString port = server.port() < 0 ? QString() : u':' + QString::number(server.port());
    return {server.scheme(), server.host() + port, server.userName()};
}

QString Passwords::writtenIn(const QString& address) {
    const QString bare = withoutPassword(address);
    if (bare == address) return {};
    return address.mid(address.indexOf(u':', address.indexOf("://") + 3) + 1, address.size() - bare.size() - 1);
}

bool Passwords::isMissingIn(const QString& address) {
    const Credentials::Account account = accountOf(address);
    return QStringList{"smb", "ftp", "http", "https"}.contains(account.scheme) && !account.user.isEmpty() &&
           writtenIn(address).isEmpty();
}

QString Passwords::takeFrom(const QString& address) {
    const QString password = writtenIn(address);
    if (!password.isEmpty()) keep(accountOf(address), QUrl::fromPercentEncoding(password.toUtf8()));
    return withoutPassword(address);
}

void Passwords::putInto(const QString& address, QObject* owner, std::function<void(const QString& address)> take) {
    const Credentials::Account account = accountOf(address);
    if (account.user.isEmpty() || address != withoutPassword(address)) return take(address);
    const auto complete = [address, account] {
        const std::optional<QString> password = find(account);
        if (!password || isRefused(account)) return address;
        const qsizetype endOfUser = address.section(u'/', 0, 2).lastIndexOf(u'@');
        return QString(address).insert(endOfUser, u':' + QString::fromLatin1(QUrl::toPercentEncoding(*password)));
    };
    runInBackground(owner, complete, take);
}
