// MPEG audio of all layers: a packet for each frame.
#include <algorithm>
#include <cmath>

#include "engine/base/ffmpeg.h"
#include "engine/demux/sound/frame_walk.h"
#include "engine/demux/sound/id3.h"
#include "engine/demux/sound/sound_file.h"
#include "engine/demux/sound/xing_header.h"

namespace {

constexpr size_t HEADER_SIZE = 4;
constexpr int CONVINCING_FRAMES = 12;
constexpr int SMALLEST_FRAME = 24;  // bytes
constexpr int DECODER_DELAY = 529;  // samples
constexpr double RUN_UP = 0.2;      // seconds; frames of layer 3 keep bits in those before them

// The frame's size, 0 when there is none.
int header_at(byte_window& window, size_t offset, mp3_header& header) {
    const auto bytes = window.peek(offset + HEADER_SIZE);
    return bytes.size() < offset + HEADER_SIZE ? 0 : std::max(mp_get_mp3_header(&bytes[offset], &header), 0);
}

frame_facts parse_frame(const uint8_t* bytes) {
    mp3_header header;
    const int size = mp_get_mp3_header(bytes, &header);
    return size > 0 ? frame_facts{size, header.samples_per_frame, header.samplerate} : frame_facts{};
}

enum class alike { kind, bitrate };

bool has_chain(byte_window& window, size_t offset, const mp3_header& first, alike how) {
    for (int count = 0; count < CONVINCING_FRAMES; count++) {
        mp3_header header;
        const int size = header_at(window, offset, header);
        if (!size || header.samplerate != first.samplerate || header.layer != first.layer) return false;
        if (how == alike::bitrate && header.bitrate != first.bitrate) return false;
        offset += size_t(size);
    }
    return true;
}

class mpeg_audio_file : public sound_file {
  public:
    mpeg_audio_file(byte_window window, const xing_header& xing)
        : walk_(std::move(window), {HEADER_SIZE, parse_frame}), start_(walk_.here().pos), xing_(xing) {
        header_at(walk_.window(), 0, first_);
        seems_constant_ = has_chain(walk_.window(), 0, first_, alike::bitrate);
    }

    const mp3_header& first() const { return first_; }
    int skipped_samples() const { return xing_.tells_padding ? xing_.start_padding + DECODER_DELAY : 0; }
    double next_pts() const override { return walk_.here().time; }

    double length(const demuxer_t& demuxer) {
        const double padding = double(xing_.start_padding + xing_.end_padding) / first_.samplerate;
        if (xing_.frames) return std::max(xing_.frames * frame_time() - padding, 0.0);
        if (!demuxer.movi_end) return 0;
        const auto frames = std::llround(double(demuxer.movi_end - start_) / mean_frame_size());
        const bool constant = seems_constant_ && (!is_seekable_file(demuxer.stream) || jump_to(frames / 2)) &&
                              (!is_local_file(demuxer.stream) || jump_to(frames - 2 * CONVINCING_FRAMES));
        walk_.go_to({.pos = start_});
        return constant ? double(frames) * frame_time() : walk_.measure(demuxer.stream, demuxer.movi_end);
    }

    bool read_packet(demuxer_t& demuxer) override {
        if (const double length = walk_.count_on()) demuxer.duration = length;
        const frame_facts frame = walk_.find();
        const auto size = size_t(frame.size);
        const auto bytes = walk_.window().peek(size);  // of a last frame that is cut, most can still be heard
        if (!size) return false;
        const frame_walk::place here = walk_.here();
        demux_packet_ptr packet = packet_of(bytes.first(std::min(size, bytes.size())), here.time, here.pos);
        if (!packet) return false;
        mark_padding(*packet, here.number);
        walk_.pass(frame);
        demuxer.filepos = here.pos;
        ds_add_packet(demuxer.audio, std::move(packet));
        return true;
    }

    void seek(demuxer_t& demuxer, double time, bool early) override {
        if (early) time = std::max(time - RUN_UP, 0.0);
        const bool walks = hr_mp3_seek || demuxer.hr_mp3_seek || !seems_constant_;
        if (walks || !jump_to(int64_t(time / frame_time()))) walk_.seek(time);
    }

  private:
    double frame_time() const { return double(first_.samples_per_frame) / first_.samplerate; }
    double mean_frame_size() const { return frame_time() * first_.bitrate * 125; }

