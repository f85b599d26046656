#include "app/network/dropbox/dropbox_accounts.h"

#include "app/data/passwords.h"
#include "app/data/settings_store.h"

namespace DropboxAccounts {
namespace {

constexpr char host[] = "dropbox.com";

Credentials::Account accountOf(const QString& uid) {
    return {"dropbox", host, uid};
}

}  // namespace

DropboxClient::Application application() {
    return {SettingsStore::text("DropboxAppKey").trimmed(), SettingsStore::text("DropboxServer")};
}

void keep(const QString& uid, const QString& refreshToken) {
    Passwords::keep(accountOf(uid), refreshToken);
}

void unlink(const QString& uid) {
    Passwords::forget(accountOf(uid));
}

DropboxClient clientOf(const QString& uid, std::stop_token stop) {
    return {application(), Passwords::find(accountOf(uid)).value_or(QString()), stop};
}

}  // namespace DropboxAccounts
