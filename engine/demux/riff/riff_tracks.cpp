#include "engine/demux/riff/riff_tracks.h"

#include <algorithm>
#include <climits>

#include "engine/base/mp_msg.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/demux/riff/riff.h"
#include "engine/demux/track_choice.h"

namespace {

constexpr uint16_t PCM = 1, EXTENSIBLE = 0xFFFE, EXTENSION_SIZE = 22;

template <class Record>
void copy_record(std::span<const uint8_t> bytes, riff_record<Record>& record) {
    record.make(std::max(bytes.size(), sizeof(Record)) - sizeof(Record));
    std::ranges::copy(bytes, reinterpret_cast<uint8_t*>(record.get()));
}

// Writers cut these anywhere, not between frames.
bool is_byte_stream(int codec) {
    return codec == AV_CODEC_ID_MP2 || codec == AV_CODEC_ID_MP3 || codec == AV_CODEC_ID_AC3 ||
           codec == AV_CODEC_ID_EAC3 || codec == AV_CODEC_ID_DTS || codec == AV_CODEC_ID_AAC_LATM;
}

// Coded sound would be loud noise, taken for them. Its rate is another.
bool describes_plain_samples(const WAVEFORMATEX& wf) {
    return wf.nBlockAlign && wf.nBlockAlign == wf.nChannels * wf.wBitsPerSample / 8 &&
           wf.nAvgBytesPerSec == uint64_t(wf.nSamplesPerSec) * wf.nBlockAlign;
}

void select_if_wanted(demux_stream_t* ds, int number, const char* kind) {
    if (ds->id != -1 && ds->id != number) return;
    select_slot(ds, number);
    mp_msg(MSGT_DEMUX, MSGL_V, "Auto-selected %s %s ID = %d\n", ds->demuxer->desc->shortdesc, kind, number);
}

// Bitmaps are stored from the bottom up, and decoders show them so, unless the height is negative. Those get the name
// of their pixels instead.
void name_top_down_bitmap(sh_video_t& track) {
    constexpr uint32_t BGR = 0x42475200;
    BITMAPINFOHEADER& bih = *track.bih;
    if (bih.biCompression || bih.biHeight >= 0) return;
    track.format = bih.biCompression = BGR | (bih.biBitCount == 16 ? 15 : uint8_t(bih.biBitCount));
}

}  // namespace

void read_bitmap_format(byte_reader record, sh_video_t& track) {
    copy_record(record.rest(), track.bih);
    BITMAPINFOHEADER& bih = *track.bih;
    const auto size = uint32_t(record.left());
    const bool has_palette_behind = int32_t(bih.biCompression) < 2 && bih.biSize == sizeof bih;
    if (has_palette_behind || (bih.biSize > size && bih.biSize > sizeof bih)) bih.biSize = size;
    track.format = bih.biCompression;
    track.av_codec = mp_stream_codec_id(track, false);
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_video_header(track.bih, MSGL_V);
    name_top_down_bitmap(track);
}

void read_wave_format(byte_reader record, sh_audio_t& track) {
    copy_record(record.rest(), track.wf);
    WAVEFORMATEX& wf = *track.wf;
    wf.cbSize = uint16_t(std::min<size_t>(wf.cbSize, track.wf.extra_size()));
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_wave_header(track.wf, MSGL_V);
    if (!wf.wFormatTag && describes_plain_samples(wf)) wf.wFormatTag = PCM;  // some writers leave it out
    track.format = wf.wFormatTag;
    if (wf.wFormatTag == EXTENSIBLE && wf.cbSize >= EXTENSION_SIZE) {
        uint8_t* extra = track.wf.extra();
        track.format = byte_reader({extra + 6, 4}).le32();
        if (track.format < EXTENSIBLE) {  // decoders expect their own data right behind the record
            wf.wFormatTag = uint16_t(track.format);
            wf.cbSize -= EXTENSION_SIZE;
            memmove(extra, extra + EXTENSION_SIZE, wf.cbSize);
        }
    }
    track.av_codec = mp_stream_codec_id(track, true);
    track.needs_parsing = is_byte_stream(track.av_codec) || (track.av_codec == AV_CODEC_ID_AAC && !wf.cbSize);
    if (track.needs_parsing) track.format = mp_codec_id2tag(AVCodecID(track.av_codec), track.format, true);
    track.channels = wf.nChannels;
    track.samplerate = int(wf.nSamplesPerSec);
    track.i_bps = int(std::min<uint32_t>(wf.nAvgBytesPerSec, INT_MAX));
}

void announce_track(demuxer_t& demuxer, int number, const sh_video_t& described) {
    sh_video_t& sh = *announce_video(&demuxer, number, number, described);
    sh.disp_w = sh.bih->biWidth;
    sh.disp_h = sh.bih->biHeight = int(std::min<int64_t>(std::abs(int64_t(sh.bih->biHeight)), INT_MAX));
    sh.frametime = 1 / sh.fps;
    mp_msg(MSGT_DEMUX, MSGL_INFO, "[%sheader] Video stream found, -vid %d\n", demuxer.desc->name, number);
    select_if_wanted(demuxer.video, number, "video");
}

void announce_track(demuxer_t& demuxer, int number, const sh_audio_t& described) {
    announce_audio(&demuxer, number, number, described, described.lang);
    mp_msg(MSGT_DEMUX, MSGL_INFO, "[%sheader] Audio stream found, -aid %d\n", demuxer.desc->name, number);
    select_if_wanted(demuxer.audio, number, "audio");
}

demux_stream_t* queue_of_track(const demuxer_t& demuxer, int number) {
    if (number == demuxer.video->id && demuxer.v_streams[number]) return demuxer.video;
    return number == demuxer.audio->id && demuxer.a_streams[number] ? demuxer.audio : nullptr;
}
