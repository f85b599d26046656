#include "app/data/folder_locks.h"

#include <QCoreApplication>
#include <QDir>
#include <QHash>
#include <QPointer>
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>

#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "app/data/passcodes.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/paths.h"

namespace {

using LibraryPaths::isAtOrIn;
using Place = FolderLocks::Place;

bool isIn(const Place& place, const Place& folder) {
    return isAtOrIn(place.path, folder.path) || isAtOrIn(place.real, folder.real);
}

// Where a locked folder really lies is asked once. Its disk may sleep or be gone, and what lies on others mustn't wait
// for that: until it has answered, the folder is locked where its path says.
struct Search {
    const std::chrono::steady_clock::time_point began = std::chrono::steady_clock::now();
    QString real;
    bool isOver = false, isThere = false;
};
constexpr std::chrono::seconds patience(2);

struct Memory {
    std::mutex mutex;
    std::condition_variable found;
    QHash<QString, std::shared_ptr<Search>> searches;  // by the folder's path
};
Memory& memory = *new Memory;  // other threads may still look while the process ends

std::shared_ptr<Search> begin(const QString& folder) {
    const auto search = std::make_shared<Search>();
    runInBackground([folder, search] {
        const bool isThere = DiskNames::exists(folder).untilKnown(false);
        QString real = Place::of(folder).real;
        // A locked link to what holds the library would lock all of it.
        if (isAtOrIn(Place::of(LibraryFiles::libraryFolder()).real, real)) real = folder;
        const std::lock_guard lock(memory.mutex);
        search->real = real;
        search->isThere = isThere;
        search->isOver = true;
        memory.found.notify_all();
    });
    return search;
}

// A folder that files are looked for in. It tells all its links at once, which a server does sooner than it answers for
// each song of an album.
class Surroundings {
  public:
    explicit Surroundings(const QString& folder) : folder_(folder), here_(Place::of(folder)) {
        std::filesystem::directory_iterator entry(DiskNames::pathOnDisk(folder).toStdString(), error_);
        for (; !error_ && entry != std::filesystem::directory_iterator(); entry.increment(error_)) {
            const QByteArray name = entry->path().filename().c_str();
            if (!entry->is_symlink(error_)) continue;
            links_.insert(QString::fromUtf8(name));
            hasOddLinks_ = hasOddLinks_ || !name.isValidUtf8();
        }
    }
    Place placeOf(const QString& name) const {
        const bool mayLeadElsewhere = error_ || hasOddLinks_ || links_.contains(name) || name == u".." || name == u".";
        return mayLeadElsewhere ? Place::of(folder_ + u'/' + name) : here_.entry(name);
    }

  private:
    const QString folder_;
    const Place here_;
    std::error_code error_;
    QSet<QString> links_;
    bool hasOddLinks_ = false;  // which go by other names here
};

// All of them in one folder.
QSet<QString> lockedAmong(const QStringList& files) {
    if (!FolderLocks::areAny()) return {};
    std::optional<Surroundings> folder;
    QHash<QString, Place> places;
    QSet<QString> locked;
    for (const QString& file : files) {
        if (!Paths::isLocal(file) && file.contains("://")) {
            if (file.startsWith("mf://", Qt::CaseInsensitive)) locked.insert(file);
            continue;
        }
        QString path = Paths::fromUrl(file);
        if (!path.startsWith(u'/')) path.prepend(QDir::currentPath() + u'/');
        while (path.endsWith(u'/')) path.chop(1);
        if (!folder) folder.emplace(path.section(u'/', 0, -2));
        places.insert(file, folder->placeOf(path.section(u'/', -1)));
    }
    const FolderLocks locks;  // only now: a disk that has told the files' places tells those of its locked folders too
    for (const auto& [file, place] : places.asKeyValueRange()) {
        if (locks.hold(place)) locked.insert(file);
    }
    return locked;
}

}  // namespace

Place Place::of(const QString& path) {
    std::error_code error;
    const auto real = std::filesystem::weakly_canonical(DiskNames::pathOnDisk(path).toStdString(), error);
    const QString text = QDir::cleanPath(path);
    return {text, error ? text : DiskNames::pathAsText(QByteArray::fromStdString(real.native()))};
}

bool FolderLocks::areAny() {
    return !Passcodes::guarded().isEmpty();
}

bool FolderLocks::guard(const QString& file) {
    MainThread::assertMayWait("FolderLocks");  // also where nothing is locked, as in most tests
    return !lockedAmong({file}).isEmpty();
}

void FolderLocks::find(QObject* owner, const QStringList& files, const Found& found) {
    QList<QStringList> folders;
    QHash<QString, qsizetype> places;
    for (const QString& file : files) {
        const QString folder = file.section(u'/', 0, -2);
        if (!places.contains(folder)) {
            places.insert(folder, folders.size());
            folders.append(QStringList());
        }
        folders[places[folder]].append(file);
    }
    runInBackground([owner = QPointer(owner), folders, found] {
        for (const QStringList& together : folders) {
            MainThread::post(qApp, [owner, found, together, locked = lockedAmong(together)] {
                if (owner) found(together, locked);
            });
        }
    });
}

void FolderLocks::haveChanged() {
    {
        const std::lock_guard lock(memory.mutex);
        memory.searches.clear();
    }
    MainThread::post(qApp, [] { NotificationCenter::defaultCenter().post(changed); });
}

FolderLocks::FolderLocks() {
    MainThread::assertMayWait("FolderLocks");
    QStringList folders = Passcodes::guarded();
    if (folders.isEmpty()) return;
    for (QString& folder : folders)
        folder = folder.startsWith(u'/') ? LibraryFiles::libraryFolder() + folder : Paths::fromUrl(folder);
    std::unique_lock lock(memory.mutex);
    QHash<QString, std::shared_ptr<Search>> searches;
    for (const QString& folder : folders) {
        const std::shared_ptr<Search> last = memory.searches.value(folder);
        const bool isKnown = last && (last->isThere || !last->isOver);  // else its disk may have come meanwhile
        searches.insert(folder, isKnown ? last : begin(folder));
    }
    memory.searches = searches;
    for (const auto& [folder, search] : searches.asKeyValueRange()) {
        const bool isOver = memory.found.wait_until(lock, search->began + patience, [&] { return search->isOver; });
        places_.append({folder, isOver ? search->real : folder});
    }
}

bool FolderLocks::hold(const Place& place, const Place& from) const {
    return std::ranges::any_of(places_, [&](const Place& one) { return isIn(place, one) && !isIn(from, one); });
}

bool FolderLocks::lieIn(const Place& folder) const {
    return std::ranges::any_of(places_, [&](const Place& one) { return isIn(one, folder); });
}
