// What LMLM4 capture cards write: frames of MPEG-4 video and MPEG audio in blocks of 512 bytes, without any times.
#include <algorithm>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/headers/audio_headers.h"
#include "engine/demux/headers/video_headers.h"
#include "engine/demux/mpeg/elementary.h"
#include "engine/demux/small_containers/packet_table.h"
#include "engine/demux/small_containers/simple_tracks.h"

namespace {

// The numbers are those stored in the file, and is_picture() relies on the three kinds of picture
// coming first. Types 5 and 6 pass getFrame(), but list_more() makes no row of them.
enum frame_type { KEY_PICTURE = 0, P_PICTURE = 1, B_PICTURE = 2, INVALID = 3, SOUND = 4, LAST_TYPE = 6 };
constexpr int HEAD_SIZE = 8, BLOCK_SIZE = 512, LARGEST_PAYLOAD = 1 << 20, LAST_CHANNEL = 7, TRACK_ID = 1;

struct lmlm4_frame_info_t {
    int type = INVALID;
    int64_t payload_size = 0;

    // Head and payload are rounded up to full blocks: a payload of 504 bytes fills one block of
    // 512, one of 505 needs 1024. An invalid frame with its payload of 0 gives 512, so a walk over
    // the file still moves on.
    int64_t whole_size() const { return (HEAD_SIZE + payload_size + BLOCK_SIZE - 1) / BLOCK_SIZE * BLOCK_SIZE; }
    bool is_picture() const { return type <= B_PICTURE; }
};

// Nothing at the end. A head that can't be gives an invalid frame of one block.
std::optional<lmlm4_frame_info_t> getFrame(byte_reader head) {
    const int channel = head.be16(), type = head.be16();
    // The stored size includes the head. It is widened before the subtraction, so that a field
    // below 8 turns negative and is refused instead of wrapping to a huge number.
    const int64_t size = int64_t(head.be32()) - HEAD_SIZE;
    if (head.failed()) return {};
    if (channel > LAST_CHANNEL || size <= 0 || size > LARGEST_PAYLOAD)
        mp_msg(MSGT_DEMUX, MSGL_V, "Invalid packet in LMLM4 stream: ch=%d size=%zu\n", channel, size_t(size));
    else if (type == INVALID || type > LAST_TYPE)
        mp_msg(MSGT_DEMUX, MSGL_V, "Invalid packet in LMLM4 stream (wrong packet type %d)\n", type);
    else
        return lmlm4_frame_info_t{type, size};
    // Not the empty optional, which would stop the callers: they step over one block and try again
    // there.
    return lmlm4_frame_info_t{};
}

// survey() has to run before the first row is listed, since list_more() computes times from fps.
// It looks ahead without moving unlisted_, so the listing later starts at the same frame.
class lmlm4_frames : public packet_table {
  public:
    using packet_table::packet_table;
    void survey();

    mp_mpeg_header_t picture;
    double fps = 30000 / 1001.0;

  private:
    bool list_more() override;

