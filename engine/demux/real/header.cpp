// The chunks before the data of a RealMedia file, and its tracks.
#include <algorithm>

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/real/real.h"
#include "engine/demux/riff/codec_tags.h"

namespace {

// Turns everything ahead of the packets into tracks, stream headers and a first selection.
// read_real_header() lets one header_scan walk the chunks; it fills state.tracks and keeps what
// can be judged only once all chunks are known, such as data offsets, lengths and whether each
// track was understood. After that the file is declined or accepted, tracks get their starting
// positions, are announced, and one of each kind is selected. The order matters: selection looks
// up the stream headers that announcing creates. Chunk bodies are parsed through readers of their
// own, so a wrong length inside one doesn't move the window.
constexpr uint32_t CHUNK_HEAD_SIZE = 10, LARGEST_CHUNK = 1 << 20;

// Lives for one call of read_real_header(). Tracks go straight into `state`, while these fields
// hold what is needed to judge and place them afterwards. The read_ methods take their reader by
// value, so they needn't consume a body to its end.
struct header_scan {
    demuxer_t& demuxer;
    real_demux_state_t& state;
    std::map<int, int64_t> data_offsets = {};     // of a multirate file, by stream
    uint32_t file_length = 0, longest_track = 0;  // milliseconds
    // all_known starts true and is only ever lowered, by audio or video that can't be read,
    // numbered or decoded. The lists_ flags tell what the mime types claim, even where parsing
    // then fails.
    bool all_known = true, lists_video = false, lists_audio = false;

    void read_properties(byte_reader bytes);
    void read_content(byte_reader bytes);
    void read_stream(byte_reader bytes);
    void read_logical_stream(const std::string& mime, byte_reader bytes);
    bool read_chunks();
};

bool contains(const std::string& text, const char* part) {
    return text.find(part) != text.npos;
}

// Chooses the parser by mime type. An empty result makes read_stream() drop the track and mark the
// file as not fully known.
std::optional<real_audio_header> read_audio(demuxer_t& demuxer, const std::string& mime, byte_reader bytes) {
    if (contains(mime, "x-pn-realaudio") || contains(mime, "x-pn-multirate-realaudio")) {
        if (bytes.le32() == REAL_AUDIO_MAGIC) {
            real_audio_header header = read_real_audio_header(demuxer, bytes, real_audio_place::container);
            // A cut is noticed after the whole header has been read, so a partly filled one is
            // thrown away here.
            return bytes.failed() ? std::nullopt : std::optional(std::move(header));
        }
        mp_msg(MSGT_DEMUX, MSGL_V, "Audio: can't find .ra in codec data\n");
    } else if (contains(mime, "X-MP3-draft-00")) {
        return real_audio_header{.codec = fourcc("adu\x55")};
    } else if (contains(mime, "x-ralf-mpeg4")) {
        // Up to 65535 bytes, the most that 16 bits can count, are passed on whole as decoder data;
        // 65536 are refused.
        if (bytes.left() <= 0xFFFF)
            return real_audio_header{.codec = fourcc("LSD:"), .extra = {bytes.rest().begin(), bytes.rest().end()}};
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Extradata too big (%d)\n", int(bytes.left()));
    } else if (contains(mime, "x-pn-encrypted-ra")) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Encrypted audio is not supported\n");
    } else {
        mp_msg(MSGT_DEMUX, MSGL_V, "Unknown audio stream format\n");
    }
    return {};
}

