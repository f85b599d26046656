// The header object: streams and the size of packets.
#include "engine/base/demuxer_type.h"
#include "engine/base/ffmpeg.h"
#include "engine/base/languages.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/asf/asf.h"
#include "engine/demux/riff/riff_tracks.h"

namespace {

using bytes = std::span<const uint8_t>;

// The file's head is a guid, a size of 8 bytes, a count of 4 and 2 more bytes; any object's head
// is guid and size, 16 + 8; the data object has 26 more bytes before its first packet.
constexpr int HEAD_SIZE = 30, OBJECT_HEAD_SIZE = 24, DATA_HEAD_SIZE = 50;
// Bounds on the memory that sizes in the file can claim: 1 MiB of header is kept, and a packet may
// have 16 MiB.
constexpr uint32_t LARGEST_HEADER = 0x100000, LARGEST_PACKET = 16 << 20;

// Returns false so that a caller can report and leave in one statement; in asf_check_header the
// same value becomes 0, for no match.
bool fail(const char* text, int level = MSGL_FATAL) {
    mp_msg(MSGT_HEADER, level, "%s\n", text);
    return false;
}

std::string name_of(const asf_guid& guid) {
    for (const auto& row : asf_guid_names)
        if (row.first_group == byte_reader(guid).le32()) return row.name;
    // A guid without a row is spelled in the order of its stored bytes, so its first group appears
    // reversed compared with the constants in guids.h.
    std::string name = "unknown guid ";
    for (const uint8_t byte : guid)
        for (const int digit : {byte >> 4, byte & 15}) name += "0123456789abcdef"[digit];
    return name;
}

// Consumes the whole guid but returns only its first group, to be compared with asf_type.
uint32_t take_type(byte_reader& object, const char* label) {
    const asf_guid guid = take_guid(object);
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) mp_msg(MSGT_HEADER, MSGL_V, "stream %s: %s\n", label, name_of(guid).c_str());
    return byte_reader(guid).le32();
}

void report_encryption(asf_priv_t& priv, byte_reader object) {
    // Set before anything is parsed, so an encryption object of any other kind also counts as a
    // reason for declines.
    priv.foreign_trait = "encryption";
    object.skip(object.le32());  // secret data
    if (object.text(object.le32()) != "DRM") return;
    const std::string key = object.text(object.le32()), licence = object.text(object.le32());
    if (object.failed()) return;
    mp_msg(MSGT_HEADER, MSGL_V, "DRM Key ID: %s\n", key.c_str());
    mp_msg(MSGT_HEADER, MSGL_INFO, "DRM License URL: %s\n", licence.c_str());
    // The result is dropped: this only informs the user, and reading of the header goes on.
    fail("This file has been encumbered with DRM encryption, it will not play in Tovarin!");
}

void asf_init_audio_stream(asf_track& track, byte_reader format, uint32_t correction_type, byte_reader correction) {
    read_wave_format(format, track.audio.emplace());
    if (correction_type != ASF_AUDIO_SPREAD) return;
    track.scramble_span = correction.u8();
    track.scramble_width = correction.le16();
    track.scramble_chunk = correction.le16();
    // The file gives the width in bytes, while descramble wants it in chunks: 1200 bytes in chunks
    // of 150 make 8 columns. A chunk of 0 is left alone, which avoids dividing by zero and makes
    // descramble do nothing.
    if (track.scramble_chunk) track.scramble_width /= track.scramble_chunk;
    mp_msg(MSGT_HEADER, MSGL_V, "ASF: audio scrambling: %d x %d x %d\n", track.scramble_span, track.scramble_width,
           track.scramble_chunk);
}

void init_video_stream(asf_priv_t& priv, asf_track& track, byte_reader format) {
    format.skip(11);  // its size, which the record repeats
    sh_video_t& sh = track.video.emplace();
    read_bitmap_format(format, sh);
    // This format only marks a recording. From here on dvr_ms makes the clock supply the times and
    // joins video payloads by frames.
    if (sh.format != fourcc("DVR ")) return;
    priv.dvr_ms = true;
    priv.foreign_trait = "a television recording";
    sh.bih->biWidth = sh.bih->biHeight = 0;  // only the pictures tell
    sh.av_codec = AV_CODEC_ID_MPEG2VIDEO;
}

