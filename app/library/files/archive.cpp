#include "app/library/files/archive.h"

#include <archive.h>
#include <archive_entry.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <cerrno>
#include <clocale>
#include <memory>

#include "app/data/library_paths.h"
#include "app/library/files/file_operations.h"
#include "app/library/files/work_folder.h"
#include "platform/failures/failure.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/disks.h"
#include "platform/foundation/text_encoding.h"
#include "platform/text/charset.h"

namespace {

// Names in Unicode can only be had in a locale that knows them.
class UnicodeNames {
  public:
    UnicodeNames() : locale_(newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr)), before_(uselocale(locale_)) {}
    ~UnicodeNames() {
        uselocale(before_);
        if (locale_) freelocale(locale_);
    }
    UnicodeNames(const UnicodeNames&) = delete;
    UnicodeNames& operator=(const UnicodeNames&) = delete;

  private:
    locale_t locale_, before_;
};

struct ReadFree {
    void operator()(archive* reader) const { archive_read_free(reader); }
};
using Reader = std::unique_ptr<archive, ReadFree>;

Reader openArchive(const QString& path) {
    Reader reader(archive_read_new());
    archive_read_support_format_zip(reader.get());
    archive_read_support_format_7zip(reader.get());
    archive_read_support_format_rar(reader.get());
    archive_read_support_format_rar5(reader.get());
    constexpr size_t blockSize = 256 << 10;
    if (archive_read_open_filename(reader.get(), DiskNames::pathOnDisk(path).constData(), blockSize) != ARCHIVE_OK)
        reader.reset();
    return reader;
}

// Whether this is one of several files that make up an archive: a RAR says so in its first block, a zip at its end.
bool isPart(const QString& path) {
    const auto file = DiskNames::open(path);
    if (!file->isOpen()) return false;
    constexpr int zipEndSize = 22;
    const QByteArray start = file->read(64);
    file->seek(std::max(file->size() - zipEndSize, qint64(0)));
    const QByteArray end = file->read(zipEndSize);
    if (end.size() == zipEndSize && end.startsWith("PK\5\6"))
        return end[4] != 0 && end[4] != '\xff';  // its number; the largest archives have none there
    if (start.startsWith(QByteArrayView("Rar!\x1a\7\0", 7))) return start.size() > 10 && start[10] & 1;
    if (!start.startsWith(QByteArrayView("Rar!\x1a\7\1\0", 8))) return false;
    qsizetype at = 12;  // behind its checksum
    const auto nextFlags = [&] {
        const int first = at < start.size() ? start[at] : 0;
        while (at < start.size() && start[at++] & 0x80) continue;
        return first;
    };
    nextFlags();  // the size of the block
    nextFlags();  // its kind
    if (nextFlags() & 1) nextFlags();
    return nextFlags() & 1;
}

// Old archives keep names in the encoding of the machine that made them, and don't say which that was.
class Names {
  public:
    explicit Names(const QString& path) : path_(path) {}

    QString of(archive_entry* entry) {
        const char* stored = archive_entry_pathname(entry);
        if (!stored) {
            if (const char* name = archive_entry_pathname_utf8(entry)) return QString::fromUtf8(name);
            // The library withholds a name that claims to be Unicode and isn't. The file is still worth having.
            return archive_entry_filetype(entry) == AE_IFREG ? QStringLiteral("unnamed") : QString();
        }
        if (const auto name = TextEncodings::decode(stored, "UTF-8")) return *name;
        if (charset_.isEmpty()) guess();
        return TextEncodings::decodeLeniently(stored, charset_);
    }

  private:
    // One name is little to go by; all of them together are better.
    void guess() {
        QByteArray all;
        const Reader reader = openArchive(path_);
        for (archive_entry* entry; reader && archive_read_next_header(reader.get(), &entry) >= ARCHIVE_WARN;) {
            const char* stored = archive_entry_pathname(entry);
            if (stored && !isUtf8(stored)) all += QByteArray(stored) + '\n';
        }
        charset_ = QByteArray::fromStdString(guessCharset(all.toStdString()).charset);
        if (!TextEncodings::decode(all, charset_)) charset_ = "CP437";  // zip's own
    }

    QString path_;
    QByteArray charset_;
};

// The path below the folder that is unpacked into; empty for what is left out. `work` is that one.
QString placeOf(const QString& name, const QString& work) {
    QStringList parts = QString(name).replace(u'\\', u'/').split(u'/');
    if (parts.first().isEmpty()) return {};  // from the root of the file system
    parts.removeIf([](const QString& part) { return part.isEmpty() || part == u"."; });
    for (QString& part : parts) {
        if (part.startsWith(u'.') || part == u"__MACOSX") return {};
        part = DiskNames::nameIn(work, LibraryPaths::shortened(part));  // it may have grown on its way to UTF-8
    }
    return parts.join(u'/');
}

Archive::Outcome outcomeOf(int error) {
    const FailureCode misfit = whyItDoesntFit(error);
    return misfit == FailureCode::fileTooLarge ? Archive::Outcome::fileTooLarge
           : misfit == FailureCode::diskFull   ? Archive::Outcome::diskFull
                                               : Archive::Outcome::notWritable;
}

