#include "platform/foundation/disks.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <limits>
#include <optional>

#include "platform/foundation/disk_names.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/patient_questions.h"

namespace {

// Opened, since a folder that is mounted when it is needed only is then.
std::optional<dev_t> deviceOf(const QString& folder) {
    const int handle = open(DiskNames::pathOnDisk(folder).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    struct stat status {};
    const bool isThere = handle >= 0 && fstat(handle, &status) == 0;
    if (handle >= 0) close(handle);
    return isThere ? std::optional(status.st_dev) : std::nullopt;
}

QString parentOf(const QString& path) {
    const qsizetype slash = path.lastIndexOf(u'/');
    return slash > 0 ? path.first(slash) : QString(u'/');
}

// What a link leads to, or the folder of that file, which is all on one disk. A link tells so itself, however silent
// the disk is. Folders beside each other may be those of several disks.
QString folderBehind(const QString& path) {
    const std::filesystem::path place = DiskNames::pathOnDisk(path).toStdString();
    std::error_code isNoLink;
    const QString target = (place.parent_path() / std::filesystem::read_symlink(place, isNoLink)).c_str();
    return DiskNames::endingOf(target.section(u'/', -1)).isEmpty() ? target : parentOf(target);
}

// Disks that have answered lately. Some take their time for each answer, and would never be anything but silent.
class AwakeDisks {
  public:
    bool has(const QString& folder) {
        const std::lock_guard lock(mutex_);
        const auto last = answered_.constFind(folder);
        return last != answered_.cend() && std::chrono::steady_clock::now() - *last < std::chrono::seconds(10);
    }
    void add(const QString& folder) {
        const std::lock_guard lock(mutex_);
        answered_.insert(folder, std::chrono::steady_clock::now());
    }

  private:
    std::mutex mutex_;
    QHash<QString, std::chrono::steady_clock::time_point> answered_;
};

}  // namespace

QString Disks::folderOf(const QString& path) {
    QString folder = parentOf(path);
    const std::optional<dev_t> device = deviceOf(folder);
    if (!device) return {};
    while (folder.size() > 1) {
        const QString parent = parentOf(folder);
        if (deviceOf(parent) != device) return folder;
        folder = parent;
    }
    return {};
}

bool Disks::isAway(const QString& folder) {
    if (folder.isEmpty()) return false;
    const std::optional<dev_t> device = deviceOf(folder);
    if (!device || device == deviceOf(parentOf(folder))) return true;
    // Until somebody unmounts a stick that was pulled out, its folders still seem to be there.
    const QString known = QString("/sys/dev/block/%1:%2").arg(major(*device)).arg(minor(*device));
    return major(*device) != 0 && QFile::exists("/sys/dev/block") && !QFile::exists(known);
}

qint64 Disks::roomAt(const QString& path) {
    std::error_code failed;
    const std::filesystem::space_info disk = std::filesystem::space(DiskNames::pathOnDisk(path).toStdString(), failed);
    if (failed || disk.capacity == 0) return std::numeric_limits<qint64>::max();
    const auto free = qint64(disk.available);
    return free - std::min(free / 2, roomForStores);
}

qint64 Disks::longestFileAt(const QString& folder) {
    struct statfs disk {};
    const bool isFat =
        statfs(DiskNames::pathOnDisk(folder).constData(), &disk) == 0 && disk.f_type == MSDOS_SUPER_MAGIC;
    return isFat ? std::numeric_limits<quint32>::max() : std::numeric_limits<qint64>::max();
}

bool Disks::answers(const QString& path) {
    static auto& questions = *new PatientQuestions<bool>([](bool answers) {
        if (answers) MainThread::post(qApp, [] { NotificationCenter::defaultCenter().post(hasAnswered); });
    });
    static auto& awake = *new AwakeDisks;
    const QString folder = folderBehind(path);  // people fill whole folders with links to the films of one disk
    if (awake.has(folder)) return true;
    // A server that is off fails each question after a while: whoever went on asking would wait as long each time. Of a
    // link that leads nowhere, the folder there tells whether it's only the film that is gone.
    const auto find = [path, folder] {
        const bool answers = DiskNames::exists(path).isKnown() || DiskNames::exists(folder).untilKnown(false);
        if (answers) awake.add(folder);
        return answers;
    };
    return questions.ask(folder, find, std::chrono::milliseconds(300)).untilKnown(false);
}

bool Disks::holds(const QString& folder, const QString& path) {
    return !folder.isEmpty() && path.startsWith(folder + u'/');
}
