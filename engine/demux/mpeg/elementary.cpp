/*
 * Tells video and audio streams by their bytes and measures the sound in them. Video is judged
 * unit by unit: identify_video walks the start codes and asks what each unit proves with the codes
 * on either side. Audio is judged frame by frame: audio_frame_at reads one header, and the
 * functions further down hop from frame to frame by the sizes it yields. Nothing is kept between
 * calls.
 */
#include "engine/demux/mpeg/elementary.h"

#include <cstring>

#include "engine/demux/headers/audio_headers.h"

namespace mpeg {

namespace {

using enum es_kind;

// The first row doubles as the answer for types that have no row, such as ES_FOREIGN and ES_DATA,
// so it must stay in front.
constexpr es_traits all_traits[] = {
    {ES_NONE, none, "", AV_CODEC_ID_NONE},
    {ES_MPEG1, video, "MPEG1", AV_CODEC_ID_MPEG1VIDEO},
    {ES_MPEG2, video, "MPEG2", AV_CODEC_ID_MPEG2VIDEO},
    {ES_MPEG4, video, "MPEG4", AV_CODEC_ID_MPEG4},
    {ES_H264, video, "H264", AV_CODEC_ID_H264},
    {ES_AVC, video, "AVC", AV_CODEC_ID_H264},
    {ES_HEVC, video, "HEVC", AV_CODEC_ID_HEVC},
    {ES_DIRAC, video, "DIRAC", AV_CODEC_ID_DIRAC},
    {ES_VC1, video, "VC1", AV_CODEC_ID_VC1},
    {ES_MPEG_AUDIO, audio, "MPA", AV_CODEC_ID_MP2},
    {ES_MP3, audio, "MPA", AV_CODEC_ID_MP3},
    {ES_AC3, audio, "A52", AV_CODEC_ID_AC3},
    {ES_EAC3, audio, "A52", AV_CODEC_ID_EAC3},
    {ES_DTS, audio, "DTS", AV_CODEC_ID_DTS},
    {ES_LPCM, audio, "LPCM", AV_CODEC_ID_PCM_DVD},
    {ES_BLURAY_LPCM, audio, "LPCM", AV_CODEC_ID_PCM_BLURAY},
    {ES_AAC, audio, "AAC", AV_CODEC_ID_AAC},
    {ES_LATM, audio, "AAC LATM", AV_CODEC_ID_AAC_LATM},
    {ES_TRUEHD, audio, "TRUEHD", AV_CODEC_ID_TRUEHD},
    {ES_S302M, audio, "S302M", AV_CODEC_ID_S302M},
    {TS_SPU_DVD, subtitle, "DVD", AV_CODEC_ID_DVD_SUBTITLE, 'v'},
    {TS_SPU_DVB, subtitle, "DVB", AV_CODEC_ID_DVB_SUBTITLE, 'b'},
    {TS_SPU_TELETEXT, subtitle, "Teletext", AV_CODEC_ID_DVB_TELETEXT, 'd'},
    {TS_SPU_PGS, subtitle, "PGS", AV_CODEC_ID_HDMV_PGS_SUBTITLE, 'p'},
};

constexpr int h264_profiles[] = {44, 66, 77, 83, 86, 88, 100, 110, 118, 122, 128, 144, 244};
// The last three places are 0, by which audio_frame_at turns such headers down; dts_rates has gaps
// of the same kind.
constexpr int aac_rates[16] = {96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350};
constexpr int eac3_rates[4] = {48000, 44100, 32000, 24000}, eac3_blocks[4] = {1, 2, 3, 6};
constexpr int dts_rates[16] = {0, 8000, 16000, 32000, 0, 0, 11025, 22050, 44100, 0, 0, 12000, 24000, 48000};

// What a unit proves together with the codes around it.
es_type identify_unit(int before, int code, byte_span body, int next) {
    // A sequence header: a width of at least 16, aspect and rate codes other than 0, and the
    // marker bit behind the bit rate. The next code decides: an extension means MPEG-2; user data,
    // a group or a picture means MPEG-1.
    if (code == 0xB3 && body.size() >= 8 && body[0] && body[3] >> 4 && body[3] & 15 && body[6] & 0x20) {
        if (next == 0xB5) return ES_MPEG2;
        if (next == 0xB2 || next == 0xB8 || next == 0) return ES_MPEG1;
    }
    // An object's start code has no body, so this must come before the test that drops short
    // units.
    if (code < 0x20 && body.empty() && next >> 4 == 2) return ES_MPEG4;
    // Without this, slice 0x27 behind slice 0x26 could pass for H.264 parameters, with slice 0x28
    // as the unit that follows.
    if (code == before || code == before + 1 || body.size() < 4) return ES_NONE;  // the slices of MPEG-2 count up
    if (code == 0x40 && body[0] == 1 && next == 0x42) return ES_HEVC;
    if (code == 0x0F && body[0] >> 6 == 3 && (next == 0x0E || next == 0x1F)) return ES_VC1;
    // The mask leaves out the two bits of importance, so 0x27, 0x47 and 0x67 all count as type 7;
    // 0x07 fails because those bits may not both be 0.
    const bool parameters = (code & 0x9F) == 7 && code & 0x60 && std::ranges::count(h264_profiles, body[0]);
    const int following = next & 0x9F;
    return parameters && ((following >= 6 && following <= 8) || following == 13) ? ES_H264 : ES_NONE;
}

bool begins_picture(es_type type, int code) {
    switch (type) {
        case ES_MPEG4:
            return code == 0xB3 || code == 0xB6;
        case ES_H264:
            return (code & 0x1F) >= 1 && (code & 0x1F) <= 5;
        case ES_HEVC:
            return code >> 1 < 32;
        case ES_VC1:
            return code == 0x0D;
        default:
            return code == 0 || code == 0xB8;  // the header of a group is no setup data
    }
}

struct audio_frame {
    es_type type = ES_NONE;
    size_t size = 0;
    int samples = 0, rate = 0;
};

constexpr size_t AUDIO_HEADER = 10;  // the longest

audio_frame audio_frame_at(byte_span bytes, size_t at) {
    if (at + AUDIO_HEADER > bytes.size()) return {};
    const uint8_t* head = &bytes[at];
    if (head[0] == 0xFF && (head[1] & 0xF6) == 0xF0) {
        // Thirteen bits across three bytes: 0x80, 0x2E, 0x7F give 0x2E << 3 | 3 = 371 bytes. A
        // size up to 7 would be no more than the header itself.
        const size_t size = size_t((head[3] & 3) << 11 | head[4] << 3 | head[5] >> 5);
        const int rate = aac_rates[head[2] >> 2 & 15];
        if (size > 7 && rate) return {ES_AAC, size, 1024 * ((head[6] & 3) + 1), rate};
    } else if (mp3_header mp3; head[0] == 0xFF && head[1] >= 0xE0) {
        if (const int size = mp_get_mp3_header(head, &mp3); size > 0)
            return {mp3.layer == 3 ? ES_MP3 : ES_MPEG_AUDIO, size_t(size), mp3.samples_per_frame, mp3.samplerate};
    } else if (head[0] == 0x0B && head[1] == 0x77) {
        const int version = head[5] >> 3, rate_code = head[4] >> 6;
        if (version > 10 && version <= 16) {
            // Such a frame belongs to the time of another one; its 0 samples keep audio_seconds
            // from counting that time twice.
            const bool adds_channels = head[2] >> 3 != 0;
            const int blocks = adds_channels ? 0 : rate_code == 3 ? 6 : eac3_blocks[head[4] >> 4 & 3];
            return {ES_EAC3, size_t(((head[2] & 7) << 8 | head[3]) + 1) * 2, 256 * blocks, eac3_rates[rate_code]};
        }
        int rate;
        if (const int size = mp_a52_framesize(head, &rate)) return {ES_AC3, size_t(size), 1536, rate};
    } else if (!memcmp(head, "\x7F\xFE\x80\x01", 4)) {
        const int blocks = ((head[4] & 1) << 6 | head[5] >> 2) + 1, rate = dts_rates[head[8] >> 2 & 15];
        if (rate) return {ES_DTS, size_t((head[5] & 3) << 12 | head[6] << 4 | head[7] >> 4) + 1, 32 * blocks, rate};
    }
    return {};
}

}  // namespace

const es_traits& traits_of(es_type type) {
    const auto row = std::ranges::find(all_traits, type, &es_traits::type);
    return row == std::end(all_traits) ? all_traits[0] : *row;
}

size_t find_start_code(byte_span bytes, size_t from) {
    // Looks for the 1, then checks the two bytes before it. After a miss the next candidate is
    // three further, because the 1 just found can't be a zero of another start code. The last byte
    // is not searched, so that callers may read the code at +3.
    for (size_t at = from + 2; at + 1 < bytes.size(); at += 3) {
        const auto* one = static_cast<const uint8_t*>(memchr(&bytes[at], 1, bytes.size() - 1 - at));
        if (!one) break;
        at = size_t(one - bytes.data());
        if (!one[-1] && !one[-2]) return at - 2;
    }
    return bytes.size();
}

es_type identify_video(byte_span bytes) {
    // Not -1, which would make a first unit with code 0 look like one that counts up.
    int before = -2;
    for (size_t at = find_start_code(bytes), next; at < bytes.size(); at = next) {
        next = find_start_code(bytes, at + 4);
        // The last unit has nothing behind it to prove it, and may be cut off.
        if (next == bytes.size()) break;
        const int code = bytes[at + 3];
        if (const es_type type = identify_unit(before, code, bytes.subspan(at + 4, next - at - 4), bytes[next + 3]))
            return type;
        before = code;
    }
    return ES_NONE;
}

byte_span leading_headers(es_type type, byte_span key_frame) {
    size_t at = find_start_code(key_frame);
    // Objects and layers of MPEG-4 have codes that others use for pictures, so each kind has its own rule.
    while (at < key_frame.size() && !begins_picture(type, key_frame[at + 3])) at = find_start_code(key_frame, at + 4);
    return key_frame.first(at < key_frame.size() ? at : 0);
}

es_type identify_audio(byte_span bytes, bool begins_frame) {
    if (begins_frame) return audio_frame_at(bytes, 0).type;
    for (size_t at = 0; at < bytes.size(); at++) {
        const audio_frame first = audio_frame_at(bytes, at);
        if (!first.type) continue;
        const audio_frame second = audio_frame_at(bytes, at + first.size);
        if (second.type == first.type && audio_frame_at(bytes, at + first.size + second.size).type == first.type)
            return first.type;
    }
    return ES_NONE;
}

size_t first_audio_frame(es_type type, byte_span bytes) {
    size_t unproven = 0;
    for (size_t at = 0; at < bytes.size(); at++) {
        const audio_frame frame = audio_frame_at(bytes, at);
        if (frame.type != type) continue;
        const size_t next = at + frame.size;
        if (!at || audio_frame_at(bytes, next).type == type) return at;
        // Remembers the first frame whose successor lies beyond the bytes: with 2000 bytes, one of
        // 768 at 1300 would end at 2068. It is the answer if no later frame is proven.
        if (!unproven && next + AUDIO_HEADER > bytes.size()) unproven = at;
    }
    return unproven;
}

double audio_seconds(es_type type, byte_span bytes) {
    double seconds = 0;
    size_t at = first_audio_frame(type, bytes);
    // A frame counts in full once its header is there, even if its end is missing. Three AC-3
    // frames at 48000 Hz make 3 * 1536 / 48000 = 0.096 seconds.
    for (audio_frame frame; (frame = audio_frame_at(bytes, at)).type; at += frame.size)
        seconds += double(frame.samples) / frame.rate;
    return seconds;
}

}  // namespace mpeg
