// What the container readers share.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "engine/demux/chunks.h"
#include "engine/demux/headers/pes_header.h"
#include "engine/demux/joined_times.h"
#include "engine/demux/real/real_packets.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/demux/seek_points.h"
#include "tests/support/byte_composer.h"

TEST(ByteReader, FailsForGoodAndKeepsPartsApart) {
    const auto data = bytes().counting(9, 1);
    byte_reader reader(data);
    EXPECT_EQ(reader.be16(), 0x0102);
    EXPECT_EQ(reader.le24(), 0x050403u);
    EXPECT_EQ(reader.capped_count(UINT64_MAX, 2), 2u);
    byte_reader part = reader.sub(2);
    EXPECT_EQ(part.be32(), 0u);
    EXPECT_TRUE(part.failed() && !reader.failed());
    EXPECT_TRUE(reader.sub(UINT64_MAX).failed());
    EXPECT_EQ(reader.u8(), 0);
    EXPECT_TRUE(reader.failed());
}

TEST(Chunks, AreWalkedAlikeInStreamsAndInMemory) {
    const struct {
        chunk_layout layout;
        byte_composer data;
        std::vector<std::string> bodies;
    } cases[] = {
        {chunk_layout::riff,
         bytes().riff_chunk("name", bytes().text("odd")).text("name").le32(~0u).text("cut"),
         {"odd", "cut"}},
        {chunk_layout::plain, bytes().text("name").be32(1).text("aname").be32(0).text("end"), {"a", ""}},
        {chunk_layout::real, bytes().text("name").be32(9).text("aname").be32(7).fill(20), {"a"}},
        {chunk_layout::atom,
         bytes().be32(1).text("name").be(18, 8).text("ab").be32(0).text("namerest"),
         {"ab", "rest"}},
        {chunk_layout::atom, bytes().be32(1).text("name").be(UINT64_MAX, 8).text("huge"), {"huge"}},
    };
    for (const auto& [layout, data, wanted] : cases) {
        std::vector<std::string> streamed, in_memory;
        const stream_ptr stream(data.stream());
        for (chunk_walker walker(stream.get(), layout); auto chunk = walker.next();) {
            EXPECT_EQ(chunk->id, fourcc("name"));
            const auto body = read_block(stream.get(), chunk->size).value();
            streamed.emplace_back(body.begin(), body.end());
        }
        for (byte_reader parent(data); auto chunk = next_chunk(parent, layout);)
            in_memory.push_back(chunk->body.text(chunk->body.left()));
        EXPECT_EQ(streamed, wanted);
        EXPECT_EQ(in_memory, wanted);
    }
}

TEST(Chunks, ImpossibleSizesAreRefused) {
    const stream_ptr stream(bytes().fill(10).stream());
    EXPECT_FALSE(stream_holds(stream.get(), 11));
    stream->end_pos = 0;
    EXPECT_FALSE(read_block(stream.get(), 1000));
    EXPECT_FALSE(new_demux_packet(0xFFFFFFFFu));
}

TEST(SeekPoints, TargetsStayInTheFile) {
    demuxer_t demuxer;
    demuxer.start_time = 100;
    demuxer.duration = 50;
    EXPECT_EQ(seek_target(demuxer, 10, 0, 120), 130);
    EXPECT_EQ(seek_target(demuxer, -30, 0, 120), 100);
    EXPECT_EQ(seek_target(demuxer, 70, SEEK_ABSOLUTE, 120), 150);
    EXPECT_EQ(seek_target(demuxer, 0.5, SEEK_ABSOLUTE | SEEK_FACTOR, 120), 125);
}

TEST(SeekPoints, BisectingFindsWhatAnIndexDoes) {
    std::mt19937 random(1);
    std::vector<seek_point> points = {{0, 0}};
    for (int i = 1; i < 5000; i++)
        points.push_back({i * 0.5, points.back().pos + 1 + int64_t(random() % (i < 4000 ? 9000 : 2'000'000))});
    key_index index;
    for (size_t i = 0; i < 2 * points.size(); i++) index.add(points[i * 7 % points.size()]);
    ASSERT_EQ(index.points().size(), points.size());
    for (const double target : {-1.0, 0.0, 0.7, 333.0, 1999.9, 2300.2, 9999.0}) {
        int looks = 0;
        const seek_point found =
            bisect_by_time(points[0], {2500, points.back().pos + 100}, target, [&](int64_t from, int64_t limit) {
                looks++;
                const auto next = std::ranges::lower_bound(points, from, {}, &seek_point::pos);
                return next != points.end() && next->pos < limit ? std::optional(*next) : std::nullopt;
            });
        EXPECT_EQ(found.time, std::clamp(int(target * 2) * 0.5, 0.0, 2499.5));
        EXPECT_EQ(found.pos, index.at_or_before(target)->pos);
        EXPECT_LT(looks, 50) << target;
    }
}