std::optional<real_video_header> read_video(const std::string& mime, byte_reader bytes) {
    if (!contains(mime, "x-pn-realvideo") && !contains(mime, "x-pn-multirate-realvideo")) {
        mp_msg(MSGT_DEMUX, MSGL_V, "Unknown video stream format\n");
        return {};
    }
    bytes.skip(4);
    if (bytes.le32() != fourcc("VIDO")) {
        mp_msg(MSGT_DEMUX, MSGL_V, "Video: can't find VIDO in codec data\n");
        return {};
    }
    // Initializers in braces run from left to right, so these reads take codec, width and height
    // in the order of the file. Reordering the fields of the struct would need care here.
    real_video_header header{.codec = bytes.le32(), .width = bytes.be16(), .height = bytes.be16()};
    mp_msg(MSGT_DEMUX, MSGL_V, "video fourcc: %.4s (%x)\n", reinterpret_cast<const char*>(&header.codec), header.codec);
    const int first_rate = bytes.be16();
    bytes.skip(4);
    // A fixed-point number with 16 bits of fraction: 0x00178000 is 1540096, and divided by 65536
    // gives 23.5.
    const float second_rate = float(bytes.be32()) / 65536;
    // A second rate below 1 counts as not told; then the whole-number rate is taken, and 24 if
    // that is 0. The result is thus never 0, which announce_video() needs to divide by it.
    header.fps = second_rate >= 1 ? second_rate : first_rate ? float(first_rate) : 24;
    header.extra.assign(bytes.rest().begin(), bytes.rest().end());
    return header;
}

void header_scan::read_properties(byte_reader bytes) {
    bytes.skip(20);  // rates, sizes and the number of packets
    file_length = bytes.be32();
    bytes.skip(4);
    state.index_chunk_offset = bytes.be32();
    mp_msg(MSGT_DEMUX, MSGL_V, "First index chunk offset: 0x%x\n", unsigned(state.index_chunk_offset));
    // The read within this message also moves the reader on to the number of streams. Without it
    // the skip and the flags below would be taken four bytes too early.
    mp_msg(MSGT_DEMUX, MSGL_V, "First data chunk offset: 0x%x\n", bytes.be32() + CHUNK_HEAD_SIZE);
    bytes.skip(2);  // the number of streams
    if (const int flags = bytes.be16())
        mp_msg(MSGT_DEMUX, MSGL_V, "Flags (%x): %s%s%s\n", flags, flags & 1 ? "[save allowed] " : "",
               flags & 2 ? "[perfect play (more buffers)] " : "", flags & 4 ? "[live broadcast] " : "");
}

// Four texts in fixed order, each behind a 16-bit length. An empty one is still read, to keep the
// later ones in place, but adds no clip information.
void header_scan::read_content(byte_reader bytes) {
    for (const char* key : {"title", "author", "copyright", "comment"})
        if (const std::string text = bytes.text(bytes.be16()); !text.empty()) demux_info_add(&demuxer, key, text);
}

void header_scan::read_logical_stream(const std::string& mime, byte_reader bytes) {
    if (contains(mime, "fileinfo")) return mp_msg(MSGT_DEMUX, MSGL_V, "Got a logical-fileinfo chunk\n");
    if (!contains(mime, "-audio") && !contains(mime, "-video"))
        return mp_msg(MSGT_DEMUX, MSGL_V, "Unknown logical stream\n");
    // Set before the list is checked. If the list is then refused, its streams have no offsets,
    // and read_real_header() removes tracks without one.
    state.multirate = true;
    bytes.skip(4);
    const uint32_t count = bytes.be32();
    if (count >= 32) return mp_msg(MSGT_DEMUX, MSGL_ERR, "Too many streams in %s. Big troubles ahead.\n", mime.c_str());
    // All stream numbers come first, then all offsets, so two readers advance side by side: with 3
    // streams, `numbers` covers 6 bytes and `bytes` goes on with the 12 bytes of offsets. The
    // limit on `count` above also keeps 2 * count from overflowing.
    for (byte_reader numbers = bytes.sub(2 * count); numbers.left();) {
        const int number = numbers.be16();
        // Read before the number is judged, since an ignored stream must still use up its offset.
        const uint32_t offset = bytes.be32();
        if (number >= MAX_A_STREAMS) {
            mp_msg(MSGT_DEMUX, MSGL_ERR, "Stream id out of range: %d. Ignored.\n", number);
            continue;
        }
        // An offset of 0 isn't recorded, so it gives a track no data to be read from.
        if (offset) data_offsets[number] = offset;
        mp_msg(MSGT_DEMUX, MSGL_V, "Stream %d with DATA offset 0x%08x\n", number, offset);
    }
}

