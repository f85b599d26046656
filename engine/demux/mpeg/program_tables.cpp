/*
 * Turns the tables of a transport stream into entries of a ts_programs map. The payloads of one
 * PID go through collect(), which joins and cuts them into sections and hands each new one to a
 * callback, in the form the three parsers take. parse_pat() enters a program with the PID of its
 * table, and parse_pmt() fills in its streams, creating the entry if need be. A stream's type
 * comes first from its descriptors, then from its type number, which wins where it is listed.
 * parse_sl_section() adds MP4 descriptors to a program.
 */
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

// Bounds the map. With this many programs in it, parse_pat() leaves its loop and parse_pmt()
// returns 0.
constexpr size_t MOST_PROGRAMS = 1024;

// A row of the lookup tables below. The name is a stream type number or, in registrations, a
// fourcc as le32() reads it from the descriptor.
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

// A linear search for the first row with that name. ES_NONE stands for no match, and callers test
// the result as a boolean.
es_type type_by(std::span<const named_type> table, uint32_t name) {
    const auto row = std::ranges::find(table, name, &named_type::name);
    return row == table.end() ? ES_NONE : row->type;
}

// What stands between the header and the checksum. A failed reader when it is another table, or one for later.
byte_reader body_of(byte_span section, table_id table) {
    // The 12 bytes are 8 of header and 4 of checksum, so the smallest section accepted has an
    // empty body. The size is tested first, which keeps section[0] from being read in an empty
    // span. A PAT of 16 bytes leaves 4, which is one row.
    byte_reader whole(section);
    if (section.size() < 12 || section[0] != table) whole.fail();
    whole.skip(8);
    return whole.sub(whole.left() - std::min<size_t>(whole.left(), 4));
}

// True for a program of a Blu-ray.
bool read_program_descriptors(byte_reader list, ts_pmt_t& program) {
    bool bluray = false;
    while (list.left() >= 2) {
        const int tag = list.u8(), size = list.u8();
        mp_msg(MSGT_DEMUX, MSGL_V, "PROG DESCR, TAG=%x, LEN=%d(%x)\n", tag, size, size);
        byte_reader content = list.sub(size);
        if (list.failed()) mp_msg(MSGT_DEMUX, MSGL_V, "ERROR, descriptor len is too long, skipping\n");
        // The |= keeps an earlier match when further registrations follow.
        if (tag == REGISTRATION) bluray |= content.text(4) == "HDMV";
        // At least 3 bytes are needed because the next line looks at indices 1 and 2.
        if (tag != INITIAL_OBJECT || content.left() < 3) continue;
        // The MP4 descriptor to be parsed begins with a byte of 2, normally at index 2, behind two
        // other bytes. With 10 02 40 it already stands at index 1, so one byte is skipped; with 10
        // 02 02 the first 2 counts as the label and two are skipped.
        const bool lacks_label = content.rest()[1] == 2 && content.rest()[2] != 2;
        content.skip(lacks_label ? 1 : 2);
        parse_mp4_descriptors(content, program.mp4es);
    }
    return bluray;
}

// Each row has a language and `size` bytes.
void read_pages(byte_reader rows, size_t size, ts_pmt_es_t& stream) {
    // Only whole rows are read, so a cut one at the end is dropped. The pages of all rows are
    // gathered in setup, but the language is that of the first row.
    for (bool first = true; rows.left() >= 3 + size; first = false) {
        const std::string lang = rows.text(3);
        if (first) stream.lang = lang;
        const byte_span page = rows.bytes(size);
        stream.setup.insert(stream.setup.end(), page.begin(), page.end());
        // Moves the first of the five bytes just added behind the other four: 10 00 01 00 02
        // becomes 00 01 00 02 10.
        if (size == 5) std::rotate(stream.setup.end() - 5, stream.setup.end() - 4, stream.setup.end());  // type last
    }
}

