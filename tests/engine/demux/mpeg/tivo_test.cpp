// TiVo recordings, composed of real pictures and sound, and their captions.
#include "engine/demux/mpeg/tivo.h"

#include "engine/base/demuxer_type.h"
#include "engine/subtitles/captions.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/subtitles/tivo/tivo_captions.h"
#include "tests/support/reader_checks.h"

namespace {

constexpr size_t CHUNK = 0x20000;

byte_composer pes_header(int stream_id, double seconds, size_t payload) {
    const auto ticks = uint64_t(seconds * 90000 + 0.5);
    return bytes()
        .be32(0x100 + stream_id)
        .be16(payload ? payload + 10 : 0)
        .be16(0x8080)
        .u8(7)
        .u8(0x21)
        .be16(ticks >> 15 << 1 | 1)
        .be16(ticks << 1 | 1)
        .fill(2, 0xFF);
}

// Six seconds from 10 s on, with a pair of caption bytes for each picture.
byte_composer recording(bool satellite) {
    const opened_file pictures(VESMIRA_MEDIA "/mpeg/bare.m2v");
    const byte_composer sound = file_bytes(VESMIRA_MEDIA "/mpeg/bare.mp2");
    const size_t sound_frame = sound.size() / 250;
    byte_composer result = bytes().be32(0xF5467ABD).fill(CHUNK - 4), table, data;
    const auto add = [&](int type, int subtype, const byte_composer& content, size_t value = 0) {
        table.be((value + content.size()) << 4 | size_t(subtype), 3).u8(type).fill(12);
        data.add(content);
    };
    for (size_t picture = 1, frame = 0; ds_fill_buffer(pictures->video); picture++) {
        const demux_packet_t& packet = *pictures->video->current;
        add(0x01, 0, {}, 0xC1C2);
        add(0xE0, 6, pes_header(0xE0, 10 + packet.pts, 0));
        add(0xE0, 8, {packet.buffer, packet.buffer + packet.len});
        for (; frame < picture * 250 / 150; frame++) {
            const uint8_t* samples = &sound[frame * sound_frame];
            byte_composer header = pes_header(0xC0, 10 + double(frame) * 0.024, sound_frame);
            add(0xC0, 3, satellite ? header.add({samples, samples + 100}) : header);
            add(0xC0, satellite ? 2 : 4, {samples + (satellite ? 100 : 0), samples + sound_frame});
        }
        if (picture % 25) continue;
        result.be32(table.size() / 16 << 24).add(std::exchange(table, {})).add(std::exchange(data, {}));
        result.fill(CHUNK - result.size() % CHUNK);
    }
    return result;
}

byte_composer tar_member(const std::string& name, const byte_composer& content) {
    char size[24];
    snprintf(size, sizeof size, "%011zo", content.size());
    return bytes()
        .text(name)
        .fill(124 - name.size())
        .text(size)
        .fill(512 - 135)
        .add(content)
        .fill(-content.size() % 512);
}

// The lines of the display that aren't blank, with their numbers.
std::string shown_after(int kind, std::string_view pairs) {
    for (size_t at = 0; at < pairs.size(); at += 2) tivo_caption_bytes(bytes().u8(kind).text(pairs.substr(at, 2)));
    std::string result;
    for (size_t i = 0; vo_sub && i < vo_sub->text.size(); i++) {
        const std::string& line = vo_sub->text[i];
        const size_t first = line.find_first_not_of(' ');
        if (first != line.npos)
            result += std::to_string(i) + ":" + line.substr(first, line.find_last_not_of(' ') + 1 - first) + ";";
    }
    return result;
}

}  // namespace

TEST(Tivo, RecordingsAndArchivesPlay) {
    const byte_composer plain = recording(false);
    const auto middle = plain.begin() + 3 * CHUNK;
    const byte_composer archive = tar_member("showing.xml", bytes().text("<a/>"))
                                      .add(tar_member("part00.ty", {plain.begin(), middle}))
                                      .add(tar_member("part01.ty", {middle, plain.end()}));
    static size_t pairs;
    tivo_captions.process = [](std::span<const uint8_t> data) {
        pairs += data[0] == 1 && data[1] == 'A' && data[2] == 'B';
    };
    for (const byte_composer& data : {plain, recording(true), archive}) {
        const opened_file file(data.stream());
        ASSERT_TRUE(file);
        ASSERT_EQ(file->type, DEMUXER_TYPE_MPEG_TY);
        EXPECT_NEAR(file->start_time, 10, 0.001);
        EXPECT_NEAR(file->duration, 6, 0.1);
        auto* sh = static_cast<sh_video_t*>(file->video->sh);
        ASSERT_TRUE(video_read_properties(sh));
        size_t frames = pairs = 0;
        for (uint8_t* start; video_read_frame(sh, nullptr, &start, 0) >= 0;) frames++;
        EXPECT_EQ(frames, 150u);
        EXPECT_EQ(pairs, 150u);
        EXPECT_EQ(size_t(demux_read_data(file->audio, nullptr, 1 << 20)),
                  file_bytes(VESMIRA_MEDIA "/mpeg/bare.mp2").size());
        demux_seek(file, 4, 0, SEEK_ABSOLUTE);
        EXPECT_NEAR(ds_get_next_pts(file->video), 13.75, 0.26);
    }
    expect_damage_ends(plain, "tivo");
    expect_damage_ends(archive, "tivo");
}

TEST(Tivo, CaptionsFillTheirPage) {
    const struct {
        int kind;
        std::string pairs, shown;
    } cases[] = {
        {1, "Hi", ""},
        {1, "\x14\x20\x14\x60Hi", ""},
        {1, "\x14\x20\x14\x60Hi\x14\x2F\x14\x2F", "10:Hi;"},
        {1, "\x14\x20\x14\x60Hi\x14\x2F\x14\x2C", ""},
        {1, "\x14\x26\x14\x60Hi\x14\x2D\x14\x2DHo", "9:Hi;10:Ho;"},
        {1, "\x14\x29\x14\x60\x1C\x29Hi", ""},
        {1, "\x14\x29\x14\x60\x14\x21\x15\x21\x14\x21Hi", "10:Hi;"},
        {2, "\x01\x03News\x0F\x50", "0:TITLE: News;"},
        {2, "\x01\x03News\x0F\x51", ""},
        {2, "\x01\x43News\x0F\x10", ""},
    };
    subcc_close();
    EXPECT_EQ(shown_after(1, "\x14\x29\x14\x60Hi"), "");
    EXPECT_TRUE(subcc_announced()) << "or nobody could switch them on";
    subcc_select(1);
    for (const auto& c : cases) {
        EXPECT_EQ(shown_after(c.kind, c.pairs), c.shown) << testing::PrintToString(c.pairs);
        ty_end_captions();
    }
    subcc_close();
}
