/*
 * Builds small ASF files byte by byte and checks what the reader makes of them. The helpers nest:
 * a payload goes into a packet of fixed size, asf_file() wraps the packets and the header objects,
 * and opened_file reads the result from memory. Times are written with PREROLL_MS added, in the
 * payloads as in the markers, and are expected back without it. A few tests use media files
 * instead, whole or cut.
 */
#include <cmath>

#include "engine/base/demuxer_type.h"
#include "engine/demux/asf/guids.h"
#include "tests/support/reader_checks.h"

namespace {

constexpr int PACKET_SIZE = 200, PREROLL_MS = 1000;

byte_composer guid(const asf_guid& name) {
    return {name.begin(), name.end()};
}

// The size counts the whole object, with the 16 bytes of its name and the 8 of the size itself: an
// empty body gives 24.
byte_composer object(const asf_guid& name, const byte_composer& body) {
    return guid(name).le(24 + body.size(), 8).add(body);
}

byte_composer stream_object(uint32_t type, const byte_composer& format, const byte_composer& spread = {},
                            int stream = 1) {
    // The fills complete two 16-byte type names, of which only the first four bytes are given, and
    // add the 8-byte time offset after the second.
    auto body = bytes().le32(type).fill(12).le32(spread.empty() ? 0u : ASF_AUDIO_SPREAD).fill(20);
    body.le32(format.size()).le32(spread.size()).le16(stream).le32(0).add(format).add(spread);
    return object(asf_stream_header_guid, body);
}

byte_composer sound(const byte_composer& spread = {}) {
    // Mono, 8000 one-byte samples a second. The last field claims 999 more bytes of setup though
    // none follow, so the reader can't go by it.
    return stream_object(ASF_AUDIO, bytes().le16(1).le16(1).le32(8000).le32(8000).le16(1).le16(8).le16(999), spread);
}

byte_composer payload(int number, int offset, const byte_composer& replicated, const byte_composer& data,
                      int stream = 1) {
    // These widths must agree with the flags in asf_file(): 0x5D announces one byte each for
    // stream, number and replicated size and four for the offset, and the top bits of 0x81
    // announce two for the data size.
    return bytes().u8(stream).u8(number).le32(offset).u8(replicated.size()).add(replicated).le16(data.size()).add(data);
}

byte_composer timed(int size, int ms) {
    return bytes().le32(size).le32(PREROLL_MS + ms);
}

// One payload a packet.
byte_composer asf_file(byte_composer objects, const std::vector<byte_composer>& payloads) {
    auto properties = bytes().fill(56).le(PREROLL_MS, 8).le32(0).le32(PACKET_SIZE).le32(PACKET_SIZE).le32(0);
    objects.add(object(asf_file_header_guid, properties));
    auto data = bytes().fill(26);
    for (const byte_composer& one : payloads) {
        // Twelve bytes precede the payload, which may therefore take 188 at most; a longer one
        // would put the fill count below zero.
        auto packet = bytes().u8(0x82).le16(0).u8(0x01).u8(0x5D).fill(6).u8(0x81).add(one);
        data.add(packet.fill(PACKET_SIZE - packet.size()));
    }
    return object(asf_header_guid, bytes().le32(2).le16(0x201).add(objects)).add(object(asf_data_chunk_guid, data));
}

using objects = std::vector<std::pair<long, byte_composer>>;  // milliseconds and bytes

objects objects_of(demux_stream_t* ds) {
    objects all;
    // Reads from where the stream stands to its end, so after a seek the first entry tells where
    // it landed.
    while (ds_fill_buffer(ds))
        all.emplace_back(std::lround(ds->current->pts * 1000), byte_composer(ds->buffer, ds->buffer + ds->buffer_size));
    return all;
}

}  // namespace

