// Most video is decoded here, by libavcodec. Its frames go on as they are: a picture points into the frame and keeps
// it.
#include "engine/codecs/video/vd_ffmpeg.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <future>
#include <optional>
#include <utility>
#include <vector>

#include "engine/base/abort_flag.h"
#include "engine/base/av_owned.h"
#include "engine/base/globals.h"
#include "engine/base/lavc.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/video/motion_vectors.h"
#include "engine/codecs/video/quantisers.h"
#include "engine/codecs/video/video_drivers.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/lavf/reordering.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/subtitles/captions.h"
#include "engine/video/vf.h"
#include "platform/decoding/decoder_threads.h"
#include "platform/decoding/ffmpeg_versions.h"

// Zero leaves the number to decoderThreads.
int lavc_param_threads = 0;
// The error resilience counts from 1 to 5; other values leave FFmpeg's err_recognition as it is.
int lavc_param_workaround_bugs = 1, lavc_param_error_resilience = 2, lavc_param_gray = 0, lavc_param_idct_algo = 0;
// The value of vismv is a mask of shown_vectors, and any set bit makes the decoder export its
// vectors.
int lavc_param_error_concealment = 3, lavc_param_vstats = 0, lavc_param_debug = 0, lavc_param_vismv = 0;
// With wait_keyframe set, send_packet never counts down its patience and so never asks for unclean
// pictures.
int lavc_param_wait_keyframe = 0, lavc_param_skip_top = 0, lavc_param_skip_bottom = 0;
int lavc_param_bitexact = 0;
// Written "level" or "level,least width"; lowres_level reads it.
std::string lavc_param_lowres_str;
std::string lavc_param_skip_idct_str;
// Options for parse_avopts, tried on the codec context and then on the decoder's private data.
std::string lavc_avopt;

using namespace std::chrono_literals;

namespace {

// Pictures that refer to what was never there are grey rubbish, so those at a beginning have to wait for a clean one.
// But some streams have none: they only renew a part of each picture. So many packets without a picture are enough,
// behind a key frame and elsewhere, where many films have 250 to the next one.
constexpr int patience_behind_key = 12, patience = 300;

// What an exported picture keeps.
struct shown_frame {
    // The picture's planes point into this frame's buffers, so it has to live as long as the
    // picture.
    av_owned<AVFrame> frame;
    // The picture's qscale points into these values.
    quantiser_table quantisers;
};

struct vd_ffmpeg_ctx {
    AVCodecContext* avctx = nullptr;
    // Used again for every call; send_packet leaves it blank at its end.
    AVPacket* packet = av_packet_alloc();
    std::deque<av_owned<AVFrame>> ready;  // decoded, waiting for their turn
    // This and the next two describe what the output was last configured for. init_vo compares new
    // frames with them, and control answers format queries from best_csp.
    AVPixelFormat pix_fmt = AV_PIX_FMT_NONE;
    uint32_t best_csp = 0;
    // A zero numerator means that no frame has told a shape yet, and then the container's aspect
    // holds.
    AVRational last_sample_aspect_ratio{};
    bool vo_initialized = false;
    // Set at the first packet that could need a palette, whether one was found or not.
    bool palette_sent = false;
    std::unique_ptr<frame_statistics> statistics;
    // The levels the user's settings ask for. decode starts from them at each call, because its
    // flags may raise the context's levels for one packet.
    AVDiscard skip_idct = AVDISCARD_DEFAULT, skip_frame = AVDISCARD_DEFAULT;
    std::optional<int> packets_to_wait;  // for a clean picture; nothing at a beginning

