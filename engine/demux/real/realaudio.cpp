// Old RealAudio files: one header, then sound at a steady rate.
#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/real/audio_header.h"
#include "engine/demux/sound/steady_sound.h"

namespace {

constexpr size_t LONGEST_HEADER = 2048;

// Bytes that can only be decoded together.
int64_t block_size(const real_audio_header& header) {
    // The file is read in whole blocks, since the deinterleaver gives nothing out before the last
    // row. A layout that isn't valid has a row_size() of 0, which makes the block 0 too, and
    // demux_open_ra() then refuses the file.
    if (const auto layout = header.layout()) return int64_t(layout->row_size()) * layout->sub_packet_h;
    return header.block_align();
}

class real_audio_file : public steady_sound {
  public:
    // Takes the size from `header`, not header_: the base class is initialised before the members.
    real_audio_file(demuxer_t& demuxer, const real_audio_header& header)
        : steady_sound(demuxer, header.byte_rate, block_size(header)), header_(header) {
        if (const auto layout = header.layout()) rows_.emplace(*layout);
    }

    bool read_packet(demuxer_t& demuxer) override {
        const int64_t size = block_size(header_);
        demux_packet_ptr block = take(demuxer, size);
        if (!block) return false;
        if (!rows_) {
            restore_byte_order(header_, *block);
            ds_add_packet(demuxer.audio, std::move(block));
            return true;
        }
        if (block->len < size) return false;  // with rows missing, all of it has holes
        const auto row_size = size_t(size / header_.sub_packet_h);
        // A call adds all rows of a block or none, so no row waits in rows_ between calls and
        // seek() has nothing to restart. Only the first row has a time to give; the others pass
        // MP_NOPTS_VALUE.
        for (size_t offset = 0; offset < size_t(size); offset += row_size)
            rows_->add_row({block->buffer + offset, row_size}, offset ? MP_NOPTS_VALUE : block->pts, block->pos,
                           demuxer.audio);
        return true;
    }

    void seek(demuxer_t& demuxer, double time, bool early) override {
        constexpr double RUN_UP = 0.3;  // seconds: a frame that the jump cuts, and one to overlap with
        // An early jump to 10 s goes to 9.7, one to 0.1 s goes to 0.
        steady_sound::seek(demuxer, early ? std::max(time - RUN_UP, 0.0) : time, early);
    }

  private:
    real_audio_header header_;
    std::optional<real_deinterleaver> rows_;
};

int ra_check_file(demuxer_t& demuxer) {
    // The read takes the four bytes off the stream, so demux_open_ra() starts at the version
    // behind them.
    return stream_read_dword_le(demuxer.stream) == REAL_AUDIO_MAGIC ? DEMUXER_TYPE_REALAUDIO : 0;
}

demuxer_t* demux_open_ra(demuxer_t& demuxer) {
    byte_window window(demuxer.stream);
    byte_reader bytes(window.peek(LONGEST_HEADER));
    // Reads from a copy, so that `bytes` still stands at the version for read_real_audio_header().
    if (const int version = byte_reader(bytes).be16(); version != 3 && version != 4) {
        if (!demux_decline(demuxer, "its version"))
            mp_msg(MSGT_DEMUX, MSGL_WARN,
                   "[RealAudio] ra version %d is not supported yet, please contact Tovarin developers\n", version);
        return nullptr;
    }
    const real_audio_header header = read_real_audio_header(demuxer, bytes, real_audio_place::own_file);
    // Unless demux_decline() agrees, opening goes on even with sound that can't be played.
    if ((!header.is_playable() || header.byte_rate < 1) && demux_decline(demuxer, "its sound")) return nullptr;
    if (bytes.failed() || !bytes.left() || !block_size(header)) {
        mp_msg(MSGT_DEMUXER, MSGL_INFO, "[RealAudio] No data.\n");
        return nullptr;
    }
    // The header was only peeked at, so window.tell() is still where `bytes` began; the sum is the
    // first byte of sound.
    demuxer.movi_start = window.tell() + int64_t(bytes.position());
    header.describe(begin_sound_file(demuxer, std::make_shared<real_audio_file>(demuxer, header), header.codec));
    return &demuxer;
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_realaudio = {
    .info = "Realaudio demuxer",
    .name = "realaudio",
    .shortdesc = "REALAUDIO",
    .author = "",
    .comment = "handles old audio only .ra files",
    .type = DEMUXER_TYPE_REALAUDIO,
    .safe_check = 1,
    .check_file = ra_check_file,
    .fill_buffer = sound_file_fill_buffer,
    .open = demux_open_ra,
    .seek = sound_file_seek,
    .control = sound_file_control,
};