INSTANTIATE_TEST_SUITE_P(Asf, Reader,
                         testing::Values(reader_case{.file = "avi/tagged.wmv", .reader = "asf", .chosen = true},
                                         reader_case{.file = "avi/piped.wmv", .reader = "asf", .length_tolerance = -1},
                                         reader_case{.file = "containers/song.wma", .reader = "asf", .chosen = true}),
                         reader_case_name);

TEST(Asf, PutsObjectsTogether) {
    // In the second row the single replicated byte makes the payload a group: the offset field
    // then holds the time, 1050 with the preroll, and the byte is the step of 10 ms. The data
    // splits into {1, 2} at 50, an empty object at 60, {3} at 70 and a length of 200 with one byte
    // left, which is dropped. In the third, two packets of three bytes make a block of six, read
    // across as 0, 3, 1, 4, 2, 5; the half block after it stays as it is.
    const struct {
        const char* what;
        byte_composer header;
        std::vector<byte_composer> payloads;
        objects wanted;
    } cases[] = {
        {"pieces; one without a beginning, one without an end",
         sound(),
         {payload(0, 2, timed(3, 0), {9}), payload(1, 0, timed(3, 10), {1, 2}), payload(1, 2, timed(3, 10), {3}),
          payload(2, 0, timed(9, 20), {4})},
         {{10, {1, 2, 3}}, {20, {4}}}},
        {"a group whose last length lies",
         sound(),
         {payload(1, PREROLL_MS + 50, {10}, {2, 1, 2, 0, 1, 3, 200, 4})},
         {{50, {1, 2}}, {70, {3}}}},
        {"a block and a half of spread sound",
         sound(bytes().u8(2).le16(3).le16(1)),
         {payload(1, 0, timed(9, 0), bytes().counting(9))},
         {{0, {0, 3, 1, 4, 2, 5, 6, 7, 8}}}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.what);
        const byte_composer data = asf_file(row.header, row.payloads);
        const opened_file file(data.stream());
        ASSERT_TRUE(file);
        EXPECT_STREQ(file->desc->name, "asf");
        EXPECT_EQ(objects_of(file->audio), row.wanted);
        expect_damage_ends(data, "asf");
    }
}

TEST(Asf, TimesTelevisionRecordingsByTheirKeyFrames) {
    auto header = stream_object(ASF_VIDEO, bytes().fill(11).le32(40).fill(12).text("DVR ").fill(20));
    auto extensions = bytes().fill(48).le16(1).fill(12).le16(2);
    // The size 0xFFFF means that it varies, so each payload states it: the 16 in piece() below.
    extensions.add(guid(asf_dvr_ms_timing_rep_data)).le16(0xFFFF).le32(0);
    header.add(object(asf_ext_stream_header, extensions.add(guid(asf_dvr_ms_vid_frame_rep_data)).le16(1).le32(0)));
    const auto piece = [](int number, int flags, uint8_t content) {
        // Each piece carries 70'000'000 units of 100 ns, which is 7 s, while its ordinary time is
        // 0. The expected 7040 can thus only be counted on from the key frame. Piece 1 is dropped
        // as it comes before that frame, and piece 3, whose flags lack 0x08, joins piece 2.
        return payload(number, 0, timed(1, 0).le16(16).fill(8).le(70'000'000, 8).u8(flags), {content});
    };
    const auto data = asf_file(header, {piece(1, 0x3A, 1), piece(2, 0x39, 2), piece(3, 0x31, 3), piece(4, 0x3A, 4)});
    const opened_file file(data.stream(), "asf");
    ASSERT_TRUE(file);
    EXPECT_EQ(objects_of(file->video), (objects{{7000, {2, 3}}, {7040, {4}}}));
    expect_damage_ends(data, "asf");
}

