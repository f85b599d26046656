// Codes each picture as MPEG-1, for the output "mpegpes". lavc=QUALITY:FPS; a quality from 32 on is in kbit/s.
#include "engine/base/av_owned.h"
#include "engine/base/lavc.h"
#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/output/vo_mpegpes.h"
#include "engine/video/vf.h"

namespace {

// Feeds planar 4:2:0 pictures to a libavcodec encoder and passes each resulting packet on in place
// of the picture. Opening succeeds only if the encoder exists and the next filter takes coded
// pictures. Configuring builds the encoder for the given size and rate, and must succeed before
// pictures are put. The packet and its descriptor live in the filter's own state because the next
// filter receives only pointers to them.
constexpr const char* encoder_name = "mpeg1video";

struct lavc_priv {
    int quality = 0;
    float fps = 0;
    int64_t pictures = 0;
    av_owned<AVCodecContext> encoder;
    av_owned<AVPacket> packet{av_packet_alloc()};
    vo_mpegpes_t pes;
};

int lavc_query_format(vf_instance_t& vf, uint32_t fmt) {
    if (fmt != IMGFMT_YV12 && fmt != IMGFMT_I420 && fmt != IMGFMT_IYUV) return 0;
    return vf_next_query_format(vf, IMGFMT_MPEGPES) & ~int(VFCAP_CSP_SUPPORTED_BY_HW | VFCAP_ACCEPT_STRIDE);
}

int lavc_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t) {
    auto& p = vf.priv.get<lavc_priv>();
    if (!vf_next_query_format(vf, IMGFMT_MPEGPES)) return 0;
    // reset() also frees the encoder of an earlier configuration, so a new size gets a fresh one.
    p.encoder.reset(avcodec_alloc_context3(avcodec_find_encoder_by_name(encoder_name)));
    if (!p.encoder || !p.packet) return 0;
    AVCodecContext& encoder = *p.encoder;
    encoder.width = w, encoder.height = h, encoder.pix_fmt = AV_PIX_FMT_YUV420P;
    // The time base is the length of one picture: 25 per second gives 1001000/25025000, or 1/25.
    // Rates below 1 fall back to 25, and the limit of 1000 keeps the product, 1001000000, within
    // an int.
    encoder.time_base = {1001000, int(1001000 * (p.fps >= 1 ? std::min(p.fps, 1000.0f) : 25))};
    encoder.gop_size = 0;
    // No picture is held back, and a rate that MPEG-1 lacks becomes the nearest that it has.
    encoder.flags = AV_CODEC_FLAG_LOW_DELAY;
    encoder.strict_std_compliance = FF_COMPLIANCE_EXPERIMENTAL;
    // Below 32 the number is a fixed quantiser, where 0 counts as 1, the finest. A quality of 32
    // already means 32000 bit/s.
    if (p.quality < 32) {
        encoder.flags |= AV_CODEC_FLAG_QSCALE;
        encoder.global_quality = std::max(p.quality, 1) * FF_QP2LAMBDA;
    } else {
        encoder.bit_rate = int64_t(p.quality) * 1000;
    }
    if (avcodec_open2(&encoder, nullptr, nullptr) >= 0)
        return vf_next_config(vf, w, h, d_width, d_height, flags, IMGFMT_MPEGPES);
    mp_msg(MSGT_HALVURE, MSGL_ERR, "Could not open codec.\n");
    return 0;
}

int lavc_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<lavc_priv>();
    const av_owned<AVFrame> frame(av_frame_alloc());
    if (!frame) return 0;
    frame->width = mpi.w, frame->height = mpi.h, frame->format = AV_PIX_FMT_YUV420P;
    // With a fixed quantiser the encoder reads the quality from each frame, so it has to be
    // repeated here. The time stamp counts pictures, which is the unit of the time base.
    frame->quality = p.encoder->global_quality, frame->pts = p.pictures++;
    // The frame only borrows the planes: it has no buffers of its own, and freeing it leaves the
    // picture alone.
    std::copy_n(mpi.planes, 3, frame->data);
    std::copy_n(mpi.stride, 3, frame->linesize);
    // One picture in must give one packet out. If the encoder has none ready, that counts as a
    // failure too, and nothing is shown.
    if (avcodec_send_frame(p.encoder.get(), frame.get()) < 0 ||
        avcodec_receive_packet(p.encoder.get(), p.packet.get()) < 0)
        return 0;
    mp_image_t* const out = vf_get_image(vf.next, IMGFMT_MPEGPES, MP_IMGTYPE_EXPORT, 0, mpi.w, mpi.h);
    if (!out) return 0;
    // The descriptor points into the packet, whose data lasts only until the next packet is
    // received.
    p.pes = {.data = p.packet->data, .size = p.packet->size};
    out->planes[0] = reinterpret_cast<uint8_t*>(&p.pes);
    return vf_next_put_image(vf, *out, pts);
}

int lavc_open(vf_instance_t& vf, const char* args) {
    init_avcodec();
    if (!avcodec_find_encoder_by_name(encoder_name)) {
        mp_msg(MSGT_HALVURE, MSGL_ERR, "Cannot find codec '%s' in libavcodec...\n", encoder_name);
        return 0;
    }
    if (!vf_next_query_format(vf, IMGFMT_MPEGPES)) return vf_refuse(vf, "Nothing behind it takes coded pictures.");
    auto& p = vf.priv.make<lavc_priv>();
    vf.query_format = lavc_query_format;
    vf.config = lavc_config;
    vf.put_image = lavc_put_image;
    return vf_read_arguments(vf, args, {&p.quality, &p.fps}) >= 0;
}

}  // namespace

extern const vf_info_t vf_info_lavc = {"realtime mpeg1 encoding with libavcodec", "lavc", "", "", lavc_open, nullptr};