    ~vd_ffmpeg_ctx() {
        // This frees the extradata too, which is why set_extradata takes its memory from
        // av_mallocz.
        avcodec_free_context(&avctx);
        av_packet_free(&packet);
    }
};

// Returned when a call gave only one field of a picture.
mp_image_t mpi_no_picture = [] {
    mp_image_t mpi;
    mpi.type = MP_IMGTYPE_INCOMPLETE;
    return mpi;
}();

// Upper and lower case are the same. An empty text means the default, and so does an unknown one,
// after a message.
AVDiscard str2AVDiscard(const std::string& text) {
    static constexpr struct {
        const char* name;
        AVDiscard level;
    } levels[] = {{"", AVDISCARD_DEFAULT},      {"none", AVDISCARD_NONE},   {"default", AVDISCARD_DEFAULT},
                  {"nonref", AVDISCARD_NONREF}, {"bidir", AVDISCARD_BIDIR}, {"nonkey", AVDISCARD_NONKEY},
                  {"all", AVDISCARD_ALL}};
    for (const auto& level : levels)
        if (equals_ignoring_case(level.name, text)) return level.level;
    mp_msg(MSGT_DECVIDEO, MSGL_ERR, "Unknown discard value %s\n", text.c_str());
    return AVDISCARD_DEFAULT;
}

// Has to run before the decoder is opened, as the threads are made then. It comes after the user's
// options in init, so a thread count given there is replaced here.
void choose_threads(AVCodecContext& avctx, const AVCodec& codec, const load_record_t& load, float fps) {
    const float rate = fast_mode ? 0 : fps;  // nobody watches: as many as help
    const int useful = decoderThreads(avctx.width, avctx.height, rate, avctx.codec_id == AV_CODEC_ID_H264);
    // A load record that demands one thread wins over the user's number, and that over the
    // computed one.
    avctx.thread_count = load.one_decoder_thread == 1 ? 1 : lavc_param_threads > 0 ? lavc_param_threads : useful;
    avctx.thread_type = FF_THREAD_FRAME | FF_THREAD_SLICE;
    // More threads hold more pictures back: not worth it for these, unless the user wants it for this file.
    const bool small_mpeg4 = !strcmp(codec.name, "mpeg4") && int64_t(avctx.width) * avctx.height <= 840000;
    // Slice threads work on one picture together and hold none back. For MPEG-4 the limit lies
    // between 1024x576 with 589824 pixels, which gets them, and 1280x720 with 921600, which keeps
    // both kinds.
    if (!load.has_fixed_threads && (small_mpeg4 || areSlides(fps) || !strcmp(codec.name, "rv40")))
        avctx.thread_type = FF_THREAD_SLICE;
}

int lowres_level(const AVCodecContext& avctx, const AVCodec& codec) {
    int level = 0, least_width = 0;
    // Less than one number read covers the empty text as well as one that doesn't begin with a
    // number. With "1,1000" a film 720 wide is decoded in full and one 1920 wide at level 1.
    if (sscanf(lavc_param_lowres_str.c_str(), "%d,%d", &level, &least_width) < 1) return 0;
    if (level < 1 || level > 16 || (least_width > 0 && avctx.width < least_width)) return 0;
    // A decoder that can't decode smaller has a max_lowres of 0, so the wish is dropped for it.
    return std::min(level, int(codec.max_lowres));
}

// Everything here has to be set before avcodec_open2. The user's free options are parsed
// afterwards and so override these.
void apply_settings(AVCodecContext& avctx, const load_record_t& load) {
    constexpr int recognition[] = {0,
                                   AV_EF_CAREFUL,
                                   AV_EF_CAREFUL | AV_EF_COMPLIANT,
                                   AV_EF_CAREFUL | AV_EF_COMPLIANT | AV_EF_AGGRESSIVE,
                                   AV_EF_CAREFUL | AV_EF_COMPLIANT | AV_EF_AGGRESSIVE,
                                   AV_EF_CAREFUL | AV_EF_COMPLIANT | AV_EF_EXPLODE};
    // Entry 0 is there only to make the level the index; the check keeps others out of the table.
    if (lavc_param_error_resilience > 0 && lavc_param_error_resilience < 6)
        avctx.err_recognition |= recognition[lavc_param_error_resilience];
    if (lavc_param_bitexact) avctx.flags |= AV_CODEC_FLAG_BITEXACT;
    if (lavc_param_gray) avctx.flags |= AV_CODEC_FLAG_GRAY;
    if (load.decodes_roughly) avctx.flags2 |= AV_CODEC_FLAG2_FAST;
    avctx.workaround_bugs = lavc_param_workaround_bugs;
    avctx.idct_algo = lavc_param_idct_algo;
    avctx.error_concealment = lavc_param_error_concealment;
    avctx.debug = lavc_param_debug;
    // The log level belongs to the whole process, so every use of FFmpeg becomes as talkative.
    if (lavc_param_debug) av_log_set_level(AV_LOG_DEBUG);
    if (lavc_param_vismv) avctx.export_side_data |= AV_CODEC_EXPORT_DATA_MVS;
    avctx.skip_top = lavc_param_skip_top;
    avctx.skip_bottom = lavc_param_skip_bottom;
    avctx.skip_loop_filter = str2AVDiscard(load.skip_loop_filter);
    avctx.skip_idct = str2AVDiscard(lavc_param_skip_idct_str);
    avctx.skip_frame = str2AVDiscard(load.skip_frames);
}

// The data is copied, so the caller keeps its own. FFmpeg's readers may look past the end, hence
// the zeroed padding, which extradata_size doesn't count. False only if there is no memory.
bool set_extradata(AVCodecContext& avctx, const uint8_t* data, size_t size) {
    if (size == 0) return true;
    avctx.extradata = static_cast<uint8_t*>(av_mallocz(size + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!avctx.extradata) return false;
    memcpy(avctx.extradata, data, size);
    avctx.extradata_size = int(size);
    return true;
}

// What the container keeps for the decoder: behind the format record, or in QuickTime's description of the track.
bool set_up_data(sh_video_t& sh, AVCodecContext& avctx, AVDictionary*& options) {
    constexpr auto tag = imgfmt_fourcc;
    // The track's description goes on without its first four bytes. It has precedence over a
    // format record, which isn't looked at then.
    if (sh.format == tag('S', 'V', 'Q', '3') && sh.ImageDesc.size() > 4)
        return set_extradata(avctx, sh.ImageDesc.data() + 4, sh.ImageDesc.size() - 4);
    if (!sh.bih) return true;
    avctx.bits_per_coded_sample = sh.bih->biBitCount;
    const uint8_t* const extra = sh.bih.extra();
    const size_t size = sh.bih.extra_size();
    switch (sh.format) {
        case tag('R', 'V', '1', '0'):
        case tag('R', 'V', '1', '3'):
        case tag('R', 'V', '2', '0'):
        case tag('R', 'V', '3', '0'):
        case tag('R', 'V', '4', '0'):
            // A record this short is replaced by one of eight bytes, four zeros and a version
            // chosen by the tag. Longer ones go on as they are.
            if (size < 8) {
                const uint32_t version = sh.format == tag('R', 'V', '1', '3') ? 0x10003001 : 0x10000000;
                uint8_t data[8] = {};
                memcpy(data + 4, &version, 4);
                return set_extradata(avctx, data, sizeof(data));
            }
            break;
        case tag('S', 'V', 'Q', '3'):
        case tag('M', 'J', 'P', 'G'):
        case tag('A', 'V', 'R', 'n'):
            // Tells the decoder to take its Huffman tables from the extradata. It is an option of
            // the decoder itself, so it travels in the dictionary to avcodec_open2; SVQ3 gets here
            // only if its track description was too short.
            if (size) av_dict_set(&options, "extern_huff", "1", 0);
            break;
        default:
            break;
    }
    return set_extradata(avctx, extra, size);
}

int init(sh_video_t& sh) {
    init_avcodec();
    // A name in the codec's entry picks that very decoder; without one, FFmpeg's default for the
    // stream's codec id is taken.
    const std::string& name = sh.codec->dll;
    const AVCodecID id = mp_stream_codec_id(sh, false);
    const AVCodec* const codec = name.empty() ? avcodec_find_decoder(id) : avcodec_find_decoder_by_name(name.c_str());
    if (!codec) {
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "Cannot find codec '%s' in libavcodec...\n",
               name.empty() ? avcodec_get_name(id) : name.c_str());
        return 0;
    }
    auto& ctx = sh.context.make<vd_ffmpeg_ctx>();
    ctx.avctx = avcodec_alloc_context3(codec);
    // Dropping the context frees the decoder and the packet, whatever had been set up by then.
    const auto fail = [&] {
        sh.context.reset();
        return 0;
    };
    if (!ctx.avctx || !ctx.packet) return fail();

    AVCodecContext& avctx = *ctx.avctx;
    // The container's size is a first guess, but lowres_level and choose_threads already count
    // with it.
    avctx.width = avctx.coded_width = sh.disp_w;
    avctx.height = avctx.coded_height = sh.disp_h;
    avctx.codec_tag = sh.format;
    // Microseconds, the unit in which send_packet writes the time of each packet.
    avctx.pkt_timebase = {1, AV_TIME_BASE};
    apply_settings(avctx, load_of(sh));
    avctx.lowres = lowres_level(avctx, *codec);
    // The decoder's private options are tried only if the context refused. parse_avopts stops at
    // the first refusal, so what stood before it is set on the context all the same.
    if (!lavc_avopt.empty() && !parse_avopts(&avctx, lavc_avopt) &&
        !(codec->priv_class && parse_avopts(avctx.priv_data, lavc_avopt))) {
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "Your options /%s/ look like gibberish to me pal\n", lavc_avopt.c_str());
        return fail();
    }
    // The decoder can't hold on to enough pictures if nobody says how far they change places: then it has to expect the
    // worst, or it would lose the first ones.
    if (const int reordered = reordered_pictures(sh); reordered >= 0)
        avctx.has_b_frames = reordered;
    else if (codec->id == AV_CODEC_ID_H264)
        avctx.strict_std_compliance = FF_COMPLIANCE_STRICT;
    // Read back only now, because the user's options may have changed them.
    ctx.skip_idct = avctx.skip_idct;
    ctx.skip_frame = avctx.skip_frame;
    choose_threads(avctx, *codec, load_of(sh), sh.fps);
    // Both requests below have to reach the context before it is opened.
    if (lavc_param_vstats) {
        ctx.statistics = std::make_unique<frame_statistics>();
        askForPacketSizes(avctx);
    }
    if (lavc_param_vstats || auto_quality || !vf_settings.empty()) ask_for_quantisers(avctx);

