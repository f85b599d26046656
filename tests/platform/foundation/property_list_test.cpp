#include "platform/foundation/property_list.h"

#include <gtest/gtest.h>
#include <plist/plist.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <cstdlib>
#include <thread>

#include "platform/foundation/main_thread.h"
#include "tests/support/disk.h"

// On some disks all files belong to somebody else, who alone may change their rights.
static bool isOwnedByOthers = false;

extern "C" __attribute__((used)) int fchmod(int file, mode_t rights) noexcept {
    static const auto change = reinterpret_cast<int (*)(int, mode_t)>(dlsym(RTLD_NEXT, "fchmod"));
    if (!isOwnedByOthers) return change(file, rights);
    errno = EPERM;
    return -1;
}

namespace {

void write(const QString& path, const QByteArray& bytes) {
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(bytes);
}

QByteArray read(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

// Arrays in arrays, each holding the next one `width` times.
QByteArray nestedBinary(int depth, int width) {
    QByteArray bytes = "bplist00", table;
    const auto number = [](quint64 value, int size) {
        return QByteArray::fromHex(QByteArray::number(value, 16).rightJustified(2 * size, '0'));
    };
    for (int level = 1; level <= depth; ++level) {
        table += number(bytes.size(), 4);
        const int members = level < depth ? width : 0;
        bytes += char(0xA0 + members) + number(level, 4).repeated(members);
    }
    return bytes + table + number(0x0404, 8) + number(depth, 8) + number(0, 8) + number(bytes.size(), 8);
}

struct PropertyListTest : testing::Test {
    QTemporaryDir folder;
    int made = 0;
    QString newPath() { return folder.filePath(QString("%1.plist").arg(++made)); }
    // Another name for the same file has an object of its own, as after a new start.
    QVariantMap reread(const QString& path) {
        const QString other = newPath();
        QFile::copy(path, other);
        return PropertyList::at(other).map();
    }
};

TEST_F(PropertyListTest, KeepsEveryKindOfValue) {
    const QString path = newPath();
    const QDateTime date = QDateTime::fromMSecsSinceEpoch(1700000000999).toUTC();
    const QVariantMap values{{"text", QString::fromUtf8("a <b> & \"c\"\n  кино ")},
                             {"empty", ""},
                             {"negative", -1},
                             {"large", qlonglong(1) << 60},
                             {"real", 0.1},
                             {"yes", true},
                             {"date", date},
                             {"data", QByteArray("\0\xff", 2)},
                             {"list", QVariantList{1, "two", QVariantMap{{"three", 3}}, QVariantList{}}}};
    ASSERT_TRUE(PropertyList::at(path).setMap(values));
    const QVariantMap back = reread(path);
    EXPECT_EQ(back, PropertyList::at(path).map());
    EXPECT_EQ(back["text"], values["text"]);
    EXPECT_EQ(back["empty"].typeId(), QMetaType::QString);
    EXPECT_EQ(back["negative"].toLongLong(), -1);
    EXPECT_EQ(back["large"], values["large"]);
    EXPECT_EQ(back["real"].toDouble(), 0.1);
    EXPECT_EQ(back["date"].toDateTime().toSecsSinceEpoch(), 1700000000);
    EXPECT_EQ(back["data"], values["data"]);
    EXPECT_EQ(back["list"].toList()[2].toMap()["three"].toInt(), 3);
}

TEST_F(PropertyListTest, WritesOnlyWhatChanges) {
    const QString path = newPath();
    PropertyList& list = PropertyList::at(path);
    ASSERT_TRUE(list.setValue("a", 1));
    QFile::remove(path);
    ASSERT_TRUE(list.setValue("b", 2));
    EXPECT_EQ(list.map(), (QVariantMap{{"b", qlonglong(2)}})) << "what somebody else did to the file counts";

    const QDateTime before = QFileInfo(path).lastModified();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_TRUE(list.setValue("b", 2));
    EXPECT_TRUE(list.remove("missing"));
    EXPECT_EQ(QFileInfo(path).lastModified(), before);
}

TEST_F(PropertyListTest, SetsDamagedFilesAsideAndStartsAnew) {
    const QByteArray opened = "<plist>" + QByteArray("<array>").repeated(60000);
    const QByteArray cases[] = {
        "",
        "<plist><dict><key>a",
        "bplist00\1\2",
        "<plist><array><true/></array></plist>",  // the other kind
        opened,
        opened + QByteArray("</array>").repeated(60000) + "</plist>",
        "<plist>" + QByteArray("<array><!-- > </array> -->").repeated(60000),
        nestedBinary(60000, 1),
        nestedBinary(40, 10),
        // One key, "a" and a zero, in two bytes a character.
        QByteArray::fromHex("62706c6973743030 d10102 6200610000 1001 080b10 000000000000 0101 0000000000000003"
                            "0000000000000000 0000000000000012"),
    };
    for (const QByteArray& damaged : cases) {
        SCOPED_TRACE(&damaged - cases);
        const QString path = newPath();
        write(path, damaged);
        PropertyList& list = PropertyList::at(path);
        EXPECT_TRUE(list.map().isEmpty());
        EXPECT_TRUE(read(path) == damaged) << "reading changes nothing";
        EXPECT_TRUE(list.setValue("a", 1));
        EXPECT_TRUE(read(path + ".damaged") == damaged);
        EXPECT_EQ(reread(path).value("a"), 1);
    }
}

TEST_F(PropertyListTest, ReadsLongListsInBothForms) {
    const QByteArray xml =
        "<plist><array>" + QByteArray("<dict><key>a</key><array/></dict>").repeated(300) + "</array></plist>";
    plist_t root = nullptr;
    plist_from_xml(xml.constData(), uint32_t(xml.size()), &root);
    char* binary = nullptr;
    uint32_t length = 0;
    plist_to_bin(root, &binary, &length);
    for (const QByteArray& bytes : {xml, QByteArray(binary, length)}) {
        const QString path = newPath();
        write(path, bytes);
        EXPECT_EQ(PropertyList::at(path).list().size(), 300);
    }
    std::free(binary);
    plist_free(root);
}

TEST_F(PropertyListTest, NeverWritesOverWhatItCouldNotRead) {
    const QString path = newPath();
    ASSERT_TRUE(QFile::link("/proc/self/mem", path));  // opens, and then fails like a bad sector
    EXPECT_EQ(PropertyList::at(path).state(), PropertyList::State::unreadable);
    EXPECT_FALSE(PropertyList::at(path).setValue("a", 1));
    EXPECT_TRUE(QFileInfo(path).isSymLink());

    const QString closed = newPath();  // like another user's file: it can't be opened, but it could be replaced
    ASSERT_EQ(mknod(QFile::encodeName(closed).constData(), S_IFSOCK | 0600, 0), 0);
    EXPECT_FALSE(PropertyList::at(closed).setValue("a", 1));
    EXPECT_FALSE(QFileInfo(closed).isFile());
}

TEST_F(PropertyListTest, IsReplacedWhereNobodyMayChangeRights) {
    const QString path = newPath();
    isOwnedByOthers = true;
    for (const int value : {1, 2}) EXPECT_TRUE(PropertyList::at(path).setValue("a", value));
    isOwnedByOthers = false;
    EXPECT_EQ(reread(path).value("a"), 2);
}

TEST_F(PropertyListTest, AFullDiskLeavesTheFileAsItWas) {
    SmallDisk disk(64);
    if (!disk.isMounted()) GTEST_SKIP() << "no disk can be mounted here";
    PropertyList& list = PropertyList::at(disk.path() + "/list.plist");
    ASSERT_TRUE(list.setValue("a", 1));
    write(disk.path() + "/filler", QByteArray(100000, 'x'));
    EXPECT_FALSE(list.setValue("a", 2));
    EXPECT_EQ(list.value("a"), 1);
    EXPECT_EQ(reread(list.path()).value("a"), 1);
}

// What a file holds when the power fails before the disk has it.
TEST_F(PropertyListTest, APowerCutCostsOnlyTheLastChange) {
    const QString path = newPath(), before = path + ".before";
    PropertyList& list = PropertyList::at(path);
    const auto isSettled = [&] {
        for (int i = 0; i < 1000 && QFile::exists(before); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return !QFile::exists(before);
    };
    ASSERT_TRUE(list.setValue("a", 1));
    for (int value = 2; value < 9; ++value) ASSERT_TRUE(list.setValue("a", value));
    EXPECT_EQ(reread(path).value("a"), 8);
    EXPECT_TRUE(isSettled());

    ASSERT_TRUE(QFile::rename(path, before));
    write(path, "");
    EXPECT_EQ(list.value("a"), 8);
    ASSERT_TRUE(QFile::copy(path, before)) << "as a process leaves it that is ended in the middle";
    EXPECT_TRUE(list.setValue("a", 9));
    EXPECT_TRUE(isSettled());
    EXPECT_EQ(reread(path).value("a"), 9);
    EXPECT_EQ(QDir(folder.path()).entryList({"*.new"}).size(), 0);
}

TEST_F(PropertyListTest, HoldsUpNoFingerWhileTheDiskSleeps) {
    const QString path = newPath();
    PropertyList& list = PropertyList::at(path);
    ASSERT_TRUE(list.setValue("a", 1));
    QFile::remove(path);
    ASSERT_EQ(mkfifo(QFile::encodeName(path).constData(), 0600), 0);  // whoever opens it waits
    MainThread::isForgiven = false;                                   // as in a tap
    EXPECT_EQ(list.value("a"), 1);
    EXPECT_TRUE(list.setValue("b", 2));
    EXPECT_TRUE(list.changeMap([](QVariantMap& map) { map["c"] = map["b"].toInt() + 1; }));
    EXPECT_EQ(list.value("c"), 3);
    MainThread::isForgiven = true;
    write(path, "");
    EXPECT_TRUE(list.setValue("d", 4));
    EXPECT_EQ(reread(path), (QVariantMap{{"a", 1LL}, {"b", 2LL}, {"c", 3LL}, {"d", 4LL}}));
}

TEST_F(PropertyListTest, AFolderThatWasAwayLosesNothing) {
    const QString place = folder.filePath("card"), away = folder.filePath("away");
    QDir().mkpath(place);
    PropertyList& list = PropertyList::at(place + "/list.plist");
    ASSERT_TRUE(list.setValue("a", 1));
    QDir().rename(place, away);
    EXPECT_TRUE(list.map().isEmpty());
    QDir().rename(away, place);
    MainThread::isForgiven = false;  // as in a tap
    EXPECT_TRUE(list.setValue("b", 2));
    MainThread::isForgiven = true;
    EXPECT_TRUE(list.setValue("c", 3));
    EXPECT_EQ(reread(place + "/list.plist"), (QVariantMap{{"a", 1LL}, {"b", 2LL}, {"c", 3LL}}));
}

TEST_F(PropertyListTest, ManyWritersLoseNothing) {
    PropertyList &list = PropertyList::at(newPath()), &records = PropertyList::at(newPath());
    std::vector<std::thread> writers;
    for (int writer = 0; writer < 4; ++writer) {
        writers.emplace_back([&list, &records, writer] {
            for (int i = 0; i < 25; ++i) {
                list.setValue(QString("%1-%2").arg(writer).arg(i), i);
                list.changeMap([](QVariantMap& map) { map["count"] = map["count"].toInt() + 1; });
                records.changeList([i](QVariantList& all) { all.append(i); });
            }
        });
    }
    for (std::thread& writer : writers) writer.join();
    EXPECT_EQ(list.map().size(), 101);
    EXPECT_EQ(list.value("count").toInt(), 100);
    EXPECT_EQ(records.list().size(), 100);
}

// A process killed at any moment leaves the value before or after the change, never less.
TEST_F(PropertyListTest, SurvivesBeingKilledWhileWriting) {
    const QString path = newPath();
    ASSERT_TRUE(PropertyList::at(path).setValues({{"count", 0}, {"padding", QString(20000, u'x')}}));
    int last = 0;
    for (int round = 0; round < 30 || last == 0; ++round) {
        const pid_t writer = fork();
        if (writer == 0) {
            for (;;)
                PropertyList::at(path).changeMap([](QVariantMap& map) { map["count"] = map["count"].toInt() + 1; });
        }
        usleep(useconds_t(1000 + round * 300));
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
        const QVariantMap map = reread(path);
        EXPECT_EQ(map["padding"].toString().size(), 20000);
        EXPECT_GE(map["count"].toInt(), last);
        last = map["count"].toInt();
    }
}

}  // namespace
