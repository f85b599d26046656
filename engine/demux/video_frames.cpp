// What a video stream is, and its frames one by one: packets of the container, or pieces cut out of an elementary
// stream. Also the frame rate, where the stream only tells it by its frames.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <deque>
#include <optional>

#include "engine/base/ffmpeg.h"
#include "engine/base/globals.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/headers/user_data.h"
#include "engine/demux/headers/video_headers.h"
#include "engine/demux/headers/video_units.h"
#include "engine/demux/mpeg/tivo.h"

namespace {

// The property functions write these into `format`, and kind_of() tests them again for each frame,
// so a stream that came with format 0 stays of the same kind once it has been described.
constexpr uint32_t FORMAT_MPEG1 = 0x10000001, FORMAT_MPEG2 = 0x10000002, FORMAT_MPEG4 = 0x10000004,
                   FORMAT_H264 = 0x10000005;
constexpr int VARIABLE_BITRATE = 0x3FFFF;
constexpr float USUAL_FPS = 25;
constexpr double HIGHEST_FPS = 1e6;

enum class stream_kind { mpeg12, mpeg4, h264, vc1, container };

stream_kind kind_of(const sh_video_t& sh) {
    // The reader has described the stream, and its packets go to the decoder as they are.
    if (sh.ds->correct_pts && sh.av_codec) return stream_kind::container;
    switch (sh.ds->demuxer->desc->frames) {
        case video_frames::mpeg12:
            return stream_kind::mpeg12;
        case video_frames::mpeg4:
            return stream_kind::mpeg4;
        case video_frames::h264:
            return stream_kind::h264;
        case video_frames::television:
            if (sh.format == MKTAG('D', 'V', 'R', ' ')) return stream_kind::mpeg12;
            break;
        case video_frames::by_format:
            if (!sh.format || sh.format == FORMAT_MPEG1 || sh.format == FORMAT_MPEG2) return stream_kind::mpeg12;
            if (sh.format == FORMAT_MPEG4) return stream_kind::mpeg4;
            if (sh.format == FORMAT_H264) return stream_kind::h264;
            if (sh.format == MKTAG('W', 'V', 'C', '1')) return stream_kind::vc1;
            break;
        case video_frames::packets:
            break;
    }
    return stream_kind::container;
}

// A frame that was read to find out the rate, and waits to be played.
struct early_frame {
    std::vector<uint8_t> bytes;
    double pts;
};

// Of the elementary stream in a queue.
struct cutting_state {
    mp_mpeg_header_t picture;
    bool telecine = false;
    // A balance of picture lengths, kept by mpeg12_frames(). -2.5 is where pictures of one frame
    // hold it: 0.9 * -2.5 + 1 - 1.25 = -2.5.
    float telecine_cnt = -2.5f;
    // For streams that don't tell their rate: time of the last frame, and the shortest step between two.
    double last_frame_pts = 0, smallest_step = 0;
    std::deque<early_frame> early_frames;
};

cutting_state& state_of(demux_stream_t* ds) {
    return ds->cutting ? ds->cutting.get<cutting_state>() : ds->cutting.make<cutting_state>();
}

void set_fps(sh_video_t& sh, float fps) {
    sh.fps = fps;
    sh.frametime = fps ? 1 / fps : 0;
}

void clear_units(demux_stream_t* ds) {
    ds->videobuf_len = 0;
    ds->next_nal = -1;
    // Assigned in place: the property functions hold a reference to `picture` from before this
    // call, and it must stay valid.
    state_of(ds) = {};
}

// Appends the next unit. Its bytes behind the start code, empty at the end or when the buffer is full.
std::span<const uint8_t> read_unit(demux_stream_t* ds) {
    int begin = ds->videobuf_len, size = read_video_packet(ds);
    // The size counts the 4 bytes of the start code, so a unit with nothing behind it reads as
    // empty too. The span points into the shared buffer and holds until that is filled anew.
    if (size <= 4) return {};
    return {videobuffer(ds) + begin + 4, size_t(size - 4)};
}

int h264_type(int code) {
    // Of 0x165 this leaves 5, and of 0x141 and 0x101 both 1. Bit 7 stays in, so a code with it set
    // matches none of the types asked for.
    return code & 0x9F;  // without how much others refer to it
}
bool is_h264_slice(int code) {
    int type = h264_type(code);
    return type == 1 || type == 2 || type == 5;
}
bool is_h264_parameters(int code, int type) {
    // A parameter set is referred to by pictures, so a code with these two bits clear isn't taken
    // for one: 0x167 passes as type 7, 0x107 doesn't.
    return h264_type(code) == type && code & 0x60;
}

bool failed(int level, const char* text) {
    mp_msg(MSGT_DECVIDEO, level, "%s", text);
    return false;
}

// Skips, or keeps for the first frame, the units in front of the wanted one. Its code, 0 when there is none.
template <class Wanted>
int skip_until(demux_stream_t* ds, Wanted wanted) {
    int code = sync_video_packet(ds);
    while (code && !wanted(code)) code = skip_video_packet(ds);
    mp_msg(MSGT_DECVIDEO, MSGL_V, code ? "OK!\n" : "NONE :(\n");
    return code;
}
template <class Wanted>
int keep_until(demux_stream_t* ds, const char* kind, Wanted wanted) {
    int code;
    // Reading appends to the buffer, so these units come to stand in front of the first frame,
    // where the decoder finds its headers. The wanted one stays in the queue for the caller.
    while ((code = sync_video_packet(ds)) && !wanted(code)) {
        mp_msg(MSGT_DECVIDEO, MSGL_V, "%s: 0x%X\n", kind, code);
        if (!read_video_packet(ds)) return 0;
    }
    mp_msg(MSGT_DECVIDEO, MSGL_V, code ? "OK!\n" : "NONE :(\n");
    return code;
}

// Properties.

bool mpeg12_properties(sh_video_t& sh) {
    demux_stream_t* ds = sh.ds;
    mp_mpeg_header_t& picture = state_of(ds).picture;
    do {
        // Inside the loop, so that a header which was refused is gone from the buffer before the
        // next is read. The good one stays, and collect_mpeg12() puts the first picture behind it.
        clear_units(ds);
        mp_msg(MSGT_DECVIDEO, MSGL_V, "Searching for sequence header... ");
        if (!skip_until(ds, [](int code) { return code == 0x1B3; }))
            return failed(MSGL_ERR, "MPEG: FATAL: EOF while searching for sequence header.\n");
        auto header = read_unit(ds);
        if (header.empty()) return failed(MSGL_ERR, "FATAL: Cannot read sequence header.\n");
        if (mp_header_process_sequence_header(picture, header)) break;
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "MPEG: bad sequence header\n");
    } while (true);
    if (sync_video_packet(ds) == 0x1B5) {
        auto extension = read_unit(ds);
        if (extension.empty()) return failed(MSGL_ERR, "FATAL: Cannot read sequence header extension.\n");
        if (!mp_header_process_extension(picture, extension))
            return failed(MSGL_ERR, "MPEG: bad sequence header extension\n");
    }
    sh.format = picture.mpeg1 ? FORMAT_MPEG1 : FORMAT_MPEG2;
    set_fps(sh, picture.fps * float(picture.frame_rate_extension_n) / float(picture.frame_rate_extension_d));
    sh.disp_w = picture.display_picture_width;
    sh.disp_h = picture.display_picture_height;
    // Told in units of 400 bit/s, that is 50 bytes/s: 15000 makes 750000 bytes/s, logged as 6000
    // kbps. With a variable rate `i_bps` keeps the value it had.
    if (picture.bitrate != VARIABLE_BITRATE) sh.i_bps = picture.bitrate * 50;
    mp_msg(MSGT_DECVIDEO, MSGL_INFO, "VIDEO:  %s  %dx%d  (aspect %d)  %5.3f fps  %5.1f kbps (%4.1f kbyte/s)\n",
           picture.mpeg1 ? "MPEG1" : "MPEG2", sh.disp_w, sh.disp_h, picture.aspect_ratio_information, sh.fps,
           sh.i_bps * 8 / 1000.0, sh.i_bps / 1000.0);
    return true;
}

