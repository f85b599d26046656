// FLAC files: a packet for each frame.
#include <algorithm>

#include "engine/demux/seek_points.h"
#include "engine/demux/sound/flac_frames.h"
#include "engine/demux/sound/flac_metadata.h"
#include "engine/demux/sound/id3.h"
#include "engine/demux/sound/sound_file.h"

namespace {

// Between calls the window stands where the next frame is expected, while `next_pts_` and
// `next_number_` foretell that frame's time and number. `first_` is the pattern that later frames
// are compared with. Whatever moves the window for another purpose must put it back, as `end_time`
// does, or set the other two anew, as `seek` does.
class flac_file : public sound_file {
  public:
    flac_file(byte_window window, const flac_frame& first, int samplerate)
        : window_(std::move(window)), first_(first), samplerate_(samplerate), next_pts_(time_of(first)) {}

    double next_pts() const override { return next_pts_; }

    void use_seek_table(const std::vector<flac_metadata::point>& table, int64_t start) {
        for (const auto& point : table) index_.add({double(point.sample) / samplerate_, start + point.offset});
    }

    // When the last frame ends; 0 when none is found.
    double end_time(const demuxer_t& demuxer) {
        constexpr int64_t FIRST_LOOK = 32 << 10, LAST_LOOK = 8 << 20;
        double end = 0;
        // The looks reach 32 KiB, 128 KiB, 512 KiB, 2 MiB and 8 MiB back from the end, until one
        // holds a frame. Within a look each frame overwrites `end`, so the last one counts.
        // Without `skip(1)` the same frame would be found again and again.
        for (int64_t look = FIRST_LOOK; !end && look <= LAST_LOOK; look *= 4) {
            window_.seek(std::max(demuxer.movi_end - look, demuxer.movi_start));
            for (; const auto frame = find_flac_frame(window_, first_); window_.skip(1))
                end = time_of(*frame) + length_of(*frame);
        }
        window_.seek(demuxer.movi_start);
        return end;
    }

    bool read_packet(demuxer_t& demuxer) override {
        auto frame = flac_frame_at(window_, 0);
        if (!frame) frame = find_flac_frame(window_, first_);
        if (!frame) return false;
        const size_t size = flac_frame_extent(window_, 0, *frame).size;
        // The running sum goes on while the numbers follow each other. After a gap, and after
        // opening or a seek, when `next_number_` is -1 and matches no frame, the time comes from
        // the frame itself.
        if (frame->number != next_number_) next_pts_ = time_of(*frame);  // else it holds also where the rate changes
        demuxer.filepos = window_.tell();
        demux_packet_ptr packet = packet_of(window_.read(size).rest(), next_pts_, demuxer.filepos);
        if (!packet) return false;
        ds_add_packet(demuxer.audio, std::move(packet));
        next_pts_ += length_of(*frame);
        next_number_ = frame->next_number();
        return true;
    }

    void seek(demuxer_t& demuxer, double time, bool) override {
        const auto find = [&](int64_t from, int64_t limit) -> std::optional<seek_point> {
            window_.seek(from);
            const auto frame = find_flac_frame(window_, first_, limit);
            if (!frame) return {};
            return seek_point{time_of(*frame), window_.tell()};
        };
        seek_point first{demuxer.start_time, demuxer.movi_start};
        seek_point end{demuxer.start_time + demuxer.duration, demuxer.movi_end};
        // The table only narrows the search, and only when the frame that it names is there.
        if (const auto row = index_.at_or_before(time); row && row->time <= time && row->pos < end.pos) {
            // A limit one byte behind the row's position lets the search test that position alone.
            // The times can be compared exactly, since both are a whole sample number divided by
            // the same rate.
            if (const auto found = find(row->pos, row->pos + 1); found && found->time == row->time) {
                first = *row;
                if (const auto next = index_.after(time); next && next->pos > first.pos && next->pos < end.pos)
                    end = *next;
            }
        }
        const seek_point best = bisect_by_time(first, end, time, find);
        window_.seek(best.pos);
        next_pts_ = best.time;
        next_number_ = -1;
    }

  private:
    double time_of(const flac_frame& frame) const {
        // Numbers of fixed blocks count frames, so frame 10 of 4096 samples at 44100 Hz begins at
        // 40960 / 44100, about 0.929 s. The first frame's block size is used because the last
        // frame may be shorter.
        return double(frame.number * (frame.blocks_vary ? 1 : first_.samples)) / samplerate_;
    }
    double length_of(const flac_frame& frame) const {
        return double(frame.samples) / (frame.samplerate ? frame.samplerate : samplerate_);
    }

    byte_window window_;
    flac_frame first_;
    int samplerate_;
    double next_pts_;
    int64_t next_number_ = -1;
    key_index index_;
};

// Early encoders numbered samples without saying so.
bool is_numbered_in_order(byte_window& window, const flac_frame& first) {
    const auto second = flac_frame_at(window, flac_frame_extent(window, 0, first).size);
    return !second || second->number == first.next_number();
}

}  // namespace

bool open_flac(demuxer_t& demuxer, byte_window& window) {
    constexpr int64_t SEARCHED = 1 << 20;
    flac_metadata metadata;
    if (!flac_frame_at(window, 0)) {
        window.skip(4);
        metadata = read_flac_metadata(demuxer, window);
    }
    // The empty pattern has no channels, so no frame is like it, and the first one must be proven.
    const auto first = find_flac_frame(window, {}, window.tell() + SEARCHED);
    const int samplerate = !first ? 0 : first->samplerate ? first->samplerate : metadata.samplerate;
    if (!samplerate) return false;
    if (!is_numbered_in_order(window, *first) && demux_decline(demuxer, "frames out of order")) return false;
    demuxer.movi_start = window.tell();
    if (is_local_file(demuxer.stream) && read_trailing_id3(demuxer)) window.set_end(demuxer.movi_end);

    // The window is moved away here, so the search for the first frame and the cut for trailing
    // tags have to come before.
    const auto file = std::make_shared<flac_file>(std::move(window), *first, samplerate);
    file->use_seek_table(metadata.seek_table, demuxer.movi_start);
    demuxer.start_time = file->next_pts();
    demuxer.duration = double(metadata.samples) / samplerate;
    // A first number above 0 means that the stream begins midway, where the header's total would
    // be too long. The end is then looked up and the start taken off.
    if ((!metadata.samples || first->number) && is_seekable_file(demuxer.stream))
        demuxer.duration = std::max(file->end_time(demuxer) - demuxer.start_time, 0.0);
    else
        demuxer.measured_size = 0;

    sh_audio_t& sh = begin_sound_file(demuxer, file, fourcc("fLaC"));
    sh.codecdata = metadata.stream_info;
    sh.channels = first->channels;
    sh.samplerate = samplerate;
    // Bytes per second; the cap keeps a tiny duration from overflowing the int.
    if (demuxer.duration > 0 && demuxer.movi_end > demuxer.movi_start)
        sh.i_bps = int(std::min(double(demuxer.movi_end - demuxer.movi_start) / demuxer.duration, 1e8));
    return true;
}
