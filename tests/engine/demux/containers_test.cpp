// Every container that ffmpeg can write, read by us and by ffprobe: the same tracks with the same packets.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <future>
#include <map>
#include <random>

#include "tests/engine/demux/probe.h"

namespace {

std::vector<std::string> containers() {
    std::vector<std::string> result;
    for (const auto& entry : std::filesystem::directory_iterator(VESMIRA_MEDIA "/containers"))
        result.push_back(entry.path());
    std::sort(result.begin(), result.end());
    return result;
}

// What ffprobe says of each, asked all at once.
const std::vector<probed_track>& probed(const std::string& path) {
    static const auto answers = [] {
        std::map<std::string, std::shared_future<std::vector<probed_track>>> result;
        for (const std::string& file : containers()) result[file] = std::async(std::launch::async, ffprobe, file);
        return result;
    }();
    return answers.at(path).get();
}

void expect_same(const std::vector<probed_packet>& got, const std::vector<probed_packet>& wanted) {
    ASSERT_EQ(got.size(), wanted.size());
    for (size_t i = 0; i < got.size(); i++) {
        ASSERT_NEAR(got[i].pts, wanted[i].pts, 2e-6) << "packet " << i;
        ASSERT_EQ(got[i].size, wanted[i].size) << "packet " << i;
        ASSERT_EQ(got[i].key, wanted[i].key) << "packet " << i;
    }
}

// A file that comes as from a slow network: a few bytes at a time.
stream_t* open_in_pieces(const std::string& path) {
    static int (*whole)(stream_t&, uint8_t*, int);
    stream_t* stream = open_stream(path);
    if (!stream) return nullptr;
    whole = stream->fill_buffer;
    stream->fill_buffer = [](stream_t& source, uint8_t* buffer, int size) {
        return whole(source, buffer, std::min(size, 777));
    };
    return stream;
}

// Both queues in turn, as a player does it.
int drain(demuxer_t* demuxer) {
    int packets = 0;
    uint8_t* start;
    bool more = true;
    while (more) {
        more = false;
        for (demux_stream_t* ds : {demuxer->video, demuxer->audio})
            if (ds_get_packet(ds, &start) >= 0) {
                more = true;
                packets++;
            }
    }
    return packets;
}

}  // namespace

TEST(Containers, AgreeWithFfprobe) {
    for (const std::string& path : containers()) {
        SCOPED_TRACE(path);
        int audio = 0, video = 0, sub = 0;
        for (const probed_track& track : probed(path)) {
            bool is_audio = track.kind == "audio", is_video = track.kind == "video";
            SCOPED_TRACE(track.kind + " " + std::to_string(is_audio ? audio : is_video ? video : sub));
            opened_file file(is_audio ? open_in_pieces(path) : open_stream(path), is_audio ? audio++ : -1,
                             is_video ? video++ : -1, !is_audio && !is_video ? sub++ : -2);
            ASSERT_TRUE(file);
            demux_stream_t* ds = is_audio ? file->audio : is_video ? file->video : file->sub;
            ASSERT_TRUE(ds->sh);
            EXPECT_EQ(ds->sh->lang, track.language == "und" ? "" : track.language);
            if (ds == file->sub) read_all(file->video);  // subtitles come along
            expect_same(read_all(ds), track.packets);
        }
        EXPECT_GT(audio + video, 0);
    }
}

TEST(Containers, SeeksLandOnAKeyFrameShortlyBefore) {
    int checked = 0;
    for (const std::string& path : containers()) {
        SCOPED_TRACE(path);
        const std::vector<probed_track>& tracks = probed(path);
        auto video = std::find_if(tracks.begin(), tracks.end(), [](auto& track) { return track.kind == "video"; });
        if (video == tracks.end()) continue;
        opened_file file(path);
        ASSERT_TRUE(file);
        if (!file->seekable) continue;
        checked++;
        double start = ds_get_next_pts(file->video), length = 0;
        for (const probed_packet& packet : video->packets) length = std::max(length, packet.pts - start);
        for (double place : {0.8, 0.5, 0.3, 0.7, 1.0, 0.0}) {
            double target = start + place * length, best = start;
            demux_seek(file, float(place * length), 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
            for (const probed_packet& packet : video->packets)
                if (packet.key && packet.pts <= target + 0.001) best = std::max(best, packet.pts);
            double pts = ds_get_next_pts(file->video);
            EXPECT_LE(pts, best + 0.001) << place;
            EXPECT_GE(pts, best - 1) << place;
            ds_fill_buffer(file->video);
            EXPECT_TRUE(file->video->flags & 1);
        }
    }
    EXPECT_GT(checked, 20);
}

TEST(Containers, DamagedFilesEnd) {
    std::mt19937 random(1);
    for (const std::string& path : containers()) {
        SCOPED_TRACE(path);
        std::ifstream input(path, std::ios::binary);
        std::vector<char> whole(std::istreambuf_iterator<char>(input), {});
        whole.resize(std::min<size_t>(whole.size(), 400'000));
        for (int damage = 0; damage < 4; damage++) {
            std::vector<char> bytes = whole;
            if (damage == 0)
                bytes.resize(bytes.size() * 6 / 10);
            else  // headers stand at the start, indexes at the end
                for (int flips = 0; flips < 40; flips++) {
                    size_t place = random() % (damage == 1 ? 1000 : bytes.size());
                    bytes[damage == 3 ? bytes.size() - 1 - place / 20 : place] ^= char(1 << random() % 8);
                }
            stream_t* stream = new_memory_stream(reinterpret_cast<uint8_t*>(bytes.data()), int(bytes.size()));
            stream->url = path;
            opened_file file(stream);
            EXPECT_LT(file ? drain(file) : 0, 100'000);
        }
    }
}
