// NSV: frames of one picture and one block of sound each. Now and then a header before one names the codecs.
#include <algorithm>

#include "engine/base/demuxer_type.h"
#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/demux/small_containers/packet_table.h"
#include "engine/demux/small_containers/simple_tracks.h"

namespace {

constexpr uint32_t FILE_HEADER = fourcc("NSVf"), SYNC_HEADER = fourcc("NSVs"), NO_CODEC = fourcc("NONE");
constexpr uint16_t SYNC_WORD = 0xBEEF;
// The sync header is the tag and two codec names of 4 bytes, width and height of 2, a rate code of
// 1 and the sound offset of 2, together 19.
constexpr int SYNC_HEADER_SIZE = 19, LENGTHS_SIZE = 5, AUXILIARY_HEAD_SIZE = 6, FILE_HEADER_SIZE = 28;
constexpr size_t LONG_SEARCH = 256000, SHORT_SEARCH = 2048;
constexpr int64_t LARGEST_WALKED_FILE = 32 << 20;

// Each field is read by its own initializer, and C++ runs these in the order of declaration. The
// declarations must therefore keep the order of the bytes in the file.
struct sync_header {
    uint32_t tag, video, audio;
    int width, height, rate_code;
    double sound_offset;  // seconds by which this frame's sound is later than its picture

    // The last two bytes are signed milliseconds: 0xFF9C is -100, which makes -0.1 seconds.
    explicit sync_header(byte_reader bytes)
        : tag(bytes.le32()),
          video(bytes.le32()),
          audio(bytes.le32()),
          width(bytes.le16()),
          height(bytes.le16()),
          rate_code(bytes.u8()),
          sound_offset(int16_t(bytes.le16()) / 1000.0) {}

    // Codes from 0x80 on are multiples and fractions of the rates of television.
    double fps() const {
        // A code of 0 falls back to 25, so the result can be divided by. From 0x80 on the low two
        // bits pick the rate and the next five the factor: 0x81 is 29.97, 0x85 half of that, 0xC0
        // is 30 and 0xC4 is 60.
        if (rate_code < 0x80) return rate_code ? rate_code : 25;
        constexpr double rates[] = {30, 30000 / 1001.0, 25, 24000 / 1001.0};
        const int factor = rate_code >> 2 & 31;
        return rates[rate_code & 3] * (factor < 16 ? 1.0 / (factor + 1) : factor - 15);
    }
};

// Offset of the first header in these bytes whose codecs have names; their size when there is none.
size_t find_sync_header(std::span<const uint8_t> bytes) {
    // The blank counts as a letter, since names such as "AAC " are padded with it.
    const auto is_letter = [](uint8_t byte) { return byte >= ' ' && byte <= 'z'; };
    for (size_t at = 0; at < bytes.size(); at++) {
        const void* found = memmem(bytes.data() + at, bytes.size() - at, "NSVs", 4);
        if (!found) break;
        at = size_t(static_cast<const uint8_t*>(found) - bytes.data());
        // The tag and both codec names must lie within the bytes. A header cut off by their end
        // isn't found, and a chance "NSVs" in the data is passed by searching on from the next
        // byte.
        if (bytes.size() - at >= 12 && std::ranges::all_of(bytes.subspan(at, 12), is_letter)) return at;
    }
    return bytes.size();
}

// The tag by which our decoders know the sound, whose frames are cut anywhere. 0 for other codecs.
uint32_t sound_format(uint32_t tag) {
    if (tag == fourcc("AAC ") || tag == fourcc("AACP") || tag == fourcc("VLB ")) return fourcc("MP4A");
    return tag == fourcc("MP3 ") ? tag : 0;
}

class nsv_demux_state_t : public packet_table {
  public:
    using packet_table::packet_table;
    bool read_headers();

  private:
    bool read_file_header();
    bool synchronize();
    bool list_more() override;