class Unpacker {
  public:
    Unpacker(const QString& path, const QString& work, const std::function<bool(double)>& progress)
        : names_(path),
          reader_(openArchive(path)),
          work_(work),
          longest_(Disks::longestFileAt(work)),
          size_(double(DiskNames::sizeOf(path).untilKnown(0))),
          progress_(progress) {}

    Archive::Outcome run() {
        if (!reader_) return Archive::Outcome::damaged;
        bool any = false;
        for (;;) {
            archive_entry* entry = nullptr;
            const int result = archive_read_next_header(reader_.get(), &entry);
            if (result == ARCHIVE_EOF) return any ? Archive::Outcome::done : Archive::Outcome::damaged;
            if (result < ARCHIVE_WARN) return failure();
            const auto type = archive_entry_filetype(entry);
            const QString place = placeOf(names_.of(entry), work_);
            if (place.isEmpty() || (type != AE_IFREG && type != AE_IFDIR) || archive_entry_hardlink(entry)) continue;
            const QString path = work_ + u'/' + place;
            if (!QDir().mkpath(type == AE_IFDIR ? path : QFileInfo(path).path())) return outcomeOf(errno);
            any = true;
            if (type == AE_IFDIR) continue;
            if (const auto outcome = write(entry, path); outcome != Archive::Outcome::done) return outcome;
        }
    }

  private:
    Archive::Outcome write(archive_entry* entry, const QString& path) {
        if (archive_entry_size(entry) > longest_) return Archive::Outcome::fileTooLarge;
        const QFileInfo wanted(path);  // an archive may hold the same name twice
        const QByteArray target = QFile::encodeName(FileOperations::freePath(wanted.path(), wanted.fileName()));
        const int file = ::open(target.constData(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0666);
        if (file < 0) return outcomeOf(errno);
        const Archive::Outcome outcome = copyTo(file, archive_entry_size(entry));
        if (archive_entry_mtime_is_set(entry)) {
            const timespec date{archive_entry_mtime(entry), archive_entry_mtime_nsec(entry)};
            const timespec dates[2] = {date, date};
            futimens(file, dates);
        }
        // Some disks only now say that they are full.
        return close(file) != 0 && outcome == Archive::Outcome::done ? outcomeOf(errno) : outcome;
    }

    Archive::Outcome copyTo(int file, la_int64_t length) {
        la_int64_t end = 0;
        for (;;) {
            if (progress_ && !progress_(size_ > 0 ? double(archive_filter_bytes(reader_.get(), -1)) / size_ : 0))
                return Archive::Outcome::cancelled;
            const void* data = nullptr;
            size_t size = 0;
            la_int64_t offset = 0;
            const int result = archive_read_data_block(reader_.get(), &data, &size, &offset);
            // Without its other parts, it may end like a whole one.
            if (result == ARCHIVE_EOF && end >= length) return Archive::Outcome::done;
            if (result != ARCHIVE_OK || offset < end) return failure();
            end = offset + la_int64_t(size);
            for (const char* from = static_cast<const char*>(data); size > 0;) {
                const ssize_t written = pwrite(file, from, size, offset);
                if (written < 0 && errno == EINTR) continue;
                if (written <= 0) return outcomeOf(errno);
                from += written, size -= size_t(written), offset += written;
            }
        }
    }

    Archive::Outcome failure() const {
        const bool locked = archive_read_has_encrypted_entries(reader_.get()) > 0;
        if (locked) return Archive::Outcome::locked;
        // Only in words does the library tell what it can't do from what is damaged.
        const bool isUnknown = QByteArray(archive_error_string(reader_.get())).contains("support");
        return isUnknown ? Archive::Outcome::unknownKind : Archive::Outcome::damaged;
    }

    Names names_;
    Reader reader_;
    QString work_;
    qint64 longest_;
    double size_;
    std::function<bool(double)> progress_;
};

}  // namespace

namespace Archive {

Outcome unpack(const QString& archive, const QString& folder, const QString& newFolder,
               const std::function<bool(double)>& progress) {
    const UnicodeNames locale;
    const WorkFolder work(folder);
    if (!work.isReady()) return outcomeOf(errno);
    const QString place = newFolder.isEmpty() ? work.path() : work.path() + u'/' + newFolder;
    if (!QDir().mkpath(place)) return outcomeOf(errno);
    Outcome outcome = Unpacker(archive, place, progress).run();
    if (outcome == Outcome::damaged && isPart(archive)) outcome = Outcome::inParts;
    if (outcome != Outcome::done) return outcome;
    // Many hold nothing but a folder of their own name, which needn't lie in another one.
    const auto namesIn = [](const QString& path) {
        return QDir(path).entryList(QDir::AllEntries | QDir::NoDotAndDotDot);
    };
    const bool isFolded = QFileInfo(place + u'/' + newFolder).isDir() && namesIn(place) == QStringList(newFolder);
    const QString ready = isFolded ? place : work.path();
    QStringList entries = namesIn(ready);
    for (QString& entry : entries) entry = ready + u'/' + entry;
    const QStringList names = FileOperations::freeNames(folder, entries);
    for (qsizetype i = 0; i < entries.size(); i++) {
        if (FileOperations::moveInto(folder, names[i], entries[i]).isEmpty()) outcome = outcomeOf(errno);
    }
    return outcome;
}

}  // namespace Archive
