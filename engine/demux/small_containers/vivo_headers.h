// What a Vivo file says of itself: in its blocks of text, and in the headers of its H.263 pictures.
#pragma once
#include <span>

#include "engine/base/ffmpeg.h"
#include "engine/demux/demuxer.h"

struct vivo_sound_codec {
    const char* name;
    uint32_t format;
    AVCodecID av_codec;
    int bits, samplerate, bytes_per_second, block_size;
};
inline constexpr vivo_sound_codec vivo_sound_codecs[] = {
    {"g723", 0x111, AV_CODEC_ID_G723_1, 8, 8000, 800, 24},
    {"siren", 0x112, AV_CODEC_ID_SIREN, 16, 16000, 2000, 40},
};

// Zeros where the text doesn't tell.
struct vivo_text_header {
    char version = '1';
    double fps = 0, seconds = 0;
    int width = 0, height = 0;
    const vivo_sound_codec* sound = nullptr;  // known by its numbers
    int samplerate = 0, bytes_per_second = 0, block_size = 0;

    // Takes in one more block, which stands at `pos`. Tags go to the demuxer.
    void parse(demuxer_t& demuxer, const std::string& block, int64_t pos);
};

struct picture_size {
    int width, height;
};
inline constexpr picture_size h263_format[] = {{0, 0},     {128, 96},    {176, 144}, {352, 288},
                                               {704, 576}, {1408, 1152}, {320, 240}, {0, 0}};

picture_size read_h263_picture_size(std::span<const uint8_t> picture);  // zeros after a message when it is damaged
bool is_h263_key_picture(std::span<const uint8_t> picture);