    AVCodecID picture_codec_ = AV_CODEC_ID_NONE;
    double fps_ = 25;
    // Counts the frames from the first one listed. Time is this number divided by the rate, as
    // frames carry no times of their own.
    int64_t frames_ = 0;
};

// True when it has an index.
bool nsv_demux_state_t::read_file_header() {
    byte_reader header = peek(unlisted_, FILE_HEADER_SIZE);
    if (header.le32() != FILE_HEADER) return false;
    const uint32_t size = header.le32();
    header.skip(4);  // of the file
    const uint32_t milliseconds = header.le32(), text_size = header.le32(), index_room = header.le32(),
                   indexed = header.le32();
    // All bits set stand for an unknown length. The duration then stays as it was, and start() can
    // estimate it.
    if (milliseconds != UINT32_MAX) demuxer_.duration = milliseconds / 1000.0;

    // Name=`value`, with any letter for the quotes.
    byte_reader block = peek(unlisted_ + FILE_HEADER_SIZE, std::min<size_t>(text_size, LONG_SEARCH));
    const std::string text = block.text(block.left());
    // For TITLE=`Night` the sign is at 5, the quote at 6 and the value starts at 7. The character
    // after the sign is whatever closes the value too. If it doesn't come again, the rest of the
    // text is dropped.
    for (size_t at = 0, sign, end; (sign = text.find('=', at)) != text.npos; at = end + 1) {
        if ((end = text.find(text[sign + 1], sign + 2)) == text.npos) break;
        demux_info_add(&demuxer_, std::string(trimmed(std::string_view(text).substr(at, sign - at))),
                       text.substr(sign + 2, end - sign - 2));
    }
    // Moves to the frames behind the header. Without a file header the function has returned
    // above, and unlisted_ still stands at the first bytes.
    unlisted_ += size;
    return index_room && indexed;
}

// Moves unlisted_ to the next sync header, giving up after 4 MiB or at the end of the data. The
// position has moved on even when nothing was found.
bool nsv_demux_state_t::synchronize() {
    for (const int64_t limit = unlisted_ + (4 << 20); unlisted_ < limit;) {
        const auto bytes = peek(unlisted_, SHORT_SEARCH).rest();
        const size_t found = find_sync_header(bytes);
        if (found == bytes.size() && bytes.size() < SHORT_SEARCH) break;
        // Without a find the window advances by 2048 - 19 = 2029 bytes, so a header cut by its
        // edge is seen whole next time. The check above guarantees that the window was full, so
        // the difference is positive.
        unlisted_ += int64_t(found < bytes.size() ? found : found - SYNC_HEADER_SIZE);
        if (found < bytes.size()) return true;
    }
    return false;
}

bool nsv_demux_state_t::read_headers() {
    const stream_t* stream = demuxer_.stream;
    const bool is_soon_walked = is_local_file(stream) && stream->end_pos <= LARGEST_WALKED_FILE;
    // read_file_header() has to stand first in the condition, because it also sets the duration
    // and the texts and steps over the header. Local files up to 32 MiB are kept despite an index,
    // as the table can list them to their end while opening.
    if (read_file_header() && is_seekable_file(stream) && !is_soon_walked && demux_decline(demuxer_, "it has an index"))
        return false;
    if (!synchronize()) return false;
    demuxer_.movi_start = unlisted_;
    // Peeking leaves unlisted_ on this header, so list_more() reads it again as the start of the
    // first frame.
    const byte_reader bytes = peek(unlisted_, SYNC_HEADER_SIZE);
    const sync_header header(bytes);
    mp_msg(MSGT_DEMUX, MSGL_V, "demux_nsv: Header: %.12s\n", reinterpret_cast<const char*>(bytes.rest().data()));
    fps_ = header.fps();
    const bool has_picture = header.video != NO_CODEC, has_sound = header.audio != NO_CODEC;
    if (has_picture) picture_codec_ = mp_tag2codec_id(header.video, false);
    const bool is_foreign = (has_picture && (!picture_codec_ || picture_codec_ == AV_CODEC_ID_RAWVIDEO)) ||
                            (has_sound && !sound_format(header.audio));
    if (is_foreign && demux_decline(demuxer_, "a codec that it doesn't know")) return false;
    if (has_sound) {
        // Reached with an unknown codec when the file wasn't declined. Its own tag then serves as
        // the format.
        const uint32_t format = sound_format(header.audio);
        add_only_audio(demuxer_, format ? format : header.audio).needs_parsing = 1;
    }
    if (has_picture)
        add_bitmap_header(add_only_video(demuxer_, header.video, header.width, header.height, fps_), 1, 24);
    return has_sound || has_picture;
}

bool nsv_demux_state_t::list_more() {
    // A frame starts with the sync word or with a full header. Anything else means that the place
    // is lost, and the next header is searched for.
    if (peek(unlisted_, 2).le16() != SYNC_WORD && peek(unlisted_, 4).le32() != SYNC_HEADER && !synchronize())
        return false;
    const bool has_header = peek(unlisted_, 2).le16() != SYNC_WORD;
    const double sound_offset = has_header ? sync_header(peek(unlisted_, SYNC_HEADER_SIZE)).sound_offset : 0;
    int64_t pos = unlisted_ + (has_header ? SYNC_HEADER_SIZE : 2);
    byte_reader lengths = peek(pos, LENGTHS_SIZE);
    // The low four bits count the auxiliary chunks, the upper twenty give the length: 0x001232
    // means 2 chunks and 0x123 = 291 bytes.
    const uint32_t picture_field = lengths.le24(), sound_size = lengths.le16();
    if (lengths.failed()) return false;
    pos += LENGTHS_SIZE;
    // That length covers the auxiliary chunks as well, so the sound's place is fixed before pos
    // moves over them. What remains between pos and sound_pos is the picture, and add() drops it
    // if that is zero or less.
    const int64_t sound_pos = pos + (picture_field >> 4);
    for (int auxiliaries = picture_field & 15; auxiliaries && pos < sound_pos; auxiliaries--)
        pos += AUXILIARY_HEAD_SIZE + peek(pos, 2).le16();
    unlisted_ = sound_pos + sound_size;

    // Headers should stand before key frames only, but a broadcast may begin with one anywhere.
    const bool tells_key =
        picture_codec_ == AV_CODEC_ID_VP3 || picture_codec_ == AV_CODEC_ID_VP5 || picture_codec_ == AV_CODEC_ID_VP6;
    // VP3, VP5 and VP6 clear the top bit of a key frame's first byte. For other codecs the header
    // before the frame has to serve as the sign.
    const bool is_key = tells_key ? pos < sound_pos && !(peek(pos, 1).u8() & 0x80) : has_header;
    // The sound of such a frame is left out too and frames_ isn't raised, so time 0 belongs to the
    // first key picture.
    if (tells_key && !is_key && !frames_) {
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "demux_nsv: %.4s block skip.\n",
               reinterpret_cast<const char*>(&demuxer_.v_streams[0]->format));
        return true;
    }
    const double time = double(frames_++) / fps_;
    add({.pos = pos, .size = sound_pos - pos, .pts = time, .is_sound = false, .is_key = is_key}, 1 / fps_);
    // The offset is known only from a header. Without one the time is marked as rough, and
    // fill_buffer() withholds it except for the first sound after a seek.
    add({.pos = sound_pos, .size = sound_size, .pts = time + sound_offset, .is_sound = true, .is_rough = !has_header},
        0);
    return true;
}