TEST(PesHeader, BothFormsAndTheirFaults) {
    const auto start = [](int id, int length) { return bytes().be(1, 3).u8(id).be16(length); };
    const auto stamp = [](int form) { return bytes().u8(form << 4 | 9).be32(0x00030005); };
    const int64_t time = (int64_t(1) << 32) + (1 << 15) + 2;
    const struct {
        byte_composer data;
        pes_fault fault;
        int size;
        std::optional<int64_t> pts = {};
        int substream = -1;
    } cases[] = {
        {start(0xE0, 99).fill(2, 0xFF).be16(0x4000).add(stamp(3)).add(stamp(1)), pes_fault::none, 20, time},
        {start(0xC0, 99).u8(0x0F), pes_fault::none, 7},
        {start(0xC0, 99).u8(0x0E), pes_fault::unknown_form, 7},
        {start(0xE0, 0).be(0x808007, 3).add(stamp(2)).fill(2, 0xFF), pes_fault::none, 16, time},
        {start(0xFD, 99).be(0x80890B, 3).add(stamp(2)).u8(0).be(0x1F0000, 3).be16(0x8155), pes_fault::none, 20, time,
         0x55},
        {start(0xE0, 7).be(0x800005, 3).fill(5), pes_fault::header_length, 14},
        {start(0xE0, 99).be(0x808005, 3).u8(0x21), pes_fault::too_short, 10},
        {start(0xBE, 99).fill(9, 0xFF), pes_fault::none, 6},
    };
    for (const auto& wanted : cases) {
        SCOPED_TRACE(&wanted - cases);
        const pes_header header = parse_pes_header(wanted.data);
        EXPECT_EQ(header.fault, wanted.fault);
        EXPECT_EQ(header.size, wanted.size);
        EXPECT_EQ(header.pts, wanted.pts);
        EXPECT_EQ(header.substream_id, wanted.substream);
    }
    const int64_t period = int64_t(1) << 33;
    EXPECT_EQ(unwrap_pes_timestamp(5, period - 5), period + 5);
    EXPECT_EQ(unwrap_pes_timestamp(period - 5, period + 5), period - 5);
}

TEST(RealPackets, RowsAreGatheredIntoBlocks) {
    const struct {
        real_audio_layout layout;
        std::vector<uint8_t> begins;
    } cases[] = {
        {{real_interleaver::genr, 4, 2, 1, 0, 1}, {0, 4, 2, 6, 1, 5, 3, 7}},
        {{real_interleaver::int4, 4, 2, 0, 1, 1}, {0, 2, 4, 6, 1, 3, 5, 7}},
        {{real_interleaver::sipr, 2, 48, 0, 0, 24}, {63, 22, 44, 90, 4, 81}},
    };
    for (const auto& [layout, begins] : cases) {
        demux_stream_t ds;
        real_deinterleaver rows(layout);
        EXPECT_FALSE(rows.add_row(bytes().fill(1), 0, 0, &ds));
        for (int row = 0; row < layout.sub_packet_h; row++) {
            EXPECT_EQ(ds.packs, 0);
            ASSERT_TRUE(rows.add_row(bytes().counting(layout.row_size(), row * layout.row_size()), row, 0, &ds));
        }
        std::vector<uint8_t> block;
        for (const auto& packet : ds.queue) block.insert(block.end(), packet->buffer, packet->buffer + packet->len);
        block.resize(begins.size());
        EXPECT_EQ(block, begins);
        EXPECT_EQ(ds.queue.at(1)->pts, MP_NOPTS_VALUE);
        EXPECT_EQ(ds.queue.at(2)->pts, 1);
    }
    EXPECT_FALSE((real_audio_layout{real_interleaver::int4, 4, 2, 0, 2, 1}.is_valid()));
}

TEST(RealPackets, ReferenceFramesGetTheTimeOfTheOneBefore) {
    const struct {
        uint32_t type, coded, timestamp;
        double time;
    } frames[] = {{0, 8150, 9000, 9}, {2, 38, 9001, 9}, {3, 8190, 9002, 9.04}, {2, 118, 9081, 9.08}};
    int64_t base = 0;
    uint32_t pending = 9000;
    for (const auto& frame : frames) {
        const auto data = bytes().fill(9).be32(frame.type << 29 | frame.coded << 6);
        EXPECT_DOUBLE_EQ(real_fix_timestamp(data, frame.timestamp, fourcc("RV40"), base, pending), frame.time);
    }
}

TEST(CodecTags, PlainSamplesAreNamedByTheirSize) {
    sh_audio_t sh;
    sh.format = 0xFFFE;
    sh.wf.make(22).wBitsPerSample = 64;
    sh.wf.extra()[6] = 3;
    EXPECT_EQ(mp_stream_codec_id(sh, true), AV_CODEC_ID_PCM_F64LE);
}

TEST(JoinedTimes, TracksMeetBehindAnAdvertisementWhosePicturesEndFirst) {
    constexpr int64_t second = 1'000'000, step = 40'000;
    joined_times times;
    const auto offset_behind = [&](int track, int64_t begin, int64_t length) {
        int64_t offset = 0;
        for (int64_t time = begin; time < begin + length; time += step) offset = times.offset(track, time, step);
        return offset;
    };
    for (const int piece : {0, 1, 2}) {
        const bool is_film = piece != 1;
        const int64_t begin = is_film ? (100 + 4 * piece) * second : 0;
        for (int64_t at = 0; at < 8 * second; at += second) {
            const int64_t pictures = is_film || at < 6 * second ? offset_behind(0, begin + at, second) : 0;
            const int64_t sound = offset_behind(1, begin + at, second);
            EXPECT_TRUE(!pictures || pictures == sound) << "in piece " << piece << ", at " << at;
        }
    }
}

TEST(JoinedTimes, SoundStaysWithPicturesThatAreSentEarlier) {
    constexpr int64_t second = 1'000'000, step = 40'000, silence = 2 * second;
    for (const int64_t ahead : {second / 2, 3 * second}) {
        for (const int64_t lost : {silence + second / 10, 4 * second}) {
            joined_times times;
            for (int64_t time = 0; time < 10 * second; time += step) {
                const int64_t sent = time + (time < 5 * second ? 0 : lost), wanted = time - sent;
                EXPECT_NEAR(times.offset(0, sent, step, silence), wanted, step) << time;
                EXPECT_NEAR(times.offset(1, sent + ahead, step, silence), wanted, step) << time;
            }
        }
    }
}
