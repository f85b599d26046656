#pragma once

#include <QStringList>

// The two passcodes among the settings: of Vesmira itself, and of all locked folders. Any thread.
enum class PasscodeOf { application, folders };

namespace Passcodes {

// Asked for: switched on, and there is one.
bool isSet(PasscodeOf what);
// Takes tens of milliseconds.
bool matches(PasscodeOf what, const QString& typed);
// An empty one switches it off. False when it couldn't be kept.
bool set(PasscodeOf what, const QString& passcode);

// Locked folders are kept by their LibraryFiles::recordKey(). Whether a folder itself is among them, whatever the
// settings say.
bool isLocked(const QString& folder);
bool setLocked(const QString& folder, bool locked);

// The keys of all folders that the passcode guards now; none while it is switched off.
QStringList guarded();
// Links may lead round a lock, so what counts is where things really lie.
QString placeOf(const QString& path);
QStringList guardedPlaces();
enum class Or { nothing, above, below };
// Whether it guards this folder, or one that this folder lies in, or one in this folder. Whoever follows a link, also
// to a file, needs the passcode of what it leads into, unless the link lies there too.
bool isGuarded(const QString& path, Or others = Or::nothing, const QStringList& places = guardedPlaces());
// Whether this path or address names a file in a guarded folder, however deep. Patterns of pictures may fit any.
bool guardsFile(const QString& pathOrUrl, const QStringList& places = guardedPlaces());

}  // namespace Passcodes
