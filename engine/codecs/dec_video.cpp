/*
 * Opens a decoder for a video stream, turns packets into timed pictures and hands them to the
 * filter chain. init_best_video_codec walks the codec table until a driver's init succeeds; row
 * and driver then stay in the sh_video_t, which carries the state between calls. For each packet
 * decode_video completes the picture's colours, fields and time, and filter_video passes it on.
 * After a jump resync_video_stream has to drop the waiting times. Quality and colour settings go
 * to the chain first, then to the decoder.
 */
#include "engine/codecs/dec_video.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <utility>

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/stream_setup.h"
#include "engine/codecs/video/video_drivers.h"
#include "engine/demux/demuxer.h"
#include "engine/subtitles/eosd.h"
#include "engine/video/vf.h"

std::vector<std::string> video_codec_list, video_driver_families;
// Which field comes first: 0 the top one, 1 the bottom one, whatever the stream says; -1 leaves
// the order alone.
int field_dominance = -1;

namespace {

using row_names = std::set<std::string>;

const vd_functions_t* find_video_driver(const std::string& name) {
    for (const auto* driver = mpcodecs_vd_drivers; *driver; driver++)
        if (name == (*driver)->info->short_name) return *driver;
    return nullptr;
}

// Opens the row's driver for the stream; the stream's size is as before when that fails.
bool open_picture_decoder(sh_video_t& sh, const codecs_t& row) {
    // Set before init, because mpcodecs_control reaches the driver through it; back to null when
    // init fails.
    sh.mpvdec = find_video_driver(row.drv);
    if (!sh.mpvdec) {
        mp_msg(MSGT_DECVIDEO, MSGL_WARN,
               "Requested video codec family [%s] (vfm=%s) not available.\nEnable it at compilation.\n",
               row.name.c_str(), row.drv.c_str());
        return false;
    }
    const int width = sh.bih ? sh.bih->biWidth : sh.disp_w, height = sh.bih ? sh.bih->biHeight : sh.disp_h;
    const auto set_size = [&](int w, int h) {
        sh.disp_w = w;
        sh.disp_h = h;
        if (sh.bih) sh.bih->biWidth = w, sh.bih->biHeight = h;
    };
    const int unit = row.flags & CODECS_FLAG_ALIGN16 ? 16 : 1;
    // Rounds up to whole units: with 16 a width of 718 becomes (718 + 15) / 16 * 16 = 720. With 1
    // nothing changes.
    set_size((width + unit - 1) / unit * unit, (height + unit - 1) / unit * unit);
    mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Opening video decoder: [%s] %s\n", sh.mpvdec->info->short_name,
           sh.mpvdec->info->name);
    sh.vf_initialized = std::max(sh.vf_initialized, 0);
    sh.initialized = sh.mpvdec->init(sh);
    if (sh.initialized) return true;
    mp_msg(MSGT_DECVIDEO, MSGL_INFO, "VDecoder init failed :(\n");
    // The next row may not want the rounding, so it starts from the size before it.
    set_size(width, height);
    sh.mpvdec = nullptr;
    return false;
}

struct wanted_rows {
    std::string name, family;  // empty: any
    // The lowest status accepted; -1 lies below the 0 that try_statuses ends with. `force`
    // switches the test off.
    int status = -1;
    bool force = false;  // also rows that don't know the stream's format
};