    AVDictionary* options = nullptr;
    // The decoder isn't opened if its data couldn't be copied.
    const bool opened = set_up_data(sh, avctx, options) && avcodec_open2(&avctx, codec, &options) >= 0;
    // Needed after failure too. What avcodec_open2 didn't recognise is still in there and is
    // dropped without a word.
    av_dict_free(&options);
    if (!opened) {
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "Could not open codec.\n");
        return fail();
    }
    mp_msg(MSGT_DECVIDEO, MSGL_V, "INFO: libavcodec init OK!\n");
    return 1;
}

// Closing waits until every decoder thread is through with its picture. Whoever stops a film needn't.
void uninit(sh_video_t& sh) {
    // A future from std::async waits for its task when it is destroyed, so leaving the list to the
    // process's end keeps decoders from being cut off while closing.
    static std::vector<std::future<void>> closing;  // engine thread; the process ends after they have
    // Only finished ones are removed; erasing any other would wait for it here.
    std::erase_if(closing, [](const auto& task) { return task.wait_for(0s) == std::future_status::ready; });
    // The context moves into the task and leaves an empty one in the stream, so init can make a
    // new decoder while the old one still closes.
    closing.push_back(
        std::async(std::launch::async, [context = std::exchange(sh.context, {})]() mutable { context.reset(); }));
}

