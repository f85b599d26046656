/*
 * Turns a track's packets into pictures with the first decoder choice that opens, and moves down
 * the list when one fails. openFrom() starts a choice from scratch, decode() feeds it packets,
 * receive() collects the frames and gives them their times, and download() copies pictures out of
 * hardware memory. When decode() or download() reports a failure, the next choice is already open
 * or none is left, so isOpen() must be asked before going on: decode() and drain() use the decoder
 * without checking it.
 */
#include "platform/media/video_decoder.h"

#include <glob.h>

#include <algorithm>
#include <string>

extern "C" {
#include <libavutil/hwcontext.h>
}

#include "platform/decoding/decoder_threads.h"

namespace {

// A decoder may open and take packets without ever giving a picture. At the 301st such packet
// decode() gives it up, even one whose errors are forgiven.
constexpr int mostPacketsWithoutPicture = 300;
constexpr int heldFrames = 4;  // by us, of the hardware's few

// Without a device there is no need to load drivers just to hear that.
bool hasDevice(const char* pattern) {
    glob_t found{};
    const bool any = glob(pattern, GLOB_NOSORT, nullptr, &found) == 0;
    globfree(&found);
    return any;
}

// Made at the first call and kept for the process. A failure is kept too: null then stays the
// answer.
AVBufferRef* vaapiDevice() {
    static AVBufferRef* const device = [] {
        AVBufferRef* made = nullptr;
        if (hasDevice("/dev/dri/renderD*")) av_hwdevice_ctx_create(&made, AV_HWDEVICE_TYPE_VAAPI, nullptr, nullptr, 0);
        return made;
    }();
    return device;
}

bool knowsVaapi(const AVCodec* codec) {
    for (int i = 0; const AVCodecHWConfig* configuration = avcodec_get_hw_config(codec, i); ++i)
        if (configuration->device_type == AV_HWDEVICE_TYPE_VAAPI) return true;
    return false;
}

libav::Decoder openVaapi(const AVStream& stream) {
    // The codec's first decoder may be a library that knows no hardware; FFmpeg's own bears the codec's name.
    const AVCodec* codec = avcodec_find_decoder_by_name(avcodec_get_name(stream.codecpar->codec_id));
    if (!codec || !knowsVaapi(codec) || !vaapiDevice()) return {};
    libav::Decoder decoder = libav::decoderFor(stream, codec);
    if (!decoder) return {};
    decoder->hw_device_ctx = av_buffer_ref(vaapiDevice());
    decoder->extra_hw_frames = heldFrames;
    // The list ends with AV_PIX_FMT_NONE. Returning that when VA-API isn't offered makes this
    // decoder fail rather than decode in software, so the next choice gets its turn.
    decoder->get_format = [](AVCodecContext*, const AVPixelFormat* offered) {
        while (*offered != AV_PIX_FMT_NONE && *offered != AV_PIX_FMT_VAAPI) ++offered;
        return *offered;
    };
    return libav::opened(std::move(decoder));
}

libav::Decoder openV4l2(const AVStream& stream) {
    const AVCodecID id = stream.codecpar->codec_id;
    const std::string name = id == AV_CODEC_ID_MPEG2VIDEO ? "mpeg2" : avcodec_get_name(id);
    if (!hasDevice("/dev/video*")) return {};
    return libav::opened(libav::decoderFor(stream, avcodec_find_decoder_by_name((name + "_v4l2m2m").c_str())));
}

int threadsFor(const AVStream& stream) {
    const AVCodecParameters& film = *stream.codecpar;
    const double rate = av_q2d(stream.avg_frame_rate);
    return areSlides(rate) ? 1 : decoderThreads(film.width, film.height, rate, film.codec_id == AV_CODEC_ID_H264);
}

libav::Decoder openSoftware(const AVStream& stream) {
    libav::Decoder decoder = libav::decoderFor(stream, avcodec_find_decoder(stream.codecpar->codec_id));
    if (decoder) decoder->thread_count = threadsFor(stream);
    return libav::opened(std::move(decoder));
}

}  // namespace

