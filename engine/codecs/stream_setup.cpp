/*
 * Gets the codec's set-up data out of the stream's first bytes and stores it where the decoder
 * looks for container data. find_stream_setup decides whether that is needed, first_bytes finds
 * the bytes in the demuxer's buffers, and setup_in lets FFmpeg's extract_extradata filter cut the
 * set-up out of them. Whatever fails on the way gives an empty result, and the stream's format
 * record is then left as it was.
 */
#include "engine/codecs/stream_setup.h"

#include <algorithm>

#include "engine/base/av_owned.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/headers/video_units.h"
#include "engine/demux/riff/codec_tags.h"

extern "C" {
#include <libavcodec/bsf.h>
}

namespace {

constexpr AVCodecID described_on_the_way[] = {AV_CODEC_ID_MPEG1VIDEO, AV_CODEC_ID_MPEG2VIDEO, AV_CODEC_ID_MPEG4,
                                              AV_CODEC_ID_H264,       AV_CODEC_ID_HEVC,       AV_CODEC_ID_VC1,
                                              AV_CODEC_ID_CAVS};

// The span owns nothing: the bytes stay in the demuxer's buffers, and it is empty if there is no
// packet.
std::span<const uint8_t> first_bytes(demux_stream_t& ds) {
    // Some of them were needed to find out about the stream.
    if (ds.videobuf_len > 0) return {videobuffer(&ds), size_t(ds.videobuf_len)};
    ds_get_next_pts(&ds);
    // The current packet counts only if nothing was read from it yet; otherwise the first queued
    // one has the next untouched beginning.
    const demux_packet_t* const next = ds.current && !ds.buffer_pos ? ds.current.get()
                                       : ds.packs                   ? ds.queue.front().get()
                                                                    : nullptr;
    return next ? std::span(next->buffer, size_t(next->len)) : std::span<const uint8_t>();
}

struct bsf_closer {
    void operator()(AVBSFContext* filter) const { av_bsf_free(&filter); }
};

std::vector<uint8_t> setup_in(std::span<const uint8_t> bytes, AVCodecID codec) {
    AVBSFContext* made = nullptr;
    if (bytes.empty() || av_bsf_alloc(av_bsf_get_by_name("extract_extradata"), &made) < 0) return {};
    const std::unique_ptr<AVBSFContext, bsf_closer> filter(made);
    filter->par_in->codec_type = AVMEDIA_TYPE_VIDEO;
    filter->par_in->codec_id = codec;
    const av_owned<AVPacket> packet(av_packet_alloc());
    if (!packet || av_bsf_init(filter.get()) < 0 || av_new_packet(packet.get(), int(bytes.size())) < 0) return {};
    std::ranges::copy(bytes, packet->data);
    // Sending takes over the packet's contents and leaves it blank, so the same one can receive
    // the result.
    if (av_bsf_send_packet(filter.get(), packet.get()) < 0 || av_bsf_receive_packet(filter.get(), packet.get()) < 0)
        return {};
    size_t size = 0;
    const uint8_t* const setup = av_packet_get_side_data(packet.get(), AV_PKT_DATA_NEW_EXTRADATA, &size);
    // The side data goes with the packet, hence the copy.
    return setup ? std::vector(setup, setup + size) : std::vector<uint8_t>();
}

}  // namespace

void find_stream_setup(sh_video_t& sh) {
    const AVCodecID codec = mp_stream_codec_id(sh, false);
    if (!sh.ds || sh.bih.extra_size() || !std::ranges::count(described_on_the_way, codec)) return;
    const std::vector<uint8_t> setup = setup_in(first_bytes(*sh.ds), codec);
    if (setup.empty()) return;
    // A stream without a record gets one from its size and tag.
    BITMAPINFOHEADER record{.biWidth = sh.disp_w, .biHeight = sh.disp_h, .biCompression = sh.format};
    if (sh.bih) record = *sh.bih;
    // The size covers header and data: 40 bytes and 30 of set-up make 70.
    record.biSize = uint32_t(sizeof record + setup.size());
    sh.bih.make(setup.size()) = record;
    std::ranges::copy(setup, sh.bih.extra());
}