// Configures the output for a frame that differs from the last one.
bool init_vo(sh_video_t& sh, vd_ffmpeg_ctx& ctx, const AVFrame& frame) {
    // Zero over anything means that the decoder doesn't know the shape of the pixels.
    const AVRational sar = frame.sample_aspect_ratio;
    int width = frame.width, height = frame.height;
    if (sh.bih && !sh.ImageDesc.empty()) {
        // QuickTime's size is the one to show; the decoder's may have a rim.
        width = std::min(width, sh.bih->biWidth >> ctx.avctx->lowres);
        // The record has the full size, so it shrinks as the decoder's pictures do: 1080 lines at
        // level 1 are 540.
        height = std::min(height, sh.bih->biHeight >> ctx.avctx->lowres);
    }
    // Multiplied crosswise, 16:15 and 32:30 are the same and a zero denominator does no harm. The
    // initial 0/0 equals everything, but then vo_initialized is still false.
    const bool same_sar =
        int64_t(sar.num) * ctx.last_sample_aspect_ratio.den == int64_t(ctx.last_sample_aspect_ratio.num) * sar.den;
    // A frame that names no curve keeps the stream's, so it causes no new configuration.
    const int curve = frame.color_trc == AVCOL_TRC_UNSPECIFIED ? sh.color_curve : frame.color_trc;
    if (ctx.vo_initialized && same_sar && width == sh.disp_w && height == sh.disp_h && frame.format == ctx.pix_fmt &&
        curve == sh.color_curve)
        return true;

    // The shape of the whole picture from that of one pixel: 720x576 with 16:15 gives 1.333. Zero
    // stands for unknown.
    const float aspect = sar.den ? float(av_q2d(sar) * frame.width / frame.height) : 0;
    mp_msg(MSGT_DECVIDEO, MSGL_V, "[ffmpeg] aspect_ratio: %f\n", double(aspect));
    // The container's word holds for the first picture, the decoder's for any later change. Where only the container
    // knows the shape of the pixels, they keep it.
    if (sh.aspect == 0 || ctx.last_sample_aspect_ratio.num)
        sh.aspect = aspect;
    else if (ctx.vo_initialized)
        sh.aspect *= float(width) / float(height) * float(sh.disp_h) / float(sh.disp_w);
    // False until the output has accepted the new shape. After a refusal the next frame therefore
    // tries again, even if it is the same.
    ctx.vo_initialized = false;
    ctx.last_sample_aspect_ratio = sar;
    ctx.pix_fmt = AVPixelFormat(frame.format);
    // Set before the output is configured, since control compares queried formats with it.
    ctx.best_csp = pixfmt2imgfmt(frame.format);
    sh.color_curve = curve;
    ctx.vo_initialized = mpcodecs_config_vo(&sh, width, height, ctx.best_csp);
    return ctx.vo_initialized;
}