// `offset` is its place in the header. False when it is cut short.
bool read_stream(asf_priv_t& priv, byte_reader object, int offset) {
    const uint32_t type = take_type(object, "type"), correction_type = take_type(object, "concealment");
    const auto time_offset = uint32_t(object.le64());
    const uint32_t format_size = object.le32(), correction_size = object.le32();
    // The low seven bits are the stream's number, the same range that take_payload takes from a
    // payload, so both index priv.tracks alike.
    const int flags = object.le16(), number = flags & 0x7F;
    // Only for the message. HEAD_SIZE is added because `offset` counts from behind the first 30
    // bytes of the file.
    const uint32_t reserved = object.le32(), format_position = uint32_t(HEAD_SIZE + offset + object.position());
    // Taken before the check, so a format that runs past the object fails the whole header. The
    // correction data is taken after it and has no such effect.
    byte_reader format = object.sub(format_size);
    if (object.failed()) return false;
    mp_msg(MSGT_HEADER, MSGL_V, "type: %d bytes,  stream: %d bytes  ID: %d\n", int(format_size), int(correction_size),
           flags);
    mp_msg(MSGT_HEADER, MSGL_V, "unk1: %X  unk2: %X\n", time_offset, reserved);
    mp_msg(MSGT_HEADER, MSGL_V, "FILEPOS=0x%X\n", format_position);
    // A repeated number keeps the first description; the later one is skipped without failing.
    if (priv.tracks.contains(number)) return true;
    const byte_reader correction = object.sub(correction_size);
    // An entry in tracks is made only where a sound or video format is filled in. declines and
    // announce_tracks rely on this: a track without video is taken to have audio.
    if (type == ASF_VIDEO) {
        init_video_stream(priv, priv.tracks[number], format);
    } else if (type == ASF_AUDIO) {
        asf_init_audio_stream(priv.tracks[number], format, correction_type, correction);
    } else if (type == ASF_BINARY && take_guid(format) == asf_ext_stream_audio) {
        mp_msg(MSGT_HEADER, MSGL_V, "read_asf_header found dvr-ms audio stream header pos=%d\n", offset);
        // With the 16 bytes of the guid already taken by the condition, the wave format begins at
        // byte 64.
        format.skip(48);  // subtype, sample size and type of the record
        asf_init_audio_stream(priv.tracks[number], format, correction_type, correction);
        priv.foreign_trait = "sound of a television recording";
    } else if (type != ASF_COMMANDS && type != ASF_BINARY) {
        priv.foreign_trait = "a stream of an unknown type";
    }
    return true;
}

// The place in the result is the number by which a stream refers to its language, so entries must
// stay in file order and none may be left out. Each is a length byte followed by that many bytes
// of text.
std::vector<std::string> read_languages(bytes header) {
    std::vector<std::string> languages;
    for (byte_reader list : asf_objects(header, asf_language_list_guid))
        for (int count = list.le16(); count-- && list.left();)
            languages.push_back(language_code(get_ucs2str(list.bytes(list.u8()))));
    return languages;
}

// Adds to a track that read_stream has made; a stream without one is ignored.
void get_ext_stream_properties(asf_priv_t& priv, byte_reader object, const std::vector<std::string>& languages) {
    object.skip(16);  // start and end
    const uint32_t bit_rate = object.le32();
    object.skip(28);  // buffers and flags
    const auto found = priv.tracks.find(object.le16());
    if (found == priv.tracks.end()) return;
    asf_track& track = found->second;
    const size_t language = object.le16();
    const uint64_t frame_time = object.le64();
    int names = object.le16(), extensions = object.le16();
    // A number outside the list leaves the language unset.
    if (language < languages.size()) (track.video ? track.video->lang : track.audio->lang) = languages[language];
    if (track.video) track.video->i_bps = int(bit_rate / 8);
    // The time of a frame is in units of 100 ns: 400000 gives 25 frames a second. With 0 the rate
    // stays open, and look_at_first_packets measures it.
    if (track.video && frame_time) track.video->fps = float(1e7 / double(frame_time));
    // Names of the stream aren't used, but they have varying lengths and must be stepped over to
    // reach the extensions.
    while (names-- && object.left()) {
        object.skip(2);
        object.skip(object.le16());
    }
    while (extensions-- && object.left()) {
        // The order is kept, since payloads hold their records in this order without naming them.
        // The braces guarantee that the guid is read before the size.
        track.extensions.push_back({take_guid(object), object.le16()});
        object.skip(object.le32());
    }
}

