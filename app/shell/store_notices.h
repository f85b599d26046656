#pragma once

#include <QString>

// Tells the user what goes wrong with the stores, so that those who write to them needn't. Main thread.
namespace StoreNotices {

// From now on, a damaged store is mentioned when it starts anew. That changes can't be kept is said once, and again
// only after the disk has taken some in between.
void watch();

// For an action that has just failed for that reason and has better words for it: they replace the general ones.
void tellNotKept(const QString& message);

}  // namespace StoreNotices