void attach_palette(sh_video_t& sh, vd_ffmpeg_ctx& ctx) {
    // Only depths from 1 to 8 bits use a palette.
    if (ctx.palette_sent || !sh.bih || sh.bih->biBitCount > 8 || sh.bih->biBitCount == 0) return;
    ctx.palette_sent = true;
    // A palette that came with the packet is newer than the container's and stays.
    if (av_packet_get_side_data(ctx.packet, AV_PKT_DATA_PALETTE, nullptr)) return;
    const uint8_t* from = sh.bih.extra();
    size_t size = sh.bih.extra_size();
    // Some writers put it behind a longer header.
    const size_t behind = sh.bih->biSize > sizeof(BITMAPINFOHEADER) ? sh.bih->biSize - sizeof(BITMAPINFOHEADER) : 0;
    // With 8 bits the table has 1024 bytes. A biSize of 124 is a header longer by 84, which are
    // skipped; one of 1064 exceeds the header by 1024, the table itself, so nothing is.
    if (behind < size_t(4) << sh.bih->biBitCount && behind < size) {
        from += behind;
        size -= behind;
    }
    size = std::min<size_t>(size, AVPALETTE_SIZE);
    if (!size) return;
    if (uint8_t* palette = av_packet_new_side_data(ctx.packet, AV_PKT_DATA_PALETTE, AVPALETTE_SIZE)) {
        // Fewer colours than 256 leave the rest black: 4 bits fill just 64 of the 1024 bytes.
        memset(palette, 0, AVPALETTE_SIZE);
        memcpy(palette, from, size);
    }
}

// How many packets may go in before their pictures come out: those kept for reordering, one for
// each further frame thread, and those waiting in ready. Two reordered pictures and 8 frame
// threads make 2 + 7 = 9. Valid only for an opened decoder, as active_thread_type is settled then.
int held_back(const vd_ffmpeg_ctx& ctx) {
    const int threads = ctx.avctx->active_thread_type & FF_THREAD_FRAME ? ctx.avctx->thread_count - 1 : 0;
    return ctx.avctx->has_b_frames + threads + int(ctx.ready.size());
}

// The limit is for the whole queue, so nothing is fetched while that many wait already. The
// decoder's wish for more input, its end and an error all just end the loop.
void receive_frames(vd_ffmpeg_ctx& ctx, size_t most = SIZE_MAX) {
    while (ctx.ready.size() < most) {
        av_owned<AVFrame> frame(av_frame_alloc());
        if (!frame || avcodec_receive_frame(ctx.avctx, frame.get()) < 0) return;
        // Each picture starts the patience afresh, so only an unbroken run of packets without one
        // uses it up.
        ctx.packets_to_wait = patience;
        ctx.ready.push_back(std::move(frame));
    }
}