void read_bit_rates(asf_priv_t& priv, byte_reader object) {
    mp_msg(MSGT_HEADER, MSGL_V, "============ ASF Stream group == START ===\n");
    // 6 is the size of one entry, 2 bytes of flags and 4 of rate, which bounds the count by what
    // the object holds.
    const auto count = unsigned(object.capped_count(object.le16(), 6));
    mp_msg(MSGT_HEADER, MSGL_V, " stream count=[0x%x][%u]\n", count, count);
    for (unsigned i = 0; i < count; i++) {
        const uint32_t flags = object.le16(), bit_rate = object.le32();
        mp_msg(MSGT_HEADER, MSGL_V, "   stream id=[0x%x][%u]\n", flags, flags);
        mp_msg(MSGT_HEADER, MSGL_V, "   max bitrate=[0x%x][%u]\n", bit_rate, bit_rate);
        const auto found = priv.tracks.find(flags & 0x7F);
        // Only fills a gap: a rate from the extended properties, which are read earlier, stays.
        if (found != priv.tracks.end() && found->second.video && !found->second.video->i_bps)
            found->second.video->i_bps = int(bit_rate / 8);
    }
    mp_msg(MSGT_HEADER, MSGL_V, "============ ASF Stream group == END ===\n");
}

bool read_file_properties(asf_priv_t& priv, byte_reader object) {
    constexpr uint32_t BROADCAST = 1;  // sizes and times weren't known when it was written
    object.skip(32);                   // name, size and date
    const uint64_t packets = object.le64(), duration = object.le64();
    object.skip(8);
    const auto preroll = uint32_t(object.le64());
    const uint32_t flags = object.le32(), least_size = object.le32();
    priv.packet_size = object.le32();
    const uint32_t bit_rate = object.le32();
    mp_msg(MSGT_HEADER, MSGL_V,
           "ASF: packets: %d  flags: %d  max_packet_size: %d  min_packet_size: %d  max_bitrate: %d  preroll: %d\n",
           int(packets), int(flags), int(priv.packet_size), int(least_size), int(bit_rate), int(preroll));
    // Milliseconds to seconds. take_payload and add_group subtract this from the times in packets,
    // so that playing begins near 0.
    priv.preroll = preroll / 1000.0;
    // The written duration includes the preroll: 635000000 units with a preroll of 3000 ms give
    // 63.5 - 3 = 60.5 s. A result below zero becomes 0, which counts as unknown.
    if (!(flags & BROADCAST)) priv.movie_length = std::max(double(duration) / 1e7 - priv.preroll, 0.0);
    // Packets are found by stepping a fixed distance, so differing sizes are noted as a reason to
    // decline.
    if (least_size != priv.packet_size) priv.foreign_trait = "packets of several sizes";
    // One check at the end covers all the reads above. A packet size of 0 is refused because it is
    // the step from one packet to the next.
    return !object.failed() && priv.packet_size && priv.packet_size <= LARGEST_PACKET;
}

// Order matters: the streams make the tracks, the later objects only add to them, and languages
// must be known before the properties that refer to them. A broken stream object or missing file
// properties fail the header; the other kinds are taken as far as they go.
bool read_objects(asf_priv_t& priv, bytes header) {
    // The place is a difference of pointers, which works because the readers look into the
    // header's own bytes.
    for (const byte_reader& object : asf_objects(header, asf_stream_header_guid))
        if (!object.left() || !read_stream(priv, object, int(object.rest().data() - header.data()))) return false;
    const std::vector<std::string> languages = read_languages(header);
    for (const byte_reader& object : asf_objects(header, asf_ext_stream_header))
        get_ext_stream_properties(priv, object, languages);
    for (const byte_reader& object : asf_objects(header, asf_stream_group_guid)) read_bit_rates(priv, object);
    for (const byte_reader& object : asf_objects(header, asf_content_encryption)) report_encryption(priv, object);
    const auto properties = asf_objects(header, asf_file_header_guid);
    // If there are several such objects, the first one counts.
    return !properties.empty() && read_file_properties(priv, properties[0]);
}

// Expects the stream to stand right behind the header, where read_asf_header leaves it.
bool find_packets(demuxer_t& demuxer, asf_priv_t& priv) {
    stream_t* stream = demuxer.stream;
    const int64_t start = stream_tell(stream);
    const auto head = read_block(stream, DATA_HEAD_SIZE);
    // A short read gives an empty reader and so ends in the message about a missing data chunk.
    byte_reader data(head ? bytes(*head) : bytes());
    if (take_guid(data) != asf_data_chunk_guid) return fail("No data chunk following header!");
    const uint64_t size = data.le64(), room = uint64_t((stream->end_pos > 0 ? stream->end_pos : NO_END) - start);
    // The size counts from the object's own start, head included. With a start of 5000 and a file
    // of 100000 bytes, 95000 fits and is believed; 96000, or 50 and less, is not, and the packets
    // then run to the end of the file.
    const bool is_whole = size > DATA_HEAD_SIZE && size <= room;
    demuxer.movi_start = start + DATA_HEAD_SIZE;
    demuxer.movi_end = is_whole ? start + int64_t(size) : stream->end_pos;
    demuxer.ends_with_file = !is_whole;
    // The header's length doesn't hold for a file that is cut off or whose data size is unknown. 0
    // makes demux_open_asf look for the last time instead, where it can.
    if (!is_whole && stream->end_pos > 0) priv.movie_length = 0;
    mp_msg(MSGT_HEADER, MSGL_V, "Found movie at 0x%X - 0x%X\n", unsigned(demuxer.movi_start),
           unsigned(demuxer.movi_end));
    return true;
}

}  // namespace