void header_scan::read_stream(byte_reader bytes) {
    real_track track;
    track.number = bytes.be16();
    bytes.skip(4);
    track.bitrate = bytes.be32();
    bytes.skip(16);  // sizes of packets, start and preroll
    const uint32_t length = bytes.be32();
    const std::string description = bytes.text(bytes.u8());
    const std::string mime = bytes.text(bytes.u8());
    // The type-specific data gets a reader limited to its stated size, so `rest()` in the parsers
    // ends where this data ends.
    const byte_reader own = bytes.sub(bytes.be32());
    mp_msg(MSGT_DEMUX, MSGL_V, "Found new stream (id: %d)\n", track.number);
    if (!description.empty()) mp_msg(MSGT_DEMUX, MSGL_INFO, "Stream description: %s\n", description.c_str());
    if (!mime.empty()) mp_msg(MSGT_DEMUX, MSGL_INFO, "Stream mimetype: %s\n", mime.c_str());

    lists_audio |= mime.starts_with("audio/");
    lists_video |= mime.starts_with("video/");
    if (mime.starts_with("audio/"))
        track.audio = read_audio(demuxer, mime, own);
    else if (mime.starts_with("video/"))
        track.video = read_video(mime, own);
    else if (contains(mime, "logical-"))
        return read_logical_stream(mime, own);
    else
        return mp_msg(MSGT_DEMUX, MSGL_ERR, "Not audio/video stream or unsupported!\n");

    // The number later serves as an index into the stream header slots, so one beyond them can't
    // be kept, however well the track was parsed.
    if ((!track.audio && !track.video) || track.number >= MAX_A_STREAMS) {
        all_known = false;
        return;
    }
    // An undecodable track is still stored. It only lowers all_known, which leaves the decision
    // about the file to demux_decline().
    all_known &=
        track.audio ? track.audio->is_playable() : mp_tag2codec_id(track.video->codec, false) != AV_CODEC_ID_NONE;
    longest_track = std::max(longest_track, length);
    // When a number occurs twice, emplace() keeps the earlier track and ignores this one.
    state.tracks.emplace(track.number, std::move(track));
}

// True when they lead to the data. Their stated number is often wrong.
bool header_scan::read_chunks() {
    byte_window& window = state.window;
    byte_reader file_head(window.peek(10));
    const uint32_t head_size = file_head.be32(), object_version = file_head.be16();
    mp_msg(MSGT_DEMUX, MSGL_V, "real: Header size: %u\nreal: Header object version: %u\nreal: File version: %d\n",
           head_size, object_version, int(file_head.be(head_size == 16 ? 2 : 4)));
    // The stated size counts the four bytes of the magic, which are already behind the window: for
    // 18, another 14 are skipped. Sizes below 16 are raised to 16, so the difference can't wrap
    // around.
    window.skip(int64_t(std::max(head_size, 16u)) - 4);
    while (may_wait()) {
        const int64_t start = window.tell();
        byte_reader head = window.read(CHUNK_HEAD_SIZE);
        const uint32_t id = head.le32(), size = head.be32();
        mp_msg(MSGT_DEMUX, MSGL_V, "Chunk: %.4s (%x) (size: 0x%x, offset: 0x%x)\n", reinterpret_cast<const char*>(&id),
               id, size, unsigned(start));
        // Tested before the size is, so a data chunk is accepted whatever size it states.
        if (id == fourcc("DATA")) {
            mp_msg(MSGT_DEMUX, MSGL_V, "Packets in file: %u\n", window.read(4).be32());
            // Counted from the start of the chunk, so the window ends at the first packet
            // regardless of what was read for the message.
            window.seek(start + REAL_DATA_HEAD_SIZE);
            return true;
        }
        // A size must at least cover its own head. Smaller ones would wrap around in the
        // subtraction below, and 0 would lead back to the same chunk again and again.
        if (size < CHUNK_HEAD_SIZE) {
            mp_msg(MSGT_DEMUX, MSGL_ERR, "demux_real: invalid chunksize! (%d)\n", int(size));
            break;
        }
        // At most 1 MiB is held in memory. The seek below uses the full size, so a larger chunk is
        // cut for parsing but passed over whole.
        const byte_reader body = window.read(std::min(size - CHUNK_HEAD_SIZE, LARGEST_CHUNK));
        if (id == fourcc("PROP"))
            read_properties(body);
        else if (id == fourcc("CONT"))
            read_content(body);
        else if (id == fourcc("MDPR"))
            read_stream(body);
        else
            mp_msg(MSGT_DEMUX, MSGL_V, "Unknown chunk: %x\n", id);
        window.seek(start + size);
    }
    return false;
}