// Null data starts or goes on with draining: no packet is sent, and the decoder gives out what it
// still holds. Otherwise the shared packet is filled, sent and blanked again, and the pictures
// that came out are queued in ready.
void send_packet(sh_video_t& sh, vd_ffmpeg_ctx& ctx, uint8_t* data, int len) {
    AVPacket& packet = *ctx.packet;
    // FFmpeg's own packets are taken without a copy.
    const AVPacket* original = sh.ds && sh.ds->current ? sh.ds->current->av : nullptr;
    // Only if exactly the demuxer's bytes are to be decoded. The reference brings that packet's
    // flags and side data along; otherwise these have to be made up below.
    if (original && data == original->data && len == original->size) {
        av_packet_ref(&packet, original);
    } else {
        packet.data = data;
        packet.size = len;
        packet.flags = sh.ds && sh.ds->flags & 1 ? AV_PKT_FLAG_KEY : 0;
        // The decoder needs such a packet for later pictures but doesn't put out its own.
        if (sh.ds && sh.ds->flags & DP_FLAG_HIDDEN) packet.flags |= AV_PKT_FLAG_DISCARD;
    }
    tellPacketSize(packet);
    packet.dts = AV_NOPTS_VALUE;  // it would be in another unit
    // Seconds become microseconds: 1.5 is sent as 1500000, and export_frame turns it back.
    packet.pts = sh.packet_pts == MP_NOPTS_VALUE ? AV_NOPTS_VALUE : llrint(sh.packet_pts * AV_TIME_BASE);
    // After the packet was filled, because a palette already in its side data has precedence.
    if (data) attach_palette(sh, ctx);
    if (data && !lavc_param_wait_keyframe) {
        // Empty at the beginning and after a resync. Behind a key frame, pictures held back for
        // good reasons are allowed for: 2 reordered and 4 frame threads make 12 + 2 + 3 = 17
        // packets.
        if (!ctx.packets_to_wait)
            ctx.packets_to_wait = packet.flags & AV_PKT_FLAG_KEY ? patience_behind_key + held_back(ctx) : patience;
        // Reached at exactly zero, so the flag is set once for each run; below zero the count just
        // goes on until a picture renews it. From then on the decoder gives out unclean pictures
        // too.
        if (--*ctx.packets_to_wait == 0) ctx.avctx->flags2 |= AV_CODEC_FLAG2_SHOW_ALL;
    }
    int result = avcodec_send_packet(ctx.avctx, data ? &packet : nullptr);
    // The decoder takes nothing more before its pictures are fetched. The packet wasn't consumed,
    // so it is sent again.
    if (result == AVERROR(EAGAIN)) {
        receive_frames(ctx);
        result = avcodec_send_packet(ctx.avctx, data ? &packet : nullptr);
    } else if (result == AVERROR_EOF && data) {
        avcodec_flush_buffers(ctx.avctx);  // it was drained, but the stream goes on
        result = avcodec_send_packet(ctx.avctx, &packet);
    }
    // The end is no error: each further call while draining sends null once more and gets it.
    if (result < 0 && result != AVERROR_EOF) mp_msg(MSGT_DECVIDEO, MSGL_WARN, "Error while decoding frame!\n");
    // Gives back the reference and the side data. Bytes that were only pointed to stay with their
    // owner.
    av_packet_unref(&packet);
    receive_frames(ctx, data ? SIZE_MAX : 1);  // the last ones one by one: each may take long
}

mp_image_t* export_frame(sh_video_t& sh, vd_ffmpeg_ctx& ctx, av_owned<AVFrame> frame) {
    if (!init_vo(sh, ctx, *frame)) return nullptr;
    mp_image_t* const mpi = mpcodecs_get_image(&sh, MP_IMGTYPE_EXPORT, MP_IMGFLAG_PRESERVE | MP_IMGFLAG_ACCEPT_STRIDE,
                                               sh.disp_w, sh.disp_h);
    if (!mpi) {
        mp_msg(MSGT_DECVIDEO, MSGL_WARN, "[VD_FFMPEG] Couldn't allocate image for codec.\n");
        return nullptr;
    }
    // Before the planes are handed on: drawing may give the frame new buffers, and the picture
    // would point into the old ones.
    if (lavc_param_vismv) draw_motion_vectors(*frame, lavc_param_vismv);
    for (int i = 0; i < 4; i++) {
        mpi->planes[i] = frame->data[i];
        mpi->stride[i] = frame->linesize[i];
    }
    if (const AVFrameSideData* captions = av_frame_get_side_data(frame.get(), AV_FRAME_DATA_A53_CC))
        subcc_process_a53({captions->data, captions->size});
    mpi->pict_type = frame->pict_type;
    mpi->fields = MP_IMGFIELD_ORDERED | (isInterlaced(*frame) ? MP_IMGFIELD_INTERLACED : 0) |
                  (showsTopFieldFirst(*frame) ? MP_IMGFIELD_TOP_FIRST : 0) |
                  (frame->repeat_pict == 1 ? MP_IMGFIELD_REPEAT_FIRST : 0);
    mpi->color_range = frame->color_range;
    static_assert(sizeof frame->colorspace == sizeof mpi->color_space);
    std::memcpy(&mpi->color_space, &frame->colorspace, sizeof mpi->color_space);  // MPEG-2 hands on any byte as one
    mpi->color_curve = frame->color_trc;
    // Back from microseconds to seconds. The decoder carried the time along, so it belongs to this
    // picture and not to the packet sent last.
    if (frame->pts != AV_NOPTS_VALUE)
        mpi->pts = double(frame->pts) / AV_TIME_BASE;
    else
        mpi->pts = MP_NOPTS_VALUE;
    auto shown = std::make_shared<shown_frame>();
    // Still with the frame in hand, whose side data it reads; the frame is moved away below.
    shown->quantisers = quantisers_of(*frame, ctx.avctx->codec_id);
    if (ctx.statistics) ctx.statistics->add(*frame, shown->quantisers, sh.frametime);
    if (!shown->quantisers.values.empty()) mpi->qscale = shown->quantisers.values.data();
    mpi->qstride = shown->quantisers.stride;
    mpi->qscale_type = shown->quantisers.type;
    // Only the ownership moves. The buffers and the table stay where they are, so the pointers set
    // above remain right.
    shown->frame = std::move(frame);
    // The frame's buffers go back to the decoder when the last holder of this memory lets go.
    mpi->memory = std::move(shown);
    return mpi;
}