// The rate of an MPEG-4 stream, from the times of three pictures when its header doesn't tell. 0 until it is clear.
float rate_by_times(const mp_mpeg_header_t& picture, const int times[3]) {
    // Pictures come in coding order, so their times must be sorted first. With 25 units to the
    // second, 0, 3 and 1 become 0, 1 and 3, with steps of 1 and 2; the smaller gives 25 fps.
    int sorted[3] = {times[0], times[1], times[2]};
    std::sort(sorted, sorted + 3);
    mp_msg(MSGT_DECVIDEO, MSGL_V, "MIN: %d, mid: %d, max: %d\n", sorted[0], sorted[1], sorted[2]);
    int step = std::min(sorted[1] - sorted[0], sorted[2] - sorted[1]);
    if (step <= 0) return 0;
    float fps = float(picture.timeinc_resolution) / float(step);
    mp_msg(MSGT_DECVIDEO, MSGL_V, "FPS seems to be: %f, resolution: %d, delta_units: %d\n", fps,
           picture.timeinc_resolution, step);
    return fps;
}

bool mpeg4_properties(sh_video_t& sh) {
    demux_stream_t* ds = sh.ds;
    mp_mpeg_header_t& picture = state_of(ds).picture;
    clear_units(ds);
    mp_msg(MSGT_DECVIDEO, MSGL_V, "Searching for Video Object Start code... ");
    if (!skip_until(ds, [](int code) { return code < 0x120; })) return false;
    mp_msg(MSGT_DECVIDEO, MSGL_V, "Searching for Video Object Layer Start code... ");
    if (!keep_until(ds, "M4V", [](int code) { return code >= 0x120 && code < 0x130; })) return false;
    auto layer = read_unit(ds);
    if (layer.empty()) return failed(MSGL_ERR, "Can't read Video Object Layer Header\n");
    mp4_header_process_vol(picture, layer);
    mp_msg(MSGT_DECVIDEO, MSGL_V, "OK! FPS SEEMS TO BE %.3f\nSearching for Video Object Plane Start code... ", sh.fps);
    float fps = picture.fps;
    int times[3], planes = 0;
    // One plane is enough when the layer header tells the rate. Otherwise three are read, so that
    // all of `times` is filled for rate_by_times().
    do {
        if (!keep_until(ds, "M4V", [](int code) { return code == 0x1B6; })) return false;
        // Before the read, which runs to the next start code and may take the queue into a later
        // packet.
        double pts = ds->pts;
        auto plane = read_unit(ds);
        if (plane.empty()) return failed(MSGL_ERR, "Can't read Video Object Plane Header\n");
        // The buffer still has the headers in front of the first plane, so they are played with
        // it. Without this copy the frames read to find the rate would be lost.
        state_of(ds).early_frames.push_back({{videobuffer(ds), videobuffer(ds) + ds->videobuf_len}, pts});
        ds->videobuf_len = 0;
        mp4_header_process_vop(picture, plane);
        sh.disp_w = picture.display_picture_width;
        sh.disp_h = picture.display_picture_height;
        times[planes++] = int(picture.timeinc_unit);
    } while (!fps && planes < 3);
    if (!fps) fps = rate_by_times(picture, times);
    if (fps) {
        set_fps(sh, fps);
        mp_msg(MSGT_DECVIDEO, MSGL_INFO, "FPS seems to be: %f\n", fps);
    }
    sh.format = FORMAT_MPEG4;
    return true;
}