void read_registration(byte_reader body, ts_pmt_es_t& stream) {
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "Registration Descriptor\n");
    // Both the trace and le32() below need four bytes. The text has no terminator, so the
    // precision in %.4s is what ends it.
    if (body.left() < 4)
        return mp_msg(MSGT_DEMUX, MSGL_DBG2, "Registration Descriptor length too short: %zu, SKIPPING\n", body.left());
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "FORMAT %.4s\n", reinterpret_cast<const char*>(body.rest().data()));
    // A type that an earlier descriptor has set is kept, whereas the codec descriptors in
    // read_descriptor() overwrite it.
    if (!stream.type) stream.type = type_by(registrations, body.le32());
}

// Gets exactly the bytes of one descriptor. What it sets is provisional: parse_pmt() replaces the
// type when the stream type number is listed.
void read_descriptor(int tag, byte_reader body, ts_pmt_es_t& stream) {
    switch (tag) {
        case AC3:
        case ENHANCED_AC3:
            stream.type = tag == AC3 ? ES_AC3 : ES_EAC3;
            return mp_msg(MSGT_DEMUX, MSGL_DBG2, "DVB A52 Descriptor\n");
        case DTS:
            stream.type = ES_DTS;
            return mp_msg(MSGT_DEMUX, MSGL_DBG2, "DVB DTS Descriptor\n");
        case TELETEXT:
            stream.type = TS_SPU_TELETEXT;
            return read_pages(body, 2, stream);
        case SUBTITLING:
            mp_msg(MSGT_DEMUX, MSGL_DBG2, "Subtitling Descriptor\n");
            // Eight bytes are one whole row, 3 of language and 5 of pages. With fewer the type
            // stays as it was, so that no subtitle stream without pages arises.
            if (body.left() < 8)
                return mp_msg(MSGT_DEMUX, MSGL_DBG2,
                              "Descriptor length too short for DVB Subtitle Descriptor: %zu, SKIPPING\n", body.left());
            stream.type = TS_SPU_DVB;
            return read_pages(body, 5, stream);
        case COMPONENT:
            body.skip(3);
            if (body.left() >= 3) stream.lang = body.text(3);
            return mp_msg(MSGT_DEMUX, MSGL_DBG2, "Component Descriptor\n");
        case LANGUAGE:
            if (body.left() >= 3) stream.lang = body.text(3);
            return mp_msg(MSGT_DEMUX, MSGL_V, "Language Descriptor: %s\n", stream.lang.c_str());
        case REGISTRATION:
            return read_registration(body, stream);
        case SL:
        case FLEX_MUX:
            stream.mp4_es_id = body.be16();
            return mp_msg(MSGT_DEMUX, MSGL_V, "SL Descriptor: ES_ID: %d(%x), pid: %d\n", stream.mp4_es_id,
                          stream.mp4_es_id, stream.pid);
        default:
            return mp_msg(MSGT_DEMUX, MSGL_DBG2, "Unknown descriptor 0x%x, SKIPPING\n", tag);
    }
}

void read_stream_descriptors(byte_reader list, ts_pmt_es_t& stream) {
    while (list.left() >= 2) {
        const int tag = list.u8();
        const size_t size = list.u8();
        mp_msg(MSGT_DEMUX, MSGL_V, "...descr id: 0x%x, len=%zu\n", tag, size);
        // The length is checked before sub(). A descriptor that is too long ends the list, since
        // the start of the next can't be found; what earlier ones have set remains.
        if (size > list.left())
            return mp_msg(MSGT_DEMUX, MSGL_ERR, "INVALID DESCR LEN for tag %02x: %zu vs %zu max, EXIT LOOP\n", tag,
                          size, list.left());
        read_descriptor(tag, list.sub(size), stream);
    }
}

}  // namespace

