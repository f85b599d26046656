#include "app/transfer/ftp/ftp_password.h"

#include <QFile>
#include <QRandomGenerator>
#include <tuple>

#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "platform/foundation/credentials.h"
#include "platform/foundation/replace_file.h"

namespace {

// Where it once was: in a file that everybody on this device can read, and in a keyring that may be locked.
constexpr char formerSetting[] = "FtpServerPassword";
const Credentials::Account formerAccount{.scheme = "ftp", .host = "localhost", .user = "Wi-Fi"};

QString ownFile() {
    return LibraryFiles::storeFile(".FtpPassword");
}

}  // namespace

QString FtpPassword::made() {
    return QString::number(QRandomGenerator::system()->bounded(1'000'000)).rightJustified(6, u'0');
}

QString FtpPassword::kept() {
    QFile file(ownFile());
    if (file.open(QIODevice::ReadOnly)) {
        if (const QString password = QString::fromLatin1(file.readAll()); !password.isEmpty()) return password;
    }
    const std::optional<QString> former = Credentials::password(formerAccount);
    QString password = former.value_or(SettingsStore::text(formerSetting));
    if (password.isEmpty()) password = made();
    keep(password);
    if (former) Credentials::remove(formerAccount);
    return password;
}

void FtpPassword::keep(const QString& password) {
    // Only its owner reads it, and a file that is replaced keeps its rights.
    std::ignore = QFile(ownFile()).open(QFile::WriteOnly | QFile::NewOnly, QFile::ReadOwner | QFile::WriteOwner);
    std::ignore = replaceFile(ownFile(), password.toLatin1());
    SettingsStore::set(formerSetting, {});
}