bool h264_properties(sh_video_t& sh) {
    demux_stream_t* ds = sh.ds;
    mp_mpeg_header_t& picture = state_of(ds).picture;
    clear_units(ds);
    mp_msg(MSGT_DECVIDEO, MSGL_V, "Searching for sequence parameter set... ");
    if (!skip_until(ds, [](int code) { return is_h264_parameters(code, 7); })) return false;
    auto parameters = read_unit(ds);
    if (parameters.empty()) return failed(MSGL_ERR, "Can't read sequence parameter set\n");
    h264_parse_sps(picture, parameters);
    sh.disp_w = picture.display_picture_width;
    sh.disp_h = picture.display_picture_height;
    mp_msg(MSGT_DECVIDEO, MSGL_V, "Searching for picture parameter set... ");
    if (!keep_until(ds, "H264", [](int code) { return is_h264_parameters(code, 8); })) return false;
    mp_msg(MSGT_DECVIDEO, MSGL_V, "Searching for Slice... ");
    // The slice stays in the queue: the buffer now holds the parameter sets, and collect_h264()
    // adds the picture to them.
    if (!keep_until(ds, "H264", is_h264_slice)) return false;
    sh.format = FORMAT_H264;
    if (picture.fps > 0) {
        set_fps(sh, picture.fps);
        mp_msg(MSGT_DECVIDEO, MSGL_INFO, "FPS seems to be: %f\n", sh.fps);
    }
    return true;
}

