// RIFF WAVE files.
#include <algorithm>
#include <cmath>

#include "engine/base/mp_msg.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/demux/riff/riff.h"
#include "engine/demux/sound/id3.h"
#include "engine/demux/sound/steady_sound.h"

namespace {

constexpr uint32_t LARGEST_FORMAT = 1 << 20, LARGEST_TAGS = 16 << 20;
constexpr uint32_t OPEN_ENDED = 0x7FFF0000;  // writers that can't go back promise about this much, or more
constexpr uint32_t PCM = 1, EXTENSIBLE = 0xFFFE, DTS = 0x2001;

constexpr struct {
    uint32_t id;
    const char* key;
} info_keys[] = {
    {fourcc("INAM"), "Title"},   {fourcc("IART"), "Artist"},    {fourcc("IPRD"), "Album"},    {fourcc("ICRD"), "Date"},
    {fourcc("IGNR"), "Genre"},   {fourcc("ICMT"), "Comment"},   {fourcc("IPRT"), "Track"},    {fourcc("ITRK"), "Track"},
    {fourcc("ISFT"), "Encoder"}, {fourcc("ICOP"), "Copyright"}, {fourcc("ILNG"), "Language"},
};

// Six bytes. The bits behind the 16-bit marks tell them from a loud square wave.
constexpr struct {
    uint64_t value, mask;
    const char* packing;
} dts_marks[] = {
    {0xFF1F00E8F007, 0xFFFFFFFFFEFF, "14 bit, LE"},
    {0x1FFFE80007F0, 0xFFFFFFFFFFFE, "14 bit, BE"},
    {0x7FFE8001FC00, 0xFFFFFFFFFC00, "16 bit, BE"},
    {0xFE7F018000FC, 0xFFFFFFFF00FC, "16 bit, LE"},
};
constexpr uint32_t SPDIF_MARK = 0x72F81F4E;

struct wav_layout {
    sh_audio_t track;  // not announced yet
    bool has_data = false;
    const char* unread = nullptr;  // something in the file that only FFmpeg's reader makes use of
};

void read_format(byte_window& window, uint32_t size, sh_audio_t& track) {
    if (size < 16 || size > LARGEST_FORMAT) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "[demux_audio] Bad wav header length: too %s (%d)!!!\n",
               size < 16 ? "short" : "long", int(size));
        size = std::min(size, 16u);
    }
    byte_reader bytes = window.read(size);
    WAVEFORMATEX wf{bytes.le16(), bytes.le16(), bytes.le32(), bytes.le32(), bytes.le16(), bytes.le16(), bytes.le16()};
    if (wf.cbSize > bytes.left()) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "[demux_audio] truncated extradata (%d < %d)\n", int(bytes.left()), wf.cbSize);
        wf.cbSize = uint16_t(bytes.left());
    }
    track.wf.make(wf.cbSize) = wf;
    std::ranges::copy(bytes.rest().first(wf.cbSize), track.wf.extra());
    bytes.skip(6);
    track.format = wf.wFormatTag == EXTENSIBLE && wf.cbSize >= 22 ? bytes.le32() : wf.wFormatTag;
    if (mp_msg_test(MSGT_DEMUX, MSGL_V)) print_wave_header(track.wf, MSGL_V);
}

void read_list(demuxer_t& demuxer, byte_reader list) {
    if (list.le32() != fourcc("INFO")) return;
    while (list.left() >= 8) {
        const uint32_t id = list.le32();
        const std::string text = list.text(list.le32());
        for (const auto& row : info_keys)
            if (row.id == id && !text.empty()) demux_info_add(&demuxer, row.key, text);
        if (list.left() && !list.rest()[0]) list.skip(1);
    }
}

// True when there may be chunks behind the sound, and we can get there.
bool place_data(demuxer_t& demuxer, int64_t start, uint32_t size) {
    const int64_t file_end = demuxer.stream->end_pos;
    const bool to_the_end =
        !size || (file_end ? size >= file_end - start || file_end - start > UINT32_MAX : size >= OPEN_ENDED);
    demuxer.movi_start = start;
    demuxer.movi_end = to_the_end ? file_end : start + size;
    return !to_the_end && is_seekable_file(demuxer.stream);
}

void read_chunks(demuxer_t& demuxer, byte_window& window, wav_layout& layout) {
    for (int count = 0; count < 1000; count++) {
        byte_reader head = window.read(8);
        const uint32_t id = head.le32(), size = head.le32();
        const int64_t body = window.tell();
        if (head.failed()) return;
        if (id == fourcc("fmt ") && !layout.track.wf) {
            read_format(window, size, layout.track);
        } else if (id == fourcc("data") && !layout.has_data) {
            layout.has_data = true;
            if (!place_data(demuxer, body, size)) return;
        } else if (id == fourcc("LIST")) {
            read_list(demuxer, window.read(std::min(size, LARGEST_TAGS)));
        } else if (id == fourcc("id3 ") || id == fourcc("ID3 ")) {
            read_id3v2(demuxer, window.read(std::min(size, LARGEST_TAGS)).rest());
        } else if (id == fourcc("cue ") && window.read(4).le32() > 1) {
            layout.unread = "cue points";
        } else if (id == fourcc("SMV0")) {
            layout.unread = "pictures";
        }
        window.seek(body + size);
        // Not every writer pads odd chunks.
        if (const auto next = window.peek(1); size % 2 && !next.empty() && !next[0]) window.skip(1);
    }
}

