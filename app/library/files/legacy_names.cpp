#include "app/library/files/legacy_names.h"

#include <QCoreApplication>
#include <QFile>
#include <QFileInfo>
#include <QTimer>
#include <atomic>
#include <filesystem>

#include "app/data/library_paths.h"
#include "app/library/files/file_operations.h"
#include "app/library/files/path_records.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/text_encoding.h"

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

bool isLegacy(const QByteArray& name) {
    return !name.isValidUtf8();
}

void convert(const QString& folder, const QByteArrayList& names) {
    // One guess for all: it is a better one, and films keep their subtitles.
    const QByteArray charset = TextEncodings::detect(names.join('\n'));
    PathRecords::Moves moves;
    for (const QByteArray& name : names) {
        const QByteArray from = QFile::encodeName(folder) + '/' + name;
        if (isBeingFilled(from.toStdString())) {
            tryAgainLater();
            continue;
        }
        const auto guessed = charset.isEmpty() ? std::nullopt : TextEncodings::decode(name, charset);
        const QString text = LibraryPaths::safeName(guessed.value_or(QString::fromLatin1(name)));
        const QString to = FileOperations::freePath(folder, text);
        if (FileOperations::moveBytes(from, QFile::encodeName(to))) moves.append({QFile::decodeName(from), to});
    }
    PathRecords::follow(moves);  // it may have been locked under the name that it was shown by
}

bool isUnconverted(const QString& path) {
    if (!path.contains(QChar::ReplacementCharacter)) return false;
    std::error_code error;
    fs::directory_iterator entry(QFile::encodeName(QFileInfo(path).path()).toStdString(), error);
    for (; !error && entry != end(entry); entry.increment(error)) {
        if (QFile::decodeName(entry->path().c_str()) == path) return true;
    }
    return false;
}

}  // namespace LegacyNames