bool vc1_properties(sh_video_t& sh) {
    demux_stream_t* ds = sh.ds;
    mp_mpeg_header_t& picture = state_of(ds).picture;
    clear_units(ds);
    mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Searching for VC1 sequence header... ");
    if (!skip_until(ds, [](int code) { return code == 0x10F; }))
        return failed(MSGL_ERR, "Couldn't find VC-1 sequence header\n");
    mp_msg(MSGT_DECVIDEO, MSGL_INFO, "found\n");
    if (read_unit(ds).empty()) return failed(MSGL_ERR, "Couldn't read VC-1 sequence header!\n");
    // With the units between dropped, the buffer holds the sequence header and the entry point
    // back to back, as they go into the extra bytes of `bih` below.
    if (!skip_until(ds, [](int code) { return code == 0x10E; }))
        return failed(MSGL_V, "Couldn't find VC-1 entry point sync-code:(\n");
    if (read_unit(ds).empty()) return failed(MSGL_V, "Couldn't read VC-1 entry point sync-code:(\n");
    if (!mp_vc1_decode_sequence_header(picture, {videobuffer(ds) + 4, size_t(ds->videobuf_len - 4)})) return true;

    BITMAPINFOHEADER& bih = sh.bih.make(ds->videobuf_len);
    bih.biSize = uint32_t(sizeof bih + ds->videobuf_len);
    bih.biCompression = sh.format;
    bih.biWidth = sh.disp_w = picture.display_picture_width;
    bih.biHeight = sh.disp_h = picture.display_picture_height;
    // Start codes included. The buffer isn't emptied, so the first frame carries the same headers.
    memcpy(sh.bih.extra(), videobuffer(ds), ds->videobuf_len);
    if (picture.fps > 0) set_fps(sh, picture.fps);
    mp_msg(MSGT_DECVIDEO, MSGL_INFO, "VIDEO:  VC-1  %dx%d, %5.3f fps, header len: %d\n", sh.disp_w, sh.disp_h, sh.fps,
           ds->videobuf_len);
    return true;
}

// Frames. Each function collects one in the buffer; false when the stream has no more.

// Mostly closed captions.
void dump_user_data(std::span<const uint8_t> data) {
    if (verbose <= 1 || data.size() < 4 || !memcmp(data.data(), "TY", 2)) return;
    fprintf(stderr, "user_data: len=%3zu  %02X %02X %02X %02X '", data.size(), data[0], data[1], data[2], data[3]);
    // Captions carry a parity bit on top, which is taken off: 0xC1 prints as A. Bytes that are
    // below 0x20 without it are control codes and left out.
    for (uint8_t byte : data)
        if (byte & 0x60) fputc(byte & 0x7F, stderr);
    fprintf(stderr, "'\n");
}

struct mpeg12_picture {
    int type = 0;  // 1 I, 2 P, 3 B
    double pts = 0;
};

bool collect_mpeg12(demux_stream_t* ds, mpeg12_picture& coded) {
    mp_mpeg_header_t& picture = state_of(ds).picture;
    bool in_frame = false;
    while (ds->videobuf_len < VIDEOBUFFER_SIZE - 4) {
        int code = sync_video_packet(ds);
        bool slice = code > 0x100 && code < 0x1B0;
        // The first unit behind the slices shows that the picture is complete, and is left for the
        // next call. This is tested before the end of the stream, where the code is 0, so that the
        // last picture is still returned.
        if (in_frame && !slice) return true;
        if (!code) return false;
        if (code == 0x100) {
            coded.pts = ds->pts;
            // A second picture that begins in the same packet must not get the same time; 0 counts
            // as not told in advance_mpeg12_time().
            ds->pts = 0;
        }
        in_frame |= slice;
        auto unit = read_unit(ds);
        if (code == 0x1B2 && unit.size() > 2 && !memcmp(unit.data(), "TY", 2)) tivo_captions.process(unit.subspan(2));
        if (code == 0x1B2) dump_user_data(unit);
        if (code == 0x1B2 && unit.size() > 2 && !memcmp(unit.data(), "CC", 2) && take_dvd_captions)
            take_dvd_captions(unit.subspan(2));
        if (code == 0x1B3) mp_header_process_sequence_header(picture, unit);
        if (code == 0x1B5) mp_header_process_extension(picture, unit);
        // Ten bits of picture number stand before the three of the type: a second byte of 0x50 is
        // 01 010 000 in bits, so type 2, a P picture.
        if (code == 0x100 && unit.size() > 1) coded.type = unit[1] >> 3 & 7;
    }
    return true;
}

