// MPEG program streams (MPG, VOB, EVO) and bare PES streams: PES packets one after the other, with or without packs.
#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/mpeg/bare_video.h"
#include "engine/demux/mpeg/multiplex.h"

using namespace mpeg;

namespace {

// PACK is the lowest value that unit_size accepts as a fourth byte, so start codes below 0xBA,
// which belong to the inside of a video stream, don't count as units.
enum stream_id { PACK = 0xBA, SYSTEM_HEADER = 0xBB, STREAM_MAP = 0xBC, PRIVATE_1 = 0xBD, EXTENDED = 0xFD };

// How many bytes at the head a probe may search for a chain; the larger count holds when the
// demuxer is forced.
constexpr size_t CHECKED = 64 << 10, CHECKED_WHEN_FORCED = 4 << 20;
constexpr int LONGEST_MAP = 1018;

constexpr struct {
    int stream_type;
    es_type type;
} mapped_types[] = {{0x01, ES_MPEG1}, {0x02, ES_MPEG2}, {0x03, ES_MPEG_AUDIO}, {0x04, ES_MPEG_AUDIO},
                    {0x0F, ES_AAC},   {0x10, ES_MPEG4}, {0x11, ES_LATM},       {0x1B, ES_H264},
                    {0x24, ES_HEVC},  {0x81, ES_AC3},   {0x90, ES_FOREIGN},    {0x91, ES_FOREIGN}};

// Of private stream 1, by the first byte of the payload.
constexpr struct substream_range {
    // Both ends belong to the range. The ranges don't overlap, so the order of the rows doesn't
    // matter.
    int first, last;
    es_type type;
    // Bytes to cut off before the data itself, counting the byte that holds the id.
    size_t header;
} substreams[] = {{0x20, 0x3F, TS_SPU_DVD, 1}, {0x80, 0x87, ES_AC3, 4},  {0x88, 0x8F, ES_DTS, 4},
                  {0x98, 0x9F, ES_DTS, 4},     {0xA0, 0xAF, ES_LPCM, 7}, {0xB0, 0xBF, ES_FOREIGN, 4},
                  {0xC0, 0xCF, ES_AC3, 4}};

// True for 0xC0 to 0xDF, as the upper three bits are then 110.
bool is_audio(int id) {
    return id >> 5 == 6;
}
// True for 0xE0 to 0xEF.
bool is_video(int id) {
    return id >> 4 == 0xE;
}
bool has_payload(int id) {
    return is_audio(id) || is_video(id) || id == PRIVATE_1 || id == EXTENDED;
}

// Of the pack header or packet that these bytes begin with; 0 when there is none.
size_t unit_size(byte_span bytes) {
    if (bytes.size() < 6 || bytes[0] || bytes[1] || bytes[2] != 1 || bytes[3] < PACK) return 0;
    // The length field doesn't count the six bytes up to its own end: 0x07 0xEC gives 6 + 2028 =
    // 2034. The result may exceed what `bytes` holds, so callers have to compare.
    if (bytes[3] != PACK) return 6 + size_t(bytes[4] << 8 | bytes[5]);
    // An MPEG-1 pack header has a fixed size. That of MPEG-2 states in the low three bits of its
    // byte 13 how many stuffing bytes follow: 0xFB gives 14 + 3 = 17.
    if (bytes[4] >> 4 == 2) return 12;
    return bytes[4] >> 6 == 1 && bytes.size() >= 14 ? 14 + (bytes[13] & 7) : 0;
}

// Do several units follow each other here, with picture or sound among them?
bool is_chain(byte_span bytes) {
    int units = 0;
    bool payload = false;
    for (size_t size; units < 8 && (size = unit_size(bytes)); units++) {
        payload |= has_payload(bytes[3]) && parse_pes_header(bytes).fault == pes_fault::none;
        // `units` doesn't count the present one yet, so this takes three in a row with a sound
        // payload header among them.
        if (payload && units >= 2) return true;
        // The bytes end within or right after this unit. That is enough if another came before it;
        // a single one proves nothing.
        if (size >= bytes.size()) return units > 0;
        bytes = bytes.subspan(size);
        while (bytes.size() > 3 && !bytes[0] && !bytes[1] && !bytes[2]) bytes = bytes.subspan(1);  // a Video CD pads
    }
    // Reached with 8 only when none of the units had a usable payload; so long a row is accepted
    // even so. A break in the chain ends the loop earlier and gives false.
    return units == 8;
}

// With unknown_form the header's size must be at least 1, since the byte just before that place is
// printed.
void report_bad_header(const pes_header& header, byte_span bytes) {
    if (header.fault == pes_fault::unknown_form)
        mp_msg(MSGT_DEMUX, MSGL_V, "  {ERROR5,c=%d}  \n", bytes[size_t(header.size) - 1]);
    else
        mp_msg(MSGT_DEMUX, MSGL_V, "demux_mpg: invalid header length  \n");
}

// For a packet whose substream id is outside the range that track_of takes. Without an extension
// fault the id itself is shown, otherwise the reason why it could not be read.
void report_unknown_substream(const pes_header& header) {
    const int left = header.extension_left;
    switch (header.extension_fault) {
        case pes_extension_fault::none:
            return mp_msg(MSGT_DEMUX, MSGL_V, "demux_mpg: unknown vc1 substream_id: 0x%x  \n", header.substream_id);
        case pes_extension_fault::absent:
        case pes_extension_fault::no_second_part:
            return mp_msg(MSGT_DEMUX, MSGL_V, "demux_mpg: pes_extension_flag2 not set, discarding pes packet\n");
        case pes_extension_fault::private_data:
            return mp_msg(MSGT_DEMUX, MSGL_V,
                          "demux_mpg: not enough pes_private_data bytes: %d < 16, discarding pes packet\n", left);
        case pes_extension_fault::pack_header:
            return mp_msg(MSGT_DEMUX, MSGL_V,
                          "demux_mpg: not enough pack_header bytes: hdrlen: %d < skip: %d, discarding pes packet\n",
                          left, header.extension_needs);
        case pes_extension_fault::counter:
            return mp_msg(MSGT_DEMUX, MSGL_V,
                          "demux_mpg: not enough program_packet bytes: hdrlen: %d, discarding pes packet\n", left);
        case pes_extension_fault::second_part_length:
            return mp_msg(MSGT_DEMUX, MSGL_V, "demux_mpg: unknown pes_extension2 format, len is > 1  \n");
    }
}

// Splits the stream into units for multiplex, which does the seeking and timing. Whatever moves
// the window to another place has to go through jump(), or in_step_ would claim a unit border
// where there may be none.
class program_reader : public multiplex {
  public:
    using multiplex::multiplex;