void ts_section_t::append(byte_span bytes, const std::function<void(byte_span)>& take) {
    part_.insert(part_.end(), bytes.begin(), bytes.end());
    while (part_.size() >= 3) {
        // The length is the low 12 bits of bytes 1 and 2 and doesn't count the first three bytes:
        // 00 B0 0D gives 3 + 13 = 16.
        const size_t size = 3 + size_t((part_[1] & 0xF) << 8 | part_[2]);
        if (part_[0] == 0xFF) return part_.clear();  // stuffing
        if (verbose_)
            mp_msg(MSGT_DEMUX, MSGL_V, "SKIP: %d+1, TID: %d, TLEN: %zu, COLLECTED: %zu\n", skip_, part_[0], size - 3,
                   part_.size());
        if (part_.size() < size) return mp_msg(MSGT_DEMUX, MSGL_DBG2, "DATA IS NOT ENOUGH, NEXT TIME\n");
        // This is a view into part_, so it is good only until the erase() below.
        const byte_span section(part_.data(), size);
        // Some programs write wrong checksums, so the first one is believed.
        if (!std::ranges::equal(section, last_) &&
            (last_.empty() || !av_crc(av_crc_get_table(AV_CRC_32_IEEE), UINT32_MAX, section.data(), size))) {
            // A repeat of the last section is dropped, so the same table isn't parsed again and
            // again. One that differs must leave a CRC of 0, which is what running over the data
            // and its own checksum yields. A rejected section doesn't replace last_.
            last_.assign(section.begin(), section.end());
            take(last_);
        }
        // The section goes whether it was taken or not, and the loop looks for another behind it.
        part_.erase(part_.begin(), part_.begin() + long(size));
    }
}

void ts_section_t::collect(byte_span payload, bool starts, const std::function<void(byte_span)>& take) {
    if (verbose_)
        mp_msg(MSGT_DEMUX, MSGL_V, "COLLECT_SECTION, start: %d, size: %zu, collected: %zu\n", starts, payload.size(),
               part_.size());
    byte_reader bytes(payload);
    // The first byte of a payload in which a section starts says how many bytes still belong to
    // the one before. With 184 bytes and a value of 5, 5 finish the old section and 178 begin the
    // new.
    if (starts) skip_ = bytes.u8();
    const byte_span rest_of_last = bytes.bytes(starts ? size_t(skip_) : payload.size());
    // Without a kept beginning these bytes can't be placed and are dropped. That is so at first
    // and after forget_part(), until a payload with a start comes.
    if (!part_.empty()) append(rest_of_last, take);
    if (!starts) return;
    // Whatever is still incomplete lacks bytes that won't come any more, and would garble the new
    // section.
    part_.clear();
    append(bytes.rest(), take);
}

void parse_pat(byte_span section, ts_programs& programs) {
    byte_reader rows = body_of(section, PAT);
    if (rows.failed()) return;
    mp_msg(MSGT_DEMUX, MSGL_V, "PARSE_PAT: section_len: %zu, section %d/%d\n", section.size() - 3, section[6],
           section[7]);
    for (size_t row = 1, count = rows.left() / 4; row <= count && programs.size() < MOST_PROGRAMS; row++) {
        // The upper three bits aren't part of the PID: E1 00 gives 0x100.
        const int number = rows.be16(), pid = rows.be16() & 0x1FFF;
        mp_msg(MSGT_DEMUX, MSGL_V, "PROG: %d (%zu-th of %zu), PMT: %d\n", number, row, count, pid);
        if (!number) continue;  // the network's table
        // An existing entry only gets its PID renewed and keeps its streams. Programs that the
        // table no longer lists stay in the map.
        programs[number].pmt_pid = pid;
        mp_msg(MSGT_IDENTIFY, MSGL_V, "PROGRAM_ID=%d (0x%02X), PMT_PID: %d(0x%02X)\n", number, number, pid, pid);
    }
}