bool collect_early_frame(demux_stream_t* ds, double& pts) {
    auto& early_frames = state_of(ds).early_frames;
    if (early_frames.empty()) return false;
    const early_frame& frame = early_frames.front();
    memcpy(videobuffer(ds), frame.bytes.data(), frame.bytes.size());
    ds->videobuf_len = int(frame.bytes.size());
    pts = frame.pts;
    early_frames.pop_front();
    return true;
}

// Reads units until one of this code is in.
bool collect_until(demux_stream_t* ds, int last) {
    while (ds->videobuf_len < VIDEOBUFFER_SIZE - 4) {
        int code = sync_video_packet(ds);
        // An end before the wanted unit means no frame, even if headers have been gathered. Units
        // in front of it go with it, those behind it with the next frame.
        if (!code || !read_video_packet(ds)) return false;
        if (code == last) break;
    }
    return true;
}

bool collect_h264(sh_video_t& sh, bool force_fps) {
    demux_stream_t* ds = sh.ds;
    // A slice of the first macroblock begins a new picture. Its first byte is still in the queue.
    auto begins_picture = [&] {
        // The number of the first macroblock comes first in a slice, and 0 is coded as a single 1
        // bit: 0x88 begins a picture, 0x42 goes on with one. When the start code ended its packet,
        // the next has to be fetched before this byte can be seen.
        return (ds->buffer_pos < ds->buffer_size || ds_fill_buffer(ds)) && ds->buffer_size &&
               ds->buffer[ds->buffer_pos] & 0x80;
    };
    mp_mpeg_header_t& picture = state_of(ds).picture;
    bool in_picture = false;
    while (ds->videobuf_len < VIDEOBUFFER_SIZE - 4) {
        int code = sync_video_packet(ds), type = h264_type(code);
        // Gives out the last picture of the stream, but not parameters with no slice behind them.
        if (!code) return in_picture;
        bool slice = is_h264_slice(code);
        bool leads_picture = type >= 6 && type <= 9;  // remarks, parameters and delimiters stand in front
        // Left unread, so that it becomes the first unit of the next picture. begins_picture() is
        // asked last, as it may fetch a packet.
        if (in_picture && (leads_picture || (slice && begins_picture()))) break;
        auto unit = read_unit(ds);
        if (is_h264_parameters(code, 7)) {
            h264_parse_sps(picture, unit);
            if (picture.fps > 0 && !force_fps) set_fps(sh, picture.fps);
        }
        in_picture |= slice;
    }
    return true;
}

