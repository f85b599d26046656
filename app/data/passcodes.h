#pragma once

#include <QStringList>

// The two passcodes among the settings: of Vesmira itself, and of all locked folders. Any thread.
enum class PasscodeOf { application, folders };

namespace Passcodes {

// A hash, which differs whenever one is set anew. Empty while it isn't asked for.
QString stored(PasscodeOf what);
inline bool isSet(PasscodeOf what) {
    return !stored(what).isEmpty();
}
// Takes tens of milliseconds.
bool matches(PasscodeOf what, const QString& typed);
// An empty one switches it off. False when it couldn't be kept.
bool set(PasscodeOf what, const QString& passcode);

// Locked folders are kept by their LibraryFiles::recordKey(). Whether a folder itself is among them, whatever the
// settings say.
bool isLocked(const QString& folder);
bool setLocked(const QString& folder, bool locked);

// The keys of all folders that the passcode guards now; none while it is switched off. See FolderLocks.
QStringList guarded();

}  // namespace Passcodes
