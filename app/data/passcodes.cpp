#include "app/data/passcodes.h"

#include <QFileInfo>
#include <algorithm>
#include <filesystem>

#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "app/data/settings_store.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/passcode.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/property_list.h"

namespace {

QString switchKey(PasscodeOf what) {
    return what == PasscodeOf::application ? "PasswordOn" : "FolderPasswordOn";
}
QString passcodeKey(PasscodeOf what) {
    return what == PasscodeOf::application ? "PasswordKey" : "FolderPasswordKey";
}

PropertyList& lockedFolders() {
    return PropertyList::at(LibraryFiles::lockedFoldersFile());
}

}  // namespace

namespace Passcodes {

bool isSet(PasscodeOf what) {
    return SettingsStore::isOn(switchKey(what)) && !SettingsStore::text(passcodeKey(what)).isEmpty();
}

bool matches(PasscodeOf what, const QString& typed) {
    const Passcode::Check check = Passcode::check(typed, SettingsStore::text(passcodeKey(what)));
    if (check.outdated) SettingsStore::set(passcodeKey(what), Passcode::hashed(typed));
    return check.matches;
}

bool set(PasscodeOf what, const QString& passcode) {
    if (passcode.isEmpty()) return SettingsStore::file().setValues({{switchKey(what), "0"}, {passcodeKey(what), {}}});
    return SettingsStore::file().setValues({{switchKey(what), "1"}, {passcodeKey(what), Passcode::hashed(passcode)}});
}

bool isLocked(const QString& folder) {
    return lockedFolders().contains(LibraryFiles::recordKey(folder));
}

bool setLocked(const QString& folder, bool locked) {
    return lockedFolders().setValue(LibraryFiles::recordKey(folder), locked ? QVariant("1") : QVariant());
}

QStringList guarded() {
    return SettingsStore::isOn(switchKey(PasscodeOf::folders)) ? lockedFolders().map().keys() : QStringList();
}

QString placeOf(const QString& path) {
    std::error_code error;
    const auto real = std::filesystem::weakly_canonical(DiskNames::pathOnDisk(path).toStdString(), error);
    return error ? path : DiskNames::pathAsText(QByteArray::fromStdString(real.native()));
}

QStringList guardedPlaces() {
    QStringList places = guarded();
    for (QString& place : places)
        place = placeOf(place.startsWith(u'/') ? LibraryFiles::libraryFolder() + place : Paths::fromUrl(place));
    return places;
}

bool isGuarded(const QString& path, Or others, const QStringList& places) {
    using LibraryPaths::isAtOrIn;
    if (places.isEmpty()) return false;
    const QString place = placeOf(path);
    const QString before = others == Or::above ? QString() : placeOf(QFileInfo(path).path());
    return std::ranges::any_of(places, [&](const QString& one) {
        return (isAtOrIn(place, one) && !isAtOrIn(before, one)) || (others == Or::below && isAtOrIn(one, place));
    });
}

bool guardsFile(const QString& pathOrUrl, const QStringList& places) {
    const bool isFile = Paths::isLocal(pathOrUrl) || !pathOrUrl.contains("://");
    if (!isFile) return pathOrUrl.startsWith("mf://", Qt::CaseInsensitive) && !places.isEmpty();
    return isGuarded(QFileInfo(Paths::fromUrl(pathOrUrl)).absoluteFilePath(), Or::above, places);
}

}  // namespace Passcodes
