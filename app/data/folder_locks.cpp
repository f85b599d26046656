#include "app/data/folder_locks.h"

#include <QCoreApplication>
#include <QDir>
#include <QHash>
#include <QPointer>
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <future>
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

// Where a path leads, and whether there is anything. A link tells that by itself: what lies on a disk that is away is
// known as far as links and names say. `asks` hears of each place before it is asked, with all that is known by then.
struct Target {
    QByteArray place;
    bool isThere = true;
};
using Progress = std::function<void(const QByteArray& asked, const QByteArray& place)>;
Target followed(const QString& path, const Progress& asks = {}) {
    constexpr int mostLinks = 40;  // they may lead in circles
    MainThread::assertMayWait("FolderLocks");
    Target target;
    QByteArrayList ahead = path.toUtf8().split('/');
    for (int links = 0; !ahead.isEmpty();) {
        const QByteArray name = ahead.takeFirst(), folder = target.place;
        if (name == "..") target.place.truncate(std::max<qsizetype>(folder.lastIndexOf('/'), 0));
        if (name.isEmpty() || name == "." || name == "..") continue;
        target.place += '/' + name;
        if (!target.isThere) continue;
        if (asks) asks(target.place, (QByteArrayList{target.place} + ahead).join('/'));
        if (name.isValidUtf8()) target.place = DiskNames::entryOnDisk(folder, QString::fromUtf8(name));
        std::error_code error;
        const std::filesystem::path link = std::filesystem::read_symlink(target.place.toStdString(), error);
        const bool isLink = !error && ++links <= mostLinks;
        target.isThere = isLink || error == std::errc::invalid_argument;
        if (!isLink) continue;
        target.place = link.is_absolute() ? QByteArray() : folder;
        ahead = QByteArray(link.c_str()).split('/') + ahead;
    }
    if (target.place.isEmpty()) target.place = "/";
    return target;
}

using Clock = std::chrono::steady_clock;

// Where a locked folder really lies is asked once. Its disk may sleep or be gone, and what lies on others mustn't wait
// for that: until it has answered, the folder is locked where its path and the links on its way lead.
struct Search {
    Clock::time_point patience = Clock::now() + std::chrono::seconds(1);
    QString real;       // as far as it is known
    QByteArray onDisk;  // likewise; see DiskNames
    QString asked;      // the last place on the way
    bool isOver = false, isThere = false;
};

struct Memory {
    std::mutex mutex;
    std::condition_variable heard;
    QHash<QString, std::shared_ptr<Search>> searches;  // by the folder's path
};
Memory& memory = *new Memory;  // other threads may still look while the process ends

std::shared_ptr<Search> begin(const QString& folder) {
    const auto search = std::make_shared<Search>();
    search->real = search->asked = folder;
    search->onDisk = folder.toUtf8();
    runInBackground([folder, search] {
        const QByteArray library = followed(LibraryFiles::libraryFolder()).place;
        const auto take = [&](const QByteArray& asked, const QByteArray& place) {
            QByteArray real = QDir::cleanPath(QString::fromLatin1(place)).toLatin1();
            if (isAtOrIn(library, real)) real = folder.toUtf8();  // a link to what holds it would lock all of it
            const QString text = DiskNames::pathAsText(real), last = DiskNames::pathAsText(asked);
            const std::lock_guard lock(memory.mutex);
            search->real = text;
            search->onDisk = real;
            search->asked = last;
            search->patience = Clock::now() + std::chrono::milliseconds(300);  // with the next disk
            memory.heard.notify_all();
        };
        const Target target = followed(folder, take);
        if (target.isThere) take(target.place, target.place);
        const std::lock_guard lock(memory.mutex);
        search->isThere = target.isThere;
        search->isOver = true;
        memory.heard.notify_all();
    });
    return search;
}

