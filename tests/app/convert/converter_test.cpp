#include "app/convert/converter.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QProcess>
#include <filesystem>

#include "app/convert/slice_cutter.h"
#include "app/convert/unfinished_conversion.h"
#include "app/library/library_converter.h"
#include "platform/foundation/disk_names.h"
#include "tests/support/disk.h"

namespace {

constexpr int64_t second = 1'000'000;
const std::string media = VESMIRA_MEDIA "/";

// The time and the flags of each packet, by ffprobe.
QStringList packetsOf(const std::string& path, const char* stream) {
    QProcess probe;
    probe.start("ffprobe", {"-v", "error", "-select_streams", stream, "-show_entries", "packet=pts_time,flags", "-of",
                            "csv=p=0", QString::fromStdString(path)});
    probe.waitForFinished(120'000);
    return QString(probe.readAllStandardOutput()).split('\n', Qt::SkipEmptyParts);
}

class ConverterTest : public testing::Test {
  protected:
    std::string place(const char* name) const { return folder.filePath(name).toStdString(); }
    static QStringList filesIn(const QString& path) { return QDir(path).entryList(QDir::Files | QDir::Hidden); }
    static int copy(const std::string& source, const std::string& destination, ConvertRun& run) {
        return runConverter({"Vesmira", "-i", media + source, "-codec", "copy", destination}, run);
    }

    QTemporaryDir folder;
};

TEST_F(ConverterTest, CopiesEveryPacket) {
    for (const char* source : {"convert/film.mkv", "convert/open_groups.ts", "convert/film.avi"}) {
        SCOPED_TRACE(source);
        ConvertRun run;
        ASSERT_EQ(copy(source, place("whole.mp4"), run), 0);
        EXPECT_EQ(packetsOf(place("whole.mp4"), "v").size(), 1000);
        EXPECT_EQ(packetsOf(place("whole.mp4"), "a").size(), packetsOf(media + source, "a").size());
        EXPECT_GT(run.percentDone, 60);
        EXPECT_FALSE(run.times.joint);
        EXPECT_EQ(copy(source, place("whole.mp4"), run), 1) << "it is there already";
        EXPECT_TRUE(QFile::remove(folder.filePath("whole.mp4")));
    }
}

TEST_F(ConverterTest, KeepsHowAFilmIsHeldAndItsBestSound) {
    const QString inputs = "-nostdin -v error -i " VESMIRA_MEDIA "/portrait.mp4 -f lavfi -i sine=d=1 -c:v copy ";
    const struct {
        const char *name, *how, *kept;
    } films[] = {{"phone.mp4", "-map 0 -map 1 -map 1 -ac:a:1 2", "rotation=-90\nchannels=2\n"},
                 {"two_programs.ts",
                  "-map 0:v -map 1 -map 0:v -map 1 -ac:a:1 2 -program program_num=1:st=0:st=1 -program "
                  "program_num=2:st=2:st=3",
                  "channels=1\n"}};
    for (const auto& [name, how, kept] : films) {
        QProcess::execute("ffmpeg", (inputs + how + ' ' + folder.filePath(name)).split(' '));
        ConvertRun run;
        const std::string film = place(name) + ".mp4";
        ASSERT_EQ(runConverter({"Vesmira", "-i", place(name), "-codec", "copy", film}, run), 0);
        QProcess probe;
        probe.start("ffprobe", {"-v", "error", "-show_entries", "stream=channels:stream_side_data=rotation", "-of",
                                "default=nw=1", QString::fromStdString(film)});
        probe.waitForFinished(120'000);
        EXPECT_EQ(probe.readAllStandardOutput(), kept) << name;
    }
}

TEST_F(ConverterTest, ABreakInARecordingAddsNothingToItsLength) {
    QFile once(VESMIRA_MEDIA "/convert/open_groups.ts"), twice(folder.filePath("twice.ts"));
    ASSERT_TRUE(once.open(QIODevice::ReadOnly) && twice.open(QIODevice::WriteOnly));
    twice.write(once.readAll().repeated(2));
    twice.close();
    ConvertRun run;
    ASSERT_EQ(runConverter({"Vesmira", "-i", place("twice.ts"), "-codec", "copy", place("film.mp4")}, run), 0);
    EXPECT_NEAR(packetsOf(place("film.mp4"), "v").last().section(',', 0, 0).toDouble(), 80, 0.2);
}

TEST_F(ConverterTest, FieldsThatTravelApartKeepTheirTimes) {
    for (const char* name : {"fields_25.mkv", "fields_50.mkv"}) {
        const std::string source = std::string("convert/") + name, whole = place(name) + ".mp4";
        ConvertRun run;
        ASSERT_EQ(copy(source, whole, run), 0);
        EXPECT_EQ(packetsOf(whole, "v"), packetsOf(media + source, "v"));
    }
}

TEST_F(ConverterTest, SlidesKeepTheirTimes) {
    ConvertRun run;
    ASSERT_EQ(copy("convert/slides.mkv", place("slides.mp4"), run), 0);
    QStringList seconds;
    for (const QString& packet : packetsOf(place("slides.mp4"), "v")) seconds << packet.section('.', 0, 0);
    seconds.sort();
    EXPECT_EQ(seconds, QStringList({"0", "20", "40", "60"}));
}

TEST_F(ConverterTest, RefusesAndLeavesNothing) {
    const std::pair<const char*, ConversionOutcome> cases[] = {
        {"containers/film.avi", ConversionOutcome::notH264},
        {"cover.m4a", ConversionOutcome::notH264},
        {"convert/silent.mkv", ConversionOutcome::noAudio},
        {"convert/foreign_sound.mkv", ConversionOutcome::headerRefused},
        {"missing.mkv", ConversionOutcome::notWritten},
    };
    for (const auto& [source, expected] : cases) {
        ConvertRun run;
        EXPECT_EQ(copy(source, place("film.mp4"), run), 1) << source;
        EXPECT_EQ(run.outcome, expected) << source;
        EXPECT_EQ(filesIn(folder.path()), QStringList()) << source;
    }
    ConvertRun run;
    EXPECT_EQ(copy("convert/plain_sound.mkv", place("film.mov"), run), 0);

    // Whoever may read a list may not always read what it names.
    QFile list(folder.filePath("list.avi"));
    ASSERT_TRUE(list.open(QIODevice::WriteOnly));
    list.write("ffconcat version 1.0\nfile film.mov\n");
    list.close();
    EXPECT_EQ(runConverter({"Vesmira", "-i", place("list.avi"), "-codec", "copy", place("film.mp4")}, run), 1);
}

TEST_F(ConverterTest, WorksInAFolderWhoseNameIsntUtf8) {
    const std::string old = place("Zo\xEB"), source = old + "/film.mkv";
    std::filesystem::create_directory(old);
    std::filesystem::copy(media + "convert/film.mkv", source);
    const std::string shown = DiskNames::pathAsText(old.c_str()).toStdString();
    ConvertRun run;
    const std::string film = shown + "/film.mkv", result = shown + "/film.mp4";
    EXPECT_EQ(runConverter({"Vesmira", "-i", film, "-codec", "copy", result}, run), 0);
    EXPECT_GT(std::filesystem::file_size(old + "/film.mp4"), 0);
    EXPECT_EQ(DiskNames::filesIn(QString::fromStdString(shown)).size(), 2);
    std::filesystem::remove_all(old);
}

TEST_F(ConverterTest, FindsItsFolderUnderAnotherName) {
    const QString before = folder.filePath("Films"), after = folder.filePath("Seen");
    QDir().mkdir(before);
    ConvertRun run;
    run.report = [&] { QDir().rename(before, after); };
    EXPECT_EQ(copy("convert/film.mkv", place("Films/film.mp4"), run), 0);
    EXPECT_EQ(filesIn(after), QStringList("film.mp4"));
}

TEST_F(ConverterTest, AFullDiskLeavesNothing) {
    const SmallDisk disk(64);
    if (!disk.isMounted()) GTEST_SKIP() << "can't mount here";
    ConvertRun run;
    EXPECT_EQ(copy("convert/film.mkv", disk.path().toStdString() + "/film.mp4", run), 1);
    EXPECT_EQ(run.outcome, ConversionOutcome::diskFull);
    EXPECT_EQ(filesIn(disk.path()), QStringList());
}

TEST_F(ConverterTest, RunsAloneAndLeavesNothingWhenCancelled) {
    ConvertRun run, other;
    QStringList unfinished;
    run.report = [&] {
        EXPECT_EQ(copy("convert/film.mkv", place("other.mp4"), other), 1);
        removeUnfinishedConversion(folder.path());
        unfinished = filesIn(folder.path());
        run.isCancelled = true;
    };
    EXPECT_EQ(copy("convert/film.mkv", place("film.mp4"), run), 0);
    EXPECT_EQ(other.outcome, ConversionOutcome::busy);
    EXPECT_EQ(filesIn(folder.path()), QStringList());

    ASSERT_EQ(unfinished.size(), 1);
    QFile left(folder.filePath(unfinished.first()));  // as if we had been killed
    ASSERT_TRUE(left.open(QIODevice::WriteOnly));
    removeUnfinishedConversion(folder.path());
    EXPECT_FALSE(left.exists());
}

TEST_F(ConverterTest, ASliceBeginsAtAKeyFrameAndGoesOnToOne) {
    struct Case {
        const char *source, *start;
        bool forSeek;
        double first, joint;  // the first picture in the slice, and the next slice's in the film
    };
    const Case cases[] = {
        {"convert/film.mkv", "0.000", true, 0, 12},         {"convert/film.mkv", "11.900", false, 0.1, 22},
        {"convert/film.mkv", "15.000", true, -1, 26},       {"convert/open_groups.ts", "15.000", true, -1, 26},
        {"convert/open_groups.ts", "15.000", false, 1, 26}, {"convert/rare_keys.ts", "3.000", true, -3, 18},
        {"convert/rare_keys.ts", "2.000", true, -2, 18},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(std::string(one.source) + " " + one.start);
        ConvertRun run{.beginsBeforeStart = one.forSeek};
        ASSERT_EQ(runConverter({"Vesmira", "-ss", one.start, "-i", media + one.source, "-t", "10.000", "-vcodec",
                                "copy", "-an", place("1.mp4")},
                               run),
                  0);
        const QStringList packets = packetsOf(place("1.mp4"), "v");
        EXPECT_TRUE(packets.value(0).contains('K'));
        EXPECT_NEAR(packets.value(0).section(',', 0, 0).toDouble(), one.first, 0.03);
        EXPECT_NEAR(double(run.times.joint.value_or(0)) / second, one.joint, 0.03);
        EXPECT_EQ(packetsOf(place("1.mp4"), "a"), QStringList());
        QFile::remove(folder.filePath("1.mp4"));
    }
}

TEST(SliceCutterTest, CutsAtTheLimitOrEarlyWhenTimeRunsOut) {
    struct Case {
        SliceCutter::Rules rules;
        int elapsed;          // seconds, from the fifth picture second on
        int cut, lastCopied;  // tenths of a second
    };
    const Case cases[] = {
        {{10 * second}, 0, 100, 109},
        {{11 * second}, 0, 120, 129},
        {{20 * second, true, 80 * second}, 60, 200, 209},
        {{20 * second, false, 80 * second}, 53, 200, 209},
        {{20 * second, false, 80 * second}, 54, 60, 60},
        {{20 * second, false, 40 * second}, 36, 200, 209},
        {{20 * second, false, 40 * second}, 37, 60, 60},
        {{20 * second, false, 10 * second}, 60, 200, 209},
    };
    for (const Case& one : cases) {
        SliceCutter cutter(one.rules);
        EXPECT_EQ(cutter.judge({true, false, -second / 10}, 0), SliceCutter::Verdict::skip);
        int tenth = 0;
        while (tenth < 1000 && cutter.judge({true, tenth % 20 == 0, tenth * second / 10},
                                            tenth < 50 ? 0 : one.elapsed * second) == SliceCutter::Verdict::copy)
            tenth++;
        EXPECT_EQ(cutter.cut, one.cut * second / 10) << &one - cases;
        EXPECT_EQ(tenth - 1, one.lastCopied) << &one - cases;
        EXPECT_EQ(cutter.firstFrameTime, -second / 10);
    }
}

TEST(LibraryConverterTest, ChoosesByTheRoomThatIsLeft) {
    EXPECT_EQ(LibraryConverter::chooseMethod(900'000'000, 1'300'000'000, true), ConversionKind::hybrid);
    EXPECT_EQ(LibraryConverter::chooseMethod(900'000'000, 1'300'000'000, false), ConversionKind::preview);
    EXPECT_EQ(LibraryConverter::chooseMethod(900'000'000, 1'000'000'000, false), ConversionKind::wholeFile);
    EXPECT_EQ(LibraryConverter::chooseMethod(900'000'000, 905'000'000, false), ConversionKind::hybrid);
}

}  // namespace