// Walks the table with sh.codec as the cursor: null starts at the top, and each search goes on
// from the row found last. Rows opened in vain stay in `tried`, so that later calls with other
// wishes pass over them.
bool init_video(sh_video_t& sh, const wanted_rows& wanted, row_names& tried) {
    const uint32_t compression = sh.bih ? sh.bih->biCompression : 0;
    sh.codec = nullptr;
    sh.vf_initialized = 0;
    while (true) {
        // The last row may have mapped the code to another; each search, and the caller after a
        // failure, needs the stream's own.
        if (sh.bih) sh.bih->biCompression = compression;
        uint32_t mapped = compression;
        const codecs_t* const row = find_video_codec(sh.format, &mapped, sh.codec, wanted.force);
        if (!row) return false;
        sh.codec = row;
        if (sh.bih) sh.bih->biCompression = mapped;
        // Rows passed over here aren't noted in `tried`: one of status 1 fails while 2 is wanted,
        // and gets its turn in the next round.
        if (tried.contains(row->name) || (!wanted.name.empty() && wanted.name != row->name) ||
            (!wanted.family.empty() && wanted.family != row->drv) || (!wanted.force && row->status < wanted.status))
            continue;
        tried.insert(row->name);
        if (open_picture_decoder(sh, *row)) return true;
    }
}

// A row of status 2 far down the table comes before one of status 1 further up. Lower rounds admit
// the higher statuses again, but `tried` stops those.
bool try_statuses(sh_video_t& sh, const std::string& family, row_names& tried) {
    for (int status : {2, 1, 0})
        if (init_video(sh, {"", family, status}, tried)) return true;
    return false;
}

// Pictures held back, or -1 when the decoder doesn't tell. The 10 keeps counts apart from ordinary
// answers: 12 means two pictures.
int get_current_video_decoder_lag(sh_video_t& sh) {
    const int answer = mpcodecs_control(sh, VDCTRL_QUERY_UNSEEN_FRAMES, nullptr);
    return answer >= 10 ? answer - 10 : -1;
}

// Packet times come in decoding order, pictures in that of showing. The times wait here, the largest first; the
// smallest belongs to the next picture.
void buffer_pts(sh_video_t& sh, double pts) {
    if (sh.num_buffered_pts == int(std::size(sh.buffered_pts))) {
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "Too many buffered pts\n");
        return;
    }
    // `end` is the old end, so the search sees only valid times and the shift has one free place.
    // With 0.12 and 0.04 waiting, 0.08 stops at 0.04, moves it up and takes its place.
    double* const end = sh.buffered_pts + sh.num_buffered_pts++;
    double* const place = std::find_if(sh.buffered_pts, end, [&](double other) { return other < pts; });
    std::move_backward(place, end, end + 1);
    *place = pts;
}

// Takes the smallest time, then keeps no more than there are pictures held back. Of 0.20, 0.16,
// 0.12 and 0.08 with a lag of 2 it returns 0.08 and drops 0.12. A lag of -1 leaves the rest alone.
double next_buffered_pts(sh_video_t& sh, int lag) {
    const double pts = sh.num_buffered_pts ? sh.buffered_pts[--sh.num_buffered_pts] : MP_NOPTS_VALUE;
    if (lag >= 0) sh.num_buffered_pts = std::min(sh.num_buffered_pts, lag);
    return pts;
}

// A decoder that knows which packet a picture came from gives the exact time, whatever packets were lost on the way.
// Some containers number packets as they are decoded: then such times go back a little now and then, and only the
// sorted ones are right.
double picture_pts(sh_video_t& sh, double exact, int lag) {
    // Taken off even when the exact time wins, else the list would fill up with times already
    // used.
    const double sorted = next_buffered_pts(sh, lag);
    if (exact != MP_NOPTS_VALUE && !sh.times_are_in_decoding_order) {
        const double back = sh.last_picture_pts == MP_NOPTS_VALUE ? 0 : sh.last_picture_pts - exact;
        sh.last_picture_pts = exact;
        // A step back of up to a second gives decoding order away: 2.00 after 2.08 switches to the
        // sorted times. A larger one, as from 5 to 1, is taken for a jump in the stream and
        // believed.
        if (back <= 0 || back > 1) return exact;
        sh.times_are_in_decoding_order = true;
    }
    if (sorted == MP_NOPTS_VALUE && sh.ds && sh.ds->correct_pts)
        mp_msg(MSGT_CPLAYER, MSGL_ERR, "No pts value from demuxer to use for frame!\n");
    return sorted;
}

