#include "app/library/files/archive.h"

#include <archive.h>
#include <archive_entry.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QDir>
#include <QDirIterator>
#include <QtEndian>
#include <csignal>

#include "app/library/files/file_operations.h"
#include "app/library/files/work_folder.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/text_encoding.h"
#include "tests/support/disk.h"

namespace {

struct Entry {
    QByteArray name;
    QByteArray content = "film";
    unsigned mode = 0100644;
};

class Bytes : public QByteArray {
  public:
    template <class Number>
    Bytes& add(quint64 value) {
        const Number little = qToLittleEndian(Number(value));
        append(reinterpret_cast<const char*>(&little), sizeof little);
        return *this;
    }
};

quint32 crc32(const QByteArray& bytes) {
    quint32 crc = ~0U;
    for (const char byte : bytes) {
        crc ^= quint8(byte);
        for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? 0xedb88320 : 0);
    }
    return ~crc;
}

// As old programs wrote them: without a word about the encoding of names.
QByteArray zip(const QList<Entry>& entries, quint16 flags = 0) {
    Bytes files, directory;
    for (const auto& [name, content, mode] : entries) {
        Bytes common;
        common.add<quint16>(20)
            .add<quint16>(flags)
            .add<quint16>(0)
            .add<quint32>(0x21 << 16)
            .add<quint32>(crc32(content));
        common.add<quint32>(content.size()).add<quint32>(content.size()).add<quint16>(name.size()).add<quint16>(0);
        directory.add<quint32>(0x02014b50).add<quint16>(3 << 8 | 20).append(common);
        directory.add<quint16>(0).add<quint32>(0).add<quint32>(mode << 16).add<quint32>(files.size()).append(name);
        files.add<quint32>(0x04034b50).append(common + name + content);
    }
    Bytes end;
    end.add<quint32>(0x06054b50).add<quint32>(0).add<quint16>(entries.size()).add<quint16>(entries.size());
    end.add<quint32>(directory.size()).add<quint32>(files.size()).add<quint16>(0);
    return files + directory + end;
}

// `inParts` is 1 for one of several files, which may lack the beginning of its entries.
QByteArray rar(const QList<Entry>& entries, quint16 inParts = 0, int lacking = 0) {
    const auto block = [](quint8 type, quint16 flags, const QByteArray& fields) {
        Bytes header, whole;
        header.add<quint8>(type).add<quint16>(flags).add<quint16>(7 + fields.size()).append(fields);
        whole.add<quint16>(crc32(header)).append(header);
        return whole;
    };
    QByteArray all = QByteArray("Rar!\x1a\x07\0", 7) + block(0x73, inParts, QByteArray(6, 0));
    for (const auto& [name, content, mode] : entries) {
        Bytes fields;
        fields.add<quint32>(content.size())
            .add<quint32>(content.size() + lacking)
            .add<quint8>(3)
            .add<quint32>(crc32(content));
        fields.add<quint32>(0x21 << 16).add<quint8>(20).add<quint8>(0x30).add<quint16>(name.size()).add<quint32>(mode);
        all += block(0x74, lacking > 0 ? 0x8001 : 0x8000, fields + name) + content;
    }
    return all + block(0x7b, 0x4000, {});
}

QByteArray sevenZip(const QList<Entry>& entries) {
    QByteArray bytes(1 << 20, 0);
    size_t used = 0;
    archive* writer = archive_write_new();
    archive_write_set_format_7zip(writer);
    archive_write_open_memory(writer, bytes.data(), size_t(bytes.size()), &used);
    for (const auto& [name, content, mode] : entries) {
        archive_entry* entry = archive_entry_new();
        archive_entry_set_pathname(entry, name);
        archive_entry_set_mode(entry, mode);
        archive_entry_set_size(entry, content.size());
        archive_write_header(writer, entry);
        archive_write_data(writer, content.constData(), size_t(content.size()));
        archive_entry_free(entry);
    }
    archive_write_free(writer);
    return bytes.first(qsizetype(used));
}

class ArchiveTest : public testing::Test {
  protected:
    QString write(const QByteArray& archive) const {
        QFile file(home.filePath("archive"));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(archive);
        return file.fileName();
    }

    // Every file below the folder, with its content.
    static QMap<QString, QByteArray> filesIn(const QString& folder) {
        QMap<QString, QByteArray> files;
        QDirIterator all(folder, QDir::Files | QDir::Hidden | QDir::System, QDirIterator::Subdirectories);
        while (all.hasNext()) {
            QFile file(all.next());
            EXPECT_TRUE(file.open(QIODevice::ReadOnly));
            files.insert(file.fileName().mid(folder.size() + 1), file.readAll());
        }
        return files;
    }