// Searches for the bytes of the guid rather than walking from object to object, so nested objects
// are found as well. The readers point into `header`, which has to outlive them.
std::vector<byte_reader> asf_objects(bytes header, const asf_guid& guid) {
    std::vector<byte_reader> objects;
    while (!header.empty()) {
        const auto* found = static_cast<const uint8_t*>(memmem(header.data(), header.size(), guid.data(), guid.size()));
        if (!found) break;
        byte_reader rest(header.subspan(size_t(found - header.data()) + guid.size()));
        // The size includes the object's head: 100 leaves 76 bytes of content. Raising small
        // values to 24 first keeps the subtraction from wrapping round.
        const uint64_t size = std::max<uint64_t>(rest.le64(), OBJECT_HEAD_SIZE) - OBJECT_HEAD_SIZE;
        // An object that claims more than there is gets cut to the rest instead of being dropped;
        // its reader has to notice.
        objects.push_back(rest.sub(std::min<uint64_t>(size, rest.left())));
        // Goes on behind the object, so the same guid inside its content isn't taken for another
        // object.
        header = rest.rest();
    }
    return objects;
}

int asf_check_header(demuxer_t& demuxer) {
    // Zeros stand in for what a short file doesn't fill, and then the guid doesn't match.
    uint8_t start[HEAD_SIZE] = {};
    stream_read(demuxer.stream, start, sizeof start);
    byte_reader head(start);
    if (take_guid(head) != asf_header_guid) return fail("ASF_check: not ASF guid!", MSGL_V);
    const auto size = uint32_t(head.le64());
    if (const uint32_t objects = head.le32(); objects > 256) {
        mp_msg(MSGT_HEADER, MSGL_V, "ASF_check: invalid subchunks_no %d\n", int(objects));
        return 0;
    }
    // Keeps what is still to be read. A size below 30 wraps round, 20 giving 0xFFFFFFF6, and
    // read_asf_header recognises that as negative.
    demuxer.priv.make<asf_priv_t>(demuxer.stream).header_size = size - HEAD_SIZE;
    return DEMUXER_TYPE_ASF;
}

// Continues from where asf_check_header stopped, 30 bytes into the header, and relies on the size
// stored there.
bool read_asf_header(demuxer_t& demuxer, asf_priv_t& priv) {
    if (int32_t(priv.header_size) < 0) return fail("Header size is too small.");
    const uint32_t kept = std::min(priv.header_size, LARGEST_HEADER);
    if (kept < priv.header_size) {
        // If the file isn't declined, its first 1 MiB is parsed and the rest is passed over.
        if (demux_decline(demuxer, "a very large header")) return false;
        mp_msg(
            MSGT_HEADER, MSGL_ERR,
            "FATAL: header size bigger than 1 MB (%d)!\nPlease contact Tovarin authors, and upload/send this file.\n",
            int(priv.header_size));
    }
    const auto header = read_block(demuxer.stream, kept);
    // The part that isn't kept must still be skipped, or find_packets would look for the data
    // object in the middle of the header.
    if (!header || !stream_skip(demuxer.stream, priv.header_size - kept))
        return fail("EOF while reading ASF header, broken/incomplete file?");
    if (!read_objects(priv, *header)) return fail("Invalid length in ASF header!");
    if (!find_packets(demuxer, priv)) return false;
    const auto sounds = int(std::ranges::count_if(priv.tracks, [](const auto& row) { return bool(row.second.audio); }));
    // Every track has either sound or video, so those that aren't sound are counted as video.
    mp_msg(MSGT_HEADER, MSGL_V, "ASF: %d audio and %d video streams found\n", sounds, int(priv.tracks.size()) - sounds);
    if (priv.tracks.empty()) return fail("ASF: no audio or video headers found - broken file?", MSGL_ERR);
    read_asf_tags(demuxer, priv, *header);
    return true;
}