// Of these containers it is known, so that not even the first reordered pictures get a wrong time.
bool counts_in_decoding_order(const sh_video_t& sh) {
    return sh.ds && sh.ds->demuxer && sh.ds->demuxer->desc->times_in_decoding_order;
}

// What the decoder doesn't say of the colours, the container may. Else the size tells: films in high definition have
// their own matrix.
void complete_colours(const sh_video_t& sh, mp_image_t& mpi) {
    if (mpi.color_range == AVCOL_RANGE_UNSPECIFIED) mpi.color_range = sh.color_range;
    if (mpi.color_space == AVCOL_SPC_UNSPECIFIED) mpi.color_space = sh.color_space;
    // 720x576 gets the matrix of standard definition, 1280x536 that of high definition by its
    // width alone.
    if (mpi.color_space == AVCOL_SPC_UNSPECIFIED)
        mpi.color_space = mpi.w >= 1280 || mpi.h > 576 ? AVCOL_SPC_BT709 : AVCOL_SPC_SMPTE170M;
    if (mpi.color_curve == AVCOL_TRC_UNSPECIFIED) mpi.color_curve = sh.color_curve;
}

// Decoders have no word for "no order": a progressive picture looks like one that begins with its bottom field. It
// means that only where fields are repeated. Otherwise the container may know.
void complete_fields(sh_video_t& sh, mp_image_t& mpi) {
    // Stays set once a single picture repeats a field; from then on a picture without flags is
    // left as the decoder gave it.
    sh.repeats_fields |= bool(mpi.fields & MP_IMGFIELD_REPEAT_FIRST);
    if (!sh.repeats_fields && !(mpi.fields & (MP_IMGFIELD_INTERLACED | MP_IMGFIELD_TOP_FIRST))) {
        // Unknown order clears all flags. A known one marks the picture as ordered, which without
        // the top flag means bottom first.
        mpi.fields = sh.field_order == first_field::unknown ? 0 : MP_IMGFIELD_ORDERED | MP_IMGFIELD_INTERLACED;
        if (sh.field_order == first_field::top) mpi.fields |= MP_IMGFIELD_TOP_FIRST;
    }
    if (field_dominance == 0) mpi.fields |= MP_IMGFIELD_ORDERED | MP_IMGFIELD_TOP_FIRST;
    if (field_dominance == 1) mpi.fields = (mpi.fields | MP_IMGFIELD_ORDERED) & ~MP_IMGFIELD_TOP_FIRST;
}

}  // namespace

// Works through the entries until one opens a decoder. A name takes that row alone, '+' before it
// also when the format doesn't match, and '-' bars it from all later entries. An empty entry means
// free choice, as an empty list does; without one, only the rows named are tried.
int init_best_video_codec(sh_video_t* sh, const std::vector<std::string>& codecs,
                          const std::vector<std::string>& families) {
    sh->resync = [](sh_common_t& stream) { resync_video_stream(static_cast<sh_video_t*>(&stream)); };
    find_stream_setup(*sh);
    row_names tried;
    sh->initialized = false;
    for (const std::string& entry : codecs.empty() ? std::vector<std::string>{""} : codecs) {
        if (entry.starts_with('-')) {
            tried.insert(entry.substr(1));
        } else if (!entry.empty()) {
            mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Forced video codec: %s\n", entry.c_str());
            const bool force = entry[0] == '+';
            init_video(*sh, {entry.substr(force), "", -1, force}, tried);
        } else {
            for (const std::string& family : families) {
                mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Trying to force video codec driver family %s...\n", family.c_str());
                if (try_statuses(*sh, family, tried)) break;
            }
            if (!sh->initialized) try_statuses(*sh, "", tried);
            // The table can't keep up with FFmpeg: what no other row opens, one takes.
            if (!sh->initialized) init_video(*sh, {"ffother", "", -1, true}, tried);
        }
        if (sh->initialized) break;
    }
    if (!sh->initialized) {
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "Cannot find codec matching selected -vo and video format 0x%X.\n", sh->format);
        return 0;
    }
    mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Selected video codec: [%s] vfm: %s (%s)\n", sh->codec->name.c_str(),
           sh->codec->drv.c_str(), sh->codec->info.c_str());
    return 1;
}