// A broadcast is joined anywhere. Slow sources aren't read far for that, unless something speaks for it.
int nsv_check_file(demuxer_t& demuxer) {
    mp_msg(MSGT_DEMUX, MSGL_V, "Checking for Nullsoft Streaming Video\n");
    stream_t* stream = demuxer.stream;
    const bool looks_far =
        demuxer.forced || is_local_file(stream) || demuxer_type_by_filename(demuxer.filename) == DEMUXER_TYPE_NSV;
    byte_window window(stream);
    const int64_t start = window.tell();
    const bool has_file_header = byte_reader(window.peek(4)).le32() == FILE_HEADER;
    auto bytes = window.peek(SHORT_SEARCH);
    // The long search is made only if the short one failed and the source is local, forced or
    // named like this format.
    if (!has_file_header && looks_far && find_sync_header(bytes) == bytes.size()) bytes = window.peek(LONG_SEARCH);
    const size_t found = has_file_header ? 0 : find_sync_header(bytes);
    // Leaves the stream on the header that was found, not where the check began.
    return found < bytes.size() && stream_seek(stream, start + int64_t(found)) ? DEMUXER_TYPE_NSV : 0;
}

demuxer_t* demux_open_nsv(demuxer_t& demuxer) {
    auto nsv = std::make_unique<nsv_demux_state_t>(demuxer);
    // Headers come before start(), which may already list frames and needs their rate and codec
    // for that.
    return nsv->read_headers() ? packet_table::start(std::move(nsv)) : nullptr;
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_nsv = {
    .info = "NullsoftVideo demuxer",
    .name = "nsv",
    .shortdesc = "Nullsoft Streaming Video",
    .author = "",
    .comment = "nsv and nsa streaming files",
    .type = DEMUXER_TYPE_NSV,
    .safe_check = 0,
    .check_file = nsv_check_file,
    .fill_buffer = packet_table_fill_buffer,
    .open = demux_open_nsv,
    .seek = packet_table_seek,
    .control = control_timed_packets,
    .times_in_decoding_order = true,
};
