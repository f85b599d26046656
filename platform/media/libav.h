// FFmpeg's records, each with an owner that frees it.
#pragma once

#include <memory>
#include <string>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace libav {

template <auto release>
struct Releaser {
    template <class Record>
    void operator()(Record* record) const {
        release(&record);
    }
};

using Frame = std::unique_ptr<AVFrame, Releaser<av_frame_free>>;
using Packet = std::unique_ptr<AVPacket, Releaser<av_packet_free>>;
using Decoder = std::unique_ptr<AVCodecContext, Releaser<avcodec_free_context>>;
using Input = std::unique_ptr<AVFormatContext, Releaser<avformat_close_input>>;

// A file of this device, by its name on the disk. Not one that only names others: they may be closed to whoever asks.
// `input` may bring settings, and is gone on failure.
Input openFile(const std::string& path, AVFormatContext* input = nullptr);

// A picture that stands for the whole file is no film.
inline bool isFilm(const AVStream& stream) {
    return stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO &&
           !(stream.disposition & (AV_DISPOSITION_ATTACHED_PIC | AV_DISPOSITION_TIMED_THUMBNAILS));
}

// Ready for avcodec_open2(); null without a codec.
inline Decoder decoderFor(const AVStream& stream, const AVCodec* codec) {
    Decoder decoder(codec ? avcodec_alloc_context3(codec) : nullptr);
    if (!decoder || avcodec_parameters_to_context(decoder.get(), stream.codecpar) < 0) return {};
    decoder->pkt_timebase = stream.time_base;
    return decoder;
}

inline Decoder opened(Decoder decoder) {
    return decoder && avcodec_open2(decoder.get(), nullptr, nullptr) >= 0 ? std::move(decoder) : Decoder();
}

}  // namespace libav
