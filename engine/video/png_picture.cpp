/*
 * Encodes one picture by sending a single frame through the PNG encoder and returning the packet
 * that comes out.
 */
#include "engine/video/png_picture.h"

#include "engine/base/av_owned.h"
#include "engine/base/lavc.h"

std::string encode_png(plane_view pixels, AVPixelFormat format, int level) {
    init_avcodec();
    const av_owned<AVCodecContext> encoder(avcodec_alloc_context3(avcodec_find_encoder(AV_CODEC_ID_PNG)));
    const av_owned<AVFrame> frame(av_frame_alloc());
    const av_owned<AVPacket> packet(av_packet_alloc());
    if (!encoder || !frame || !packet) return {};
    encoder->compression_level = level;
    // The encoder needs a time base to open, though a single picture has no use for it.
    encoder->time_base = {1, 25};
    frame->format = encoder->pix_fmt = format;
    frame->width = encoder->width = pixels.w / (format == AV_PIX_FMT_RGB24 ? 3 : 4);
    frame->height = encoder->height = pixels.h;
    // The frame only borrows the pixels, which must last until the packet is there.
    frame->data[0] = pixels.data, frame->linesize[0] = int(pixels.stride);
    if (avcodec_open2(encoder.get(), nullptr, nullptr) < 0 || avcodec_send_frame(encoder.get(), frame.get()) < 0 ||
        avcodec_receive_packet(encoder.get(), packet.get()) < 0)
        return {};
    // Built from a range, so zero bytes don't end the string.
    return {packet->data, packet->data + packet->size};
}