void uninit_video(sh_video_t* sh) {
    if (!sh->initialized) return;
    mp_msg(MSGT_DECVIDEO, MSGL_V, "Uninit video: %s\n", sh->codec->drv.c_str());
    sh->mpvdec->uninit(*sh);
    sh->mpvdec = nullptr;
    // The stream's pointer is null before the chain is taken down.
    vf_uninit_filter_chain(std::exchange(sh->vfilter, nullptr));
    eosd_uninit();
    sh->initialized = false;
}

// `full_frame` may be null. It becomes 0 only for a part of a picture; a packet that gave no
// picture at all counts as full.
mp_image_t* decode_video(sh_video_t* sh, uint8_t* data, int len, int hurry, double pts, int* full_frame) {
    const uint32_t start = microseconds_now();
    sh->packet_pts = pts;
    mp_image_t* mpi = sh->mpvdec->decode(*sh, data, len, hurry);
    const bool full = !mpi || mpi->type != MP_IMGTYPE_INCOMPLETE;
    if (!full) mpi = nullptr;
    if (full_frame) *full_frame = full;

    const int lag = get_current_video_decoder_lag(*sh);
    // Must come before picture_pts, as a decoder without delay returns the picture of this very
    // packet. After a mere part the time is added only while fewer times wait than pictures are
    // held back, else two packets for one picture would leave a time too many.
    if (pts != MP_NOPTS_VALUE && (full || sh->num_buffered_pts < lag)) buffer_pts(*sh, pts);
    video_time_usage += (microseconds_now() - start) * 0.000001;
    // With a lag of 2 and a picture in hand three times stay: picture_pts takes one below, two are
    // for the pictures to come.
    if (hurry && lag >= 0)  // nobody takes the times of what was left out
        sh->num_buffered_pts = std::min(sh->num_buffered_pts, lag + (mpi ? 1 : 0));
    if (!mpi) return nullptr;

    complete_colours(*sh, *mpi);
    complete_fields(*sh, *mpi);
    // Has to precede picture_pts, which reads the flag.
    if (mpi->pict_type == AV_PICTURE_TYPE_B && counts_in_decoding_order(*sh)) sh->times_are_in_decoding_order = true;
    // Also where the times of packets are rough: the player only takes them as a hint then.
    sh->pts = picture_pts(*sh, mpi->pts, lag);
    return mpi;
}

int filter_video(sh_video_t* sh, mp_image_t* mpi, double pts) {
    const uint32_t start = microseconds_now();
    vf_instance_t& vf = *sh->vfilter;
    const int shown = vf_put_image(vf, *mpi, pts);
    if (shown > 0) {
        vf.control(vf, VFCTRL_DRAW_EOSD, nullptr);
        vf.control(vf, VFCTRL_DRAW_OSD, nullptr);
    }
    vout_time_usage += (microseconds_now() - start) * 0.000001;
    return shown;
}

// Call it before the first packet after a seek. Waiting times would go to the wrong pictures, and
// with the old last_picture_pts a seek from 10.0 to 9.5 would look like decoding order. The flag
// for that order is kept: it belongs to the stream, not to the position.
void resync_video_stream(sh_video_t* sh) {
    sh->timer = 0;
    sh->next_frame_time = 0;
    sh->last_pts = sh->last_picture_pts = MP_NOPTS_VALUE;
    sh->num_buffered_pts = 0;
    vf_forget_pictures(sh->vfilter);
    mpcodecs_control(*sh, VDCTRL_RESYNC_STREAM, nullptr);
}