// Length of the picture just read, in frames: films on NTSC discs show some of them for longer.
float mpeg12_frames(sh_video_t& sh, bool force_fps) {
    cutting_state& state = state_of(sh.ds);
    mp_mpeg_header_t& picture = state.picture;
    float fps = frameratecode2framerate[picture.frame_rate_code] * float(picture.frame_rate_extension_n) /
                float(picture.frame_rate_extension_d);
    // Under telecine the rate is 0.8 of the header's on purpose, so a difference is no change
    // then.
    if (fps != sh.fps && !force_fps && !state.telecine) {
        mp_msg(MSGT_CPLAYER, MSGL_WARN, "Warning! FPS changed %5.3f -> %5.3f  (%f) [%d]  \n", sh.fps, fps, sh.fps - fps,
               picture.frame_rate_code);
        set_fps(sh, fps);
    }
    float frames = float(picture.display_time) * 0.01f;
    // Back to one frame, in hundredths, lest a longer time told for this picture be taken for the
    // next one's as well.
    picture.display_time = 100;
    // Telecined film alternates between 1 and 1.5 frames, 1.25 on average, so the balance goes
    // towards 0: from -2.5 it comes within 0.5 after 13 or 14 pictures. Pictures of one frame pull
    // it back to -2.5.
    state.telecine_cnt = 0.9f * state.telecine_cnt + frames - 1.25f;
    mp_msg(MSGT_DECVIDEO, MSGL_DBG2, "\r telecine = %3.1f  %5.3f     \n", frames, state.telecine_cnt);
    if (!state.telecine && state.telecine_cnt > -0.5f && state.telecine_cnt < 0.5f && !force_fps) {
        // From 29.97 to 23.976 fps, for example. The longer showing is now in the frame time, and
        // so a picture counts as 1 below.
        sh.fps *= 0.8f;
        sh.frametime *= 1.25f;
        mp_msg(MSGT_DECVIDEO, MSGL_INFO,
               "\ndemux_mpg: 24000/1001fps progressive NTSC content detected, switching framerate.\n");
        state.telecine = true;
    }
    if (!state.telecine) return frames;
    // From 0, nine pictures of one frame bring it to -1.53. The next picture then finds the
    // header's rate different from `fps` and sets it again.
    if (state.telecine_cnt < -1.5f || state.telecine_cnt > 1.5f) {
        mp_msg(MSGT_DECVIDEO, MSGL_INFO, "\ndemux_mpg: 30000/1001fps NTSC content detected, switching framerate.\n");
        state.telecine = false;
    }
    return 1;
}

// MPEG-1/2 pictures come in coding order: a reference picture is shown when the next one arrives.
void advance_mpeg12_time(sh_video_t& sh, const mpeg12_picture& coded, float frame_time) {
    sh.pts += frame_time;
    if (coded.type == 1) sh.ds->flags |= 1;
    if (coded.type <= 2) {
        // The told time of a reference picture waits in `i_pts` until the next reference arrives.
        // Coded I 0.12, B 0.04, B 0.08, P 0.24, the P moves the clock to 0.12 and leaves 0.24
        // waiting. Without a told time, the sum above stands.
        if (sh.i_pts) {
            sh.pts = sh.i_pts;
            sh.i_pts = coded.pts;
        } else if (coded.pts) {
            sh.i_pts = coded.pts;
        }
    } else if (coded.pts) {
        sh.pts = coded.pts;
    }
}

// Streams that tell no rate: the shortest time between two frames, whatever their order, is that of one.
void guess_rate(sh_video_t& sh, double pts) {
    cutting_state& state = state_of(sh.ds);
    double step = std::abs(pts - state.last_frame_pts);
    bool plausible = pts > 0 && state.last_frame_pts > 0 && step > 0.001 && step < 1;
    // Times of 0.04, 0.16, 0.08 and 0.12 give steps of 0.12, 0.08 and 0.04, so 25 fps. A new step
    // must be shorter by more than a millisecond, or rounded time stamps would push the rate up
    // little by little.
    if (plausible && (!state.smallest_step || step < state.smallest_step - 0.001)) state.smallest_step = step;
    state.last_frame_pts = pts;
    set_fps(sh, state.smallest_step ? float(1 / state.smallest_step) : USUAL_FPS);
}

// Some containers have their clock for a frame rate.
bool counts_milliseconds(const sh_video_t& sh) {
    return sh.fps >= 1000 && sh.fps < 1001;
}

