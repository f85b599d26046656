// The chunks around the film: headers, tags and the old index.
#include <algorithm>
#include <cinttypes>

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/demux/avi/avi.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/demux/riff/riff_tracks.h"

namespace {

constexpr uint32_t LARGEST_RECORD = 16 << 20, LONGEST_TAG = 250;
constexpr double LATEST_START = 3600;  // seconds; more is rubbish in a field that most players ignore

constexpr struct {
    uint32_t id;
    const char* name;
    const char* usual_name = nullptr;  // by which the player asks for it
} info_tags[] = {
    {fourcc("IARL"), "Archival Location"},
    {fourcc("IART"), "Artist"},
    {fourcc("ICMS"), "Commissioned"},
    {fourcc("ICMT"), "Comments", "Comment"},
    {fourcc("ICOP"), "Copyright"},
    {fourcc("ICRD"), "Creation Date", "Date"},
    {fourcc("ICRP"), "Cropped"},
    {fourcc("IDIM"), "Dimensions"},
    {fourcc("IDPI"), "Dots Per Inch"},
    {fourcc("IENG"), "Engineer"},
    {fourcc("IGNR"), "Genre"},
    {fourcc("IKEY"), "Keywords"},
    {fourcc("ILGT"), "Lightness"},
    {fourcc("IMED"), "Medium"},
    {fourcc("INAM"), "Title"},
    {fourcc("IPLT"), "Palette Setting"},
    {fourcc("IPRD"), "Product", "Album"},
    {fourcc("IPRT"), "Track"},
    {fourcc("ISBJ"), "Subject"},
    {fourcc("ISFT"), "Software"},
    {fourcc("ISHP"), "Sharpness"},
    {fourcc("ISRC"), "Source"},
    {fourcc("ISRF"), "Source Form"},
    {fourcc("ISMP"), "Time Code"},
    {fourcc("IDIT"), "Digitization Time"},
    {fourcc("ITCH"), "Technician"},
};

// As much of it as there is; zeros for the rest.
template <class Record>
Record take_record(byte_reader& bytes) {
    // The bytes are laid straight over the struct, so Record must be plain and packed as in the
    // file. The reader moves on past them, which lets read_properties take its fields one after
    // another.
    Record record{};
    std::ranges::copy(bytes.bytes(std::min(bytes.left(), sizeof record)), reinterpret_cast<uint8_t*>(&record));
    return record;
}

// What a tick of the sound's clock is. Writers disagree with themselves about it.
void choose_sound_units(avi_track& track) {
    // At most one of sample_size and block_size gets set here. The first makes bytes the units;
    // the second makes a chunk count as its length divided by the block, rounded up. With both
    // left at 0 a chunk is one tick, as units_of shows.
    const WAVEFORMATEX& wf = *track.audio->wf;
    const uint32_t stated = track.header.dwSampleSize, block = wf.nBlockAlign;
    const bool mp3_frame = block == 576 || block == 1152, aac_frame = block == 1024 || block == 4096;
    // Here the size fields hold the samples of a frame, not bytes. Such a track ends in the last
    // branch: with a block of 1152, an MP3 frame of 417 bytes is rounded up to one tick.
    const bool frame_as_size =
        stated == block && ((track.audio->format == 0x55 && mp3_frame) || (wf.wFormatTag == 0xFF && aac_frame));
    // Some writers state the size of a decoded sample for DTS and E-AC-3.
    const bool is_coded = track.audio->format > 7, is_decoded_size = block == wf.nChannels * wf.wBitsPerSample / 8;
    // The rate counts bytes here: at a dwRate of 16000, 32000 bytes last 2 s. Taking the block of
    // 1152 as the tick would make the time 1152 times too short.
    if (stated == 1 && track.header.dwScale == 1 && mp3_frame) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "AVI: Working around CBR-MP3 nBlockAlign header bug!\n");
        track.sample_size = 1;
    } else if (stated && !frame_as_size) {
        // The block goes before the stated size. With a block of 4, a scale of 1 and a rate of
        // 44100, 176400 bytes are 44100 ticks, or one second.
        track.sample_size = block ? block : stated;
    } else if (wf.wFormatTag == 1 && !block) {
        track.block_size = std::max(wf.wBitsPerSample / 8 * wf.nChannels, 1);
    } else if (is_coded && is_decoded_size) {
        // The comparison gives the block size itself: 1 makes a byte a tick when the rate equals
        // the bytes per second, and 0 makes the whole chunk one.
        track.block_size = track.header.dwScale == 1 && track.header.dwRate == wf.nAvgBytesPerSec;  // bytes, or frames
    } else if (block > 4 || track.header.dwScale == 1) {  // no coded frame is smaller
        track.block_size = block;
    }
}

