#include "engine/demux/mpeg/program_tables.h"

extern "C" {
#include <libavutil/crc.h>
}

#include "engine/base/mp_msg.h"

namespace mpeg {

namespace {

enum table_id { PAT = 0, PMT = 2, OBJECT_DESCRIPTORS = 5 };
enum descriptor_tag {
    REGISTRATION = 0x05,
    LANGUAGE = 0x0A,
    INITIAL_OBJECT = 0x1D,
    SL = 0x1E,
    FLEX_MUX = 0x1F,
    COMPONENT = 0x50,
    TELETEXT = 0x56,
    SUBTITLING = 0x59,
    AC3 = 0x6A,
    ENHANCED_AC3 = 0x7A,
    DTS = 0x7B,
};

constexpr size_t MOST_PROGRAMS = 1024;

struct named_type {
    uint32_t name;
    es_type type;
};

// Those that aren't here are left to their descriptors, and then to their bytes.
constexpr named_type stream_types[] = {
    {0x01, ES_MPEG1},   {0x02, ES_MPEG2},   {0x03, ES_MPEG_AUDIO}, {0x04, ES_MPEG_AUDIO}, {0x05, ES_DATA},
    {0x0B, ES_DATA},    {0x0C, ES_DATA},    {0x0D, ES_DATA},       {0x0F, ES_AAC},        {0x10, ES_MPEG4},
    {0x11, ES_LATM},    {0x13, ES_DATA},    {0x15, ES_DATA},       {0x1B, ES_H264},       {0x1C, ES_FOREIGN},
    {0x20, ES_DATA},    {0x21, ES_FOREIGN}, {0x24, ES_HEVC},       {0x42, ES_FOREIGN},    {0x81, ES_AC3},
    {0x82, ES_DTS},     {0x85, ES_DTS},     {0x87, ES_EAC3},       {0x8A, ES_DTS},        {0x90, TS_SPU_PGS},
    {0xC1, ES_FOREIGN}, {0xC2, ES_FOREIGN}, {0xCF, ES_FOREIGN},    {0xD1, ES_DIRAC},      {0xD2, ES_FOREIGN},
    {0xD4, ES_FOREIGN}, {0xDB, ES_FOREIGN}, {0xEA, ES_VC1},
};
// In broadcasts these numbers mean other things, such as the cues for advertisements.
constexpr named_type bluray_stream_types[] = {{0x80, ES_BLURAY_LPCM}, {0x83, ES_TRUEHD}, {0x84, ES_EAC3},
                                              {0x86, ES_DTS},         {0x91, ES_DATA},   {0x92, ES_DATA},
                                              {0xA1, ES_EAC3},        {0xA2, ES_DTS}};
constexpr named_type registrations[] = {
    {fourcc("AC-3"), ES_AC3},     {fourcc("EAC3"), ES_EAC3}, {fourcc("DTS1"), ES_DTS},   {fourcc("DTS2"), ES_DTS},
    {fourcc("DTS3"), ES_DTS},     {fourcc("VC-1"), ES_VC1},  {fourcc("drac"), ES_DIRAC}, {fourcc("HEVC"), ES_HEVC},
    {fourcc("BSSD"), ES_S302M},   {fourcc("ID3 "), ES_DATA}, {fourcc("KLVA"), ES_DATA},  {fourcc("Opus"), ES_FOREIGN},
    {fourcc("AV01"), ES_FOREIGN},
};
constexpr named_type sound_descriptors[] = {{AC3, ES_AC3}, {ENHANCED_AC3, ES_EAC3}, {DTS, ES_DTS}};

es_type type_by(std::span<const named_type> table, uint32_t name) {
    const auto row = std::ranges::find(table, name, &named_type::name);
    return row == table.end() ? ES_NONE : row->type;
}

// What stands between the header and the checksum. A failed reader when it is another table, or one for later.
byte_reader body_of(byte_span section, table_id table) {
    byte_reader whole(section);
    if (section.size() < 12 || section[0] != table) whole.fail();
    whole.skip(8);
    return whole.sub(whole.left() - std::min<size_t>(whole.left(), 4));
}

template <class Take>
void for_each_descriptor(byte_reader list, Take take) {
    while (list.left() >= 2) {
        const int tag = list.u8();
        const byte_reader body = list.sub(list.u8());
        if (!list.failed()) take(tag, body);
    }
}

// Each row has a language and `size` bytes.
void read_pages(byte_reader rows, size_t size, ts_pmt_es_t& stream) {
    for (bool first = true; rows.left() >= 3 + size; first = false) {
        const std::string lang = rows.text(3);
        if (first) stream.lang = lang;
        const byte_span page = rows.bytes(size);
        stream.setup.insert(stream.setup.end(), page.begin(), page.end());
        if (size == 5) std::rotate(stream.setup.end() - 5, stream.setup.end() - 4, stream.setup.end());  // type last
    }
}

void read_descriptor(int tag, byte_reader body, ts_pmt_es_t& stream) {
    if (const es_type sound = type_by(sound_descriptors, uint32_t(tag))) stream.type = sound;
    switch (tag) {
        case TELETEXT:
            stream.type = TS_SPU_TELETEXT;
            return read_pages(body, 2, stream);
        case SUBTITLING:
            if (body.left() >= 8) stream.type = TS_SPU_DVB;
            return read_pages(body, 5, stream);
        case COMPONENT:
            body.skip(3);
            [[fallthrough]];
        case LANGUAGE:
            if (body.left() >= 3) stream.lang = body.text(3);
            return;
        case REGISTRATION:
            if (!stream.type) stream.type = type_by(registrations, body.le32());
            return;
        case SL:
        case FLEX_MUX:
            stream.mp4_es_id = body.be16();
            return;
        default:
            return;
    }
}

}  // namespace

void ts_section_t::append(byte_span bytes, const std::function<void(byte_span)>& take) {
    part_.insert(part_.end(), bytes.begin(), bytes.end());
    while (part_.size() >= 3) {
        const size_t size = 3 + size_t((part_[1] & 0xF) << 8 | part_[2]);
        if (part_[0] == 0xFF) return part_.clear();  // stuffing
        if (part_.size() < size) return;
        const byte_span section(part_.data(), size);
        // Some programs write wrong checksums, so the first one is believed.
        if (!std::ranges::equal(section, last_) &&
            (last_.empty() || !av_crc(av_crc_get_table(AV_CRC_32_IEEE), UINT32_MAX, section.data(), size))) {
            last_.assign(section.begin(), section.end());
            take(last_);
        }
        part_.erase(part_.begin(), part_.begin() + long(size));
    }
}

void ts_section_t::collect(byte_span payload, bool starts, const std::function<void(byte_span)>& take) {
    byte_reader bytes(payload);
    const byte_span rest_of_last = bytes.bytes(starts ? bytes.u8() : payload.size());
    if (!part_.empty()) append(rest_of_last, take);
    if (!starts) return;
    part_.clear();
    append(bytes.rest(), take);
}

void parse_pat(byte_span section, ts_programs& programs) {
    for (byte_reader rows = body_of(section, PAT); rows.left() >= 4 && programs.size() < MOST_PROGRAMS;) {
        const int number = rows.be16(), pid = rows.be16() & 0x1FFF;
        if (!number) continue;  // the network's table
        programs[number].pmt_pid = pid;
        mp_msg(MSGT_IDENTIFY, MSGL_V, "PROGRAM_ID=%d (0x%02X), PMT_PID: %d(0x%02X)\n", number, number, pid, pid);
    }
}

int parse_pmt(byte_span section, ts_programs& programs) {
    byte_reader body = body_of(section, PMT);
    const int pcr_pid = body.be16() & 0x1FFF;
    const byte_reader descriptors = body.sub(body.be16() & 0xFFF);
    if (body.failed() || programs.size() >= MOST_PROGRAMS) return 0;
    const int number = section[3] << 8 | section[4];
    if (!number) return 0;
    ts_pmt_t& program = programs[number];
    program.is_known = true;
    program.PCR_PID = pcr_pid;
    bool bluray = false;
    for_each_descriptor(descriptors, [&](int tag, byte_reader content) {
        if (tag == REGISTRATION) bluray |= content.text(4) == "HDMV";
        if (tag != INITIAL_OBJECT || content.left() < 3) return;
        const bool lacks_label = content.rest()[1] == 2 && content.rest()[2] != 2;
        content.skip(lacks_label ? 1 : 2);
        parse_mp4_descriptors(content, program.mp4es);
    });
    program.es.clear();
    while (body.left() > 4) {
        ts_pmt_es_t stream;
        stream.stream_type = body.u8();
        stream.pid = body.be16() & 0x1FFF;
        for_each_descriptor(body.sub(body.be16() & 0xFFF),
                            [&](int tag, byte_reader content) { read_descriptor(tag, content, stream); });
        if (body.failed()) break;
        es_type listed = type_by(stream_types, uint32_t(stream.stream_type));
        if (!listed && bluray) listed = type_by(bluray_stream_types, uint32_t(stream.stream_type));
        if (listed) stream.type = listed;
        if (!stream.type) mp_msg(MSGT_DEMUX, MSGL_DBG2, "UNKNOWN ES TYPE=0x%x\n", stream.stream_type);
        std::erase_if(program.es, [&](const ts_pmt_es_t& other) { return other.pid == stream.pid; });
        program.es.push_back(std::move(stream));
    }
    return number;
}

void parse_sl_section(byte_span section, ts_pmt_t& program) {
    byte_reader body = body_of(section, OBJECT_DESCRIPTORS);
    if (!body.failed() && section[5] & 1) parse_mp4_descriptors(body, program.mp4es);
}

}  // namespace mpeg
