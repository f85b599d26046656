// What FFmpeg keeps in other places since one release or another, from 5.1 on.
#pragma once
#include <cstdint>
#include <cstring>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

// What a container tells of a whole stream, such as how the camera was held; null if it doesn't.
inline const uint8_t* streamSideData(const AVStream& stream, AVPacketSideDataType type) {
#if LIBAVCODEC_VERSION_INT >= AV_VERSION_INT(60, 30, 100)
    const AVCodecParameters& codec = *stream.codecpar;
    const AVPacketSideData* side = av_packet_side_data_get(codec.coded_side_data, codec.nb_coded_side_data, type);
    return side ? side->data : nullptr;
#else
    return av_stream_get_side_data(&stream, type, nullptr);
#endif
}

// After the codec's parameters, with which newer releases copy it.
inline void copySideData(const AVStream& from, AVStream& to) {
#if LIBAVCODEC_VERSION_INT < AV_VERSION_INT(60, 30, 100)
    for (int i = 0; i < from.nb_side_data; i++) {
        const AVPacketSideData& side = from.side_data[i];
        if (uint8_t* data = av_stream_new_side_data(&to, side.type, side.size)) std::memcpy(data, side.data, side.size);
    }
#endif
}

// What a server answers to whom it finds too hasty. Older releases don't tell it from other refusals.
#ifdef AVERROR_HTTP_TOO_MANY_REQUESTS
constexpr int tooManyRequests = AVERROR_HTTP_TOO_MANY_REQUESTS;
#else
constexpr int tooManyRequests = AVERROR_HTTP_OTHER_4XX;
#endif

inline bool isInterlaced(const AVFrame& frame) {
#if LIBAVUTIL_VERSION_INT >= AV_VERSION_INT(58, 7, 100)
    return frame.flags & AV_FRAME_FLAG_INTERLACED;
#else
    return frame.interlaced_frame;
#endif
}

inline bool showsTopFieldFirst(const AVFrame& frame) {
#if LIBAVUTIL_VERSION_INT >= AV_VERSION_INT(58, 7, 100)
    return frame.flags & AV_FRAME_FLAG_TOP_FIELD_FIRST;
#else
    return frame.top_field_first;
#endif
}

// How many bytes a frame was decoded from: for decoders that were asked for it before they were opened, and told of
// each packet.
inline void askForPacketSizes(AVCodecContext& decoder) {
#ifdef AV_CODEC_FLAG_COPY_OPAQUE
    decoder.flags |= AV_CODEC_FLAG_COPY_OPAQUE;
#endif
}

inline void tellPacketSize(AVPacket& packet) {
    packet.opaque = reinterpret_cast<void*>(intptr_t(packet.size));
}

inline int packetSize(const AVFrame& frame) {
#ifdef AV_CODEC_FLAG_COPY_OPAQUE
    return int(reinterpret_cast<intptr_t>(frame.opaque));
#else
    return frame.pkt_size;
#endif
}