void announce_video(demuxer_t& demuxer, const real_track& track) {
    const real_video_header& video = *track.video;
    sh_video_t& sh = *new_sh_video_vid(&demuxer, track.number, track.number);
    mp_msg(MSGT_DEMUX, MSGL_INFO, "[%s] Video stream found, -vid %d\n", "real", track.number);
    // The seventh byte of the extra data tells this variant apart; the size is checked first
    // because the data may be shorter. Only the format tag changes: the decoder is still looked up
    // by the tag in the file.
    const bool third_revision = video.codec == fourcc("RV10") && video.extra.size() > 6 && video.extra[6] == '0';
    sh.format = third_revision ? fourcc("RV13") : video.codec;
    sh.av_codec = mp_tag2codec_id(video.codec, false);
    // The header and the decoder data form one block, whose biSize counts both. It must be made
    // with room for the data before the copy below.
    sh.bih.make(video.extra.size()) = {.biSize = uint32_t(sizeof(BITMAPINFOHEADER) + video.extra.size()),
                                       .biWidth = video.width,
                                       .biHeight = video.height,
                                       .biPlanes = 1,
                                       .biBitCount = 24,
                                       .biCompression = sh.format,
                                       .biSizeImage = uint32_t(video.width) * uint32_t(video.height) * 3};
    std::ranges::copy(video.extra, sh.bih.extra());
    sh.disp_w = video.width;
    sh.disp_h = video.height;
    // Without both dimensions the aspect stays as new_sh_video_vid() left it.
    if (video.width && video.height) sh.aspect = float(video.width) / float(video.height);
    sh.fps = video.fps;
    sh.frametime = 1 / sh.fps;
    sh.i_bps = int(track.bitrate / 8);
}

void announce_audio(demuxer_t& demuxer, real_track& track) {
    // The rate of the track, in bits, takes precedence over that of the audio header, which stays
    // when the track tells 0. It has to be settled before describe() passes it on.
    if (track.bitrate) track.audio->byte_rate = track.bitrate / 8;
    track.audio->describe(*new_sh_audio_aid(&demuxer, track.number, track.number, nullptr));
    mp_msg(MSGT_DEMUX, MSGL_INFO, "[%s] Audio stream found, -aid %d\n", "real", track.number);
    // Whether `rows` exists decides from here on how packets are queued and where reading may
    // begin.
    if (const auto layout = track.audio->layout()) track.rows.emplace(*layout);
}

// The one asked for; else the first, or the best of several encodings. `listed`: the file claims to have this kind.
template <class Headers>
void select_track(const real_demux_state_t& state, demux_stream_t* ds, const Headers& headers, bool video,
                  bool listed) {
    const char *kind = video ? "video" : "audio", *result = video ? "video" : "sound";
    const real_track* chosen = nullptr;
    for (const auto& [number, track] : state.tracks) {
        // A slot in `headers` is filled only for tracks announced as this kind, which sorts out
        // the others. An id of -1 leaves the choice open; -2 matches no track, as numbers aren't
        // negative.
        if (!headers[size_t(number)] || (ds->id != -1 && ds->id != number)) continue;
        // Tracks come in order of number. Among multirate ones with 20000, 44100 and 44100 bits
        // the second wins, since an equal rate doesn't replace it.
        if (!chosen || (state.multirate && track.bitrate > chosen->bitrate)) chosen = &track;
    }
    if (state.multirate && ds->id == -1 && chosen)
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "Multirate autoselected %s id %d with bitrate %u\n", kind, chosen->number,
               chosen->bitrate);
    else if (state.multirate && ds->id >= MAX_A_STREAMS)
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Invalid %s stream %d. No %s will be played.\n", kind, ds->id, result);
    else if (state.multirate && ds->id >= 0 && !chosen)
        mp_msg(MSGT_DEMUX, MSGL_ERR, "%s stream %d not found. No %s will be played.\n", video ? "Video" : "Audio",
               ds->id, result);
    else if (ds->id == -1 && chosen)
        mp_msg(MSGT_DEMUX, MSGL_V, "Auto-selected RM %s ID = %d\n", kind, chosen->number);
    else if (ds->id == -1 && listed)
        mp_msg(MSGT_DEMUXER, MSGL_INFO,
               video ? "RM: No video stream found.\n" : "RM: No audio stream found -> no sound.\n");
    // With -2 and no stream header, track_of() finds nothing, and this kind isn't read.
    ds->id = chosen ? chosen->number : -2;
    ds->sh = chosen ? headers[size_t(chosen->number)] : nullptr;
    if (ds->sh) ds->sh->default_track = true;
}

