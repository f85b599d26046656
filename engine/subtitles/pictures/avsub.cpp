/*
 * Turns packets of bitmap subtitles into pictures by way of FFmpeg and hands them to spudec_queue,
 * which keeps them by their start times. The constructor opens one decoder for the stream;
 * decode_avsub then feeds it a packet, paints the usable rectangles of the result into one image
 * and converts its times to ticks of 1/90000 s. The decoder context is shared by the calls and
 * keeps state between them, so packets have to come in stream order. Without an open context,
 * decode_avsub refuses what it gets.
 */
#include "engine/subtitles/pictures/avsub.h"

#include <algorithm>

#include "engine/base/lavc.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/stheader.h"

namespace {

constexpr int longest_text_side = 4096;

// The limits are subtracted instead of added so that a huge `w` or `h` can't overflow; `x` and `y`
// are known not to be negative by then. A rectangle that passes ends at 4096 at the latest, which
// bounds the picture that composed() allocates.
bool is_usable(const AVSubtitleRect& rect) {
    return rect.type == SUBTITLE_BITMAP && rect.data[0] && rect.data[1] && rect.w > 0 && rect.h > 0 && rect.x >= 0 &&
           rect.y >= 0 && rect.w <= longest_text_side - rect.x && rect.h <= longest_text_side - rect.y;
}

// All its rectangles as one picture.
osd_planes composed(const AVSubtitle& decoded) {
    std::vector<const AVSubtitleRect*> rects;
    int left = longest_text_side, top = longest_text_side, right = 0, bottom = 0;
    for (const AVSubtitleRect* rect : std::span(decoded.rects, decoded.num_rects)) {
        if (!is_usable(*rect)) continue;
        rects.push_back(rect);
        left = std::min(left, rect->x);
        top = std::min(top, rect->y);
        right = std::max(right, rect->x + rect->w);
        bottom = std::max(bottom, rect->y + rect->h);
    }
    osd_planes image = {.x = left, .y = top};
    image.allocate(right - left, bottom - top);
    for (const AVSubtitleRect* rect : rects) {
        // Entries past `nb_colors` stay zero and thus wholly transparent, as spudec_set_paletted
        // reads 256 of them, however few the rectangle has.
        uint32_t palette[256] = {};
        std::copy_n(reinterpret_cast<const uint32_t*>(rect->data[1]), std::clamp(rect->nb_colors, 0, 256), palette);
        spudec_set_paletted(image, rect->data[0], rect->linesize[0], palette, rect->x, rect->y, rect->w, rect->h);
    }
    return image;
}

bool is_forced(const AVSubtitle& decoded) {
    return std::ranges::any_of(std::span(decoded.rects, decoded.num_rects),
                               [](const AVSubtitleRect* rect) { return rect->flags & AV_SUBTITLE_FLAG_FORCED; });
}

}  // namespace

avsub_decoder::avsub_decoder(const sh_sub_t& stream, int film_width, int film_height)
    : film_width_(film_width), film_height_(film_height) {
    init_avcodec();
    const AVCodec* const codec = avcodec_find_decoder(stream.type == 'b'   ? AV_CODEC_ID_DVB_SUBTITLE
                                                      : stream.type == 'p' ? AV_CODEC_ID_HDMV_PGS_SUBTITLE
                                                                           : AV_CODEC_ID_XSUB);
    context_.reset(avcodec_alloc_context3(codec), [](AVCodecContext* context) { avcodec_free_context(&context); });
    if (context_) {
        context_->pkt_timebase = AV_TIME_BASE_Q;
        context_->codec_tag = stream.format;
    }
    if (codec && context_ && avcodec_open2(context_.get(), codec, nullptr) >= 0) return;
    mp_msg(MSGT_SUBREADER, MSGL_FATAL, "Could not open subtitle decoder\n");
    context_.reset();
}

bool avsub_decoder::decode_avsub(spudec_handle_t& spu, std::span<const uint8_t> data, double pts, double endpts) {
    // A DVB packet that still has the two bytes in front of its segments.
    if (context_ && context_->codec_id == AV_CODEC_ID_DVB_SUBTITLE && data.size() > 2 && data[0] == 0x20 && !data[1])
        data = data.subspan(2);
    const std::shared_ptr<AVPacket> packet(av_packet_alloc(), [](AVPacket* made) { av_packet_free(&made); });
    // The data is copied because FFmpeg's decoders may read beyond its end; av_new_packet adds the
    // padding for that.
    if (!context_ || !packet || av_new_packet(packet.get(), int(data.size())) < 0) return false;
    std::ranges::copy(data, packet->data);
    // Microseconds, to agree with the `pkt_timebase` set in the constructor.
    packet->pts = av_rescale(spu_ticks(pts), AV_TIME_BASE, 90000);

    AVSubtitle decoded = {};
    int is_complete = 0;
    if (avcodec_decode_subtitle2(context_.get(), &decoded, &is_complete, packet.get()) < 0) return false;
    // Not a failure: the decoder took the packet but has no subtitle to give yet.
    if (!is_complete) return true;
    const int64_t time = decoded.pts == AV_NOPTS_VALUE ? spu_ticks(pts) : av_rescale(decoded.pts, 90000, AV_TIME_BASE);
    // FFmpeg's display times are milliseconds counted from the subtitle's own time: 2000 become
    // 180000 ticks.
    spu_packet_t subtitle = {.start = time + int32_t(decoded.start_display_time) * 90LL,
                             .end = endpts > pts ? spu_ticks(endpts) : SPU_OPEN_END,
                             .forced = is_forced(decoded),
                             .frame_width = context_->width,
                             .frame_height = context_->height,
                             .image = composed(decoded)};
    // An end that the decoder names goes before the one taken from `endpts`.
    if (decoded.end_display_time > decoded.start_display_time && decoded.end_display_time != UINT32_MAX)
        subtitle.end = time + int64_t(decoded.end_display_time) * 90;
    // Not earlier, since is_forced() and composed() read the rectangles that this frees.
    avsubtitle_free(&decoded);
    if (subtitle.frame_width <= 0 || subtitle.frame_height <= 0) {
        const osd_planes& image = subtitle.image;
        // The film's size is only believed if the picture lies within it; otherwise the frame of
        // the handle is taken.
        const bool fits = image.x + image.w <= film_width_ && image.y + image.h <= film_height_;
        subtitle.frame_width = fits ? film_width_ : spu.orig_frame_width;
        subtitle.frame_height = fits ? film_height_ : spu.orig_frame_height;
    }
    spudec_queue(spu, std::move(subtitle));
    return true;
}
