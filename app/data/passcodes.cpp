#include "app/data/passcodes.h"

#include "app/data/folder_locks.h"
#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "platform/foundation/passcode.h"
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

QString stored(PasscodeOf what) {
    return SettingsStore::isOn(switchKey(what)) ? SettingsStore::text(passcodeKey(what)) : QString();
}

bool matches(PasscodeOf what, const QString& typed) {
    const Passcode::Check check = Passcode::check(typed, SettingsStore::text(passcodeKey(what)));
    if (check.outdated) SettingsStore::set(passcodeKey(what), Passcode::hashed(typed));
    return check.matches;
}

bool set(PasscodeOf what, const QString& passcode) {
    const QVariant hash = passcode.isEmpty() ? QVariant() : Passcode::hashed(passcode);
    const bool kept =
        SettingsStore::file().setValues({{switchKey(what), passcode.isEmpty() ? "0" : "1"}, {passcodeKey(what), hash}});
    if (what == PasscodeOf::folders) FolderLocks::haveChanged();
    return kept;
}

bool isLocked(const QString& folder) {
    return lockedFolders().contains(LibraryFiles::recordKey(folder));
}

bool setLocked(const QString& folder, bool locked) {
    const bool kept = lockedFolders().setValue(LibraryFiles::recordKey(folder), locked ? QVariant("1") : QVariant());
    FolderLocks::haveChanged();
    return kept;
}

QStringList guarded() {
    return SettingsStore::isOn(switchKey(PasscodeOf::folders)) ? lockedFolders().map().keys() : QStringList();
}

}  // namespace Passcodes
