// The engine's messages. Levels 0 to 2 go to standard error, the others to standard output.
#pragma once
#include <cstdarg>
#include <string>
#include <string_view>

enum mp_msg_module {
    MSGT_GLOBAL = 0,
    MSGT_CPLAYER = 1,
    MSGT_VIDEOOUT = 3,
    MSGT_AUDIOOUT = 4,
    MSGT_DEMUXER = 5,
    MSGT_DEMUX = 7,
    MSGT_HEADER = 8,
    MSGT_AVSYNC = 9,
    MSGT_CFGPARSER = 11,
    MSGT_DECAUDIO = 12,
    MSGT_DECVIDEO = 13,
    MSGT_SEEK = 14,
    MSGT_OPEN = 16,
    MSGT_CACHE = 18,
    MSGT_STREAM = 20,
    MSGT_HALVURE = 22,
    MSGT_SPUDEC = 26,
    MSGT_PLAYTREE = 27,
    MSGT_INPUT = 28,
    MSGT_VFILTER = 29,
    MSGT_OSD = 30,
    MSGT_NETWORK = 31,
    MSGT_CODECCFG = 33,
    MSGT_FONT = 34,
    MSGT_VOBSUB = 35,
    MSGT_SUBREADER = 36,
    MSGT_AFILTER = 37,
    MSGT_MUXER = 39,
    MSGT_IDENTIFY = 41,
    MSGT_ASS = 43,
    MSGT_TELETEXT = 44,
    MSGT_MAX = 64
};

enum mp_msg_level {
    MSGL_FATAL = 0,
    MSGL_ERR = 1,
    MSGL_WARN = 2,
    MSGL_HINT = 3,
    MSGL_INFO = 4,
    MSGL_STATUS = 5,
    MSGL_V = 6,
    MSGL_DBG2 = 7,
    MSGL_DBG3 = 8,
    MSGL_DBG4 = 9
};

void mp_msg(int module, int level, const char* format, ...) __attribute__((format(printf, 3, 4)));
void mp_msg_va(int module, int level, const char* format, va_list arguments);
bool mp_msg_test(int module, int level);  // would such a message be printed? Saves building a long one in vain.

// Set-up, before other threads write messages: TOVARIN_VERBOSE raises every threshold, TOVARIN_CHARSET names the
// output's charset ("noconv", the default: as they are).
void mp_msg_init();
int mp_msg_module_by_name(std::string_view name);  // -1 when there is none
void mp_msg_set_level(int module, int level);      // below 0: as all others
extern int mp_msg_level_all;                       // the threshold of modules without one of their own
extern bool mp_msg_module;                         // write the module's name in front
extern bool mp_msg_to_stderr;                      // keep standard output free of messages
extern std::string mp_msg_charset;