    int64_t pictures_ = 0;
    // Sound runs on its own clock, which is set by the pictures once and then grows by the length
    // of the blocks.
    double sound_time_ = MP_NOPTS_VALUE;
    int sound_rate_ = 0;  // bytes in a second
};

// The size of the pictures, and their rate: by their header, or else by the clock of the first ones.
void lmlm4_frames::survey() {
    constexpr size_t HEADERS_SIZE = 256, ENOUGH = 3;
    std::vector<unsigned> ticks;
    for (int64_t pos = unlisted_; ticks.size() < ENOUGH && pos < unlisted_ + LARGEST_PAYLOAD;) {
        const auto frame = getFrame(peek(pos, HEAD_SIZE));
        if (!frame) break;
        // For frames other than pictures this asks for 0 bytes, and the search for start codes has
        // nothing to do.
        const auto bytes =
            peek(pos + HEAD_SIZE, frame->is_picture() ? std::min<size_t>(frame->payload_size, HEADERS_SIZE) : 0).rest();
        for (size_t at = mpeg::find_start_code(bytes); at < bytes.size(); at = mpeg::find_start_code(bytes, at + 4)) {
            // Start codes 0x20 to 0x2F open a video object layer, which holds the clock's
            // resolution. 0xB6 opens a picture, whose time can't be read before that resolution is
            // known.
            if (bytes[at + 3] >> 4 == 2) mp4_header_process_vol(picture, bytes.subspan(at + 4));
            if (bytes[at + 3] != 0xB6 || !picture.timeinc_resolution) continue;
            mp4_header_process_vop(picture, bytes.subspan(at + 4));
            ticks.push_back(picture.timeinc_unit);
        }
        pos += frame->whole_size();
    }
    // Pictures are stored in decoding order, so with B pictures their ticks don't rise steadily.
    std::ranges::sort(ticks);
    double by_clock = 0;
    // The smallest step between two ticks gives the rate: with a resolution of 30000 and ticks 0,
    // 1001 and 3003, the step of 1001 wins and makes 29.97. Equal ticks are passed over, as they
    // would divide by 0.
    for (size_t i = 1; i < ticks.size(); i++)
        if (ticks[i] > ticks[i - 1])
            by_clock = std::max(by_clock, double(picture.timeinc_resolution) / (ticks[i] - ticks[i - 1]));
    // The header's rate comes second and so overrides the clock's. If neither lies between 1 and
    // 120, the default of 30000/1001 stays.
    for (const double told : {by_clock, double(picture.fps)})
        if (told >= 1 && told <= 120) fps = told;
}

bool lmlm4_frames::list_more() {
    const auto frame = getFrame(peek(unlisted_, HEAD_SIZE));
    if (!frame) return false;
    const int64_t pos = unlisted_ + HEAD_SIZE, size = frame->payload_size;
    unlisted_ += frame->whole_size();
    // Nothing is listed before the first key picture, because other pictures need one to build on.
    // It also means that pictures_ is at least 1 when sound is listed below.
    if (!pictures_ && frame->type != KEY_PICTURE) {
        mp_msg(MSGT_DEMUX, MSGL_V, frame->type == SOUND ? "Skip Audio Packet\n" : "Skip Video P Packet\n");
    } else if (frame->is_picture()) {
        // Pictures are timed by their place in the file, which is the order of decoding, and the
        // descriptor says so in its last field.
        add({.pos = pos,
             .size = size,
             .pts = double(pictures_++) / fps,
             .is_sound = false,
             .is_key = frame->type == KEY_PICTURE},
            1 / fps);
    } else if (frame->type == SOUND) {
        // The bitrate is in kilobits a second, and 1000 / 8 = 125: 192 kbit/s are 24000 bytes a
        // second, so a block of 576 bytes lasts 0.024 s. A block without a readable header keeps
        // the last rate. Before there is one, the clock stands still.
        const auto first = peek(pos, 4).rest();
        if (mp3_header header; first.size() == 4 && mp_get_mp3_header(first.data(), &header) > 0)
            sound_rate_ = header.bitrate * 125;
        // The first sound starts with the latest picture listed before it, which is number
        // pictures_ - 1.
        if (sound_time_ == MP_NOPTS_VALUE) sound_time_ = double(pictures_ - 1) / fps;
        const double seconds = sound_rate_ ? double(size) / sound_rate_ : 0;
        add({.pos = pos, .size = size, .pts = sound_time_, .is_sound = true}, seconds);
        sound_time_ += seconds;
    }
    return true;
}

// Null when a frame of sound may begin so.
const char* sound_fault(uint32_t first) {
    // These are the fields of an MPEG audio header: eleven set bits for sync, then the layer,
    // where the value 2 means Layer II, and the index of the sample rate, where 3 is reserved.
    if (first >> 21 != 0x7FF) return "LMLM4: not mpeg audio\n";
    if ((first >> 17 & 3) != 2) return "LMLM4: not layer-2\n";
    return (first >> 10 & 3) == 3 ? "LMLM4: invalid audio sampelrate\n" : nullptr;
}

int lmlm4_check_file(demuxer_t& demuxer) {
    mp_msg(MSGT_DEMUX, MSGL_V, "Checking for LMLM4 Stream Format\n");
    uint8_t bytes[HEAD_SIZE + 4] = {};
    const int64_t start = stream_tell(demuxer.stream);
    stream_read(demuxer.stream, bytes, sizeof bytes);
    // The buffer has 12 bytes whatever the stream delivered, so getFrame() can read a full head
    // and the optional holds a value. After an empty read the zeros give a size of -8, which is
    // invalid.
    const lmlm4_frame_info_t frame = *getFrame(byte_reader(bytes));
    const uint32_t first = byte_reader({bytes + HEAD_SIZE, 4}).be32();
    // Many files begin with small numbers; a picture begins with a start code.
    if (frame.type == INVALID || (frame.type != SOUND && first >> 8 != 1 && !demuxer.forced)) {
        mp_msg(MSGT_DEMUX, MSGL_V, "LMLM4 Stream Format not found\n");
        return 0;
    }
    mp_msg(MSGT_DEMUXER, MSGL_V, "LMLM4: first=0x%08X\n", first);
    if (frame.type == SOUND) {
        const char* fault = sound_fault(first);
        mp_msg(MSGT_DEMUXER, MSGL_V, "%s", fault ? fault : "LMLM4: first packet is audio, header checks OK!\n");
        if (fault) return 0;
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "LMLM4 Stream Format found\n");
    // The check has consumed 12 bytes. If the stream can't return to its start, the format isn't
    // claimed.
    return stream_seek(demuxer.stream, start) ? DEMUXER_TYPE_LMLM4 : 0;
}

demuxer_t* demux_open_lmlm4(demuxer_t& demuxer) {
    auto frames = std::make_unique<lmlm4_frames>(demuxer);
    // This comes before first_row(), which lists rows and fixes their times by the rate found
    // here.
    frames->survey();
    if (!frames->first_row(false)) {
        if (!demux_decline(demuxer, "no picture")) mp_msg(MSGT_DEMUXER, MSGL_INFO, "LMLM4: No video stream found.\n");
        return nullptr;
    }
    add_only_video(demuxer, mpeg::ES_MPEG4, frames->picture.display_picture_width,
                   frames->picture.display_picture_height, frames->fps, TRACK_ID);
    // Looking for sound may list many more rows, up to the end of the first part. They stay in the
    // table and are played from there.
    if (frames->first_row(true))
        add_only_audio(demuxer, mpeg::ES_MPEG_AUDIO, TRACK_ID).needs_parsing = 1;
    else
        mp_msg(MSGT_DEMUXER, MSGL_INFO, "LMLM4: No audio stream found -> no sound.\n");
    return packet_table::start(std::move(frames));
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_lmlm4 = {
    .info = "LMLM4 MPEG4 Compression Card stream demuxer",
    .name = "lmlm4",
    .shortdesc = "RAW LMLM4",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_LMLM4,
    .safe_check = 0,
    .check_file = lmlm4_check_file,
    .fill_buffer = packet_table_fill_buffer,
    .open = demux_open_lmlm4,
    .seek = packet_table_seek,
    .control = control_timed_packets,
    .times_in_decoding_order = true,
};