// Discs and receivers keep coded sound in what claims to be samples; played as such it is loud noise.
void look_for_coded_sound(byte_window& window, wav_layout& layout) {
    constexpr size_t SEARCHED = 16384;
    const WAVEFORMATEX& wf = *layout.track.wf;
    if (layout.track.format != PCM || wf.nChannels != 2 || wf.wBitsPerSample != 16) return;
    const auto bytes = window.peek(SEARCHED);
    uint64_t seen = 0;
    for (size_t end = 2; end <= std::min(bytes.size(), SEARCHED); end += 2) {
        seen = seen << 16 | uint64_t(bytes[end - 2] << 8 | bytes[end - 1]);
        if (uint32_t(seen) == SPDIF_MARK) layout.unread = "S/PDIF frames";
        for (const auto& mark : dts_marks) {
            if ((seen & mark.mask) != mark.value) continue;
            mp_msg(MSGT_DEMUX, MSGL_V, "[demux_audio] DTS audio in wav, %s\n", mark.packing);
            mp_msg(MSGT_DEMUX, MSGL_DBG2, "[demux_audio] DTS sync offset = %u\n", unsigned(end - 6));
            layout.track.format = DTS;
            layout.unread = nullptr;
            return;
        }
    }
}

// From the samples in a block, since the header's own figure is rounded or wrong. 0 when blocks are of no known length.
double exact_byte_rate(const WAVEFORMATEX& wf, AVCodecID codec) {
    if (!wf.nBlockAlign || !wf.nChannels) return 0;
    if (const int bits = av_get_exact_bits_per_sample(codec); bits >= 8)
        return wf.nBlockAlign == bits / 8 * wf.nChannels ? double(wf.nSamplesPerSec) * wf.nBlockAlign : 0;
    AVCodecParameters parameters{};
    parameters.codec_id = codec;
    parameters.sample_rate = int(wf.nSamplesPerSec);
    parameters.ch_layout.nb_channels = wf.nChannels;
    parameters.block_align = wf.nBlockAlign;
    parameters.bits_per_coded_sample = wf.wBitsPerSample;
    const int samples = av_get_audio_frame_duration2(&parameters, wf.nBlockAlign);
    if (samples <= 0 || wf.wFormatTag == EXTENSIBLE) return 0;
    const double rate = double(wf.nSamplesPerSec) * wf.nBlockAlign / samples;
    const bool is_adpcm = av_get_bits_per_sample(codec) > 0;  // of others a block may be several frames
    return is_adpcm || std::abs(rate - wf.nAvgBytesPerSec) < rate / 10 ? rate : 0;
}

}  // namespace

bool open_wav(demuxer_t& demuxer, byte_window& window) {
    wav_layout layout;
    window.skip(12);
    read_chunks(demuxer, window, layout);
    sh_audio_t& track = layout.track;
    if (!track.wf || !layout.has_data) return false;
    window.seek(demuxer.movi_start);
    const WAVEFORMATEX wf = *track.wf;
    double rate = exact_byte_rate(wf, mp_stream_codec_id(track, true));
    look_for_coded_sound(window, layout);
    if (layout.unread && demux_decline(demuxer, layout.unread)) return false;
    if ((track.format == 0x55 || track.format == 0x50) && begins_mpeg_audio(window, 0)) {
        if (demuxer.movi_end) window.set_end(demuxer.movi_end);
        return open_mpeg_audio(demuxer, window);
    }
    if (rate <= 0) {
        if (demux_decline(demuxer, "blocks of unknown length")) return false;
        rate = wf.nAvgBytesPerSec;
    }

    const int samplesize = (wf.wBitsPerSample + 7) / 8;
    const int64_t block = wf.nBlockAlign ? wf.nBlockAlign : int64_t(wf.nChannels) * samplesize;
    sh_audio_t& sh = begin_sound_file(demuxer, std::make_shared<steady_sound>(demuxer, rate, block), track.format);
    sh.av_codec = mp_stream_codec_id(track, true);
    sh.wf = track.wf;
    sh.channels = wf.nChannels;
    sh.samplerate = int(wf.nSamplesPerSec);
    sh.samplesize = samplesize ? samplesize : 2;
    sh.i_bps = int(std::min(rate, 1e9));
    sh.needs_parsing = 1;  // for codecs that have a parser
    return true;
}
