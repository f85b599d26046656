// Which pictures a decoder can begin with, where no index says so.
#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/avi/avi.h"

namespace {

using bytes = std::span<const uint8_t>;
using verdict = std::optional<bool>;  // nothing: the next unit may tell

verdict mpeg4_unit(uint8_t code, uint8_t next) {
    return code == 0xB6 ? verdict(next >> 6 == 0) : verdict();
}

verdict mpeg2_unit(uint8_t code, uint8_t) {
    return code == 0xB3 || code == 0xB8;  // a sequence or a group begins
}

verdict h264_unit(uint8_t code, uint8_t next) {
    constexpr int SLICE = 1, IDR_SLICE = 5, REMARK = 6, PARAMETERS = 7, RECOVERY_POINT = 6;
    const int type = code & 0x1F;
    if (type == IDR_SLICE || type == PARAMETERS || (type == REMARK && next == RECOVERY_POINT)) return true;
    return type == SLICE ? verdict(false) : verdict();
}

verdict hevc_unit(uint8_t code, uint8_t) {
    const int type = code >> 1 & 0x3F;
    return type <= 33 ? verdict(type >= 16) : verdict();  // slices for random access, and parameters
}

verdict by_start_codes(bytes head, verdict (*judge)(uint8_t, uint8_t)) {
    for (size_t i = 0; i + 4 < head.size(); i++)
        if (!head[i] && !head[i + 1] && head[i + 2] == 1)
            if (const verdict key = judge(head[i + 3], head[i + 4])) return key;
    return {};
}

// Units behind their lengths, as copied from MP4.
verdict by_lengths(bytes head, verdict (*judge)(uint8_t, uint8_t)) {
    for (byte_reader units(head); units.left() >= 6;) {
        const uint32_t length = units.be32();
        if (const verdict key = judge(units.rest()[0], units.rest()[1])) return key;
        units.skip(length);
    }
    return {};
}

}  // namespace

void report_avi_key_frame_rule(const sh_video_t& track) {
    constexpr struct {
        AVCodecID codec;
        const char* name;
    } rules[] = {{AV_CODEC_ID_MPEG4, "MPEG-4"},
                 {AV_CODEC_ID_MSMPEG4V1, "M$ mpg4v1"},
                 {AV_CODEC_ID_MSMPEG4V2, "DIVX3"},
                 {AV_CODEC_ID_MSMPEG4V3, "DIVX3"}};
    for (const auto& rule : rules)
        if (rule.codec == track.av_codec)
            mp_msg(MSGT_HEADER, MSGL_V, "Regenerating keyframe table for %s video.\n", rule.name);
}

bool is_avi_key_frame(const sh_video_t& track, bytes head) {
    const auto by_units = track.bih.extra_size() && track.bih.extra()[0] == 1 ? by_lengths : by_start_codes;
    switch (track.av_codec) {
        case AV_CODEC_ID_MPEG4:
            return by_start_codes(head, mpeg4_unit).value_or(head.size() > 8);  // long headers precede key frames
        case AV_CODEC_ID_MPEG1VIDEO:
        case AV_CODEC_ID_MPEG2VIDEO:
            return by_start_codes(head, mpeg2_unit).value_or(false);
        case AV_CODEC_ID_H264:
            return by_units(head, h264_unit).value_or(true);
        case AV_CODEC_ID_HEVC:
            return by_units(head, hevc_unit).value_or(true);
        case AV_CODEC_ID_MSMPEG4V1:
            return head.size() > 4 && !(head[4] & 0x02);
        case AV_CODEC_ID_MSMPEG4V2:
        case AV_CODEC_ID_MSMPEG4V3:
        case AV_CODEC_ID_WMV1:
            return !(head[0] & 0x40);
        case AV_CODEC_ID_WMV2:
            return !(head[0] & 0x80);
        case AV_CODEC_ID_VP8:
            return !(head[0] & 0x01);
        case AV_CODEC_ID_VP9:
            return !(head[0] & 0x0C);
        default:
            return true;
    }
}
