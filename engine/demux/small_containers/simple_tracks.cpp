/*
 * Creates the stream headers for the small readers, fills in what they know, and binds each track
 * to its queue. The bitmap header is built from the video header, so `add_only_video` must have
 * run before it.
 */
#include "engine/demux/small_containers/simple_tracks.h"

#include <algorithm>

#include "engine/demux/track_choice.h"

sh_video_t& add_only_video(demuxer_t& demuxer, uint32_t format, int width, int height, double fps, int id) {
    sh_video_t& sh = *new_sh_video_vid(&demuxer, id, id);
    sh.format = format;
    sh.disp_w = width;
    sh.disp_h = height;
    // Rates out of range, with 0 and NaN among them, become 25, which keeps `frametime` finite.
    sh.fps = fps >= 0.001 && fps <= 1e6 ? float(fps) : 25;
    sh.frametime = 1 / sh.fps;
    // An id below -1 leaves the queue without a track.
    if (demuxer.video->id >= -1) select_slot(demuxer.video, id);
    return sh;
}

sh_audio_t& add_only_audio(demuxer_t& demuxer, uint32_t format, int id) {
    sh_audio_t& sh = *new_sh_audio_aid(&demuxer, id, id, nullptr);
    sh.format = format;
    if (demuxer.audio->id >= -1) select_slot(demuxer.audio, id);
    return sh;
}

sh_audio_t& add_only_audio(demuxer_t& demuxer, uint32_t format, int rate, int channels, int bits, int id) {
    sh_audio_t& sh = add_only_audio(demuxer, format, id);
    sh.samplerate = rate;
    sh.channels = channels;
    // The tag keeps only the low 16 bits of the format; `sh.format` has them all. 22050 Hz, 2
    // channels and 16 bits give 88200 bytes a second in blocks of 4.
    sh.wf.make() = {.wFormatTag = uint16_t(format),
                    .nChannels = uint16_t(channels),
                    .nSamplesPerSec = uint32_t(rate),
                    .nAvgBytesPerSec = uint32_t(int64_t(rate) * channels * bits / 8),
                    .nBlockAlign = uint16_t(channels * bits / 8),
                    .wBitsPerSample = uint16_t(bits),
                    .cbSize = 0};
    return sh;
}

void add_bitmap_header(sh_video_t& sh, int planes, int bits, std::span<const uint8_t> extra) {
    // `biSize` counts the extra bytes too, and the image size is worked out in 64 bits.
    sh.bih.make(extra.size()) = {.biSize = uint32_t(sizeof(BITMAPINFOHEADER) + extra.size()),
                                 .biWidth = sh.disp_w,
                                 .biHeight = sh.disp_h,
                                 .biPlanes = uint16_t(planes),
                                 .biBitCount = uint16_t(bits),
                                 .biCompression = sh.format,
                                 .biSizeImage = uint32_t(uint64_t(sh.disp_w) * sh.disp_h * bits / 8)};
    std::ranges::copy(extra, sh.bih.extra());
}

// Correct times are the one thing confirmed; other commands are left to the caller.
int control_timed_packets(demuxer_t&, int command, void*) {
    return command == DEMUXER_CTRL_CORRECT_PTS ? DEMUXER_CTRL_OK : DEMUXER_CTRL_NOTIMPL;
}
