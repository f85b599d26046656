/*
 * Cuts a video stream into frames with FFmpeg's parser and works out the times that the stream
 * leaves out. Bytes go from add through parse to take_frame, which gathers a frame and those shown
 * before it in a group; release_group fills in times in order of showing and hands the packets on
 * in order of decoding. The first usable headers fill the shared traits, whose frame rate sets how
 * long a picture lasts. Without finish the last frames don't reach the sink. Where there is no
 * parser, as for ES_AVC, pieces pass straight through.
 */
#include "engine/demux/mpeg/frame_cutter.h"

#include <cmath>

#include "engine/base/lavc.h"
#include "engine/demux/headers/video_headers.h"
#include "engine/demux/headers/video_units.h"

namespace mpeg {

namespace {

constexpr size_t LARGEST_GROUP = 34;
constexpr int VARIABLE_BITRATE = 0x3FFFF;
constexpr float USUAL_FPS = 25;

void read_headers(es_type type, byte_span headers, video_traits& traits) {
    mp_mpeg_header_t picture;
    for (size_t at = find_start_code(headers); at < headers.size(); at = find_start_code(headers, at + 4)) {
        const int code = headers[at + 3];
        const byte_span body = headers.subspan(at + 4);
        if (type == ES_MPEG1 || type == ES_MPEG2) {
            if (code == 0xB3) mp_header_process_sequence_header(picture, body);
            if (code == 0xB5) mp_header_process_extension(picture, body);
        }
        if (type == ES_MPEG4 && code >> 4 == 2) mp4_header_process_vol(picture, body);
        if (type == ES_H264 && (code & 0x1F) == 7) h264_parse_sps(picture, body);
        if (type == ES_VC1 && code == 0x0F) mp_vc1_decode_sequence_header(picture, body);
    }
    // Leaves the traits as they were, so their headers stay empty and take_frame tries again with
    // the next frame. HEVC has no reader here and gets by with the bytes alone.
    if (!picture.display_picture_width && type != ES_HEVC) return;
    traits.headers.assign(headers.begin(), headers.end());
    traits.width = picture.display_picture_width;
    traits.height = picture.display_picture_height;
    // The field counts units of 400 bits, or 50 bytes, per second: 15000 means 750000 bytes.
    if (picture.bitrate != VARIABLE_BITRATE) traits.bytes_per_second = picture.bitrate * 50;
    const float fps = picture.fps * float(picture.frame_rate_extension_n) / float(picture.frame_rate_extension_d);
    if (fps >= 1 && fps <= 240) traits.fps = fps;  // some encoders put their clock there
}

// Frames with lengths for start codes are not parsed. Does one of their units belong to a picture that stands alone?
bool has_key_unit(byte_span frame) {
    for (byte_reader units(frame); units.left();)
        if ((units.sub(units.be32()).u8() & 0x1F) == 5) return true;
    return false;
}

}  // namespace

void read_setup(es_type type, byte_span setup, video_traits& traits) {
    if (type != ES_AVC) return read_headers(type, setup, traits);
    traits.headers.assign(setup.begin(), setup.end());
    byte_reader bytes(setup);
    // Past version, profile, compatibility, level and length size; next come the number of
    // parameter sets and the first set behind its 16-bit length.
    bytes.skip(5);
    const bool has_parameters = bytes.u8() & 0x1F;
    const byte_span unit = bytes.bytes(bytes.be16());
    if (!has_parameters || unit.empty()) return;
    mp_mpeg_header_t picture;
    h264_parse_sps(picture, unit.subspan(1));
    traits.width = picture.display_picture_width;
    traits.height = picture.display_picture_height;
}

frame_cutter::frame_cutter(es_type type, video_traits& traits, frame_sink sink)
    : type_(type), traits_(traits), sink_(std::move(sink)) {
    init_avcodec();
    context_ = avcodec_alloc_context3(nullptr);
    if (!context_ || type == ES_AVC) return;
    context_->codec_type = AVMEDIA_TYPE_VIDEO;
    context_->codec_id = traits_of(type).codec;
    parser_ = av_parser_init(context_->codec_id);
    if (traits.headers.empty()) return;
    // FFmpeg's readers may run past the end, so they need zeroed padding. The context owns the
    // buffer and frees it.
    context_->extradata = static_cast<uint8_t*>(av_mallocz(traits.headers.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!context_->extradata) return;
    std::ranges::copy(traits.headers, context_->extradata);
    context_->extradata_size = int(traits.headers.size());
}

frame_cutter::~frame_cutter() {
    av_parser_close(parser_);
    avcodec_free_context(&context_);
}

void frame_cutter::add(byte_span bytes, double pts) {
    if (!parser_) {
        demux_packet_ptr packet = new_demux_packet(int64_t(bytes.size()));
        if (!packet) return;
        std::ranges::copy(bytes, packet->buffer);
        packet->pts = pts;
        packet->flags = has_key_unit(bytes) ? DP_FLAG_KEY : 0;
        return sink_(std::move(packet));
    }
    int64_t time = pts == MP_NOPTS_VALUE ? AV_NOPTS_VALUE : std::llround(pts * AV_TIME_BASE);
    // The time goes with the first call alone; given again, it could land on a second frame out of
    // the same bytes.
    for (; !bytes.empty(); time = AV_NOPTS_VALUE) bytes = bytes.subspan(parse(bytes, time));
    if (bytes_held_ > 2 * VIDEOBUFFER_SIZE) parse({}, AV_NOPTS_VALUE);  // no frame is so long
}

void frame_cutter::finish() {
    // Empty input makes the parser give up its last frame, which must reach the group before that
    // is released.
    if (parser_) parse({}, AV_NOPTS_VALUE);
    release_group();
}

size_t frame_cutter::parse(byte_span bytes, int64_t time) {
    uint8_t* frame = nullptr;
    int size = 0;
    const int taken =
        av_parser_parse2(parser_, context_, &frame, &size, bytes.data(), int(bytes.size()), time, time, 0);
    bytes_held_ = size > 0 ? 0 : bytes_held_ + taken;
    if (size > 0) take_frame({frame, size_t(size)});
    // When the parser neither takes bytes nor yields a frame, all are counted as used; otherwise
    // the loop in add would not end.
    return taken > 0 || size > 0 ? std::min(size_t(std::max(taken, 0)), bytes.size()) : bytes.size();
}

void frame_cutter::take_frame(byte_span bytes) {
    demux_packet_ptr packet = new_demux_packet(int64_t(bytes.size()));
    if (!packet) return;
    std::ranges::copy(bytes, packet->buffer);
    packet->pos = bytes_cut_;
    bytes_cut_ += packet->len;
    if (parser_->pts != AV_NOPTS_VALUE) packet->pts = double(parser_->pts) / AV_TIME_BASE;
    const bool key = parser_->key_frame == 1 || (parser_->key_frame < 0 && parser_->pict_type == AV_PICTURE_TYPE_I);
    packet->flags = key ? DP_FLAG_KEY : 0;
    if (traits_.headers.empty()) {
        read_headers(type_, leading_headers(type_, bytes), traits_);
        if (!traits_.headers.empty() && parser_->width > 0) {  // which knows about cropping
            traits_.width = parser_->width;
            traits_.height = parser_->height;
        }
        // Of HEVC only the parser knows the rate. The times tell it roughly, but some encoders count something else.
        const double fps = av_q2d(context_->framerate);
        if (type_ == ES_HEVC && std::abs(fps - traits_.fps) < 0.1 * traits_.fps) traits_.fps = float(fps);
    }

    const bool counts_pictures = type_ == ES_H264 || type_ == ES_HEVC;
    const bool field = type_ == ES_H264 && (parser_->picture_structure == AV_PICTURE_STRUCTURE_TOP_FIELD ||
                                            parser_->picture_structure == AV_PICTURE_STRUCTURE_BOTTOM_FIELD);
    const bool second_field = field && awaits_second_field_;
    awaits_second_field_ = field && !second_field;
    // Other types have no picture number here, so B pictures get 0 and the rest 1: P B B makes one
    // group, and the next P, with 1 not below 1, starts another.
    const int order = counts_pictures ? parser_->output_picture_number : parser_->pict_type != AV_PICTURE_TYPE_B;
    const bool joins = !group_.empty() && (second_field || (!key && order < group_[0].order));
    if (!joins || group_.size() >= LARGEST_GROUP) release_group();
    // Films on NTSC discs show some pictures for a field longer.
    const bool repeats = type_ == ES_MPEG2 || type_ == ES_H264 || type_ == ES_VC1;
    // repeat_pict + 1 is the length in fields: a value of 2 gives 3 fields, or 0.06 seconds at 25
    // fps.
    const int fields = field ? 1 : repeats ? std::clamp(parser_->repeat_pict + 1, 2, 6) : 2;
    group_.push_back({std::move(packet), order, fields});
}

void frame_cutter::release_group() {
    const double field_time = 0.5 / (traits_.fps ? traits_.fps : USUAL_FPS);
    std::vector<coded_frame*> shown;
    for (coded_frame& frame : group_) shown.push_back(&frame);
    // Sorts pointers, as the group itself must keep the order of decoding. It is stable, so that B
    // pictures with the same order stay in sequence.
    if (shown.size() > 1) std::ranges::stable_sort(shown, {}, &coded_frame::order);
    double before = 0;
    for (const coded_frame* frame : shown) {
        if (frame->packet->pts != MP_NOPTS_VALUE) {
            // Counts back from the first known time to the start of the group. Take P B B at 25
            // fps with 1.08 on the P: two B pictures of 0.04 go before it, so the group starts at
            // 1.00. With no time at all the clock runs on from the last group.
            clock_ = frame->packet->pts - before;
            break;
        }
        before += frame->fields * field_time;
    }
    for (coded_frame* frame : shown) {
        double& pts = frame->packet->pts;
        if (pts == MP_NOPTS_VALUE) pts = clock_;
        if (pts != MP_NOPTS_VALUE) clock_ = pts + frame->fields * field_time;
    }
    for (coded_frame& frame : group_) sink_(std::move(frame.packet));
    group_.clear();
}

}  // namespace mpeg