// `next_` is where the walk goes on. It is moved past a chunk before the body is read, so a
// handler may read as little as it likes, and may correct `next_` when the stated size is wrong.
// The stream's own position after a handler doesn't matter.
class header_reader {
  public:
    header_reader(demuxer_t& demuxer, avi_priv_t& priv, int mode)
        : demuxer_(demuxer), stream_(demuxer.stream), priv_(priv), layout_{mode} {}
    avi_layout read();

  private:
    bool read_list(uint32_t size);
    void enter_segment();
    void pass_chunk(uint32_t id, uint32_t size);
    void read_chunk(uint32_t id, uint32_t size);
    void read_stream_header(byte_reader body);
    void read_format(byte_reader body, avi_track& track);
    void read_properties(byte_reader body, avi_track& track);
    void read_super_index(byte_reader body);
    void read_old_index(uint32_t size);
    void read_tag(uint32_t id, uint32_t size);
    bool wants_index() const { return layout_.mode == -1 || layout_.mode == 1; }

    demuxer_t& demuxer_;
    stream_t* stream_;
    avi_priv_t& priv_;
    avi_layout layout_;
    MainAVIHeader avih_{};
    int64_t next_ = 0, list_end_ = 0;  // the walk is flat: only the innermost list's end is known
};

avi_layout header_reader::read() {
    // A movi_start of 0 means that the film hasn't been met. Later steps test it: records count
    // only before the film, "idx1" only behind its start.
    demuxer_.movi_start = demuxer_.movi_end = 0;
    for (next_ = stream_tell(stream_); may_wait();) {
        if (stream_->end_pos > 0 && next_ > stream_->end_pos - AVI_CHUNK_HEADER) break;
        if (!go_to_avi_position(stream_, next_)) break;
        const uint32_t id = stream_read_dword_le(stream_), size = stream_read_dword_le(stream_);
        if (stream_eof(stream_) || (!id && demuxer_.movi_start)) break;  // room that a download hasn't filled
        // This compares the chunk's own start, so it has to come before `next_` moves. With
        // `list_end_` at 0 chunks are no longer cut to a list.
        if (next_ >= list_end_) list_end_ = 0;
        next_ += AVI_CHUNK_HEADER;
        if (id == fourcc("LIST")) {
            if (!read_list(size)) break;
        } else if (id == fourcc("RIFF")) {
            enter_segment();
        } else {
            pass_chunk(id, size);
        }
    }
    return std::move(layout_);
}

void header_reader::enter_segment() {
    mp_msg(MSGT_HEADER, MSGL_V, "Additional RIFF header...\n");
    if (stream_read_dword_le(stream_) == fourcc("AVIX"))
        layout_.has_segments = true;
    else
        mp_msg(MSGT_HEADER, MSGL_WARN, "** Warning: this is no extended AVI header..\n");
    list_end_ = 0;
    // Just the type is passed over, so the segment's lists come up in the same walk as those of
    // the first RIFF.
    next_ += 4;
}

