#pragma once

#include <QString>

// Passcodes as they are stored: a salted, slow hash. Older stores hold the passcode itself.
namespace Passcode {

// What to store for a new passcode.
QString hashed(const QString& passcode);

struct Check {
    bool matches = false;
    bool outdated = false;  // matches, but should now be stored as hashed(typed)
};
// Takes tens of milliseconds, that being the point. An empty store or text never matches.
Check check(const QString& typed, const QString& stored);

}  // namespace Passcode
