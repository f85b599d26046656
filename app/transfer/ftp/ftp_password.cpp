#include "app/transfer/ftp/ftp_password.h"

#include <QFile>
#include <QRandomGenerator>

#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "platform/foundation/credentials.h"

namespace {

constexpr char formerSetting[] = "FtpServerPassword";  // in a file that everybody on this device can read

Credentials::Account keyringAccount() {
    return {.scheme = "ftp", .host = "localhost", .user = "Wi-Fi"};
}

QString ownFile() {
    return LibraryFiles::storeFile(".FtpPassword");
}

}  // namespace

QString FtpPassword::made() {
    return QString::number(QRandomGenerator::system()->bounded(1'000'000)).rightJustified(6, u'0');
}

QString FtpPassword::kept() {
    if (const auto password = Credentials::password(keyringAccount())) return *password;
    QFile file(ownFile());
    QString password =
        file.open(QIODevice::ReadOnly) ? QString::fromLatin1(file.readAll()) : SettingsStore::text(formerSetting);
    if (password.isEmpty()) password = made();
    keep(password);
    return password;
}

void FtpPassword::keep(const QString& password) {
    const bool isInKeyring = Credentials::keepQuietly(keyringAccount(), password);
    QFile::remove(ownFile());
    if (QFile file(ownFile()); !isInKeyring && file.open(QIODevice::WriteOnly, QFile::ReadOwner | QFile::WriteOwner))
        file.write(password.toLatin1());
    SettingsStore::set(formerSetting, {});
}