void vfm_help() {
    mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Available (compiled-in) video codec families/drivers:\n");
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_VIDEO_DRIVERS\n");
    mp_msg(MSGT_DECVIDEO, MSGL_INFO, "   vfm:    info:  (comment)\n");
    for (const auto* driver = mpcodecs_vd_drivers; *driver; driver++)
        mp_msg(MSGT_DECVIDEO, MSGL_INFO, "%8s  %s (%s)\n", (*driver)->info->short_name, (*driver)->info->name,
               (*driver)->info->comment);
}

void set_video_quality(sh_video_t* sh, int quality) {
    if (sh->vfilter && sh->vfilter->control(*sh->vfilter, VFCTRL_SET_PP_LEVEL, &quality) == CONTROL_TRUE) return;
    mpcodecs_control(*sh, VDCTRL_SET_PP_LEVEL, &quality);
}

// Asks in the same order as set_video_quality, so that the maximum comes from whoever will get the
// level. 0 when neither has one.
int get_video_quality_max(sh_video_t* sh) {
    if (sh->vfilter) {
        const int level = sh->vfilter->control(*sh->vfilter, VFCTRL_QUERY_MAX_PP_LEVEL, nullptr);
        if (level > 0) {
            mp_msg(MSGT_DECVIDEO, MSGL_INFO, "[PP] Using external postprocessing filter, max q = %d.\n", level);
            return level;
        }
    }
    const int level = mpcodecs_control(*sh, VDCTRL_QUERY_MAX_PP_LEVEL, nullptr);
    if (level <= 0) return 0;
    mp_msg(MSGT_DECVIDEO, MSGL_INFO, "[PP] Using codec's postprocessing, max q = %d.\n", level);
    return level;
}

int set_video_colors(sh_video_t* sh, const char* item, int value) {
    vf_equalizer_t eq{item, value};
    if (sh->vfilter && sh->vfilter->control(*sh->vfilter, VFCTRL_SET_EQUALIZER, &eq) == CONTROL_TRUE) return 1;
    if (mpcodecs_control(*sh, VDCTRL_SET_EQUALIZER, &eq) == CONTROL_OK) return 1;
    mp_msg(MSGT_DECVIDEO, MSGL_V, "Video attribute '%s' is not supported by selected vo & vd.\n", item);
    return 0;
}

// `value` is written only when the answer is CONTROL_TRUE.
int get_video_colors(sh_video_t* sh, const char* item, int* value) {
    vf_equalizer_t eq{item, 0};
    int answer = CONTROL_FALSE;
    if (sh->vfilter) answer = sh->vfilter->control(*sh->vfilter, VFCTRL_GET_EQUALIZER, &eq);
    if (answer != CONTROL_TRUE) answer = mpcodecs_control(*sh, VDCTRL_GET_EQUALIZER, &eq);
    if (answer == CONTROL_TRUE) *value = eq.value;
    return answer;
}

int set_rectangle(sh_video_t* sh, int param, int value) {
    int data[] = {param, value};
    return sh->vfilter && sh->vfilter->control(*sh->vfilter, VFCTRL_CHANGE_RECTANGLE, data) != 0;
}

int mpcodecs_control(sh_video_t& sh, int command, void* data) {
    return sh.mpvdec ? sh.mpvdec->control(sh, command, data) : CONTROL_UNKNOWN;
}

mp_image_t* mpcodecs_get_image(sh_video_t* sh, int type, int flags, int w, int h) {
    return vf_get_image(sh->vfilter, sh->outfmt, type, unsigned(flags), w, h);
}

// Needs a chain; when its first filter takes no slices, the slice is dropped.
void mpcodecs_draw_slice(sh_video_t* sh, uint8_t** src, int* stride, int w, int h, int x, int y) {
    vf_instance_t& vf = *sh->vfilter;
    if (vf.draw_slice) vf.draw_slice(vf, src, stride, w, h, x, y);
}
