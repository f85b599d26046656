// YUV4MPEG2, and its older form with a header of fixed places: lines of text between plain 4:2:0 pictures.
#include <algorithm>
#include <utility>

#include "engine/base/abort_flag.h"
#include "engine/base/demuxer_type.h"
#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/seek_points.h"
#include "engine/demux/small_containers/simple_tracks.h"
#include "engine/demux/small_containers/y4m_headers.h"

namespace {

// "FRAME" and its line end. Lines with parameters are longer, which makes the duration an estimate
// and can send seeking the slow way.
constexpr int PLAIN_FRAME_HEADER_SIZE = 6;

// `info` stays that of the first stream, whose size the decoder was given. Header parsing leaves
// `fps` above zero even after a bad rate, so 1 / fps can be taken without a check.
struct y4m_priv_t {
    y4m_stream_info_t info;
    double fps = 0;   // of the stream that is being read: several may have been joined
    double time = 0;  // of the next picture
};

// Leaves the stream at the next picture. False at the end, after a message unless that is a proper one.
bool find_picture(demuxer_t& demuxer, y4m_priv_t& priv) {
    y4m_result result;
    y4m_stream_info_t joined;
    while ((result = y4m_read_frame_header(demuxer.stream, joined)) == y4m_result::new_stream) {
        priv.fps = joined.fps;
        // Raw pictures can't tell their decoder of another size.
        if (joined.width != priv.info.width || joined.height != priv.info.height) {
            result = y4m_result::out_of_range;
            break;
        }
    }
    // Checked before any of the picture is sent, so a cut one is reported and dropped whole.
    if (result == y4m_result::ok && !stream_holds(demuxer.stream, uint64_t(priv.info.frame_length())))
        result = y4m_result::cut_short;
    if (result != y4m_result::ok && result != y4m_result::end_of_file)
        mp_msg(MSGT_DEMUX, MSGL_ERR, "error reading frame %s\n", y4m_strerr(result));
    return result == y4m_result::ok;
}

int y4m_check_file(demuxer_t& demuxer) {
    mp_msg(MSGT_DEMUX, MSGL_V, "Checking for YUV4MPEG2\n");
    const int64_t start = stream_tell(demuxer.stream);
    char mark[10] = {};
    stream_read(demuxer.stream, mark, 9);
    if (std::string_view(mark) == "YUV4MPEG ")
        mp_msg(MSGT_DEMUX, MSGL_V, "Found older YUV4MPEG format (used by xawtv)\n");
    else if (std::string_view(mark) != "YUV4MPEG2")
        return 0;
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "Success: YUV4MPEG2\n");
    // demux_open_y4m reads the header from its first letter again.
    stream_seek(demuxer.stream, start);
    return DEMUXER_TYPE_Y4M;
}

demuxer_t* demux_open_y4m(demuxer_t& demuxer) {
    auto& priv = demuxer.priv.make<y4m_priv_t>();
    y4m_stream_info_t& info = priv.info;
    if (const y4m_result result = y4m_read_stream_header(demuxer.stream, info); result != y4m_result::ok) {
        mp_msg(MSGT_DEMUXER, MSGL_FATAL, "error parsing YUV4MPEG header: %s\n", y4m_strerr(result));
        // A fault in a lesser tag, such as an aspect of "4", is reported, and playing goes on if
        // size and layout are usable. A result of ok already implies that they are.
        if (!info.is_playable()) return nullptr;
    }
    priv.fps = info.fps;
    sh_video_t& sh = add_only_video(demuxer, fourcc("I420"), info.width, info.height, info.fps);
    // Twelve bits a pixel: eight of brightness, and two colour bytes for every four pixels.
    add_bitmap_header(sh, 3, 12);
    // 720 x 576 with samples of 16:15 gives 4:3; an unknown sample shape gives zero.
    sh.aspect = float(info.sample_aspect * info.width / info.height);
    if (info.has_full_range) sh.color_range = AVCOL_RANGE_JPEG;
    sh.field_order = info.field_order;
    mp_msg(MSGT_DEMUX, MSGL_INFO, "YUV4MPEG2 Video stream %d size: display: %dx%d, codec: %ux%u\n", demuxer.video->id,
           sh.disp_w, sh.disp_h, sh.bih->biWidth, sh.bih->biHeight);
    demuxer.movi_start = stream_tell(demuxer.stream);
    const int64_t frames = (demuxer.movi_end - demuxer.movi_start) / (info.frame_length() + PLAIN_FRAME_HEADER_SIZE);
    demuxer.start_time = 0;
    demuxer.duration = double(std::max<int64_t>(frames, 0)) / info.fps;
    demuxer.seekable = is_seekable_file(demuxer.stream);
    return &demuxer;
}

int demux_y4m_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    auto& priv = demuxer.priv.get<y4m_priv_t>();
    demuxer.filepos = stream_tell(demuxer.stream);
    if (!demuxer.video->sh || !find_picture(demuxer, priv)) return 0;
    // find_picture has to come first, because it may take up the rate of a joined stream. At 25 a
    // second each picture moves the time on by 0.04.
    const double pts = std::exchange(priv.time, priv.time + 1 / priv.fps);
    return ds_read_packet(demuxer.video, demuxer.stream, priv.info.frame_length(), pts, demuxer.filepos, DP_FLAG_KEY);
}

// The lines between the pictures are mostly all alike. Where they aren't, the file is walked through.
void demux_seek_y4m(demuxer_t& demuxer, float x, float, int flags) {
    auto& priv = demuxer.priv.get<y4m_priv_t>();
    stream_t* stream = demuxer.stream;
    // Both ways below start from the first header, so its rate holds again.
    priv.fps = priv.info.fps;
    // The small addition keeps rounding from falling into the picture before. The cap is half a
    // picture short of the end: of 250 pictures at 25 a second, 9.98 gives number 249, the last.
    const double target =
        std::min(seek_target(demuxer, x, flags, priv.time) + 0.0005, demuxer.duration - 0.5 / priv.fps);
    const auto frame = int64_t(std::max(target * priv.fps, 0.0));
    int64_t position = demuxer.movi_start + frame * (priv.info.frame_length() + PLAIN_FRAME_HEADER_SIZE);
    char line[PLAIN_FRAME_HEADER_SIZE + 1] = {};
    // Tests the computed place: a failed seek leaves the line empty, which leads to the walk.
    if (stream_seek(stream, position)) stream_read(stream, line, PLAIN_FRAME_HEADER_SIZE);
    priv.time = double(frame) / priv.fps;
    if (std::string_view(line) != "FRAME\n") {
        stream_seek(stream, position = demuxer.movi_start);
        // find_picture stops behind the line, so adding the picture's length gives the start of
        // the next line. With a target of 0.1 at 25 a second, two pictures are passed and the time
        // is 0.08.
        for (priv.time = 0; may_wait() && find_picture(demuxer, priv) && priv.time + 1 / priv.fps <= target;) {
            stream_seek(stream, position = stream_tell(stream) + priv.info.frame_length());
            priv.time += 1 / priv.fps;
        }
    }
    // Both ways have read past the place they chose, and the next fill expects a line there.
    stream_seek(stream, position);
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_y4m = {
    .info = "YUV4MPEG2 demuxer",
    .name = "y4m",
    .shortdesc = "YUV4MPEG2",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_Y4M,
    .safe_check = 1,
    .check_file = y4m_check_file,
    .fill_buffer = demux_y4m_fill_buffer,
    .open = demux_open_y4m,
    .seek = demux_seek_y4m,
    .control = control_timed_packets,
};
