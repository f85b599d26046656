/*
 * Turns the quantisers that FFmpeg exports with a frame into a table with one entry for each
 * macroblock, and writes statistics from such tables. ask_for_quantisers has to come before the
 * decoder is opened, or quantisers_of finds no side data and returns an empty table.
 * frame_statistics opens its log at the first frame, sums up in add and reports the means when it
 * is destroyed.
 */
#include "engine/codecs/video/quantisers.h"

extern "C" {
#include <libavutil/pixdesc.h>
#include <libavutil/video_enc_params.h>
}

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <numeric>

#include "engine/base/mp_msg.h"
#include "platform/decoding/ffmpeg_versions.h"

void ask_for_quantisers(AVCodecContext& avctx) {
    avctx.export_side_data |= AV_CODEC_EXPORT_DATA_VIDEO_ENC_PARAMS;
}

quantiser_table quantisers_of(const AVFrame& frame, AVCodecID codec) {
    quantiser_table table;
    const AVFrameSideData* const data = av_frame_get_side_data(&frame, AV_FRAME_DATA_VIDEO_ENC_PARAMS);
    if (!data) return table;
    auto* const parameters = reinterpret_cast<AVVideoEncParams*>(data->data);
    if (parameters->type == AV_VIDEO_ENC_PARAMS_VP9) return table;  // numbers on a scale of its own
    const bool h264 = parameters->type == AV_VIDEO_ENC_PARAMS_H264;
    // The same coarseness has a higher number with more bits.
    const int lowest = h264 ? 6 * (av_pix_fmt_desc_get(AVPixelFormat(frame.format))->comp[0].depth - 8) : 0;
    // FFmpeg doubles those of MPEG-4 and its kin, which puts them on the scale of MPEG-2.
    const bool doubled = !h264 && codec != AV_CODEC_ID_MPEG1VIDEO && codec != AV_CODEC_ID_MPEG2VIDEO;
    // Brings a block's number to the table's scale. H.264 with 10 bits has lowest = 12, so 30
    // becomes 18; a doubled MPEG-4 value of 10 becomes 5. The clamp keeps the result within
    // int8_t.
    const auto quantiser = [&](int delta) {
        return int8_t(std::clamp((parameters->qp + delta - lowest) / (doubled ? 2 : 1), -128, 127));
    };
    // Rounded up, so a partly covered macroblock at the rim has its entry: 1080 lines make 68
    // rows.
    const int rows = (frame.height + 15) / 16;
    table.stride = (frame.width + 15) / 16;
    table.type = h264 ? 2 : doubled ? 0 : 1;
    // The frame's own quantiser stands wherever no block says otherwise.
    table.values.assign(size_t(table.stride) * size_t(rows), quantiser(0));
    for (unsigned i = 0; i < parameters->nb_blocks; i++) {
        const AVVideoBlockParams& block = *av_video_enc_params_block(parameters, i);
        // A block's upper left corner picks the entry: (35,18) falls into column 2 of row 1.
        const int x = block.src_x / 16, y = block.src_y / 16;
        if (x >= 0 && y >= 0 && x < table.stride && y < rows)
            table.values[size_t(y * table.stride + x)] = quantiser(block.delta_qp);
    }
    return table;
}

void frame_statistics::add(const AVFrame& frame, const quantiser_table& table, float frame_time) {
    // A log that couldn't be opened is not tried again, so the error appears once.
    if (failed_) return;
    if (!file_) {
        const time_t now = time(nullptr);
        tm local;
        localtime_r(&now, &local);
        char name[32];
        snprintf(name, sizeof(name), "vstats_%02d%02d%02d.log", local.tm_hour, local.tm_min, local.tm_sec);
        file_ = fopen(name, "w");
        failed_ = !file_;
        if (failed_) {
            mp_msg(MSGT_DECVIDEO, MSGL_ERR, "%s: %s\n", name, strerror(errno));
            return;
        }
    }
    const auto& values = table.values;
    const double sum = std::accumulate(values.begin(), values.end(), 0.0);
    // Type 1 has twice the scale of the others; halving makes the figures comparable.
    const double quality = values.empty() ? 0 : sum / double(values.size()) / (table.type == 1 ? 2 : 1);
    counts_[std::clamp(int(quality), 0, 31)]++;
    sum_ += quality;
    // Zero has no inverse and adds nothing to the harmonic mean's sum.
    inverse_sum_ += quality > 0 ? 1 / quality : 0;
    frames_++;
    const int size = packetSize(frame);
    bytes_ += size;
    time_ += frame_time;
    // In thousands of bits a second: 5000 bytes in 0.04 s are 1000.
    const double rate = frame_time > 0 ? size * 8 / double(frame_time) / 1000 : 0;
    fprintf(file_, "frame= %5d q= %2.2f f_size= %6d s_size= %8.0fkB ", frames_, quality, size, bytes_ / 1024);
    fprintf(file_, "time= %0.3f br= %7.1fkbits/s avg_br= %7.1fkbits/s ", time_, rate,
            time_ > 0 ? bytes_ * 8 / time_ / 1000 : 0);
    switch (frame.pict_type) {
        case AV_PICTURE_TYPE_I:
        case AV_PICTURE_TYPE_P:
        case AV_PICTURE_TYPE_B:
        case AV_PICTURE_TYPE_S:
            fprintf(file_, "type= %c\n", av_get_picture_type_char(frame.pict_type));
            break;
        default:
            fprintf(file_, "type= ? (%d)\n", frame.pict_type);
    }
}

frame_statistics::~frame_statistics() {
    // With an open log at least one frame was counted, because add goes on to count the frame that
    // opened it; the division by frames_ relies on that.
    if (!file_) return;
    fclose(file_);
    for (int i = 1; i < 32; i++) mp_msg(MSGT_DECVIDEO, MSGL_INFO, "QP: %d, count: %d\n", i, counts_[i]);
    mp_msg(MSGT_DECVIDEO, MSGL_INFO, "[VD_FFMPEG] Arithmetic mean of QP: %2.4f, Harmonic mean of QP: %2.4f\n",
           sum_ / frames_, inverse_sum_ > 0 ? frames_ / inverse_sum_ : 0);
}
