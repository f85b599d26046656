/*
 * Sets up the header of a container's only picture or sound track and ties it to its queue. The
 * two add functions create a header under id 0, fill it in and pass it to the shared binding step;
 * the caller may still change what they return. The last two functions are ready-made answers that
 * a reader's check and control entries can use.
 */
#include "engine/demux/older/simple_tracks.h"

namespace {

void bind_track(demux_stream_t* ds, sh_common_t& sh) {
    // A queue switched off keeps a null `sh`, so readers can test that and skip its data.
    if (ds->id < -1) return;
    ds->id = 0;
    ds->sh = &sh;
    sh.ds = ds;
}

}  // namespace

sh_video_t& add_only_video(demuxer_t& demuxer, uint32_t format, int width, int height, double fps) {
    sh_video_t& sh = *new_sh_video_vid(&demuxer, 0, 0);
    sh.format = format;
    sh.disp_w = width;
    sh.disp_h = height;
    // An unknown rate becomes 25, so `frametime` is 0.04 and the division below never meets zero.
    sh.fps = fps > 0 ? float(fps) : 25;
    sh.frametime = 1 / sh.fps;
    bind_track(demuxer.video, sh);
    return sh;
}

sh_audio_t& add_only_audio(demuxer_t& demuxer, uint32_t format, int rate, int channels, int bits) {
    sh_audio_t& sh = *new_sh_audio_aid(&demuxer, 0, 0, nullptr);
    sh.format = format;
    sh.samplerate = rate;
    sh.channels = channels;
    sh.wf.make() = {.wFormatTag = uint16_t(format),
                    .nChannels = uint16_t(channels),
                    .nSamplesPerSec = uint32_t(rate),
                    .nAvgBytesPerSec = uint32_t(int64_t(rate) * channels * bits / 8),
                    .nBlockAlign = uint16_t(channels * bits / 8),
                    .wBitsPerSample = uint16_t(bits),
                    .cbSize = 0};
    bind_track(demuxer.audio, sh);
    return sh;
}

int accept_when_named(demuxer_t& demuxer) {
    return demux_decline(demuxer, "FFmpeg knows more variants of this format") ? 0 : demuxer.type;
}

int control_timed_packets(demuxer_t&, int command, void*) {
    return command == DEMUXER_CTRL_CORRECT_PTS ? DEMUXER_CTRL_OK : DEMUXER_CTRL_NOTIMPL;
}
