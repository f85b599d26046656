// FFmpeg's objects, freed when their owner goes: av_owned<AVFrame> frame(av_frame_alloc()).
#pragma once
#include <memory>

#include "engine/base/ffmpeg.h"

struct av_release {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
    void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
    void operator()(SwsVector* vector) const { sws_freeVec(vector); }
};

template <class Object>
using av_owned = std::unique_ptr<Object, av_release>;
