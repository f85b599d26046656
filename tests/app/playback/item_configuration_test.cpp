/*
 * Tests how the settings, the stored records and the files on disk together decide what an item is
 * started with and which way it is played. configurationOf reads them as they are when it is
 * called, so a step writes first and configures afterwards. The result is compared directly or
 * handed to chooseWay inside a PlayItem. rememberFile goes the other way and writes what a player
 * found into the same record store. Settings, records and files last from one step of a test to
 * the next, so the order of steps matters.
 */
#include "app/playback/item_configuration.h"

#include <thread>

#include "app/data/arriving_files.h"
#include "app/data/file_settings_record.h"
#include "app/data/resume_records.h"
#include "app/playback/series_tracks.h"
#include "app/playback/ways/play_item.h"
#include "app/playback/ways/ways.h"
#include "tests/app/player/player_test_screen.h"

namespace {

using Record = FileSettingsRecord;
using ConfigurationTest = PlayerTestScreen;

ItemConfiguration configure(const QString& url, bool local = true) {
    return configurationOf(url, local);
}

TEST_F(ConfigurationTest, StartsWhereTheFilmWasLeft) {
    const QString path = film("a.mkv");
    SettingsStore::set("VideoSkipBeginning", 1);
    SettingsStore::set("VideoSkipBeginningTime", 10);
    EXPECT_EQ(configure(path).load.start, 7) << "nothing was ever left";
    EXPECT_EQ(configure(film("a.mp3")).load.start, 0) << "songs have no leader";

    // A place is resumed three seconds early: 100 gives 97, and 4 gives 1 although the leader is
    // 10. With 5 seconds left, as in 100 of 105, the film counts as seen and starts at 10 - 3 = 7;
    // with 6 left it resumes. A place of 3 falls back to the leader, and a leader of 2 is used
    // unshortened. An end of 0 does not prevent resuming.
    const struct {
        qint64 position, end;
        int skip;
        double start;
    } cases[] = {{100, 106, 10, 97}, {100, 105, 10, 7}, {3, 3600, 2, 2}, {4, 3600, 10, 1}, {100, 0, 10, 97}};
    for (const auto& [position, end, skip, start] : cases) {
        ResumeRecords::save(path, {position, end, 0, 1.5});
        SettingsStore::set("VideoSkipBeginningTime", skip);
        EXPECT_EQ(configure(path).load.start, start) << position;
        EXPECT_EQ(configure(path).shownSubtitleDelay, 1.5);
    }
    SettingsStore::set("VideoSkipEnding", 1);
    SettingsStore::set("VideoSkipEndingTime", 20);
    // Ten seconds are left, which alone would resume at 107, but that lies inside the 20 seconds
    // of trailer.
    ResumeRecords::save(path, {110, 120, 0, 0});
    EXPECT_EQ(configure(path).load.start, 7) << "left in its trailer, it begins again";
    // Songs resume from a length of 900 seconds on, or when it is 0. At 899 the start is 0 and not
    // 7, since they get no leader.
    for (const auto& [length, start] : {std::pair(899, 0), std::pair(900, 97), std::pair(0, 97)}) {
        ResumeRecords::save(film("a.mp3"), {100, length});  // as earlier versions did; 0 for half an audiobook
        EXPECT_EQ(configure(film("a.mp3")).load.start, start);
    }
    // The test files are 13 bytes long, so a stored size of 15 belongs to something else and the
    // place is dropped.
    for (const auto& [size, start] : {std::pair(13, 97), std::pair(15, 7)}) {  // when it was left
        ResumeRecords::save(path, {.position = 100, .end = 3600, .file = 1, .size = size});
        EXPECT_EQ(configure(path).load.start, start) << "a copy, or the next day's film of that name";
    }
    // The last record does not match by size, so the start would still be 7; this setting drops
    // the leader as well.
    SettingsStore::setOn("VideoStartPlace", true);
    EXPECT_EQ(configure(path).load.start, 0);
}

TEST_F(ConfigurationTest, OnlyTheEngineTurnsPicturesAndSkipsDecoding) {
    const QString path = film("a.mp4");
    // The first record is the plain case. Each of the others sets one more field to 1, number 7,
    // 8, 12 or 13 counting from 0, and that alone calls for the engine.
    const std::pair<const char*, bool> cases[] = {{"avc1:aac:1280:720:0:0:1:0:0:4:0:0:0:0:0:0:0:0:0", false},
                                                  {"avc1:aac:1280:720:0:0:1:1:0:4:0:0:0:0:0:0:0:0:0", true},
                                                  {"avc1:aac:1280:720:0:0:1:0:1:4:0:0:0:0:0:0:0:0:0", true},
                                                  {"avc1:aac:1280:720:0:0:1:0:0:4:0:0:1:0:0:0:0:0:0", true},
                                                  {"avc1:aac:1280:720:0:0:1:0:0:4:0:0:0:1:0:0:0:0:0", true}};
    SettingsStore::setOn("HardwareDecoding", true);
    for (const auto& [record, needsEngine] : cases) {
        PropertyList::at(Record::storePath()).setMap({{Record::keyOf(path, 13), record}});
        PlayItem item{.url = path, .local = true, .configuration = configure(path)};
        EXPECT_EQ(chooseWay(item), needsEngine ? Way::engine : Way::system) << record;
        // A hybrid conversion replaces only the system way; a record that needs the engine still
        // gets it.
        item.conversionKind = ConversionKind::hybrid;
        EXPECT_EQ(chooseWay(item), needsEngine ? Way::engine : Way::hybrid) << record;
    }

    // Clears the last record, which would send every item below to the engine. The plain item is
    // configured before the subtitle files exist, so it knows nothing of them.
    PropertyList::at(Record::storePath()).setMap({});
    const PlayItem plain{.url = path, .local = true, .configuration = configure(path)};
    PlayItem loud = plain, drawn = plain, written = plain, far = plain, lossless = plain;
    loud.configuration.boostsSound = true;
    for (const char* set : {"a.idx", "a.sub"}) film(set);
    drawn.configuration = configure(path);
    // The picture subtitles are still there, but a text file beside them makes the system way
    // possible again. It has to come after drawn is configured.
    film("a.de.srt");
    written.configuration = configure(path);
    far.local = false;
    lossless.url = film("a.flac");
    for (const PlayItem& item : {plain, written, lossless}) EXPECT_EQ(chooseWay(item), Way::system);
    for (const PlayItem& item : {loud, drawn, far}) EXPECT_EQ(chooseWay(item), Way::engine);
    SettingsStore::setOn("HardwareDecoding", false);
    EXPECT_EQ(chooseWay(plain), Way::engine);
    EXPECT_EQ(chooseWay(lossless), Way::system) << "it has no pictures, and the next song is to follow without a gap";
    SettingsStore::setOn("HardwareDecoding", true);
    ArrivingFiles::set({"/a.mp4"});
    EXPECT_EQ(chooseWay(plain), Way::engine) << "it waits for the rest of a download";
    ArrivingFiles::set({});
}

TEST_F(ConfigurationTest, TakesTheReadersSetOfPictures) {
    for (const char* file : {"b.de.idx", "b.de.sub", "b.fr.idx", "b.fr.sub"}) film(file);
    // French comes first, so that merely taking the first set by name, b.de, cannot pass.
    for (const char* language : {"fr", "de"}) {
        SeriesTracks::keep(film("b.mkv"), {{}, QString("[%1]").arg(language)});
        open({"b.mkv"});
        EXPECT_EQ(load->vobsub_name, (LibraryFiles::libraryFolder() + "/b." + language).toStdString());
        screen->closeScreen();
    }
    SeriesTracks::keep(film("b.mkv"), {});
}

TEST_F(ConfigurationTest, FollowsWhatIsKeptForTheFile) {
    const QString path = film("my film.avi");
    EXPECT_EQ(configure(path).load.settings_key, "myQuendar%20film.avi_13");
    EXPECT_EQ(configure(path).load.stream_cache_size, 2048);
    EXPECT_EQ(configure(film("clip.MP4")).load.stream_cache_size, 0);

    // Counting from 0, field 5 is the cache in units of 1024, so 5 gives 5120. Field 11 boosts the
    // sound and field 12 mirrors the picture. Field 6 turns 0 into 1 and 1 into 2 for
    // one_decoder_thread, but where field 9 is 1 instead of 4 its 0 is not used and the result is
    // 2.
    const struct {
        const char* record;
        int cache, threads, mirror;
        bool loud;
    } cases[] = {
        {"XVID:mp3:1280:720:0:5:0:0:0:1:Greek (ISO 8859-7):1", 5120, 2, 0, true},
        {"XVID:mp3:1280:720:0:5:0:0:0:4:0:0:1:0:0:0:0:0:0", 5120, 1, 1, false},
        {"XVID:mp3:1280:720:0:5:1:0:0:4:0:0:0:0:0:0:0:0:0", 5120, 2, 0, false},
        {"XVID:mp3:1280", 2048, 2, 0, false},
    };
    for (const auto& [record, cache, threads, mirror, loud] : cases) {
        PropertyList::at(Record::storePath()).setMap({{Record::keyOf(path, 13), record}});
        const ItemConfiguration configuration = configure(path);
        EXPECT_EQ(configuration.load.stream_cache_size, cache) << record;
        // hardware_concurrency may return 0 or 1, and the expected values hold only for several
        // cores.
        if (std::thread::hardware_concurrency() >= 2) {
            EXPECT_EQ(configuration.load.one_decoder_thread, threads) << record;
        }
        EXPECT_EQ(configuration.load.is_mirrored, mirror) << record;
        EXPECT_EQ(configuration.boostsSound, loud) << record;
    }
}

TEST_F(ConfigurationTest, APlayerRemembersWhatItFindsAndLeavesTheUsersChoices) {
    const QString threads = std::thread::hardware_concurrency() >= 2 ? "1" : "0";
    // The first four fields are replaced and the record is filled up to 19. The cache and the
    // Greek encoding stay, while field 7 goes back to 0. Where field 9 was 1 it becomes 4, and
    // field 6 takes the default for this machine.
    const std::pair<QString, QString> cases[] = {
        {"", "H264:ffaac:320:180:0:2:" + threads + ":0:0:4:0:0:0:0:0:0:0:0:0"},
        {"XVID:0:1:1:0:3:0:1:0:4:Greek (ISO 8859-7):1",
         "H264:ffaac:320:180:0:3:0:0:0:4:Greek (ISO 8859-7):1:0:0:0:0:0:0:0"},
        {"0:0:0:0:0:3:1:0:1:4:0:1:1:0:120.5:33:a:b:c", "H264:ffaac:320:180:0:3:1:0:1:4:0:1:1:0:120.5:33:0:0:0"},
        {"XVID:mp3:1280:720:0:5:0:0:0:1:0:0", "H264:ffaac:320:180:0:5:1:0:0:4:0:0:0:0:0:0:0:0:0"},
    };
    const QString key = Record::keyOf("a.avi", 13);
    PropertyList& store = PropertyList::at(Record::storePath());
    for (const auto& [before, after] : cases) {
        store.setMap({{key, before}});
        rememberFile(key.toStdString(), {"H264", "ffaac", 320, 180});
        EXPECT_EQ(store.value(key).toString(), after);
    }
    const QString clip = Record::keyOf("my_clip.MP4", 13);
    rememberFile(clip.toStdString(), {});
    EXPECT_EQ((*Record::load(clip))[Record::cacheSize], "0");
}

TEST_F(ConfigurationTest, SendsAddressesAsTheSettingsSay) {
    SettingsStore::set("CacheSizeKey", "40");
    SettingsStore::set("VideoSkipFrame", "1");
    const load_record_t load = configure("http://host/a.mp4", false).load;
    // An address uses the setting, 40 * 1024 = 40960, where a local MP4 gets no cache.
    EXPECT_EQ(load.stream_cache_size, 40960);
    EXPECT_EQ(load.skip_frames, "nonref");
    EXPECT_EQ(load.demuxer_name, "lavf");
    EXPECT_EQ(load.file_size, 0u);

    const struct {
        const char* url;
        const char* sent[2];  // with the other transport off and on
    } cases[] = {
        {"http://host/a b.mkv", {"ffmpeg://http://host/a b.mkv", "ffmpeg://http://host/a b.mkv"}},
        {"mms://host/a", {"ffmpeg://mmst://host/a", "ffmpeg://mmsh://host/a"}},
        {"rtmp://host/a", {"ffmpeg://rtmp://host/a?tcp", "ffmpeg://rtmp://host/a"}},
        {"rtsp://host/a", {"rtsp://host/a", "rtsp://host/a"}},
    };
    for (const auto& [url, sent] : cases) {
        for (const bool other : {false, true}) {
            ItemConfiguration configuration;
            // Without useFFmpeg even mms and rtmp addresses come through unchanged.
            EXPECT_EQ(engineAddress(url, configuration), url);
            configuration.useFFmpeg = true;
            // Both flags change together, so the table does not show which one governs which
            // scheme.
            configuration.mmsOverHttp = configuration.rtspOverUdp = other;
            EXPECT_EQ(engineAddress(url, configuration), sent[other]);
        }
    }
}

}  // namespace