    // At a constant rate a frame's place can be worked out. That such frames stand just there is the proof of it.
    bool jump_to(int64_t number) {
        constexpr int64_t SLACK = 4;  // bytes, for padding
        if (number < 0) return false;
        const int64_t expected = start_ + int64_t(double(number) * mean_frame_size());
        byte_window& window = walk_.window();
        const int64_t before = window.tell();
        for (int64_t pos = std::max(expected - SLACK, start_); pos <= expected + SLACK; pos++) {
            window.seek(pos);
            if (!has_chain(window, 0, first_, alike::bitrate)) continue;
            walk_.go_to({pos, number, double(number) * frame_time()});
            return true;
        }
        window.seek(before);
        return false;
    }

    void mark_padding(demux_packet_t& packet, int64_t number) const {
        if (!xing_.tells_padding) return;
        const int64_t samples = first_.samples_per_frame;
        packet.skip_start = int(std::max<int64_t>(skipped_samples() - number * samples, 0));
        if (number >= xing_.frames) return;
        const int64_t behind = (xing_.frames - number - 1) * samples;
        packet.skip_end = int(std::clamp<int64_t>(xing_.end_padding - DECODER_DELAY - behind, 0, samples));
    }

    frame_walk walk_;
    int64_t start_;
    xing_header xing_;
    mp3_header first_{.channels = 2, .samplerate = 44100, .samples_per_frame = 1152, .layer = 3, .bitrate = 128};
    bool seems_constant_ = false;
};

// Takes the describing frame, if there is one.
xing_header read_xing_header(const demuxer_t& demuxer, byte_window& window) {
    mp3_header header{};
    const auto size = size_t(header_at(window, 0, header));
    const auto bytes = window.peek(size);
    auto xing = parse_xing_header(bytes.first(std::min(size, bytes.size())), header);
    if (!xing) return {};
    // A file that was cut, or joined with others, still has the old numbers.
    const int64_t length = demuxer.movi_end - window.tell();
    const bool is_other_length = xing->bytes && std::abs(length - xing->bytes) > xing->bytes / 16;
    if (demuxer.movi_end && (is_other_length || xing->frames > length / SMALLEST_FRAME)) xing->frames = 0;
    window.skip(int64_t(size));
    return *xing;
}

}  // namespace

bool begins_mpeg_audio(byte_window& window, size_t offset) {
    mp3_header first;
    return header_at(window, offset, first) && has_chain(window, offset, first, alike::kind);
}

bool open_mpeg_audio(demuxer_t& demuxer, byte_window& window) {
    const bool behind_junk = window.tell() != demuxer.movi_start;
    demuxer.movi_start = window.tell();
    if (read_trailing_id3(demuxer)) window.set_end(demuxer.movi_end);  // else the file may still be growing
    xing_header xing = read_xing_header(demuxer, window);
    // Such a file has been tampered with, so nothing is cut off on its word; FFmpeg plays all of it too.
    if (behind_junk) xing = {.frames = xing.frames};
    const auto file = std::make_shared<mpeg_audio_file>(std::move(window), xing);
    const mp3_header& first = file->first();
    demuxer.start_time = double(file->skipped_samples()) / first.samplerate;
    demuxer.duration = file->length(demuxer);

    sh_audio_t& sh = begin_sound_file(demuxer, file, first.layer == 3 ? 0x55 : 0x50);
    sh.av_codec = first.layer == 3 ? AV_CODEC_ID_MP3 : first.layer == 2 ? AV_CODEC_ID_MP2 : AV_CODEC_ID_MP1;
    sh.channels = first.channels;
    sh.samplerate = first.samplerate;
    sh.i_bps = first.bitrate * 125;
    if (demuxer.duration > 0 && demuxer.movi_end > demuxer.movi_start)
        sh.i_bps = int(std::min(double(demuxer.movi_end - demuxer.movi_start) / demuxer.duration, 1e6));
    sh.audio.dwScale = uint32_t(first.samples_per_frame);
    sh.audio.dwRate = uint32_t(first.samplerate);
    sh.wf.make() = {.wFormatTag = uint16_t(sh.format),
                    .nChannels = uint16_t(sh.channels),
                    .nSamplesPerSec = uint32_t(sh.samplerate),
                    .nAvgBytesPerSec = uint32_t(sh.i_bps),
                    .nBlockAlign = uint16_t(first.samples_per_frame),
                    .wBitsPerSample = 16,
                    .cbSize = 0};
    return true;
}
