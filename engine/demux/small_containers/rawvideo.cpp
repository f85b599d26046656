// Pictures without any header: the options say what they are.
#include "engine/demux/small_containers/rawvideo.h"

#include <algorithm>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/chunks.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/seek_points.h"
#include "engine/demux/small_containers/simple_tracks.h"

// Serves pictures of equal size from a stream without structure, so all places and times come from
// one number, the bytes in a frame. Opening works it out from these options and keeps it as the
// private record. Filling and seeking divide the stream position by it to get the frame number,
// and that by the rate to get the time. There is no frame counter, so the stream has to move by
// whole frames.
rawvideo_settings_t rawvideo_settings;

namespace {

// The preset counts from 1, so 3 picks 352x288.
constexpr int preset_sizes[][2] = {{128, 96},  {176, 144}, {352, 288},   {704, 576},
                                   {720, 576}, {720, 480}, {1408, 1152}, {352, 240}};

int64_t frame_size(int64_t w, int64_t h) {  // 0 when it isn't known
    const int format = rawvideo_settings.format;
    // A stated size goes before anything the format would give.
    if (rawvideo_settings.size) return rawvideo_settings.size;
    switch (format) {
        case fourcc("Y800"):
        case fourcc("Y8  "):
            return w * h;
        case fourcc("I420"):
        case fourcc("IYUV"):
        case fourcc("YV12"):
        case fourcc("NV12"):
        case fourcc("HM12"):
            // Full brightness and two quarter-size colour planes: 176x144 takes 25344 + 88 * 144 =
            // 38016 bytes. An odd last row adds no colour.
            return w * h + w / 2 * (h & ~1);
        case fourcc("YUY2"):
        case fourcc("UYVY"):
            return w * h * 2;
    }
    const bool packed_colours = format >> 8 == 0x524742 || format >> 8 == 0x424752;  // "RGB" or "BGR", then the depth
    // The depth is rounded up to whole bytes, so 15 bits take 2 and 24 bits take 3.
    return packed_colours ? w * h * (((format & 127) + 7) / 8) : 0;
}

demuxer_t* demux_rawvideo_open(demuxer_t& demuxer) {
    // Bound by position, so this must follow the order of the fields in the struct.
    const auto [width, height, size_preset, stated_size, format, fps] = rawvideo_settings;
    const int w = size_preset ? preset_sizes[size_preset - 1][0] : width;
    const int h = size_preset ? preset_sizes[size_preset - 1][1] : height;
    if (!w || !h) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "rawvideo: width or height not specified!\n");
        return nullptr;
    }
    const int64_t size = demuxer.priv.make<int64_t>(frame_size(w, h));
    if (!size) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "rawvideo: img size not specified and unknown format!\n");
        return nullptr;
    }
    // Limited before the cast, as a large frame at a high rate may not fit an int.
    add_only_video(demuxer, uint32_t(format), w, h, fps).i_bps = int(std::min<double>(double(size) * fps, INT32_MAX));
    demuxer.start_time = 0;
    // Only whole frames count: 1000000 bytes of 38016 each are 26 frames, or 1.04 s at 25 a
    // second.
    demuxer.duration = double(demuxer.stream->end_pos / size) / fps;
    return &demuxer;
}

int demux_rawvideo_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds) {
    // The position is taken before reading, because it gives the time of this frame.
    const int64_t size = demuxer.priv.get<int64_t>(), pos = stream_tell(demuxer.stream);
    if (&ds != demuxer.video || stream_eof(demuxer.stream) || !stream_holds(demuxer.stream, uint64_t(size))) return 0;
    return ds_read_packet(&ds, demuxer.stream, size, double(pos / size) / demuxer.v_streams[0]->fps, pos, DP_FLAG_KEY);
}

void demux_rawvideo_seek(demuxer_t& demuxer, float x, float, int flags) {
    const int64_t size = demuxer.priv.get<int64_t>(), frames = demuxer.stream->end_pos / size;
    const double rate = demuxer.v_streams[0]->fps;
    // The small addition keeps a product like 2.9999999 from being cut down to frame 2.
    const double frame =
        seek_target(demuxer, x, flags, double(stream_tell(demuxer.stream) / size) / rate) * rate + 0.001;
    // Stops at the last frame, or at a billion when the length isn't known.
    stream_seek(demuxer.stream, size * int64_t(std::clamp(frame, 0.0, frames > 0 ? double(frames - 1) : 1e9)));
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_rawvideo = {
    .info = "Raw video demuxer",
    .name = "rawvideo",
    .shortdesc = "rawvideo",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_RAWVIDEO,
    .safe_check = 0,
    .fill_buffer = demux_rawvideo_fill_buffer,
    .open = demux_rawvideo_open,
    .seek = demux_rawvideo_seek,
    .control = control_timed_packets,
};
