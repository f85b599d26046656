// The codec table: which driver decodes which stream, and into what.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

inline constexpr uint32_t CODECS_EMPTY = 0xFFFFFFFF;  // an unused slot
inline constexpr int CODECS_MAX_FOURCC = 92, CODECS_MAX_OUTFMT = 32, CODECS_MAX_INFMT = 16;

enum codecs_outflags {
    CODECS_FLAG_FLIP = 1,
    CODECS_FLAG_NOFLIP = 2,
    CODECS_FLAG_YUVHACK = 4,
    CODECS_FLAG_QUERY = 8,
    CODECS_FLAG_STATIC = 16
};
enum codecs_flags { CODECS_FLAG_SEEKABLE = 1, CODECS_FLAG_ALIGN16 = 2 };

struct codecs_t {
    uint32_t fourcc[CODECS_MAX_FOURCC], fourccmap[CODECS_MAX_FOURCC];
    uint32_t outfmt[CODECS_MAX_OUTFMT];
    uint8_t outflags[CODECS_MAX_OUTFMT];
    uint32_t infmt[CODECS_MAX_INFMT];
    uint8_t inflags[CODECS_MAX_INFMT];
    std::string name, info, comment, dll, drv;
    struct {
        uint32_t f1;
        uint16_t f2, f3;
        uint8_t f4[8];
    } guid;
    uint16_t flags;
    int16_t status;  // -1 crashing, 0 problems, 1 working, 2 untested
    uint16_t cpuflags;
};

extern std::vector<codecs_t> video_codecs, audio_codecs;
extern int codecs_conf_release;
extern std::string codecs_file;

int parse_codec_cfg(const char* path);  // null: the built-in tables
bool load_codec_table();                // the user's, or else the built-in ones
const codecs_t* find_video_codec(uint32_t fourcc, uint32_t* fourccmap, const codecs_t* start, bool force);
const codecs_t* find_audio_codec(uint32_t fourcc, uint32_t* fourccmap, const codecs_t* start, bool force);
void list_codecs(bool audio);
