// What no program here writes into transport and program streams, and the options of their readers.
extern "C" {
#include <libavutil/crc.h>
}

#include "engine/base/globals.h"
#include "engine/demux/mpeg/elementary.h"
#include "engine/demux/mpeg/options.h"
#include "tests/support/reader_checks.h"

using namespace mpeg;

namespace {

constexpr int FRAMES = 30;

class Composed : public testing::Test {
    void TearDown() override {
        ts_prog = ts_probe = ts_keep_broken = ps_probe = 0;
        audio_substream_id = -1;
        audio_lang.clear();
    }
};

byte_composer pes(int id, int frame, const byte_composer& payload, int substream = -1) {
    const uint64_t ticks = 90000 + 3600 * uint64_t(frame);
    auto fields = bytes().u8(0x21).be16(ticks >> 15 << 1 | 1).be16(ticks << 1 | 1);
    if (substream >= 0) fields.u8(0x0F).u8(0x81).u8(substream);
    const auto body = bytes().u8(0x80).u8(substream >= 0 ? 0x81 : 0x80).u8(fields.size()).add(fields).add(payload);
    return bytes().be32(0x100 | id).be16(body.size()).add(body);
}

byte_composer descriptor(int tag, const byte_composer& body) {
    return bytes().u8(tag).u8(body.size()).add(body);
}

byte_composer listed(int stream_type, int pid, const byte_composer& descriptors = {}) {
    return bytes().u8(stream_type).be16(pid).be16(descriptors.size()).add(descriptors);
}

byte_composer language(const char* code) {
    return descriptor(0x0A, bytes().text(code).u8(0));
}

struct transport {
    byte_composer data;
    std::map<int, int> counters;

