#include "engine/demux/riff_tracks.h"

#include <algorithm>

#include "engine/base/mp_msg.h"
#include "engine/demux/codec_tags.h"
#include "engine/demux/riff.h"

namespace {

constexpr uint16_t EXTENSIBLE = 0xFFFE, EXTENSION_SIZE = 22;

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

template <class Header>
void take_over(Header& announced, const Header& described, int number) {
    demux_stream_t* ds = announced.ds;
    announced = described;
    announced.ds = ds;
    if (ds->id == -1) ds->id = number;
    if (ds->id == number) ds->sh = &announced;
}

}  // namespace

void read_bitmap_format(byte_reader record, sh_video_t& track) {
    copy_record(record.rest(), track.bih);
    BITMAPINFOHEADER& bih = *track.bih;
    const auto size = uint32_t(record.left());
    const bool has_palette_behind = int32_t(bih.biCompression) < 2 && bih.biSize == sizeof bih;
    if (has_palette_behind || (bih.biSize > size && bih.biSize > sizeof bih)) bih.biSize = size;
    track.format = bih.biCompression;
    track.av_codec = mp_tag2codec_id(track.format, false);
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_video_header(track.bih, MSGL_V);
}

void read_wave_format(byte_reader record, sh_audio_t& track) {
    copy_record(record.rest(), track.wf);
    WAVEFORMATEX& wf = *track.wf;
    wf.cbSize = uint16_t(std::min<size_t>(wf.cbSize, track.wf.extra_size()));
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_wave_header(track.wf, MSGL_V);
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
    sh_video_t& sh = *new_sh_video_vid(&demuxer, number, number);
    take_over(sh, described, number);
    sh.vid = number;
    sh.disp_w = sh.bih->biWidth;
    sh.disp_h = sh.bih->biHeight = int(std::min<int64_t>(std::abs(int64_t(sh.bih->biHeight)), INT_MAX));
    sh.frametime = 1 / sh.fps;
    mp_msg(MSGT_DEMUX, MSGL_INFO, "[%sheader] Video stream found, -vid %d\n", demuxer.desc->name, number);
}

void announce_track(demuxer_t& demuxer, int number, const sh_audio_t& described) {
    sh_audio_t& sh = *new_sh_audio_aid(&demuxer, number, number, described.lang.c_str(), described.name.c_str());
    take_over(sh, described, number);
    sh.aid = number;
    mp_msg(MSGT_DEMUX, MSGL_INFO, "[%sheader] Audio stream found, -aid %d\n", demuxer.desc->name, number);
}

bool select_track(demux_stream_t& ds, int& number) {
    static_assert(MAX_A_STREAMS == MAX_V_STREAMS);
    const demuxer_t& demuxer = *ds.demuxer;
    const auto exists = [&](int slot) {
        if (slot < 0 || slot >= MAX_A_STREAMS) return false;
        return &ds == demuxer.audio ? bool(demuxer.a_streams[slot]) : bool(demuxer.v_streams[slot]);
    };
    for (int step = 1; number == -1 && step <= MAX_A_STREAMS; step++)
        if (const int slot = (std::max(ds.id, -1) + step) % MAX_A_STREAMS; exists(slot)) number = slot;
    if (number == ds.id || (number != -2 && !exists(number))) return false;
    ds_free_packs(&ds);
    ds.id = number;
    ds.eof = false;
    return true;
}

demux_stream_t* queue_of_track(const demuxer_t& demuxer, int number) {
    if (number == demuxer.video->id && demuxer.v_streams[number]) return demuxer.video;
    return number == demuxer.audio->id && demuxer.a_streams[number] ? demuxer.audio : nullptr;
}

int answer_percent(const demuxer_t& demuxer, double time, void* argument) {
    if (demuxer.duration <= 0) return DEMUXER_CTRL_DONTKNOW;
    *static_cast<int*>(argument) = int(std::clamp((time - demuxer.start_time) / demuxer.duration, 0.0, 1.0) * 100);
    return DEMUXER_CTRL_OK;
}
