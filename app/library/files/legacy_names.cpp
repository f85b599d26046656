#include "app/library/files/legacy_names.h"

#include <QCoreApplication>
#include <QFile>
#include <QTimer>
#include <atomic>
#include <filesystem>

#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "app/library/files/file_operations.h"
#include "app/library/files/path_records.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"

namespace fs = std::filesystem;

namespace {

constexpr std::chrono::seconds quietTime(3);

bool hasJustChanged(const fs::path& path) {
    std::error_code error;
    const fs::file_time_type date = fs::last_write_time(path, error);
    return !error && std::chrono::abs(fs::file_time_type::clock::now() - date) < quietTime;
}

// Whoever copies a folder goes on using its name. A file is written through its handle.
bool isBeingFilled(const fs::path& folder) {
    std::error_code error;
    if (!fs::is_directory(fs::symlink_status(folder, error))) return false;
    for (fs::recursive_directory_iterator entry(folder, error); !error && entry != end(entry); entry.increment(error)) {
        if (hasJustChanged(*entry)) return true;
    }
    return hasJustChanged(folder);
}

// What a link leads to elsewhere isn't.
bool isOfLibrary(const fs::path& folder) {
    std::error_code error;
    const std::string root = fs::canonical(LibraryFiles::libraryFolder().toStdString(), error);
    return !error && LibraryPaths::isAtOrIn(QByteArray::fromStdString(fs::canonical(folder, error)),
                                            QByteArray::fromStdString(root));
}

void tryAgainLater() {
    static std::atomic<bool> waiting;
    if (waiting.exchange(true)) return;
    MainThread::post(qApp, [] {
        QTimer::singleShot(quietTime, qApp, [] {
            waiting = false;
            NotificationCenter::defaultCenter().post("FileNameChangedKey");
        });
    });
}

}  // namespace

namespace LegacyNames {

DiskNames::Spellings convert(const QString& folder, const QByteArray& place) {
    DiskNames::Spellings names = DiskNames::spellingsIn(place);
    if (!names.areSure || !isOfLibrary(place.toStdString())) return names;
    PathRecords::Moves moves;
    for (const auto [name, spelling] : names.asKeyValueRange()) {
        if (!LibraryPaths::isListed(spelling)) continue;
        const QByteArray from = place + '/' + name;
        if (isBeingFilled(from.toStdString())) {
            tryAgainLater();
            continue;
        }
        std::error_code error;
        const bool isFolder = fs::is_directory(from.toStdString(), error);
        const QString to = FileOperations::freePath(folder, LibraryPaths::safeName(spelling), isFolder);
        const QByteArray newName = QFile::encodeName(to.section(u'/', -1));
        if (FileOperations::moveBytes(from, place + '/' + newName)) moves.append({folder + u'/' + spelling, to});
    }
    if (moves.isEmpty()) return names;
    moves.removeIf([](const auto& move) { return move.first == move.second; });
    PathRecords::follow(moves);  // it may have been locked under the name that it was shown by
    return DiskNames::spellingsIn(place);
}

}  // namespace LegacyNames
