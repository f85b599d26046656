#include "engine/control/overlays.h"

#include <map>
#include <memory>
#include <vector>

#include "engine/base/av_owned.h"
#include "engine/base/lavc.h"
#include "engine/base/mp_msg.h"
#include "engine/subtitles/eosd.h"

namespace {

constexpr int in_front = 1 << 20;

eosd_source_t source(in_front, nullptr, nullptr);
std::map<int, std::vector<uint8_t>> bitmaps;  // by overlay

struct input_deleter {
    void operator()(AVFormatContext* input) const { avformat_close_input(&input); }
};

av_owned<AVFrame> first_picture(AVFormatContext& input) {
    const AVCodec* codec = nullptr;
    const int stream = av_find_best_stream(&input, AVMEDIA_TYPE_VIDEO, -1, -1, &codec, 0);
    if (stream < 0) return nullptr;
    const av_owned<AVCodecContext> decoder(avcodec_alloc_context3(codec));
    const av_owned<AVPacket> packet(av_packet_alloc());
    av_owned<AVFrame> frame(av_frame_alloc());
    if (!decoder || !packet || !frame) return nullptr;
    if (avcodec_parameters_to_context(decoder.get(), input.streams[stream]->codecpar) < 0) return nullptr;
    if (avcodec_open2(decoder.get(), codec, nullptr) < 0) return nullptr;
    while (av_read_frame(&input, packet.get()) >= 0) {
        const bool ours = packet->stream_index == stream;
        if (ours) avcodec_send_packet(decoder.get(), packet.get());
        av_packet_unref(packet.get());
        if (ours && avcodec_receive_frame(decoder.get(), frame.get()) == 0) return frame;
    }
    avcodec_send_packet(decoder.get(), nullptr);
    return avcodec_receive_frame(decoder.get(), frame.get()) == 0 ? std::move(frame) : nullptr;
}

bool read_brightness(const AVFrame& frame, std::vector<uint8_t>& bitmap) {
    const int w = frame.width, h = frame.height;
    SwsContext* scaler = sws_getContext(w, h, AVPixelFormat(frame.format), w, h, AV_PIX_FMT_GRAY8, SWS_BILINEAR,
                                        nullptr, nullptr, nullptr);
    if (!scaler) return false;
    constexpr size_t overreach = 64;  // of the scaler's vector code
    bitmap.resize(size_t(w) * size_t(h) + overreach);
    uint8_t* const planes[4] = {bitmap.data()};
    const int strides[4] = {w};
    const int rows = sws_scale(scaler, frame.data, frame.linesize, 0, h, planes, strides);
    sws_freeContext(scaler);
    return rows == h;
}

}  // namespace

bool overlay_add(const std::string& file, int id, int x, int y, uint32_t color) {
    overlay_remove(id);
    AVFormatContext* opened = nullptr;
    AVDictionary* options = nullptr;
    av_dict_set(&options, "protocol_whitelist", "file", 0);
    const int result = avformat_open_input(&opened, ("file:" + file).c_str(), nullptr, &options);
    av_dict_free(&options);
    const std::unique_ptr<AVFormatContext, input_deleter> input(opened);
    if (result < 0) {
        mp_msg(MSGT_CPLAYER, MSGL_ERR, "overlay_add: unable to open file.\n");
        return false;
    }
    std::vector<uint8_t> bitmap;
    const auto picture = first_picture(*input);
    eosd_image_t* image = picture && read_brightness(*picture, bitmap) ? eosd_image_alloc() : nullptr;
    if (!image) {
        mp_msg(MSGT_CPLAYER, MSGL_ERR, "overlay_add: unable to load file.\n");
        return false;
    }
    eosd_register(source);
    const std::vector<uint8_t>& kept = bitmaps[id] = std::move(bitmap);
    *image = {.bitmap = kept.data(),
              .opaque = uintptr_t(id),
              .w = picture->width,
              .h = picture->height,
              .stride = picture->width,
              .color = color,
              .dst_x = x,
              .dst_y = y};
    eosd_image_append(source, image);
    source.changed = 2;
    return true;
}

void overlay_remove(int id) {
    for (eosd_image_t** link = &source.images; *link; link = &(*link)->next) {
        if ((*link)->opaque != uintptr_t(id)) continue;
        eosd_image_remove(source, *link, link);
        source.changed = 2;
        break;
    }
    bitmaps.erase(id);
}