int parse_pmt(byte_span section, int pid, ts_programs& programs) {
    byte_reader body = body_of(section, PMT);
    const int pcr_pid = body.be16() & 0x1FFF;
    const size_t descriptors_size = body.be16() & 0xFFF;
    // The two values above mean nothing if the reader has failed, so they aren't used before this
    // test.
    if (body.failed() || programs.size() >= MOST_PROGRAMS) return 0;
    if (descriptors_size > body.left()) {
        mp_msg(MSGT_DEMUX, MSGL_V, "PARSE_PMT, INVALID PROG_DESCR LENGTH (%zu vs %zu)\n", descriptors_size,
               body.left());
        return 0;
    }
    // The number is in the header that body_of() has skipped. Zero can't be accepted, because it
    // is the return value for a refused table.
    const int number = section[3] << 8 | section[4];
    if (!number) return 0;
    ts_pmt_t& program = programs[number];
    const auto index = int(std::distance(programs.begin(), programs.find(number)));
    mp_msg(
        MSGT_DEMUX, MSGL_V,
        "FILL_PMT(prog=%d), PMT_len: %zu, IS_START: %d, TS_PID: %d, SIZE=%zu, M=%zu, ES_CNT=%zu, IDX=%d, PMT_PTR=%p\n",
        number, section.size(), 1, pid, section.size(), section.size() - 3, program.es.size(), index,
        static_cast<void*>(&program));
    program.is_known = true;
    program.PCR_PID = pcr_pid;
    // This has to come before the streams, as its result decides whether the Blu-ray numbers
    // count.
    const bool bluray = read_program_descriptors(body.sub(descriptors_size), program);
    // The new list replaces the old. All refusals are above, so a refused table leaves the known
    // streams alone.
    program.es.clear();
    // A stream takes at least 5 bytes: type, PID and descriptor length.
    while (body.left() > 4) {
        ts_pmt_es_t stream;
        stream.stream_type = body.u8();
        stream.pid = body.be16() & 0x1FFF;
        const size_t size = body.be16() & 0xFFF;
        // The streams read so far are kept, and the program still counts as parsed.
        if (size > body.left()) {
            mp_msg(MSGT_DEMUX, MSGL_V, "PARSE_PMT, ES_DESCR_LENGTH TOO LARGE %zu > %zu, EXIT\n", size, body.left());
            break;
        }
        read_stream_descriptors(body.sub(size), stream);
        // A listed number overrules the descriptors: 0x81 is ES_AC3 whatever they say. 0x06 isn't
        // listed, so there an AC3 descriptor decides.
        es_type listed = type_by(stream_types, uint32_t(stream.stream_type));
        if (!listed && bluray) listed = type_by(bluray_stream_types, uint32_t(stream.stream_type));
        if (listed) stream.type = listed;
        if (!stream.type) mp_msg(MSGT_DEMUX, MSGL_DBG2, "UNKNOWN ES TYPE=0x%x\n", stream.stream_type);
        // A PID stands for one stream only, so a later row replaces an earlier one.
        std::erase_if(program.es, [&](const ts_pmt_es_t& other) { return other.pid == stream.pid; });
        mp_msg(MSGT_DEMUX, MSGL_V,
               "PARSE_PMT(%d INDEX %d), STREAM: %zu, FOUND pid=0x%x (%d), type=0x%x, ES_DESCR_LENGTH: %zu, "
               "bytes left: %zu\n",
               number, index, program.es.size(), stream.pid, stream.pid, stream.type, size, body.left());
        program.es.push_back(std::move(stream));
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "----------------------------\n");
    return number;
}

// Needs at least the three bytes that every section from ts_section_t has, since the trace reads
// them before body_of() checks the size.
void parse_sl_section(byte_span section, ts_pmt_t& program) {
    mp_msg(MSGT_DEMUX, MSGL_V, "TABLEID: %d (av. %zu), skip=%d, LEN: %zu\n", section[0], section.size(), 0,
           section.size() - 3);
    const byte_reader body = body_of(section, OBJECT_DESCRIPTORS);
    if (body.failed()) return mp_msg(MSGT_DEMUX, MSGL_V, "SECTION TOO LARGE or wrong section type, EXIT\n");
    // The lowest bit of byte 5 says that the table applies now; one announced for later is passed
    // over.
    if (section[5] & 1) parse_mp4_descriptors(body, program.mp4es);
}

}  // namespace mpeg
