// Every container that ffmpeg can write, through FFmpeg's reader. Our own readers have their tables in their folders.
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "tests/support/reader_checks.h"

namespace {

const std::set<std::string> seekless = {"film.h264", "film.m2v", "film.m4e", "film.mjpg", "film.swf"};
const std::set<std::string> in_need_of_their_length = {"film.mxf"};

// The set sorts the names, as a directory gives its entries in no fixed order, so the cases keep
// their order from run to run.
std::vector<reader_case> containers() {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(VESMIRA_MEDIA "/containers"))
        names.insert(entry.path().filename());
    std::vector<reader_case> rows;
    for (const std::string& name : names)
        rows.push_back({.file = "containers/" + name,
                        .reader = "lavf",
                        .time_tolerance = 2e-6,
                        .seeks = !seekless.contains(name),
                        .plays_without_length = !in_need_of_their_length.contains(name)});
    return rows;
}

}  // namespace

INSTANTIATE_TEST_SUITE_P(Containers, Reader, testing::ValuesIn(containers()), reader_case_name);

// Whichever reader gets a file unasked must find picture and sound in it.
TEST(Containers, AllAreRecognised) {
    for (const reader_case& row : containers()) {
        SCOPED_TRACE(row.file);
        const std::string path = VESMIRA_MEDIA "/" + row.file;
        const opened_file chosen(path), peer(open_stream(path), row.reader);
        ASSERT_TRUE(chosen && peer);
        // Compared with FFmpeg's reader rather than with 1, since a container may have no sound;
        // then both must find none.
        EXPECT_EQ(ds_fill_buffer(chosen->video), ds_fill_buffer(peer->video));
        EXPECT_EQ(ds_fill_buffer(chosen->audio), ds_fill_buffer(peer->audio));
    }
}

TEST(Containers, DownloadsAreFollowedAsTheyGrow) {
    for (const std::string name : {"film.ts", "film.vob", "film.avi", "film.asf", "film.mkv"}) {
        SCOPED_TRACE(name);
        const std::string source = VESMIRA_MEDIA "/containers/" + name, path = testing::TempDir() + "/growing_" + name;
        const byte_composer bytes = file_bytes(source);
        const auto* const data = reinterpret_cast<const char*>(bytes.data());
        const auto size = std::streamsize(bytes.size());
        std::ofstream download(path, std::ios::binary);
        // The flush matters here and below: without it the bytes could stay in the buffer of this
        // ofstream, where the reader can't see them.
        download.write(data, size / 2).flush();
        const opened_file film(path), whole(source);
        ASSERT_TRUE(film && whole);
        // Written only after the film was opened, so its reader has to notice that the file is
        // longer than at the start.
        download.write(data + size / 2, size - size / 2).flush();
        EXPECT_EQ(read_all(film->video).size(), read_all(whole->video).size());
        // Both were read to their end above, so the seek also has to bring a finished reader back.
        // Which packet it finds is left open, as long as it is the same in both.
        for (const opened_file* file : {&film, &whole}) demux_seek(*file, 2.5f, 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
        EXPECT_EQ(ds_get_next_pts(film->video), ds_get_next_pts(whole->video));
        EXPECT_EQ(film->measured_size, name == "film.mkv" ? 0 : size) << "whose headers tell the length";
        std::filesystem::remove(path);
    }
}

// Whoever reads on as they grow comes to no end before they do.
TEST(Containers, RecordingsOpenAndSeekWhileTheyGoOn) {
    for (const auto& [name, reader] : {std::pair("recorded.webm", ""), {"recorded.flac", "lavf"}, {"film.mkv", ""}}) {
        SCOPED_TRACE(name);
        const std::string path = testing::TempDir() + "/going_on_" + name;
        const byte_composer bytes = file_bytes(VESMIRA_MEDIA "/" + std::string(name));
        const auto* const data = reinterpret_cast<const char*>(bytes.data());
        // Rounded down, so that 200 pieces after the first half never reach past the data.
        const auto half = std::streamsize(bytes.size()) / 2, piece = half / 200;
        std::ofstream recording(path, std::ios::binary);
        recording.write(data, half).flush();
        // Shared with the writer, and the proof below: at 100 ms for each piece the writing takes
        // about 20 s, so a count under 200 shows that neither opening nor seeking waited for the
        // end.
        std::atomic<int> pieces = 0;
        // Declared after the file, the data and the counter it uses, so it is stopped and joined
        // before they are destroyed, also when an assertion leaves the loop early.
        const std::jthread writer([&](const std::stop_token& stop) {
            for (; !stop.stop_requested() && pieces < 200; pieces++) {
                recording.write(data + half + pieces * piece, piece).flush();
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
            }
        });
        stream_t* const stream = open_stream(path);
        ASSERT_TRUE(stream && stream_enable_cache(stream, 2 << 20, 0, 0));
        std::this_thread::sleep_for(std::chrono::milliseconds(600));  // for a while nobody doubts the end
        const opened_file film(stream, reader);
        ASSERT_TRUE(film);
        // Close to the end as known at this moment, where a reader is most tempted to wait for
        // more.
        demux_seek(film, float(demuxer_get_time_length(film)) * 0.99f, 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
        EXPECT_LT(pieces, 200);
        std::filesystem::remove(path);
    }
}

TEST(Containers, TheEndOfAnotherTitleIsNotTakenForThatOfAGrowingOne) {
    const std::string path = testing::TempDir() + "/titles.vob";
    const byte_composer bytes = file_bytes(VESMIRA_MEDIA "/containers/film.vob");
    const auto* const data = reinterpret_cast<const char*>(bytes.data());
    const auto size = std::streamsize(bytes.size());
    std::ofstream download(path, std::ios::binary);
    // The film is opened with nine tenths of the title, and its length is measured from those.
    const std::streamsize begun = size * 9 / 10;
    download.write(data, begun).flush();
    const opened_file film(path);
    ASSERT_TRUE(film);
    const double length = film->duration;
    // The rest of the title is followed by the whole of it once more, so the times at the end of
    // the file belong to a second title and start over.
    download.write(data + begun, size - begun).write(data, size).flush();
    demux_seek(film, 2.9f, 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
    // Exactly equal, not just near: the length found at the opening must be kept.
    EXPECT_EQ(film->duration, length);
    std::filesystem::remove(path);
}