TEST(Asf, SeeksToAPictureAndTheSoundThatLiesFarBeforeIt) {
    constexpr int KEY = 0x80;
    const auto picture = bytes().fill(11).le32(40).fill(12).text("MJPG").fill(20);
    const auto header = sound().add(stream_object(ASF_VIDEO, picture, {}, 2));
    std::vector<byte_composer> packets;
    uint8_t number = 0;
    const auto add = [&](int stream, int ms) {
        number++;
        packets.push_back(payload(number, 0, timed(1, ms), {number}, stream));
    };
    // Sound lies a second ahead of the pictures: the key picture for 2000 ms is in packet 41,
    // counted from 0, but its sound is in packet 20. Reading on from the picture would give sound
    // from 3000 ms or later.
    for (int ms = 0; ms < 4000; ms += 100) {
        add(1, ms + 1000);
        add(ms % 1000 ? 2 : 2 | KEY, ms);
    }
    const opened_file file(asf_file(header, packets).stream());
    ASSERT_TRUE(file);
    demux_seek(file, 2.5, 0, SEEK_ABSOLUTE);
    EXPECT_EQ(objects_of(file->video).at(0).first, 2000);
    EXPECT_EQ(objects_of(file->audio).at(0).first, 2000);
}

TEST(Asf, HasChapters) {
    // Marker times are in units of 100 ns and include the preroll: 35'000'000 less the 1000 ms
    // gives 2500. The name's length of 2 counts its closing zero.
    auto markers = bytes().fill(16).le32(1).le32(0).fill(8).le((PREROLL_MS + 2500) * 10'000, 8).fill(10);
    const auto header = sound().add(object(asf_marker_guid, markers.le32(2).le16(0x42F).le16(0)));
    const opened_file file(asf_file(header, {payload(1, 0, timed(1, 0), {1})}).stream(), "asf");
    ASSERT_EQ(file->chapters.size(), 1u);
    EXPECT_EQ(file->chapters[0].start, 2500u);
    EXPECT_EQ(file->chapters[0].name, "Я");
}

TEST(Asf, HasACoverAndLeavesEncryptedFilesToFfmpeg) {
    const auto wide = [](std::string_view text) {
        byte_composer units;
        for (const char letter : text) units.le16(letter);
        return units.le16(0);
    };
    const auto name = wide("WM/Picture");
    const auto picture = bytes().u8(3).le32(5).add(wide("image/png")).add(wide("Front")).counting(5);
    const auto tags = bytes().le16(1).le16(name.size()).add(name).le16(1).le16(picture.size()).add(picture);
    auto header = sound().add(object(asf_ext_content_desc_guid, tags));
    const std::vector<byte_composer> packets = {payload(1, 0, timed(1, 0), {1})};
    const opened_file file(asf_file(header, packets).stream());
    ASSERT_EQ(file->attachments.size(), 1u);
    EXPECT_EQ(file->attachments[0].type, "image/png");
    EXPECT_EQ(file->attachments[0].data, bytes().counting(5));

    header.add(object(asf_content_encryption, bytes().le32(0).le32(4).text("DRM").u8(0).le32(0).le32(0)));
    const auto locked = asf_file(header, packets);
    // Unasked, another reader may take the file or none may; only the name "asf" forces this one
    // to open it.
    const opened_file unasked(locked.stream());
    EXPECT_TRUE(!unasked || unasked->type != DEMUXER_TYPE_ASF);
    EXPECT_TRUE(opened_file(locked.stream(), "asf"));
    expect_damage_ends(locked, "asf");
}

TEST(Asf, TellsTheTrueLengthWhereTheHeaderDoesnt) {
    EXPECT_NEAR(opened_file(VESMIRA_MEDIA "/avi/piped.wmv")->duration, 4, 0.15);
    byte_composer cut = file_bytes(VESMIRA_MEDIA "/avi/tagged.wmv");
    // The header still states the length of the whole file, so the duration has to come from the
    // last packets present.
    cut.resize(cut.size() / 2);
    const opened_file file(cut.stream());
    EXPECT_NEAR(file->duration, read_all(file->video).back().pts, 0.15);
}
