#include "app/data/passcodes.h"

#include <QFileInfo>
#include <algorithm>

#include "app/data/kavendor_utility.h"
#include "app/data/settings_store.h"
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
    return PropertyList::at(KavendorUtility::folderPwdConfigPath());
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
    return lockedFolders().contains(KavendorUtility::recordKey(folder));
}

bool setLocked(const QString& folder, bool locked) {
    return lockedFolders().setValue(KavendorUtility::recordKey(folder), locked ? QVariant("1") : QVariant());
}

QStringList guarded() {
    return SettingsStore::isOn(switchKey(PasscodeOf::folders)) ? lockedFolders().map().keys() : QStringList();
}

bool isGuarded(const QString& folder, Or others) {
    const QString key = KavendorUtility::recordKey(folder);
    const QStringList all = guarded();
    return std::any_of(all.begin(), all.end(), [&](const QString& one) {
        return one == key || (others == Or::above && key.startsWith(one + u'/')) ||
               (others == Or::below && (key == u"/" || one.startsWith(key + u'/')));
    });
}

bool guardsFile(const QString& pathOrUrl) {
    const bool isFile = Paths::isLocal(pathOrUrl) || !pathOrUrl.contains("://");
    if (!isFile) return pathOrUrl.startsWith("mf://", Qt::CaseInsensitive) && !guarded().isEmpty();
    const QFileInfo file(Paths::fromUrl(pathOrUrl));
    return isGuarded(file.absolutePath(), Or::above) || isGuarded(file.canonicalFilePath(), Or::above);
}

}  // namespace Passcodes