    const QTemporaryDir home, outside;
    const QString folder = [this] {
        QDir(home.path()).mkdir("library");
        return home.filePath("library");
    }();
};

TEST_F(ArchiveTest, UnpacksAllKindsBesideWhatIsThere) {
    const QList<Entry> entries{{"a film.avi", "one"}, {"sub/b.srt", QByteArray(300'000, 'x')}, {"empty.txt", ""}};
    const QMap<QString, QByteArray> expected{
        {"a film.avi", "one"}, {"sub/b.srt", QByteArray(300'000, 'x')}, {"empty.txt", ""}};
    for (const QByteArray& bytes : {zip(entries), sevenZip(entries), rar(entries)}) {
        EXPECT_EQ(Archive::unpack(write(bytes), folder, "Holiday"), Archive::Outcome::done);
    }
    for (const char* name : {"/Holiday", "/Holiday 2", "/Holiday 3"}) EXPECT_EQ(filesIn(folder + name), expected);
    EXPECT_EQ(Archive::unpack(write(zip({{"Holiday", "new"}})), folder, {}), Archive::Outcome::done);
    EXPECT_EQ(filesIn(folder).value("Holiday 4"), "new");
    EXPECT_EQ(Archive::unpack(write(zip({{"Series/1.avi"}, {"Series/2.avi"}})), folder, "Series"),
              Archive::Outcome::done);
    EXPECT_EQ(filesIn(folder + "/Series").keys(), (QStringList{"1.avi", "2.avi"})) << "in one folder, not in two";
    EXPECT_EQ(QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot).size(), 5);
}

TEST_F(ArchiveTest, UnpacksInAFolderWhoseNameIsntUtf8) {
    const QByteArray place = folder.toUtf8() + "/Zo\xEB";
    ASSERT_EQ(mkdir(place.constData(), 0777), 0);
    const QString old = DiskNames::pathAsText(place);
    const QByteArray bytes = zip({{"Сериал/1.avi"}, {"Сериал/1.avi", "another"}});
    ASSERT_EQ(std::rename(write(bytes).toUtf8().constData(), (place + "/a.zip").constData()), 0);
    EXPECT_EQ(Archive::unpack(old + "/a.zip", old, "Сериал"), Archive::Outcome::done);
    EXPECT_EQ(DiskNames::filesIn(old + "/Сериал").size(), 2);
    EXPECT_EQ(DiskNames::entriesIn(old).size(), 2) << "with the archive";
    EXPECT_EQ(DiskNames::entriesIn(folder).size(), 1);
    FileOperations::remove({old});
}

TEST_F(ArchiveTest, LeavesOutWhatWouldHarm) {
    const QByteArray out = outside.path().toUtf8();
    const QList<Entry> entries{
        {"../up.avi"},          {out + "/absolute.avi"}, {".Settings.plist"}, {"sub/.hidden/film.avi"}, {"..\\up.avi"},
        {"link", out, 0120777}, {"link/through.avi"},    {"./film.avi", "1"}, {"film.avi", "2"}};
    EXPECT_EQ(Archive::unpack(write(zip(entries)), folder, {}), Archive::Outcome::done);
    const QMap<QString, QByteArray> expected{{"film.avi", "1"}, {"film 2.avi", "2"}, {"link/through.avi", "film"}};
    EXPECT_EQ(filesIn(folder), expected);
    EXPECT_TRUE(filesIn(outside.path()).isEmpty());
    EXPECT_EQ(filesIn(home.path()).size(), 4) << "these and the archive";
}

TEST_F(ArchiveTest, GuessesTheEncodingOfOldNames) {
    const QStringList names{QString::fromUtf8("Ирония судьбы, или С лёгким паром.avi"),
                            QString::fromUtf8("Москва слезам не верит.avi"), QString::fromUtf8("Служебный роман.avi")};
    for (const char* charset : {"UTF-8", "windows-1251", "IBM866"}) {
        QList<Entry> entries;
        for (const QString& name : names) entries.append({TextEncodings::encode(name, charset).value()});
        EXPECT_EQ(Archive::unpack(write(zip(entries)), folder, charset), Archive::Outcome::done);
        EXPECT_EQ(filesIn(folder + '/' + charset).keys(), names) << charset;
    }
}

TEST_F(ArchiveTest, NoFileIsLostForItsName) {
    constexpr quint16 saysUtf8 = 0x800;
    const QByteArray growsTooLong = TextEncodings::encode(QString("ирония судьбы ").repeated(15), "IBM866").value();
    const std::pair<const char*, QByteArray> archives[] = {
        {"long", zip({{growsTooLong + '/' + growsTooLong + ".avi"}, {"b.avi"}})},
        {"lying", zip({{"caf\xe9.avi"}, {"b.avi"}}, saysUtf8)},
        {"rar", rar({{"caf\xe9.avi"}, {"b.avi"}})},
    };
    for (const auto& [name, bytes] : archives) {
        EXPECT_EQ(Archive::unpack(write(bytes), folder, name), Archive::Outcome::done) << name;
        EXPECT_EQ(filesIn(folder + '/' + name).values(), QByteArrayList(2, "film")) << name;
    }
}

TEST_F(ArchiveTest, LeavesOutTheSignsThatACardRefuses) {
    const WindowsCard card(folder);
    if (!card.isMounted()) GTEST_SKIP() << "may not mount";
    const QByteArray archive = zip({{"Who is who?/1: Me.avi"}, {"Who is who?/2: You.avi"}, {"???.avi"}});
    EXPECT_EQ(Archive::unpack(write(archive), folder, "Series"), Archive::Outcome::done);
    EXPECT_EQ(filesIn(folder + "/Series").keys(),
              (QStringList{"Who is who/1 Me.avi", "Who is who/2 You.avi", "_.avi"}));
}

TEST_F(ArchiveTest, AllOrNothing) {
    const QByteArray whole = zip({{"a.avi", QByteArray(200'000, 'a')}, {"b.avi", QByteArray(200'000, 'b')}});
    QByteArray changed = whole;
    changed[100'000] = '?';
    const auto unpack = [&](const QByteArray& bytes, const std::function<bool(double)>& progress = {}) {
        return Archive::unpack(write(bytes), folder, "New", progress);
    };
    EXPECT_EQ(unpack(changed), Archive::Outcome::damaged);
    EXPECT_EQ(unpack(rar({{"a.avi", QByteArray(200'000, 'a')}}).first(100'000)), Archive::Outcome::damaged);
    QByteArray fromWindows = whole;  // above 2 GB it packs by a method of its own
    for (const auto& [header, method] : {std::pair("PK\3\4", 8), {"PK\1\2", 10}})
        fromWindows[fromWindows.indexOf(header) + method] = 9;
    EXPECT_EQ(unpack(fromWindows), Archive::Outcome::unknownKind);
    EXPECT_EQ(unpack("no archive"), Archive::Outcome::damaged);
    EXPECT_EQ(unpack({}), Archive::Outcome::damaged);
    double last = 0;
    EXPECT_EQ(unpack(whole, [&](double part) { return (last = part) < 0.5; }), Archive::Outcome::cancelled);
    EXPECT_LE(last, 1);

    const pid_t child = fork();
    if (child == 0) unpack(whole, [](double part) { return part < 0.5 || raise(SIGKILL) == 0; });
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));
    EXPECT_FALSE(filesIn(folder).isEmpty()) << "hidden from lists";
    EXPECT_TRUE(QDir(folder).isEmpty(QDir::AllEntries | QDir::NoDotAndDotDot));
    WorkFolder::removeLeftovers(folder);
    EXPECT_TRUE(filesIn(folder).isEmpty());
}

TEST_F(ArchiveTest, SaysThatItIsInParts) {
    const QList<Entry> entries{{"a.avi", QByteArray(2000, 'a')}};
    QByteArray lastOfZip = zip(entries).sliced(1000);
    lastOfZip[lastOfZip.size() - 18] = 1;
    const std::pair<const char*, QByteArray> parts[] = {
        {"zip", lastOfZip},
        {"first rar", rar(entries, 1).first(1000)},
        {"last rar", rar(entries, 1, 500)},
        {"newer rar", QByteArray("Rar!\x1a\7\1\0sum.\3\1\0\1", 16)},
    };
    for (const auto& [name, bytes] : parts)
        EXPECT_EQ(Archive::unpack(write(bytes), folder, "New"), Archive::Outcome::inParts) << name;
    EXPECT_EQ(Archive::unpack(write(rar(entries, 1)), folder, "New"), Archive::Outcome::done) << "the only one";
}

TEST_F(ArchiveTest, FullAndProtectedDisks) {
    SmallDisk disk(128);
    if (!disk.isMounted()) GTEST_SKIP() << "may not mount";
    const QString archive = write(zip({{"a.avi"}, {"b.avi", QByteArray(200'000, 'b')}}));
    EXPECT_EQ(Archive::unpack(archive, disk.path(), "New"), Archive::Outcome::diskFull);
    EXPECT_TRUE(filesIn(disk.path()).isEmpty());
    ASSERT_TRUE(disk.protect());
    EXPECT_EQ(Archive::unpack(archive, disk.path(), "New"), Archive::Outcome::notWritable);
}

}  // namespace
