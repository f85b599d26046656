// Recordings of TiVo video recorders: chunks of 128 KiB, each a table of records and their data. They come as one
// file, or as the members of a tar archive (tmf). Positions count the bytes of the chunks.
#include "engine/demux/mpeg/tivo.h"

#include <cstring>
#include <deque>
#include <utility>

#include "engine/base/abort_flag.h"
#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/mpeg/multiplex.h"

using namespace mpeg;

namespace {

// A part is 512 MiB, or 4096 chunks. find_size() looks for a header at the start of the last one.
constexpr int64_t CHUNK = 0x20000, PART = 0x20000000;
constexpr uint32_t PART_HEADER = 0xF5467ABD;
// The number of records is a single byte, so a table has at most 4 + 255 * 16 = 4084 bytes.
constexpr size_t RECORD = 16, LARGEST_TABLE = 4 + 255 * RECORD, AUDIO_BUFFER = 16384, MOST_PARTS = 16;
constexpr int TAR_BLOCK = 512;

enum record_type { CAPTION = 0x01, XDS = 0x02, AUDIO = 0xC0, VIDEO = 0xE0 };
enum record_subtype { MORE_AUDIO = 2, MPEG_AUDIO = 3, PLAIN_AUDIO = 4, VIDEO_HEADER = 6, AC3_AUDIO = 9 };

// The table gives no offsets. read_table() finds them by adding up the sizes of the records
// before.
struct record {
    int type, subtype;
    uint32_t value;     // the size, or the two bytes of captions
    size_t offset = 0;  // of its data in the chunk
};

bool is_part_header(byte_span chunk) {
    return byte_reader(chunk).be32() == PART_HEADER;
}

// The usable records of a chunk that begins so; none when most are nonsense.
std::deque<record> read_table(byte_span chunk) {
    std::deque<record> records;
    byte_reader table(chunk);
    const size_t count = table.be32() >> 24;
    // The data begins right behind the table: with 3 records at 4 + 48 = 52, and after a first one
    // of 1000 bytes the second has its data at 1052.
    size_t offset = 4 + count * RECORD, bad_sizes = 0, bad_types = 0;
    const bool traces = mp_msg_test(MSGT_DEMUX, MSGL_DBG3);
    for (size_t i = 0; i < count; i++) {
        byte_reader row = table.sub(RECORD);
        const uint32_t head = row.be24();
        // The low 4 bits of the head are the subtype and the other 20 the value, and the type
        // follows in its own byte. 00 3E 86 E0 is a value of 1000, subtype 6 and type VIDEO.
        const record next{row.u8(), int(head & 15), head >> 4, offset};
        const bool text = next.type == CAPTION || next.type == XDS, played = next.type == AUDIO || next.type == VIDEO;
        // The limit is CHUNK and not the size of the span, because recognise() passes only the
        // beginning of a chunk. Captions carry their two bytes in the value itself and take up no
        // data.
        const bool has_data = !text && next.value && offset + next.value <= CHUNK;
        // Records of unknown types count here too, as their data lies between that of the others.
        // A size that would leave the chunk doesn't move the offset.
        if (has_data) offset += next.value;
        if (traces) mp_msg(MSGT_DEMUX, MSGL_DBG3, "ty:Record Type %x/%x %u\n", next.subtype, next.type, next.value);
        if (text || (played && has_data)) {
            records.push_back(next);
        } else if (played) {
            bad_sizes++;
        } else if (next.type != 3 && next.type != 5 && (next.type || next.value)) {
            if (traces) mp_msg(MSGT_DEMUX, MSGL_DBG3, "ty:Invalid Type %x\n", next.type);
            bad_types++;
        }
    }
    if (bad_sizes || bad_types)
        mp_msg(MSGT_DEMUX, MSGL_DBG3, "ty:Error Check - Records %zu, Parsed %zu, Errors %zu + %zu\n", count, count,
               bad_sizes, bad_types);
    // Each kind of error is held against half the count by itself: of 10 records 5 bad sizes are
    // tolerated, and 6 discard the whole table.
    if (std::max(bad_sizes, bad_types) > count / 2) records.clear();
    return records;
}

// Finds the start code with this last byte, at or behind `from`. A result of bytes.size() means
// that there is none, and callers compare with that.
size_t find_packet(byte_span bytes, int stream_id, size_t from = 0) {
    size_t at = find_start_code(bytes, from);
    while (at < bytes.size() && bytes[at + 3] != stream_id) at = find_start_code(bytes, at + 3);
    return at;
}

struct tmf_part_t {
    int64_t offset, chunks;
};

// recognise() has to come first, as it settles the parts and the size. After that next_piece()
// does one small step per call: it loads a chunk, or uses up one record, or cuts one packet out of
// the audio buffer. Pieces point into payload_, audio or chunk memory of this object, so they must
// be used before the next call.
class tivo_reader : public multiplex {
  public:
    using multiplex::multiplex;
    bool recognise();