// Reads as much of it as its list holds.
void header_reader::pass_chunk(uint32_t id, uint32_t size) {
    mp_msg(MSGT_HEADER, MSGL_DBG2, "CHUNK %.4s  len=%u\n", fourcc_letters(id), size);
    // Example: a list ends at 1000, a body begins at 960 and states 100 bytes. Then 40 are held,
    // and `next_` comes to 1060 and is drawn back to 1000 at the end. The lower bound of 0 is for
    // a list that ends within the chunk's own header.
    const auto held = uint32_t(list_end_ ? std::clamp<int64_t>(list_end_ - next_, 0, size) : size);
    if (held < size)
        mp_msg(MSGT_HEADER, MSGL_V, "Broken chunk?  chunksize=%d  (id=%.4s)\n", int(size), fourcc_letters(id));
    // Chunks are padded to an even length. This must precede read_chunk, since read_tag may take
    // part of the step back.
    next_ += int64_t(size) + size % 2;
    read_chunk(id, held);
    const int64_t position = stream_tell(stream_);
    mp_msg(MSGT_HEADER, MSGL_DBG2,
           "list_end=0x%" PRIX64 "  pos=0x%" PRIX64 "  chunksize=0x%" PRIX64 "  next=0x%" PRIX64 "\n", list_end_,
           position, next_ - position, next_);
    if (list_end_) next_ = std::min(next_, list_end_);
}

// False when there is no going on behind it.
bool header_reader::read_list(uint32_t size) {
    const uint32_t type = stream_read_dword_le(stream_);
    mp_msg(MSGT_HEADER, MSGL_DBG2, "LIST %.4s  len=%u\n", fourcc_letters(type), size);
    list_end_ = size < 4 ? 0 : next_ + size + size % 2;
    const int64_t end = next_ + size;
    // The walk steps into the list, past its type, so the chunks inside are the next that read()
    // meets.
    next_ += 4;
    if (size < 4) mp_msg(MSGT_HEADER, MSGL_WARN, "** empty list?!\n");
    mp_msg(MSGT_HEADER, MSGL_V, "list_end=0x%X\n", unsigned(list_end_));
    if (type != fourcc("movi")) return true;

    if (!demuxer_.movi_start) demuxer_.movi_start = next_;
    // With such a size there is no telling where the film ends, so what follows can't be found and
    // the walk stops here. It also stops when no index is wanted, and tags behind the film then
    // stay unread.
    const bool open_ended = size <= 4 || size == UINT32_MAX;
    layout_.stated_end = open_ended ? 0 : end;
    demuxer_.movi_end = stream_->end_pos;  // unless an index follows
    demuxer_.ends_with_file = true;
    mp_msg(MSGT_HEADER, MSGL_V, "Found movie at 0x%X - 0x%X\n", unsigned(demuxer_.movi_start), unsigned(end));
    next_ = list_end_;
    return !open_ended && wants_index();
}

void header_reader::read_chunk(uint32_t id, uint32_t size) {
    constexpr uint32_t records[] = {fourcc("avih"), fourcc("strh"), fourcc("strf"), fourcc("strn"),
                                    fourcc("vprp"), fourcc("dmlh"), fourcc("indx")};
    // The old index goes straight from the stream into the rows, so LARGEST_RECORD doesn't limit
    // it.
    if (id == fourcc("idx1")) return read_old_index(size);
    if (std::ranges::find(records, id) == std::end(records)) return read_tag(id, size);
    const auto bytes = read_block(stream_, size, LARGEST_RECORD);
    // Tags have branched off above, so they still count behind the film, while records there would
    // alter tracks that are already set up.
    if (!bytes || demuxer_.movi_start) return;
    byte_reader body(*bytes);
    if (id == fourcc("avih")) {
        avih_ = take_record<MainAVIHeader>(body);
        if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_avih(avih_, MSGL_V);
    } else if (id == fourcc("dmlh")) {
        mp_msg(MSGT_HEADER, MSGL_V, "AVI: dmlh found (size=%d) (total_frames=%d)\n", int(size), int(body.le32()));
    } else if (id == fourcc("strh")) {
        read_stream_header(body);
    } else if (id == fourcc("indx")) {
        read_super_index(body);
    } else if (!priv_.tracks.empty()) {
        // These records belong to the latest "strh". The first format decides what the track is,
        // and a shape or a name that comes before it finds no video, sound or subtitle to go to
        // and is dropped.
        avi_track& track = priv_.tracks.back();
        if (id == fourcc("strf") && !track.is_known()) read_format(body, track);
        if (id == fourcc("vprp") && track.video) read_properties(body, track);
        if (id == fourcc("strn") && track.audio) track.audio->name = to_utf8(body.text(std::min(size, LONGEST_TAG)));
        if (id == fourcc("strn") && track.subtitles)
            track.subtitles->name = to_utf8(body.text(std::min(size, LONGEST_TAG)));
    }
}