// For whoever asks about `near`. If that is where the folder's disk was away when it was asked last, it has answered
// him now, and will tell of the folder too.
std::pair<Place, QByteArray> whereIs(const QString& folder, const Place& near = {}) {
    std::unique_lock lock(memory.mutex);
    std::shared_ptr<Search>& last = memory.searches[folder];
    const auto isNear = [&](const QString& asked) { return near.isThere && isAtOrIn(near.real, asked); };
    if (!last || (last->isOver && !last->isThere && isNear(last->asked))) last = begin(folder);
    const std::shared_ptr<Search> search = last;
    const auto isOver = [&] { return search->isOver; };
    while (!isOver() && Clock::now() < search->patience) memory.heard.wait_until(lock, search->patience);
    if (const QString held = search->asked; isNear(held))
        memory.heard.wait(lock, [&] { return isOver() || !isAtOrIn(search->asked, held); });
    return {{folder, search->real}, search->onDisk};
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
        if (!folder && files.size() > 1) folder.emplace(path.section(u'/', 0, -2));
        places.insert(file, folder ? folder->placeOf(path.section(u'/', -1)) : Place::of(path));
    }
    const FolderLocks locks;
    for (const auto& [file, place] : places.asKeyValueRange()) {
        if (locks.hold(place)) locked.insert(file);
    }
    return locked;
}

}  // namespace

Place Place::of(const QString& path) {
    const Target target = followed(path);
    return {QDir::cleanPath(path), DiskNames::pathAsText(target.place), target.isThere};
}

bool FolderLocks::areAny() {
    return !Passcodes::guarded().isEmpty();
}

bool FolderLocks::guard(const QString& file) {
    MainThread::assertMayWait("FolderLocks");  // also where nothing is locked, as in most tests
    return !lockedAmong({file}).isEmpty();
}

void FolderLocks::find(QObject* owner, const QStringList& files, const Found& found) {
    constexpr int many = 20;
    QList<QStringList> questions;
    QHash<QString, qsizetype> places;
    for (const QString& file : files) {
        const QString place = files.size() > many ? file.section(u'/', 0, -2) : file;
        if (!places.contains(place)) {
            places.insert(place, questions.size());
            questions.append(QStringList());
        }
        questions[places[place]].append(file);
    }
    const auto askOne = [owner = QPointer(owner), found](const QStringList& together) {
        MainThread::post(qApp, [owner, found, together, locked = lockedAmong(together)] {
            if (owner) found(together, locked);
        });
    };
    // One after the other, since disks have more to do. But one that is silent holds up only what lies on it.
    runInBackground([askOne, questions] {
        constexpr std::chrono::milliseconds usual(200);
        int waitedFor = 0;
        for (const QStringList& together : questions) {
            const auto answered = std::make_shared<std::promise<void>>();
            runInBackground([askOne, together, answered] {
                askOne(together);
                answered->set_value();
            });
            const std::future<void> answer = answered->get_future();
            if (answer.wait_for(usual) != std::future_status::ready && ++waitedFor >= many) answer.wait();
        }
    });
}

void FolderLocks::haveChanged() {
    {
        const std::lock_guard lock(memory.mutex);
        memory.searches.removeIf([](const auto& search) { return search.value()->isThere; });
    }
    MainThread::post(qApp, [] { NotificationCenter::defaultCenter().post(changed); });
}

FolderLocks::FolderLocks() : folders_(Passcodes::guarded()) {
    MainThread::assertMayWait("FolderLocks");
    const std::lock_guard lock(memory.mutex);
    for (QString& folder : folders_) {
        folder = folder.startsWith(u'/') ? LibraryFiles::libraryFolder() + folder : Paths::fromUrl(folder);
        if (auto& search = memory.searches[folder]; !search) search = begin(folder);
    }
}

QByteArrayList FolderLocks::onDisk() const {
    QByteArrayList places;
    for (const QString& folder : folders_) places.append(whereIs(folder).second);
    return places;
}

bool FolderLocks::hold(const Place& place, const Place& from) const {
    return std::ranges::any_of(folders_, [&](const QString& folder) {
        const Place locked = whereIs(folder, place).first;
        return isIn(place, locked) && !isIn(from, locked);
    });
}

bool FolderLocks::lieIn(const Place& folder) const {
    return std::ranges::any_of(folders_, [&](const QString& one) { return isIn(whereIs(one, folder).first, folder); });
}
