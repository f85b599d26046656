#include "app/network/downloads/kept_room.h"

#include <sys/stat.h>

#include <algorithm>
#include <mutex>
#include <set>

#include "platform/foundation/disk_names.h"
#include "platform/foundation/disks.h"

namespace {

std::mutex keepersMutex;
auto& keepers = *new std::set<const KeptRoom*>;  // downloads may outlive what is static

}  // namespace

bool KeptRoom::keep(const QString& folder, qint64 bytes) {
    giveBack();
    // Asked first: nobody on another disk is to wait until this one has woken up.
    const qint64 room = Disks::roomAt(folder);
    struct stat status {};
    if (bytes <= 0 || stat(DiskNames::pathOnDisk(folder).constData(), &status) != 0) return bytes <= room;
    const std::lock_guard lock(keepersMutex);
    qint64 others = 0;
    for (const KeptRoom* other : keepers)
        if (other->disk_ == status.st_dev) others += other->bytes_;
    if (bytes > room - others) return false;
    disk_ = status.st_dev;
    bytes_ = bytes;
    keepers.insert(this);
    return true;
}

void KeptRoom::needOnly(qint64 bytes) {
    const std::lock_guard lock(keepersMutex);
    bytes_ = std::max(bytes, qint64(0));
}

void KeptRoom::giveBack() {
    const std::lock_guard lock(keepersMutex);
    keepers.erase(this);
}