const std::vector<DecoderChoice>& machineDecoders() {
    static const auto& choices = *new std::vector<DecoderChoice>{{openVaapi}, {openV4l2}, {openSoftware, true}};
    return choices;
}

VideoDecoder::VideoDecoder(const AVStream& stream, const std::vector<DecoderChoice>& choices)
    : stream_(stream), choices_(choices) {
    openFrom(0);
}

void VideoDecoder::openFrom(size_t choice) {
    decoder_.reset();
    hasDelivered_ = false;
    packetsTaken_ = 0;
    times_.clear();
    for (choice_ = choice; choice_ < choices_.size(); ++choice_)
        if ((decoder_ = choices_[choice_].open(stream_))) return;
}

void VideoDecoder::flush() {
    times_.clear();
    if (!decoder_) return;
    // Opening anew may also end at a later choice, if this one doesn't open a second time.
    if (decoder_->codec->capabilities & AV_CODEC_CAP_HARDWARE)  // these can't forget
        openFrom(choice_);
    else
        avcodec_flush_buffers(decoder_.get());
}

void VideoDecoder::drain(std::deque<libav::Frame>& frames) {
    if (decoder_->codec->capabilities & AV_CODEC_CAP_HARDWARE) return;  // it would have to be opened anew
    // A null packet starts draining, after which the decoder refuses further packets until flush()
    // has reset it.
    avcodec_send_packet(decoder_.get(), nullptr);
    receive(frames);
    flush();
}

bool VideoDecoder::decode(const AVPacket* packet, bool hurry, std::deque<libav::Frame>& frames) {
    if (packet) {
        packetsTaken_++;
        // One packet whose two times differ settles it for good; flush() and openFrom() leave this
        // as it is.
        tellsShowingOrder_ = tellsShowingOrder_ || packet->pts != packet->dts;
        if (!tellsShowingOrder_ && !(packet->flags & AV_PKT_FLAG_DISCARD)) times_.push_back(packet->dts);
    }
    // While pictures take queued times in turn, none may be skipped: its time would stay in the
    // queue and go to the next picture, shifting all that follow.
    decoder_->skip_frame = hurry && tellsShowingOrder_ ? AVDISCARD_NONREF : AVDISCARD_DEFAULT;
    int result = avcodec_send_packet(decoder_.get(), packet);
    // The decoder's output is full and the packet was not taken, so its frames must come out
    // before the same packet is sent again.
    if (result == AVERROR(EAGAIN)) {
        receive(frames);
        result = avcodec_send_packet(decoder_.get(), packet);
    }
    result = std::min(result, receive(frames));

    const bool barren = !hasDelivered_ && (!packet || packetsTaken_ > mostPacketsWithoutPicture);
    if (!barren && (result >= 0 || choices_[choice_].forgives)) return true;
    frames.clear();
    openFrom(choice_ + 1);
    return false;
}

int VideoDecoder::receive(std::deque<libav::Frame>& frames) {
    while (true) {
        libav::Frame frame(av_frame_alloc());
        const int result = frame ? avcodec_receive_frame(decoder_.get(), frame.get()) : AVERROR(ENOMEM);
        if (result < 0) return result == AVERROR(EAGAIN) || result == AVERROR_EOF ? 0 : result;
        hasDelivered_ = true;
        // Pictures come out in the order of showing. With queued decoding times 0, 40, 80, the
        // first one out gets 0 and the second 40, whichever packets they came from.
        const bool takesTurn = !tellsShowingOrder_ && decoder_->has_b_frames && !times_.empty();
        frame->pts = takesTurn ? times_.front() : frame->best_effort_timestamp;
        while (!times_.empty() && times_.front() <= frame->pts) times_.pop_front();
        frames.push_back(std::move(frame));
    }
}

libav::Frame VideoDecoder::download(libav::Frame frame) {
    if (!frame->hw_frames_ctx) return frame;
    // The transfer brings only the picture data; the time in `pts` comes with the copied
    // properties.
    libav::Frame copy(av_frame_alloc());
    if (copy && av_hwframe_transfer_data(copy.get(), frame.get(), 0) >= 0 &&
        av_frame_copy_props(copy.get(), frame.get()) >= 0)
        return copy;
    openFrom(choice_ + 1);
    return {};
}