void report_selected(const real_track* picture, const real_track* sound) {
    if (picture) {
        const real_video_header& video = *picture->video;
        byte_reader extra(video.extra);
        const uint32_t first = extra.le32(), second = extra.le32();
        mp_msg(MSGT_DEMUX, MSGL_V, "VIDEO:  %.4s [%08X,%08X]  %dx%d  (aspect %4.2f)  %4.2f fps\n",
               reinterpret_cast<const char*>(&video.codec), second, first, video.width, video.height,
               double(video.width) / std::max(video.height, 1), video.fps);
    }
    if (sound)
        mp_msg(MSGT_DEMUX, MSGL_V, "AUDIO:  %.4s [%08X]\n", reinterpret_cast<const char*>(&sound->audio->codec),
               sound->audio->codec);
}

}  // namespace

bool read_real_header(demuxer_t& demuxer, real_demux_state_t& state) {
    header_scan scan{demuxer, state};
    const bool has_data = scan.read_chunks();
    demuxer.movi_start = state.window.tell();
    // In a multirate file a track without an offset can't be found. It has to go before the check
    // for an empty list.
    if (state.multirate) std::erase_if(state.tracks, [&](auto& row) { return !scan.data_offsets.contains(row.first); });
    // demux_decline() has the last word: when it returns false, the file is opened with the tracks
    // that are there.
    if ((!has_data || !scan.all_known || state.tracks.empty()) && demux_decline(demuxer, "unknown streams"))
        return false;
    const auto pictures = std::ranges::count_if(state.tracks, [](auto& row) { return bool(row.second.video); });
    // One picture with two sounds makes 3 - 1 = 2 tracks that aren't pictures, hence a choice. A
    // single pair can be read straight through, but a choice calls for a seekable file.
    const bool has_choice = state.multirate || pictures > 1 || std::ssize(state.tracks) - pictures > 1;
    if (has_choice && !is_seekable_file(demuxer.stream) && demux_decline(demuxer, "no way to its parts")) return false;

    demuxer.duration = (scan.longest_track ? scan.longest_track : scan.file_length) * 0.001;
    for (auto& [number, track] : state.tracks) {
        // Recorded offsets point to the head of a data chunk, so 18 bytes are added: 4096 gives
        // 4114. movi_start already lies behind that head.
        track.first_packet = state.multirate ? scan.data_offsets[number] + REAL_DATA_HEAD_SIZE : demuxer.movi_start;
        track.next = track.first_packet;
        if (track.video)
            announce_video(demuxer, track);
        else
            announce_audio(demuxer, track);
    }
    select_track(state, demuxer.video, demuxer.v_streams, true, scan.lists_video);
    select_track(state, demuxer.audio, demuxer.a_streams, false, scan.lists_audio);
    if (state.multirate)
        mp_msg(MSGT_DEMUX, MSGL_V, "Selected video id %d audio id %d\n", demuxer.video->id, demuxer.audio->id);
    report_selected(state.track_of(demuxer.video), state.track_of(demuxer.audio));
    return true;
}