void header_reader::read_stream_header(byte_reader body) {
    if (priv_.tracks.size() == AVI_MOST_STREAMS) return;
    // A track is added whatever its kind, because its place in the vector is the stream number
    // that chunk ids refer to.
    avi_track& track = priv_.tracks.emplace_back();
    AVIStreamHeader& header = track.header = take_record<AVIStreamHeader>(body);
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_strh(header, MSGL_V);
    constexpr double SLOWEST = 1e-4, FASTEST = 1e5;  // frames a second; others are damage, or were never filled in
    // Multiplying instead of dividing lets a scale of 0 through without harm: no rate is then both
    // above 0 and at most 0, so it counts as not sensible.
    const bool is_sensible = header.dwRate > SLOWEST * header.dwScale && header.dwRate <= FASTEST * header.dwScale;
    if (header.fccType == fourcc("vids") && !is_sensible) {
        // Microseconds per frame over a million: 40,000 gives 25 frames a second, which also
        // serves when "avih" told nothing.
        header.dwScale = avih_.dwMicroSecPerFrame ? avih_.dwMicroSecPerFrame : 40'000;
        header.dwRate = 1'000'000;
    }
    // Other kinds keep odd clocks, but zeros must go before time_at below divides by the rate. A
    // start of 100,000 ticks at 25 a second would be 4000 s, beyond LATEST_START, and becomes 0.
    if (!header.dwRate) header.dwRate = 1;
    if (!header.dwScale) header.dwScale = 1;
    if (track.time_at(0) > LATEST_START) header.dwStart = 0;
}

void header_reader::read_format(byte_reader body, avi_track& track) {
    if (track.header.fccType == fourcc("vids")) {
        sh_video_t& sh = track.video.emplace();
        mp_msg(MSGT_HEADER, MSGL_V, "Found 'bih', %zu bytes of %zu\n", body.left(), sizeof(BITMAPINFOHEADER));
        read_bitmap_format(body, sh);
        report_avi_key_frame_rule(sh);
        sh.video = track.header;
        sh.fps = float(double(track.header.dwRate) / track.header.dwScale);
        // These subtitles come as a video stream, so their format is known only after it was read
        // as a picture's. It is copied before the reset, for `sh` refers into what the reset
        // destroys.
        if (sh.format != fourcc("DXSB") && sh.format != fourcc("DXSA")) return;
        track.subtitles = {sh.format};
        track.video.reset();
    } else if (track.header.fccType == fourcc("auds")) {
        sh_audio_t& sh = track.audio.emplace();
        mp_msg(MSGT_HEADER, MSGL_V, "Found 'wf', %zu bytes of %zu\n", body.left(), sizeof(WAVEFORMATEX));
        read_wave_format(body, sh);
        sh.audio = track.header;
        // The format field says PCM while the handler names another codec. This must be settled
        // before choose_sound_units, which asks whether the format is a coded one.
        if (sh.format == 1 && track.header.fccHandler == fourcc("Axan")) {
            sh.format = fourcc("Axan");
            sh.av_codec = mp_tag2codec_id(sh.format, true);
        }
        choose_sound_units(track);
        track.ogg = init_avi_with_ogg(sh);
    }
}

void header_reader::read_properties(byte_reader body, avi_track& track) {
    const auto properties = take_record<VideoPropHeader>(body);
    // Width and height share one number: 0x00100009 is 16:9. A height of 0 leaves the aspect as it
    // was.
    const uint32_t width = properties.dwFrameAspectRatio >> 16, height = properties.dwFrameAspectRatio & 0xFFFF;
    if (height) track.video->aspect = float(width) / float(height);
    if (!mp_msg_test(MSGT_HEADER, MSGL_V)) return;
    std::vector<VideoFieldDesc> fields(body.capped_count(properties.nbFieldPerFrame, sizeof(VideoFieldDesc)));
    for (VideoFieldDesc& field : fields) field = take_record<VideoFieldDesc>(body);
    print_vprp(properties, fields, MSGL_V);
}