    void add(int pid, const byte_composer& unit) {
        for (size_t at = 0; at < unit.size(); at += 182) {
            const size_t size = std::min<size_t>(unit.size() - at, 182);
            data.u8(0x47).be16(pid | (at ? 0 : 0x4000)).u8(0x30 | counters[pid]++ % 16);
            data.u8(183 - size).fill(183 - size).add({&unit[at], &unit[at] + size});
        }
    }
    void add_table(int pid, int table, int number, const byte_composer& body) {
        const auto section = bytes().u8(table).be16(body.size() + 9).be16(number).u8(1).be16(0).add(body);
        const uint32_t checksum = av_crc(av_crc_get_table(AV_CRC_32_IEEE), UINT32_MAX, section.data(), section.size());
        add(pid, bytes().u8(0).add(section).le32(checksum));
    }
    void add_programs(const std::vector<byte_composer>& lists, const byte_composer& descriptors = {}) {  // from 1 on
        byte_composer programs;
        for (size_t number = 1; number <= lists.size(); number++) programs.be16(number).be16(0x20 + number);
        add_table(0, 0, 0, programs);
        for (int number = 1; const byte_composer& list : lists) {
            add_table(0x20 + number, 2, number, bytes().be16(0).be16(descriptors.size()).add(descriptors).add(list));
            number++;
        }
    }
};

byte_composer ac3_frame() {
    return bytes().be16(0x0B77).be16(0).u8(0).u8(8 << 3).fill(122);
}

byte_composer mp2_frame() {
    return bytes().be32(0xFFFD4400).fill(188);
}

// Of the advanced profile, 320 by 240; every tenth is a key.
byte_composer vc1_frame(int number) {
    byte_composer frame;
    if (number % 10 == 0) frame.be32(0x10F).be(0xCA0009F0770880, 7).be32(0x10E).be32(0x48408080);
    return frame.be32(0x10D).u8(number % 10 ? 0x7F : 0xDF).fill(20, 0x55);
}

int audio_id_of(const opened_file& file) {
    return file->audio->sh ? static_cast<sh_audio_t*>(file->audio->sh)->aid : -1;
}

void expect_vc1(const opened_file& file) {
    ASSERT_TRUE(file && file->video->sh);
    const auto& sh = static_cast<sh_video_t&>(*file->video->sh);
    EXPECT_EQ(std::tuple(sh.format, sh.disp_w, sh.disp_h), std::tuple(ES_VC1, 320, 240));
    EXPECT_EQ(read_all(file->video).size(), size_t(FRAMES));
    demux_seek(file, 0.7f, 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
    ASSERT_TRUE(ds_fill_buffer(file->video));
    EXPECT_NEAR(file->video->pts, 1.4, 0.001);
}

TEST_F(Composed, ABlurayHasVc1AndACoreWithinItsTrueHd) {
    transport disc;
    disc.add_programs({listed(0xEA, 0x100).add(listed(0x83, 0x101, language("deu")))},
                      descriptor(5, bytes().text("HDMV")));
    for (int i = 0; i < FRAMES; i++) {
        disc.add(0x100, pes(0xFD, i, vc1_frame(i), 0x55));
        disc.add(0x101, pes(0xFD, i, ac3_frame(), 0x76));
        disc.add(0x101, pes(0xFD, i, bytes().fill(300, 1), 0x72));
    }
    const struct {
        int substream, id;
        es_type format;
        int size;
    } ways[] = {{-1, -1, ES_TRUEHD, 300}, {-1, 0x2101, ES_AC3, 128}, {0x76, 0x101, ES_AC3, 128}};
    for (const auto& way : ways) {
        audio_substream_id = way.substream;
        const opened_file file(disc.data.stream(), way.id);
        ASSERT_TRUE(file && file->audio->sh);
        EXPECT_EQ(file->audio->sh->format, way.format);
        EXPECT_EQ(file->audio->sh->lang, "deu");
        const auto packets = read_all(file->audio);
        ASSERT_EQ(packets.size(), size_t(FRAMES));
        EXPECT_EQ(packets.back().size, way.size);
        expect_vc1(file);
    }
    expect_damage_ends(disc.data, "mpegts");
}

TEST_F(Composed, AProgramStreamHasVc1AndAMapForItsSound) {
    const auto pack = bytes().be32(0x1BA).u8(0x44).fill(9);
    auto data = bytes().add(pack).be32(0x1BC).be16(14).be16(0x8001).be16(0).be16(4).be16(0x11C0).be16(0).fill(4);
    for (int i = 0; i < FRAMES; i++)
        data.add(pack).add(pes(0xFD, i, vc1_frame(i), 0x55)).add(pes(0xC0, i, bytes().fill(50, 1)));
    const opened_file file(data.stream());
    expect_vc1(file);
    ASSERT_TRUE(file->audio->sh);
    EXPECT_EQ(file->audio->sh->format, ES_LATM);
}

TEST_F(Composed, EachPartOfADiscSpeaksItsFirstLanguage) {
    const auto pack = bytes().be32(0x1BA).u8(0x44).fill(9);
    byte_composer part;
    for (int i = 0; i < FRAMES; i++)
        for (const int id : {0xC1, 0xC0}) part.add(pack).add(pes(id, i, mp2_frame()));
    EXPECT_EQ(audio_id_of(opened_file(part.stream())), 0);
    EXPECT_EQ(demuxer_default_audio_track(opened_file(part.stream(), "lavf")), 1);  // it counts them as they come
}

TEST_F(Composed, AStreamGoesOnWhenItsStationMovesIt) {
    constexpr int frames = 10 * FRAMES;  // FFmpeg has looked at less when it begins
    transport station;
    for (int part = 0; part < 3; part++) {
        const bool moved = part == 1;
        const int german = moved ? 0x201 : 0x100, english = moved ? 0x200 : 0x101;
        const auto first = listed(3, moved ? english : german, language(moved ? "eng" : "deu"));
        station.add_programs(
            {bytes().add(first).add(listed(3, moved ? german : english, language(moved ? "deu" : "eng")))});
        for (int i = part * frames; i < (part + 1) * frames; i++) {
            station.add(german, pes(0xC0, i, mp2_frame()));
            if (i % 2) station.add(english, pes(0xC0, i, mp2_frame()));
        }
    }
    for (const std::string reader : {"mpegts", "lavf"}) {
        const opened_file file(station.data.stream(), reader);
        ASSERT_TRUE(file);
        EXPECT_NEAR(demuxer_get_time_length(file), 3 * frames * 0.04, 0.05) << reader;
        EXPECT_EQ(read_all(file->audio).size(), size_t(3 * frames)) << reader;
    }
}

TEST_F(Composed, AMovedStreamGoesOnAlsoWhenItsListComesLate) {
    constexpr int frames = 10 * FRAMES, late = 10;
    transport station;
    for (int i = 0; i < 2 * frames; i++) {
        if (i == 0 || i == frames + late) station.add_programs({listed(3, i ? 0x200 : 0x100)});
        station.add(i < frames ? 0x100 : 0x200, pes(0xC0, i, mp2_frame()));
    }
    stream_t* const live = station.data.stream();
    live->end_pos = live->flags = 0;
    const opened_file file(live, "mpegts");
    ASSERT_TRUE(file);
    EXPECT_GE(read_all(file->audio).size(), size_t(2 * frames - late - 1));
}

TEST_F(Composed, SoundKeepsToItsProgram) {
    transport channel;
    channel.add_programs({listed(3, 0x100, language("eng")).add(listed(3, 0x101, language("fra"))),
                          listed(3, 0x200, language("deu")).add(listed(3, 0x201, language("eng")))});
    for (int i = 0; i < FRAMES; i++)
        for (const int pid : {0x100, 0x101, 0x200, 0x201}) channel.add(pid, pes(0xC0, i, mp2_frame()));
    for (const auto& [program, langs, id] :
         {std::tuple(0, "ita,deu", 0x200), {2, "eng", 0x201}, {2, "fra", 0x200}, {5, "", 0x100}}) {
        ts_prog = program;
        audio_lang = langs;
        EXPECT_EQ(audio_id_of(opened_file(channel.data.stream())), id) << program << langs;
    }
}

TEST_F(Composed, AnUnknownCodecInAnotherProgramIsNoReasonToDecline) {
    transport channel;
    channel.add_programs(
        {listed(6, 0x100, descriptor(5, bytes().text("Opus"))).add(listed(3, 0x101)), listed(3, 0x200)});
    for (int i = 0; i < FRAMES; i++)
        for (const int pid : {0x100, 0x101, 0x200}) channel.add(pid, pes(0xC0, i, mp2_frame()));
    ts_prog = 2;
    const opened_file file(channel.data.stream());
    ASSERT_TRUE(file);
    EXPECT_EQ(audio_id_of(file), 0x200);
}

TEST_F(Composed, LongerProbesFindWhatBeginsLate) {
    transport recording;
    for (int i = 0; i < 250; i++) recording.add(i < 240 ? 0x100 : 0x101, pes(0xC0, i, mp2_frame()));
    for (const int size : {0, 1'000'000}) {
        ts_probe = size;
        EXPECT_EQ(opened_file(recording.data.stream())->a_streams[1] != nullptr, size > 0);
    }

    byte_composer film;
    for (int i = 1; i < FRAMES; i++) film.add(pes(0xE0, i, vc1_frame(i)));
    for (const auto& [size, format] : {std::pair(50, ES_MPEG2), {5000, ES_VC1}}) {
        ps_probe = size;
        EXPECT_EQ(opened_file(film.stream(), "mpegpes")->video->sh->format, format);
    }
}

TEST_F(Composed, WhatWasCutOutLeavesNoHole) {
    constexpr int advertisements = 70 * 25;
    transport recording;
    for (int i = 0; i < 2000; i++)
        recording.add(0x100, pes(0xC0, 5 * i + (i < 1000 ? 0 : advertisements), mp2_frame()));
    EXPECT_NEAR(opened_file(recording.data.stream())->duration, 400, 1);
}

TEST_F(Composed, DamagedPacketsAreKeptOnRequest) {
    transport recording;
    for (int i = 0; i < FRAMES; i++) recording.add(0x100, pes(0xC0, i, mp2_frame()));
    recording.data[11 * 188 + 1] |= 0x80;  // the second half of the sixth frame
    for (const int keep : {0, 1}) {
        ts_keep_broken = keep;
        EXPECT_EQ(read_all(opened_file(recording.data.stream())->audio).at(5).size, keep ? 192 : 168);
    }
}

TEST_F(Composed, Mpeg4SystemsDescribeTheirStreamsInSections) {
    const auto described = [](int id, int object, int stream_type, const byte_composer& setup) {
        const auto decoder = descriptor(4, bytes().u8(object).u8(stream_type << 2).fill(11).add(descriptor(5, setup)));
        const auto sl = descriptor(6, bytes().be16(0).fill(10).u8(8).fill(3));  // nothing but a length of 8 bits
        return descriptor(3, bytes().be16(id).u8(0).add(decoder).add(sl));
    };
    const auto es_id = [](int id) { return descriptor(0x1E, bytes().be16(id)); };
    const auto parameters = bytes().be(0x6742000AF8589C80, 8);  // 176 by 144
    const auto record = bytes().be32(0x0142000A).be16(0xFFE1).be16(parameters.size()).add(parameters);
    const auto headers =
        bytes().be(0x1B001, 5).be(0x1B58913, 6).be32(0x100).be32(0x120).be(0xC48D8800CD0504, 8).be(0x0B5443, 3);
    const struct {
        int object;
        byte_composer setup, frame;
        std::tuple<uint32_t, int, int> picture;
    } cases[] = {{0x21, record, bytes().be32(5).u8(0x65).fill(4), {ES_AVC, 176, 144}},
                 {0x20, headers, bytes().be32(0x1B6).be32(0x10000000), {ES_MPEG4, 160, 90}}};
    for (const auto& c : cases) {
        transport radio;
        radio.add_programs(
            {listed(0x13, 0x100, es_id(1)).add(listed(0x12, 0x101, es_id(2))).add(listed(0x12, 0x102, es_id(3)))},
            descriptor(0x1D, bytes().be16(0x1001).add(descriptor(2, bytes().fill(7).add(described(1, 1, 1, {}))))));
        radio.add_table(0x100, 5, 0,
                        descriptor(1, bytes().be16(0).add(described(2, c.object, 4, c.setup)))
                            .add(descriptor(1, bytes().be16(0).add(described(3, 0x40, 5, bytes().be16(0x1190))))));
        for (int i = 0; i < FRAMES; i++) {
            radio.add(0x101, pes(0xFA, i, bytes().u8(0).add(c.frame)));
            radio.add(0x102, pes(0xFA, i, bytes().u8(40).fill(50, 1)));
        }
        const opened_file file(radio.data.stream());
        ASSERT_TRUE(file && file->video->sh && file->audio->sh);
        const auto& picture = static_cast<sh_video_t&>(*file->video->sh);
        EXPECT_EQ(std::tuple(picture.format, picture.disp_w, picture.disp_h), c.picture);
        EXPECT_EQ(read_all(file->video).size(), size_t(FRAMES));
        EXPECT_EQ(read_all(file->audio).at(FRAMES - 1).size, 40);
        expect_damage_ends(radio.data, "mpegts");
    }
}

}  // namespace
