// Containers, each by the reader of that name. Half of the inputs come from a source that can't seek.
#include <ogg/ogg.h>

#include <algorithm>
#include <numeric>
#include <set>
#include <vector>

#include "engine/base/demuxer_type.h"
#include "engine/demux/demuxer.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/engine_bridge.h"
#include "tests/support/probe.h"

namespace {

using byte_vector = std::vector<uint8_t>;

// Behind a wrong one nothing would be read.
void correct_checksums(byte_vector& file) {
    constexpr char mark[] = {'O', 'g', 'g', 'S'};
    // In an Ogg page, byte 26 says how many segments there are, and from byte 27 on there is one
    // byte with the length of each.
    constexpr size_t segment_count = 26, segments = 27;
    for (auto at = file.begin(); (at = std::search(at, file.end(), mark, std::end(mark))) != file.end(); at++) {
        const std::span page(at, file.end());
        // The first comparison has to come before page[26] is read. The second makes sure that the
        // whole table is there.
        if (page.size() < segments || page.size() < segments + page[segment_count]) return;
        const size_t head = segments + page[segment_count];
        // The lengths add up to the size of the body: segments of 255 and 10 make 265 bytes.
        const long body = std::accumulate(page.begin() + segments, page.begin() + long(head), 0L);
        if (page.size() < head + size_t(body)) return;
        ogg_page whole{page.data(), long(head), page.data() + head, body};
        // Writes the checksum into the header in place, through the pointer into the file.
        ogg_page_checksum_set(&whole);
    }
}

// Its chunks are too long to be mutated: what comes is the beginning of the second one.
byte_vector in_tivo_recording(std::span<const uint8_t> bytes) {
    // The first chunk is the four bytes of the mark and then zeros. The file is filled up to two
    // whole chunks, and longer input is kept uncut.
    constexpr size_t chunk = 0x20000;
    byte_vector file{0xF5, 0x46, 0x7A, 0xBD};
    file.resize(chunk);
    file.insert(file.end(), bytes.begin(), bytes.end());
    file.resize(std::max(file.size(), 2 * chunk));
    return file;
}

// The checksums are mended before the stream is made, so that the reader gets the mended bytes.
stream_t* source_of(const std::string& reader, std::span<const uint8_t> bytes) {
    byte_vector file = reader == "tivo" ? in_tivo_recording(bytes) : byte_vector(bytes.begin(), bytes.end());
    if (reader == "ogg") correct_checksums(file);
    stream_t* stream = new_memory_stream(file.data(), int(file.size()));
    // The length decides, not chance, so an input that breaks a reader does so again when it is
    // repeated. Such a source has no known end either.
    if (bytes.size() % 2) {
        stream->seek = nullptr;
        stream->flags = 0;
        stream->end_pos = 0;
    }
    return stream;
}

// Picture, sound and subtitles in turn, as a player takes them.
void play(demuxer_t* file, int packets) {
    auto* const video = static_cast<sh_video_t*>(file->video->sh);
    bool has_video = video && video_read_properties(video), has_audio = file->audio->sh;
    uint8_t* start = nullptr;
    // Ends after the given number of packets or when both tracks have run out, so a file that goes
    // round in circles can't hold it up.
    while (packets-- > 0 && (has_video || has_audio)) {
        int size = 0;
        // The track that is behind goes first. Every eighth round takes a picture anyway, else
        // sound whose time stands still would keep the video from being read.
        if (has_video && (!has_audio || file->video->pts <= file->audio->pts || packets % 8 == 0)) {
            float frame_time = 0;
            size = video_read_frame(video, &frame_time, &start, 0);
            has_video = size >= 0;
        } else {
            size = ds_get_packet(file->audio, &start);
            has_audio = size >= 0;
        }
        touch(start, size);
        double pts = 1e9, endpts = 0;
        if (!file->sub->sh) continue;
        size = ds_get_packet_sub(file->sub, &start, &pts, &endpts);
        touch(start, size);
    }
}

// Plays, seeks to the middle, back, and near the end, then changes tracks and plays on, since what
// a reader remembers from before a seek is easily wrong after it.
void read_container(const std::string& reader, std::span<const uint8_t> bytes) {
    reset_bridge();
    const opened_file file(source_of(reader, bytes), reader, -1, -1, 0);
    if (!file || file->type == DEMUXER_TYPE_PLAYLIST) return;
    play(file, 300);
    const double length = demuxer_get_time_length(file);
    for (const double place : {0.5, 0.1, 0.95}) {
        // A length that isn't known counts as 10 seconds, which gives the places 5, 1 and 9.5.
        if (demux_seek(file, float(place * (length > 0 ? length : 10)), 0, SEEK_ABSOLUTE | SEEK_BACKWARD))
            play(file, 40);
    }
    // With this flag, 0.7 is a share of the whole file and not a time.
    if (demux_seek(file, 0.7f, 0, SEEK_ABSOLUTE | SEEK_FACTOR)) play(file, 20);
    demuxer_switch_audio(file, -1);
    demuxer_switch_video(file, -1);
    play(file, 20);
    demuxer_get_percent_pos(file);
}

}  // namespace

std::map<std::string, fuzz_parser> fuzz_parsers() {
    const std::set<std::string> not_ours{"lavf", "lavfpref", "tv", "mf"};  // or no files
    std::map<std::string, fuzz_parser> parsers;
    // The list ends with a null pointer. Each parser has the name of its reader, by which
    // source_of() knows "ogg" and "tivo".
    for (auto row = demuxer_list; *row; row++) {
        const std::string name = (*row)->name;
        if (!not_ours.contains(name))
            parsers[name] = [name](std::span<const uint8_t> bytes) { read_container(name, bytes); };
    }
    return parsers;
}
