#pragma once

#include <QString>

// Tells the user what goes wrong with the stores, so that those who write to them needn't. Main thread.
namespace StoreNotices {

// From now on, a damaged store is mentioned when it starts anew. That changes can't be kept is said of each one that
// somebody makes in the settings and the like; of what is kept unasked, once until the disk takes it again. That no
// keyring takes passwords is said once and never again.
void watch();

// For an action that has just failed for that reason and knows better: its words replace the general ones.
void tellNotKept(const QString& message = {});

}  // namespace StoreNotices