  private:
    found next_piece(piece& next) override;
    void jump(int64_t position) override;
    int64_t tell() const override { return position_; }
    int own_control(int command, void*) override {
        if (command == DEMUXER_CTRL_RESYNC) tivo_captions.clear();
        // The captions are found while frames are read one by one, which those with true times are not.
        return command == DEMUXER_CTRL_CORRECT_PTS ? DEMUXER_CTRL_DONTKNOW : DEMUXER_CTRL_NOTIMPL;
    }

    void list_parts();
    void find_size();
    byte_span read_chunk(int64_t number, size_t size = CHUNK);
    bool take_video(const record& record, byte_span data, piece& next);
    bool take_audio(const record& record, byte_span data, piece& next);
    bool take_audio_packet(piece& next);

    // Chunks are numbered through all parts as if these were one file, and read_chunk() translates
    // the number.
    std::vector<tmf_part_t> parts_;  // empty for a plain file
    int64_t position_ = 0;           // of the next chunk
    int64_t stated_size_ = 0;        // behind it is what older recordings have left
    // A view into the buffer of window_, which the next peek or jump there invalidates. The
    // offsets in records_ refer to it, so another chunk is read only when they are used up.
    byte_span chunk_;
    std::deque<record> records_;
    std::vector<uint8_t> payload_;            // of the last piece, where it isn't in the chunk
    std::vector<uint8_t> captions_;           // that wait for the next picture
    pes_header video_header_, audio_header_;  // whose times wait for their data
    // Set by the first audio record that tells the codec, and kept across jumps.
    track* audio_ = nullptr;
    bool satellite_ = false;  // its sound is cut anywhere, and has to be put together
    std::vector<uint8_t> audio_buffer_;
};

void tivo_reader::list_parts() {
    const int64_t end = demuxer_.stream->end_pos;
    mp_msg(MSGT_DEMUX, MSGL_DBG3, "Dumping tar contents\n");
    for (int64_t at = 0; may_wait();) {
        window_.jump(at);
        byte_reader header(window_.peek(TAR_BLOCK));
        // A jump that the stream can't do leaves the window elsewhere, which the comparison with
        // `at` detects.
        if (header.left() < TAR_BLOCK || window_.tell() != at) return mp_msg(MSGT_DEMUX, MSGL_DBG3, "Read bad\n");
        const std::string name = header.text(100);
        // In a tar header the size stands at byte 124, behind the name of 100 bytes and 24 others.
        // It is in octal: 00000400000 is 131072, one chunk.
        header.skip(24);
        const std::string digits = header.text(11);
        const int64_t size = strtoll(digits.c_str(), nullptr, 8);
        mp_msg(MSGT_DEMUX, MSGL_DBG3, "name %-20.20s size %-12.12s %d\n", name.c_str(), digits.c_str(), int(size));
        at += TAR_BLOCK;
        if (name.empty() || size < 0) break;
        // The archive may be cut off. Then only what is there counts, and the loop ends below
        // because nothing can follow. Without a known end the stated size is believed.
        const int64_t there = end > 0 ? std::min(size, end - at) : size;
        if (name.ends_with(".ty")) {
            if (parts_.size() == MOST_PARTS) return mp_msg(MSGT_DEMUX, MSGL_ERR, "ty:tmf too big\n");
            mp_msg(MSGT_DEMUX, MSGL_DBG3,
                   "tmf_filetoparts(): index %zu, chunks %d\ntmf_filetoparts(): size %lld\n"
                   "tmf_filetoparts(): startOffset %lld\n",
                   parts_.size(), int(there / CHUNK), static_cast<long long>(there), static_cast<long long>(at));
            // Only whole chunks count; a remainder at the end of a member is left out.
            parts_.push_back({at, there / CHUNK});
        }
        if (there < size) break;
        // Members are padded to whole blocks, so 1000 bytes take up 1024.
        at += (size + TAR_BLOCK - 1) / TAR_BLOCK * TAR_BLOCK;
    }
}

// Its first bytes; none behind the end.
byte_span tivo_reader::read_chunk(int64_t number, size_t size) {
    auto part = parts_.begin();
    // Takes off the chunks of the parts before. With parts of 10 and 5 chunks, number 12 becomes
    // number 2 of the second part.
    for (; part != parts_.end() && number >= part->chunks; part++) number -= part->chunks;
    if (!parts_.empty() && part == parts_.end()) return {};
    const int64_t place = (parts_.empty() ? 0 : part->offset) + number * CHUNK;
    window_.jump(place);
    const byte_span bytes = window_.peek(size);
    if (!parts_.empty() && bytes.size() < size) mp_msg(MSGT_DEMUX, MSGL_ERR, "Read past EOF()\n");
    // All or nothing: a chunk cut short by the end counts as none. The window may hold more than
    // was asked for, hence first().
    return bytes.size() >= size && window_.tell() == place ? bytes.first(size) : byte_span();
}

void tivo_reader::find_size() {
    demuxer_.movi_start = 0;
    if (!parts_.empty()) demuxer_.movi_end = 0;
    for (const tmf_part_t& part : parts_) demuxer_.movi_end += part.chunks * CHUNK;
    // The header of the last part lies far ahead, and reading has to come back from there to the
    // start.
    if (demuxer_.movi_end <= 0 || !(demuxer_.stream->flags & MP_STREAM_SEEK_BW)) return;
    // The 1 is taken off so that a recording of exactly two parts, 0x40000000 bytes, gives
    // 0x20000000 and not a part that begins at its end.
    const int64_t last_part = (demuxer_.movi_end - 1) / PART * PART;
    mp_msg(MSGT_DEMUX, MSGL_DBG3, "ty:ty/ty+Number Parts %d\n", int(last_part / PART));
    const byte_span header = read_chunk(last_part / CHUNK, 15);
    if (!is_part_header(header)) return;
    const int64_t chunks = int64_t(byte_reader(header.subspan(12)).be24()) - 4;
    if (chunks <= 0) return;
    stated_size_ = last_part + (chunks + 1) * CHUNK;  // with the header
    mp_msg(MSGT_DEMUX, MSGL_DBG3, "ty:Header Calc Stream Size %lld\n", static_cast<long long>(stated_size_));
    // The stated size can only shorten the recording. It is also kept by itself, because
    // next_piece() stops there.
    demuxer_.movi_end = std::min(demuxer_.movi_end, stated_size_);
}

bool tivo_reader::recognise() {
    const byte_span head = peek_for_check(window_, demuxer_.stream, LARGEST_TABLE);
    // The comparison covers 12 bytes, the 11 of the name and the zero behind it, so a longer name
    // doesn't match.
    if (head.size() >= TAR_BLOCK && !memcmp(head.data(), "showing.xml", 12)) {
        mp_msg(MSGT_DEMUX, MSGL_DBG3, "ty:Detected a tmf\n");
        list_parts();
        mp_msg(MSGT_DEMUX, MSGL_DBG3, "tmf_filetoparts(): No More Part Files %zu\n", parts_.size());
        if (parts_.empty()) return false;
    } else if (!is_part_header(head) && !demuxer_.forced) {
        // A piece from the middle of a recording has no mark.
        const auto records = read_table(head);
        // It takes a video record, and more than half of the records must be usable: 11 of 20.
        // head[0] is the number of records, and it isn't read for an empty head, since the first
        // condition already holds then.
        if (std::ranges::count(records, VIDEO, &record::type) < 1 || records.size() * 2 <= head[0]) return false;
    }
    find_size();
    return true;
}

void tivo_reader::jump(int64_t position) {
    // Reading can only begin at the table of a chunk, so the position is rounded down. The window
    // isn't moved here, which read_chunk() does. Everything half gathered belongs to the old place
    // and is dropped.
    position_ = position / CHUNK * CHUNK;
    records_.clear();
    captions_.clear();
    audio_buffer_.clear();
    video_header_ = audio_header_ = {};
}

bool tivo_reader::take_video(const record& record, byte_span data, piece& next) {
    const size_t at = find_packet(data, VIDEO);
    byte_span before;
    if (at < data.size()) {
        // Their lengths are not to be trusted.
        payload_.assign(data.begin() + long(at), data.begin() + long(std::min(data.size(), at + PES_LONGEST_HEADER)));
        // A length of 0 leaves the size open. It is written into a copy, so the chunk itself stays
        // as it was.
        if (payload_.size() >= 6) payload_[4] = payload_[5] = 0;
        video_header_ = parse_pes_header(payload_);
        // Only a header that could be parsed is cut out. Otherwise its bytes remain in the data.
        if (video_header_.fault == pes_fault::none) {
            before = data.first(at);
            data = data.subspan(at + size_t(video_header_.size));
        }
    }
    // Such a record gives no piece. Its times wait in video_header_ for the next video record.
    if (record.subtype == VIDEO_HEADER) return false;
    payload_.assign(before.begin(), before.end());
    // Start code 0 begins a picture. The waiting captions are put right before it, and if this
    // record has none they wait on.
    const size_t picture = find_packet(data, 0);
    payload_.insert(payload_.end(), data.begin(), data.begin() + long(picture));
    if (picture < data.size()) {
        payload_.insert(payload_.end(), captions_.begin(), captions_.end());
        payload_.insert(payload_.end(), data.begin() + long(picture), data.end());
        captions_.clear();
    }
    // Taken out and reset, so that the times go to one piece only and not to those after it.
    const pes_header header = std::exchange(video_header_, {});
    next = {.of = &track_at(VIDEO, 0), .bytes = payload_, .pts = header.pts, .dts = header.dts};
    if (!next.of->type) next.of->type = ES_MPEG2;
    return true;
}

// A packet of a satellite recorder is whole when the next has begun.
bool tivo_reader::take_audio_packet(piece& next) {
    // The id is 0x80 for AC-3, whose packets have the stream id 0xBD, and 0 for MPEG audio.
    const int stream_id = audio_->id ? 0xBD : AUDIO;
    const size_t begin = find_packet(audio_buffer_, stream_id);
    const size_t end = find_packet(audio_buffer_, stream_id, begin + 4), size = end - begin;
    // The buffer stays as it is, and more audio records are added to it.
    if (end == audio_buffer_.size()) return false;
    payload_.assign(audio_buffer_.begin() + long(begin), audio_buffer_.begin() + long(end));
    // This also removes what stood before the packet. The start code at `end` stays as the
    // beginning of the next one.
    audio_buffer_.erase(audio_buffer_.begin(), audio_buffer_.begin() + long(end));
    if (size != 1550 && size % 16 != 0 && size % 16 != 11) {
        mp_msg(MSGT_DEMUX, MSGL_DBG3, "ty:Tossing Audio Packet Size %zu\n", size);
        return false;
    }
    const pes_header header = parse_pes_header(payload_);
    // The bytes to cut off follow from the size. The search for the end began 4 bytes on, so a
    // multiple of 16 is at least 16 and the cut never exceeds the packet. An AC-3 packet of 1552
    // bytes with a header of 14 keeps 1536, and its last 2 are dropped.
    byte_span sound = byte_span(payload_).subspan(size % 16 == 11 ? 11 : size == 1550 ? 14 : 16);
    if (audio_->id && size == 1552 && header.size == 14) sound = byte_span(payload_).subspan(14, 1536);  // padded
    if (traces_) mp_msg(MSGT_DEMUX, MSGL_DBG3, "ty:Adding DTiVo Audio Packet Size %zu\n", size);
    next = {.of = audio_, .bytes = sound, .pts = header.pts};
    return true;
}

bool tivo_reader::take_audio(const record& record, byte_span data, piece& next) {
    if (!audio_) {
        if (record.subtype == MORE_AUDIO) return false;  // of which codec?
        audio_ = &track_at(AUDIO, record.subtype == AC3_AUDIO ? 0x80 : 0);
        audio_->type = audio_->id ? ES_AC3 : ES_MPEG_AUDIO;
        mp_msg(MSGT_DEMUX, MSGL_DBG3, audio_->id ? "ty:Setting AC-3 Audio\n" : "ty:Setting MPEG Audio\n");
    }
    const bool has_header = record.subtype == MPEG_AUDIO || record.subtype == AC3_AUDIO;
    // Each header record decides this anew. A lone header is an MPEG one of exactly 16 bytes with
    // its start code at 0, and its sound follows in the next record; with anything else the
    // packets are gathered in audio_buffer_.
    if (has_header) satellite_ = !(record.subtype == MPEG_AUDIO && data.size() == 16 && !find_packet(data, AUDIO));
    if (has_header && !satellite_) {
        audio_header_ = parse_pes_header(data);
    } else if (has_header || (record.subtype == MORE_AUDIO && satellite_)) {
        // What was gathered is given up when no packet could be cut from it in time, and gathering
        // starts again with this record.
        if (audio_buffer_.size() + data.size() >= AUDIO_BUFFER) {
            mp_msg(MSGT_DEMUX, MSGL_ERR, "ty:WARNING - Would have blown my audio buffer\n");
            audio_buffer_.clear();
        }
        audio_buffer_.insert(audio_buffer_.end(), data.begin(), data.end());
    } else if (record.subtype == MORE_AUDIO || record.subtype == PLAIN_AUDIO) {
        if (traces_) mp_msg(MSGT_DEMUX, MSGL_DBG3, "ty:Adding Audio Packet Size %zu\n", data.size());
        // The data is passed on where it lies in the chunk. The time of the last header goes with
        // the first record after it, and later ones have none.
        next = {.of = audio_, .bytes = data, .pts = std::exchange(audio_header_, {}).pts};
        return true;
    }
    return false;
}

multiplex::found tivo_reader::next_piece(piece& next) {
    // Packets that are already complete go first, since one record may finish several and each
    // call returns only one.
    if (audio_ && take_audio_packet(next)) return found::piece;
    if (records_.empty()) {
        mp_msg(MSGT_DEMUX, MSGL_DBG3,
               "ty:ty processing\nty:ty header size %llx\nty:ty which Chunk %d\nty:file end_pos   %llx\n"
               "\nty:wanted current offset %llx\n",
               static_cast<long long>(stated_size_), int(position_ / CHUNK),
               static_cast<long long>(demuxer_.stream->end_pos), static_cast<long long>(position_));
        chunk_ = stated_size_ && position_ >= stated_size_ ? byte_span() : read_chunk(position_ / CHUNK);
        if (chunk_.empty()) {
            // With 4 bytes or fewer there is at most a start code and no sound. More than that
            // means audio_ is set, because only take_audio() fills the buffer.
            if (audio_buffer_.size() <= 4) return found::end;
            const uint8_t stream_id = audio_->id ? 0xBD : AUDIO;
            audio_buffer_.insert(audio_buffer_.end(), {0, 0, 1, stream_id});  // ends the last packet
            const bool taken = take_audio_packet(next);
            // Without this the start code just added would remain. The piece isn't harmed, as its
            // bytes are in payload_.
            audio_buffer_.clear();
            return taken ? found::piece : found::end;
        }
        position_ += CHUNK;
        mp_msg(MSGT_DEMUX, MSGL_DBG3, "\nty:actual current offset %llx\n", static_cast<long long>(window_.tell()));
        mp_msg(MSGT_DEMUX, MSGL_DBG3, is_part_header(chunk_) ? "ty:Skipping PART Header\n" : "ty:ty parsing a chunk\n");
        // The header of a part has no records, so its chunk is passed over and the next call reads
        // the following one.
        if (!is_part_header(chunk_)) records_ = read_table(chunk_);
        return found::nothing_yet;
    }
    const record record = records_.front();
    records_.pop_front();
    if (record.type == CAPTION || record.type == XDS) {
        // The top bit of each byte is parity and is removed: 0x9420 becomes 14 20.
        const uint8_t first = record.value >> 8 & 0x7F, second = record.value & 0x7F;
        if (traces_)
            mp_msg(MSGT_DEMUX, MSGL_DBG3, "ty:%s %04x\n", record.type == XDS ? "XDS" : "CC", first << 8 | second);
        // Each caption becomes 10 bytes of MPEG user data, marked TY, that take_video() puts
        // before a picture. The limit keeps them from piling up when no picture comes.
        if (captions_.size() < CHUNK)
            captions_.insert(captions_.end(), {0, 0, 1, 0xB2, 'T', 'Y', uint8_t(record.type), first, second, 0xFF});
        return found::nothing_yet;
    }
    // This range lies within the chunk, because read_table() keeps only audio and video records
    // whose data fits.
    const byte_span data = chunk_.subspan(record.offset, record.value);
    const bool taken = record.type == VIDEO ? take_video(record, data, next) : take_audio(record, data, next);
    return taken ? found::piece : found::nothing_yet;
}

int ty_check_file(demuxer_t& demuxer) {
    if (multiplex::attach<tivo_reader>(demuxer).recognise()) return DEMUXER_TYPE_MPEG_TY;
    // The reader is removed again when the stream isn't one of these.
    demuxer.priv.reset();
    return 0;
}

void demux_close_ty(demuxer_t& demuxer) {
    if (demuxer.priv) tivo_captions.end();
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_mpeg_ty = multiplex::row({.info = "TiVo demuxer",
                                                                   .name = "tivo",
                                                                   .shortdesc = "TiVo",
                                                                   .comment = "Demux streams from TiVo",
                                                                   .type = DEMUXER_TYPE_MPEG_TY,
                                                                   .check_file = ty_check_file,
                                                                   .open = multiplex::open,
                                                                   .close = demux_close_ty,
                                                                   .frames = video_frames::mpeg12});