// How long the frame is shown, where the container knows better than the rate does. Empty: it doesn't.
std::optional<double> container_duration(sh_video_t& sh, double previous) {
    demux_stream_t* ds = sh.ds;
    auto measured = [&] {
        // With no time to be had for the next packet, the step from the frame before serves
        // instead.
        double next = ds_get_next_pts(ds);
        return next == MP_NOPTS_VALUE ? ds->pts - previous : next - ds->pts;
    };
    switch (ds->demuxer->desc->lengths) {
        case frame_lengths::until_next: {
            double duration = measured();
            if (duration < 0) {
                mp_msg(MSGT_CPLAYER, MSGL_WARN,
                       "\nInvalid frame duration value (%5.3f/%5.3f => %5.3f). Defaulting to %5.3f sec.\n", ds->pts,
                       previous, duration, sh.frametime);
                return {};
            }
            // The rate follows the measured step: 0.04 makes 25. A step of 0 leaves the rate alone
            // and is returned as it is.
            if (duration > 0) {
                const float fps = float(std::min(1 / duration, HIGHEST_FPS));
                if (counts_milliseconds(sh))
                    mp_msg(MSGT_CPLAYER, MSGL_V, "\navg. framerate: %d fps             \n", int(fps));
                set_fps(sh, fps);
            }
            return duration;
        }
        case frame_lengths::always_until_next: {
            double duration = measured();
            return duration >= 0 && previous > 0 ? duration : 0.001;
        }
        case frame_lengths::since_last:
            if (ds->pts > 0 && previous > 0 && ds->pts > previous) return ds->pts - previous;
            return {};
        case frame_lengths::until_next_if_odd:
            if (counts_milliseconds(sh) || sh.fps < 2)
                if (double duration = measured(); duration >= 0) return duration;
            return {};
        case frame_lengths::by_rate:
            break;
    }
    return {};
}

}  // namespace

int video_read_properties(sh_video_t* sh_video) {
    switch (kind_of(*sh_video)) {
        case stream_kind::mpeg12:
            return mpeg12_properties(*sh_video);
        case stream_kind::mpeg4:
            return mpeg4_properties(*sh_video);
        case stream_kind::h264:
            return h264_properties(*sh_video);
        case stream_kind::vc1:
            return vc1_properties(*sh_video);
        default:
            return true;
    }
}

int video_read_frame(sh_video_t* sh_video, float* frame_time_ptr, uint8_t** start, int force_fps) {
    sh_video_t& sh = *sh_video;
    demux_stream_t* ds = sh.ds;
    const double previous = ds->pts;
    const stream_kind kind = kind_of(sh);
    mpeg12_picture coded;
    float frames = 1;
    int length = 0;
    bool got = false;
    *start = nullptr;
    // A frame has the time of the packet that it begins in. Its end is found only in the next one.
    if (kind != stream_kind::container) sync_video_packet(ds);
    double pts = ds->pts;
    switch (kind) {
        case stream_kind::mpeg12:
            got = collect_mpeg12(ds, coded);
            if (got) frames = mpeg12_frames(sh, force_fps);
            break;
        case stream_kind::mpeg4:
            // Frames from mpeg4_properties() go first, in the order they were read, and bring
            // their own time in `pts`.
            got = collect_early_frame(ds, pts) || collect_until(ds, 0x1B6);
            break;
        case stream_kind::h264:
            got = collect_h264(sh, force_fps);
            break;
        case stream_kind::vc1:
            got = collect_until(ds, 0x10D);
            break;
        case stream_kind::container:
            length = ds_get_packet(ds, start);
            got = length >= 0;
            pts = ds->pts;
            break;
    }
    if (!got) return -1;
    if (kind != stream_kind::container) {
        *start = videobuffer(ds);
        length = ds->videobuf_len;
        // FFmpeg's bit readers may read a little past the end, and must find zeros there.
        memset(videobuffer(ds) + length, 0, MP_INPUT_BUFFER_PADDING_SIZE);
        // `start` keeps pointing at these bytes, so the caller must be done with them before the
        // next call.
        ds->videobuf_len = 0;
        // guess_rate() sets a rate at once, so a test of `fps` alone would stop it after one
        // frame; the time it stored keeps it going. It comes before the frame time is worked out
        // below.
        if (!sh.fps || state_of(ds).last_frame_pts) guess_rate(sh, pts);
    }

    sh.num_frames += frames;
    sh.num_frames_decoded++;
    float frame_time = frames * sh.frametime;
    // With a forced rate the container isn't asked: its times would overrule that rate, and
    // `until_next` would even set another.
    if (!force_fps)
        if (auto duration = container_duration(sh, previous)) frame_time = float(*duration);
    if (kind == stream_kind::mpeg12)
        advance_mpeg12_time(sh, coded, frame_time);
    else
        sh.pts = pts;
    if (frame_time_ptr) *frame_time_ptr = frame_time;
    return length;
}
