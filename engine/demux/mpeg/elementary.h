// The kinds of elementary streams that MPEG containers hold, and how to tell them by their bytes.
#pragma once
#include "engine/base/byte_reader.h"
#include "engine/base/ffmpeg.h"
#include "engine/demux/mpeg/read_window.h"

namespace mpeg {

// For picture and sound, the `format` of their stream headers.
enum es_type : uint32_t {
    ES_NONE = 0,
    ES_FOREIGN = 1,  // picture or sound that only FFmpeg's reader can hand on
    ES_DATA = 2,     // nothing to play
    ES_MPEG1 = 0x10000001,
    ES_MPEG2 = 0x10000002,
    ES_MPEG4 = 0x10000004,
    ES_H264 = 0x10000005,
    ES_AVC = fourcc("avc1"),  // H.264 in whole frames, with lengths for start codes
    ES_HEVC = fourcc("HEVC"),
    ES_DIRAC = fourcc("drac"),
    ES_VC1 = fourcc("WVC1"),
    ES_MPEG_AUDIO = 0x50,
    ES_MP3 = 0x55,
    ES_AC3 = 0x2000,
    ES_EAC3 = fourcc("EAC3"),
    ES_DTS = 0x2001,
    ES_LPCM = 0x10001,
    ES_BLURAY_LPCM = fourcc("BPCM"),
    ES_AAC = fourcc("MP4A"),
    ES_LATM = fourcc("MP4L"),
    ES_TRUEHD = fourcc("TRHD"),
    ES_S302M = fourcc("BSSD"),
    TS_SPU_DVD = 0x3000000,
    TS_SPU_DVB = 0x3000001,
    TS_SPU_TELETEXT = 0x3000002,
    TS_SPU_PGS = 0x3000003,
};

enum class es_kind { none, video, audio, subtitle };

struct es_traits {
    es_type type;
    es_kind kind;
    const char* name;
    AVCodecID codec;
    char letter = 0;  // of subtitles
};
const es_traits& traits_of(es_type type);

// Where the next 00 00 01 begins that has its code behind it; the size when there is none.
size_t find_start_code(byte_span bytes, size_t from = 0);

// By the headers that stand in front of key frames. ES_NONE when there are none in these bytes.
es_type identify_video(byte_span bytes);
byte_span leading_headers(es_type type, byte_span key_frame);  // what stands before its picture

// By a frame at the very start when that `begins_frame`, else by three in a row.
es_type identify_audio(byte_span bytes, bool begins_frame);
size_t first_audio_frame(es_type type, byte_span bytes);  // 0 when it can't tell
double audio_seconds(es_type type, byte_span bytes);      // of the frames that begin in them; 0 when it can't tell

}  // namespace mpeg