void header_reader::read_super_index(byte_reader body) {
    // The braces fix the order of the reads, which is that of the fields in the file.
    const avisuperindex_chunk header{fourcc("indx"), uint32_t(body.left()), body.le16(), body.u8(),
                                     body.u8(),      body.le32(),           body.le32(), {}};
    body.skip(sizeof header.dwReserved);
    if (!wants_index() || !body.left()) return;
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_avisuperindex_chunk(header, MSGL_V);
    if (header.wLongsPerEntry != 4)
        mp_msg(MSGT_HEADER, MSGL_WARN, "Broken super index chunk size: %u\n", header.wLongsPerEntry);
    // A row takes 16 bytes, and no more rows are made than the body holds, so a damaged count
    // can't ask for a huge vector. Of a row only the position is kept; size and duration are read
    // to get past them.
    auto& places = layout_.super_indexes.emplace_back(body.capped_count(header.nEntriesInUse, 16));
    if (places.size() < header.nEntriesInUse) mp_msg(MSGT_HEADER, MSGL_WARN, "Broken super index chunk\n");
    for (size_t i = 0; i < places.size(); i++) {
        places[i] = body.le64();
        const uint32_t size = body.le32(), duration = body.le32();
        mp_msg(MSGT_HEADER, MSGL_V, "ODML (%.4s): [%zu] 0x%016" PRIx64 " 0x%04x %u\n", fourcc_letters(header.dwChunkId),
               i, places[i], size, duration);
    }
}

void header_reader::read_old_index(uint32_t size) {
    const int64_t position = stream_tell(stream_);
    if (!wants_index() || !demuxer_.movi_start) return;
    // The film ends where the header of this chunk begins, which replaces the end of the file that
    // read_list had put there.
    demuxer_.movi_end = position - AVI_CHUNK_HEADER;
    demuxer_.ends_with_file = false;
    const int64_t held = std::min<int64_t>({size, stream_->end_pos - position, MAX_PACKET_SIZE});
    priv_.index.resize(size_t(held) / sizeof(AVIINDEXENTRY));
    mp_msg(MSGT_HEADER, MSGL_V, "Reading INDEX block, %d chunks for %d frames (fpos=%lld).\n", int(priv_.index.size()),
           int(avih_.dwTotalFrames), static_cast<long long>(position));
    const int got = stream_read(stream_, priv_.index.data(), int(priv_.index.size() * sizeof(AVIINDEXENTRY)));
    // A short read leaves rows that were never filled, and perhaps part of one; only those that
    // came in whole are kept.
    priv_.index.resize(size_t(got) / sizeof(AVIINDEXENTRY));
    // AVIIF_LIST and AVIIF_KEYFRAME lie in the lower sixteen bits, so they survive this.
    for (AVIINDEXENTRY& row : priv_.index) row.dwFlags &= 0xFFFF;
}

void header_reader::read_tag(uint32_t id, uint32_t size) {
    const auto tag = std::ranges::find(info_tags, id, [](const auto& row) { return row.id; });
    if (tag == std::end(info_tags)) return;
    mp_msg(MSGT_HEADER, MSGL_V, "hdr=%s  size=%u\n", tag->name, size);
    // One byte more than is ever read, and all zeros, so the text is terminated even at full
    // length.
    char text[LONGEST_TAG + 1] = {};
    const int length = stream_read(stream_, text, int(std::min(size, LONGEST_TAG)));
    // For a size of 3 pass_chunk moved on by 4 with the padding. Taking 3 back leaves `next_` one
    // byte into the body, right behind the single byte written, where the next chunk begins. The
    // tag itself is dropped.
    if (size == 3 && length == 3 && text[2]) {  // no text ends so: some writers state 3 and write one byte
        next_ -= 3;
        return;
    }
    mp_msg(MSGT_HEADER, MSGL_V, "%-10s: %s\n", tag->name, text);
    if (!*text) return;
    demux_info_add(&demuxer_, tag->name, text);
    if (tag->usual_name) demux_info_add(&demuxer_, tag->usual_name, text);
}

}  // namespace

// The walk starts where the stream stands, and a reader serves for one walk, since read() moves
// the layout out of it.
avi_layout read_avi_header(demuxer_t& demuxer, avi_priv_t& priv, int mode) {
    return header_reader(demuxer, priv, mode).read();
}