    byte_span head() {
        return peek_for_check(window_, demuxer_.stream, demuxer_.forced ? CHECKED_WHEN_FORCED : CHECKED);
    }

  private:
    found next_piece(piece& next) override;
    void jump(int64_t position) override {
        window_.jump(position);
        // Only the start is known to be a border of units. After a jump elsewhere next_piece wants
        // a second start code behind the first unit before it believes it.
        in_step_ = position <= demuxer_.movi_start;
    }
    void parse_psm(byte_reader map);
    void report_added(const track& track) const override {
        if (track.kind() == es_kind::subtitle) mp_msg(MSGT_DEMUX, MSGL_V, "==> Found subtitle: %d\n", track.id);
    }
    // Both of these return null for a packet to be dropped; private_track also moves the start of
    // `payload` past the substream header.
    track* private_track(byte_span& payload);
    track* track_of(const pes_header& header, byte_span& payload);

    // Consulted by track_of only until a track counts as seen, so a map that comes later doesn't
    // change its type.
    std::map<int, es_type> mapped_;  // by stream id
    bool in_step_ = true;            // else a start code may be a chance in the middle of a packet
};

void program_reader::parse_psm(byte_reader map) {
    // A map without the top bit set is not in force yet and is ignored.
    if (map.left() > LONGEST_MAP || !(map.be16() & 0x8000)) return;
    map.skip(map.be16());
    const size_t stated = map.be16();
    // The last four bytes are a checksum, not entries. With 30 bytes left and 40 stated, 26 are
    // read. The inner minimum keeps the subtraction from wrapping round when fewer than four are
    // left.
    byte_reader entries = map.sub(std::min(stated, map.left() - std::min<size_t>(map.left(), 4)));
    while (entries.left() >= 4) {
        const int stream_type = entries.u8(), id = entries.u8();
        entries.skip(entries.be16());
        // A stream type that the table lacks leaves an earlier entry for this id as it is.
        for (const auto& row : mapped_types)
            if (row.stream_type == stream_type) mapped_[id] = row.type;
    }
}

track* program_reader::private_track(byte_span& payload) {
    if (payload.size() < 4) return nullptr;
    // AC-3 may begin with its sync word at once, without a substream header. It then shares the
    // track of id 0x80, and its payload is left uncut below.
    const bool bare_ac3 = payload[0] == 0x0B && payload[1] == 0x77;
    const int id = bare_ac3 ? 0x80 : payload[0];
    const auto range = std::ranges::find_if(substreams, [&](auto& row) { return id >= row.first && id <= row.last; });
    if (range == std::end(substreams)) {
        mp_msg(MSGT_DEMUX, MSGL_V, "Unknown 0x1BD substream: 0x%02X  \n", id);
        return nullptr;
    }
    if (range->type == ES_LPCM && payload.size() <= range->header)
        mp_msg(MSGT_DEMUX, MSGL_V, "End of packet while searching for PCM header\n");
    // For LPCM this guarantees the seven bytes that are read below. A packet that is all header
    // passes and leaves an empty payload.
    if (payload.size() < range->header) return nullptr;
    // The shifted stream id keeps these keys, such as 0xBD80, apart from plain ids such as 0xC0.
    // Subtitles are numbered from 0, so 0x21 becomes 1, while sound keeps its whole id.
    track& track = track_at(PRIVATE_1 << 8 | id, range->type == TS_SPU_DVD ? id & 0x1F : id);
    if (!track.type) {
        track.type = range->type;
        // Certainty and setup are settled while the type still reads ES_LPCM. Below, id 0xA1 with
        // 0 in payload[6] turns into ES_FOREIGN but keeps both.
        track.type_is_certain = track.type == ES_LPCM;
        if (track.type == ES_LPCM) track.setup.assign(payload.begin() + 4, payload.begin() + 7);
        if (track.type == ES_LPCM && id != 0xA0 && payload[6] != 0x80) track.type = ES_FOREIGN;  // packed without loss
    }
    if (!bare_ac3) payload = payload.subspan(range->header);
    return &track;
}

track* program_reader::track_of(const pes_header& header, byte_span& payload) {
    const int id = header.stream_id, substream = header.substream_id;
    if (id == PRIVATE_1) return private_track(payload);
    if (id == EXTENDED) {
        if (substream < 0x55 || substream > 0x5F) {
            report_unknown_substream(header);
            return nullptr;
        }
        track& track = track_at(id << 8 | substream, substream);
        track.type = ES_VC1;
        return &track;
    }
    track& track = track_at(id, is_video(id) ? id & 0xF : id & 0x1F);
    if (!track.seen) {
        track.kind_by_id = is_video(id) ? es_kind::video : es_kind::audio;
        // The map goes before a guess from the bytes. Asking contains() first avoids an empty
        // entry for ids that no map has named.
        if (mapped_.contains(id)) track.type = mapped_[id];
        if (!track.type && is_audio(id)) track.type = identify_audio(payload, true);
    }
    return &track;
}

multiplex::found program_reader::next_piece(piece& next) {
    // Fourteen bytes are what unit_size needs at most to measure a pack header.
    byte_span bytes = window_.peek(14);
    if (bytes.size() < 7) {
        mp_msg(MSGT_DEMUX, MSGL_V, "MPEG Stream reached EOF\n");
        return found::end;
    }
    const size_t size = unit_size(bytes);
    if (!size) {
        if (traces_ && byte_reader(bytes).be24() == 1 && bytes[3] < 0xB0)
            mp_msg(MSGT_DEMUX, MSGL_DBG3, "Opps... elementary video packet found: %03X\n", 0x100 | bytes[3]);
        // Searching from 1 makes sure of progress. The last three bytes stay, since a start code
        // may begin in them: of 14 bytes at most 11 are skipped.
        window_.skip(std::min(find_start_code(bytes, 1), bytes.size() - 3));
        // Zeros may be padding between units and don't lose the step; another first byte does.
        in_step_ &= !bytes[0];
        return found::nothing_yet;
    }
    bytes = window_.peek(size + (in_step_ ? 0 : 3));
    // Three zeros pass as well as 00 00 01, because padding may follow. Where the file ends before
    // these three bytes, the unit is believed without them.
    if (!in_step_ && bytes.size() >= size + 3 && (bytes[size] || bytes[size + 1] || bytes[size + 2] > 1)) {
        if (traces_) mp_msg(MSGT_DEMUX, MSGL_DBG3, "Opps... PES packet found: %03X\n", 0x100 | bytes[3]);
        // Only the start code is passed, not the stated size, so a real unit inside these bytes
        // can still be found.
        window_.skip(4);
        return found::nothing_yet;
    }
    in_step_ = true;
    // Takes off the three bytes peeked for the check, which belong to the next unit. A unit cut
    // short by the end of the file keeps what there is of it.
    bytes = bytes.first(std::min(size, bytes.size()));
    const int id = bytes[3];
    if (id == STREAM_MAP) parse_psm(byte_reader(bytes.subspan(6)));
    const pes_header header = has_payload(id) ? parse_pes_header(bytes) : pes_header{};
    if (header.fault != pes_fault::none) {
        report_bad_header(header, bytes);
        window_.skip(4);
        return found::nothing_yet;
    }
    // `bytes` is still read after this, so the window must keep skipped bytes in place until the
    // piece has been used.
    window_.skip(bytes.size());
    if (!has_payload(id)) return found::nothing_yet;
    if (header.bad_markers) mp_msg(MSGT_DEMUX, MSGL_V, "  {PTS_err:%d}  \n", header.bad_markers);
    next = {.bytes = bytes.subspan(size_t(header.size)), .pts = header.pts, .dts = header.dts};
    // Passed by reference, so that a substream header is gone from the piece afterwards.
    next.of = next.bytes.empty() ? nullptr : track_of(header, next.bytes);
    return next.of ? found::piece : found::nothing_yet;
}

// Where the first chain begins that starts with a pack, or else with a packet.
std::optional<size_t> find_chain(byte_span bytes, bool packs) {
    // Needs find_start_code to return only places whose fourth byte lies within `bytes`, or else
    // the size or more.
    for (size_t at = find_start_code(bytes); at < bytes.size(); at = find_start_code(bytes, at + 3))
        if ((packs ? bytes[at + 3] == PACK : has_payload(bytes[at + 3])) && is_chain(bytes.subspan(at))) return at;
    return {};
}

int demux_mpg_probe(demuxer_t& demuxer) {
    const byte_span head = multiplex::attach<program_reader>(demuxer).head();
    // Comes before the test for bare video, since the packets of a program stream carry video
    // start codes too.
    if (const auto at = find_chain(head, true)) {
        mp_msg(MSGT_DEMUX, MSGL_V, "system stream synced at 0x%zX (%zu)!\n", *at, *at);
        return DEMUXER_TYPE_MPEG_PS;
    }
    if (const int type = bare_video_type(head, demuxer.forced)) return type;
    mp_msg(MSGT_DEMUXER, MSGL_V, "Not MPEG System Stream format... (maybe Transport Stream?)\n");
    return 0;
}

// Other containers hold PES packets too, so a bare stream has to begin with one.
int demux_mpg_pes_probe(demuxer_t& demuxer) {
    // Without packs a chain can't start at a pack, system header or map, so a file that begins
    // with one is refused unless forced.
    const auto at = find_chain(multiplex::attach<program_reader>(demuxer).head(), false);
    return at && (!*at || demuxer.forced) ? DEMUXER_TYPE_MPEG_PES : 0;
}

}  // namespace

// Both rows open the same program_reader; they differ in the probe that decides and in the type it
// reports.
extern const demuxer_desc_t demuxer_desc_mpeg_ps = multiplex::row({.info = "MPEG PS demuxer",
                                                                   .name = "mpegps",
                                                                   .shortdesc = "MPEG-PS",
                                                                   .comment = "Mpeg",
                                                                   .type = DEMUXER_TYPE_MPEG_PS,
                                                                   .check_file = demux_mpg_probe,
                                                                   .open = multiplex::open,
                                                                   .frames = video_frames::by_format});

extern const demuxer_desc_t demuxer_desc_mpeg_pes = multiplex::row({.info = "MPEG PES demuxer",
                                                                    .name = "mpegpes",
                                                                    .shortdesc = "MPEG-PES",
                                                                    .comment = "Mpeg",
                                                                    .type = DEMUXER_TYPE_MPEG_PES,
                                                                    .check_file = demux_mpg_pes_probe,
                                                                    .open = multiplex::open,
                                                                    .frames = video_frames::by_format});