// Gives at most one picture a call; further ones stay in ready for the next. Null data asks for
// the pictures still held back, while data without a length gives nothing.
mp_image_t* decode(sh_video_t& sh, uint8_t* data, int len, int flags) {
    auto& ctx = sh.context.get<vd_ffmpeg_ctx>();
    if ((len <= 0 && data) || !may_wait()) return nullptr;

    ctx.avctx->skip_idct = ctx.skip_idct;
    ctx.avctx->skip_frame = ctx.skip_frame;
    // The greater level is the one that skips more, so a user's "nonkey" isn't weakened to
    // "nonref".
    if (flags & 3) ctx.avctx->skip_frame = std::max(ctx.skip_frame, AVDISCARD_NONREF);
    if (flags & 2) ctx.avctx->skip_idct = AVDISCARD_ALL;
    send_packet(sh, ctx, data, len);

    // A packet of H.264 may be a single field. That is told apart from a lost or skipped picture
    // only while nothing beyond the default is being skipped, and not while draining.
    if (ctx.ready.empty())
        return ctx.avctx->codec_id == AV_CODEC_ID_H264 && ctx.avctx->skip_frame <= AVDISCARD_DEFAULT && data
                   ? &mpi_no_picture
                   : nullptr;
    av_owned<AVFrame> frame = std::move(ctx.ready.front());
    ctx.ready.pop_front();
    return export_frame(sh, ctx, std::move(frame));
}

int control(sh_video_t& sh, int command, void* argument) {
    auto& ctx = sh.context.get<vd_ffmpeg_ctx>();
    switch (command) {
        case VDCTRL_QUERY_FORMAT: {
            const uint32_t fmt = *static_cast<const uint32_t*>(argument);
            if (fmt == ctx.best_csp) return CONTROL_TRUE;
            const bool planar_420 = fmt == IMGFMT_YV12 || fmt == IMGFMT_I420 || fmt == IMGFMT_IYUV;
            // The three formats have the same planes and differ at most in their order, so each
            // can be had if the decoder gives YV12.
            return planar_420 && ctx.best_csp == IMGFMT_YV12;
        }
        case VDCTRL_RESYNC_STREAM:
            // What the decoder and the queue still hold belongs to the old place, and the patience
            // begins anew with the next packet.
            avcodec_flush_buffers(ctx.avctx);
            ctx.ready.clear();
            ctx.packets_to_wait.reset();
            return CONTROL_TRUE;
        case VDCTRL_QUERY_UNSEEN_FRAMES:
            return held_back(ctx) + 10;
        default:
            return CONTROL_UNKNOWN;
    }
}

constexpr mp_codec_info_t info = {"FFmpeg's libavcodec codec family", "ffmpeg", "", "", "native codecs"};

}  // namespace

// The functions above are visible only in here, so this table is the way to them. init has to
// succeed before control or decode, as both take the context it made for granted.
const vd_functions_t mpcodecs_vd_ffmpeg = {&info, init, uninit, control, decode};
