// RoQ game films: chunks of code books, pictures and sound, which keep their heads in the packets.
#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/small_containers/packet_table.h"
#include "engine/demux/small_containers/simple_tracks.h"

namespace {

// Lists the chunks of a RoQ film as rows of a `packet_table`, which does the reading and seeking.
// Opening asks it for the first picture and the first sound, and the listing this sets off also
// picks up the picture size and the channels. Chunks carry no times, so these come from running
// counts of pictures and samples, which is right only if each chunk is listed once and in order.
enum : unsigned { INFO = 0x1001, CODEBOOK = 0x1002, PICTURE = 0x1011, MONO = 0x1020, STEREO = 0x1021 };
constexpr int HEAD_SIZE = 8, SAMPLE_RATE = 22050;

class roq_data_t : public packet_table {
  public:
    roq_data_t(demuxer_t& demuxer, double fps) : packet_table(demuxer), fps_(fps) {}

    int width = 0, height = 0, channels = 0;  // of the first chunks that tell

  private:
    bool list_more() override;

    const double fps_;
    // What has been listed so far; the next row of each kind begins at that time.
    int64_t pictures_ = 0, samples_ = 0;
};

bool roq_data_t::list_more() {
    // The head has an id of 2 bytes, a payload size of 4, and 2 bytes that aren't used here. Its
    // values are taken out at once, since the next `peek` ends its validity.
    byte_reader head = peek(unlisted_, HEAD_SIZE);
    const unsigned id = head.le16();
    const int64_t payload = head.le32();
    int64_t size = HEAD_SIZE + payload;
    if (head.failed()) return false;
    // The first chunk that gave a width stays in force.
    if (id == INFO && width) {
        mp_msg(MSGT_DECVIDEO, MSGL_WARN, "Found more than one RoQ_INFO chunk\n");
    } else if (id == INFO) {
        byte_reader info = peek(unlisted_ + HEAD_SIZE, 4);
        width = info.le16();
        height = info.le16();
    } else if (id == MONO || id == STEREO) {
        // One byte per sample and channel: 4410 bytes of stereo are 2205 samples, or 0.1 s.
        const int64_t samples = id == STEREO ? payload / 2 : payload;
        if (!channels) channels = id == STEREO ? 2 : 1;
        add({.pos = unlisted_, .size = size, .pts = double(samples_) / SAMPLE_RATE, .is_sound = true},
            double(samples) / SAMPLE_RATE);
        samples_ += samples;
    } else if (id == PICTURE || id == CODEBOOK) {
        byte_reader next = id == CODEBOOK ? peek(unlisted_ + size, HEAD_SIZE) : byte_reader();
        // A code book and the picture behind it make one packet with one time. Payloads of 100 and
        // 500 bytes give 108 + 508 = 616.
        if (next.le16() == PICTURE) size += HEAD_SIZE + int64_t(next.le32());
        // Only the first picture counts as key, so a seek can't start at a later one.
        add({.pos = unlisted_, .size = size, .pts = double(pictures_) / fps_, .is_sound = false, .is_key = !pictures_},
            1 / fps_);
        pictures_++;
    } else {
        mp_msg(MSGT_DECVIDEO, MSGL_WARN, "Unknown RoQ chunk ID: %04X\n", id);
    }
    // Unknown chunks are stepped over by their size too, without a row.
    unlisted_ += size;
    return true;
}

int roq_check_file(demuxer_t& demuxer) {
    return stream_read_be<6>(demuxer.stream) == 0x8410FFFFFFFF ? DEMUXER_TYPE_ROQ : 0;
}

demuxer_t* demux_open_roq(demuxer_t& demuxer) {
    stream_seek(demuxer.stream, 6);
    const uint16_t stated_fps = uint16_t(stream_read_word_le(demuxer.stream));
    const double fps = stated_fps ? stated_fps : 25;
    // Made only after the rate is read, because the table starts listing where the stream stands.
    auto roq = std::make_unique<roq_data_t>(demuxer, fps);
    // The width is known only once `first_row` has listed the chunks before the first picture.
    const bool has_pictures = roq->first_row(false) && roq->width, has_sound = roq->first_row(true);
    if (has_pictures) add_only_video(demuxer, fourcc("RoQV"), roq->width, roq->height, fps);
    if (has_sound) {
        WAVEFORMATEX& format = *add_only_audio(demuxer, fourcc("RoQA"), SAMPLE_RATE, roq->channels, 16).wf;
        // The header was filled for 16-bit samples: stereo goes from 88200 to 44100 bytes a
        // second.
        format.nAvgBytesPerSec /= 2;  // a byte for each sample
    }
    return has_pictures || has_sound ? packet_table::start(std::move(roq)) : nullptr;
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_roq = {
    .info = "RoQ demuxer",
    .name = "roq",
    .shortdesc = "ROQ",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_ROQ,
    .safe_check = 0,
    .check_file = roq_check_file,
    .fill_buffer = packet_table_fill_buffer,
    .open = demux_open_roq,
    .seek = packet_table_seek,
    .control = control_timed_packets,
};
