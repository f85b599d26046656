/*
 * Starts FFmpeg's libraries, sends their log lines through mp_msg and sets their options from
 * text. init_avcodec() and init_avformat() each report their library once and install the same log
 * callback, which holds for all of FFmpeg, so the first of them to run redirects everything. From
 * then on the callback runs on whatever thread FFmpeg logs from; it picks level and module,
 * formats the line, masks logins and prints it.
 */
#include "engine/base/lavc.h"

#include <algorithm>
#include <cstdarg>
#include <mutex>

#include "engine/base/mp_msg.h"

namespace {

// Smaller numbers are graver in FFmpeg. Its debug level, 48, still counts as MSGL_V, and warnings
// count as errors.
int message_level(int av_level) {
    if (av_level >= 49) return MSGL_DBG2;
    if (av_level >= AV_LOG_VERBOSE) return MSGL_V;
    return av_level == AV_LOG_INFO ? MSGL_INFO : MSGL_ERR;
}

int message_module(void* context, const AVClass* type) {
    if (type && !strcmp(type->class_name, "AVCodecContext")) {
        // The class name alone tells which struct the untyped context is, so the cast relies on
        // the test before it.
        const auto* codec = static_cast<AVCodecContext*>(context);
        if (codec->codec && av_codec_is_decoder(codec->codec)) {
            if (codec->codec->type == AVMEDIA_TYPE_VIDEO) return MSGT_DECVIDEO;
            if (codec->codec->type == AVMEDIA_TYPE_AUDIO) return MSGT_DECAUDIO;
        }
    } else if (type && !strcmp(type->class_name, "AVFormatContext")) {
        const auto* format = static_cast<AVFormatContext*>(context);
        if (format->iformat) return MSGT_DEMUXER;
        if (format->oformat) return MSGT_MUXER;
    }
    return MSGT_GLOBAL;
}

// FFmpeg names the addresses that it opens; what stands before the "@" is nobody's business.
void mask_users(char* text) {
    for (char* at = text; (at = strstr(at, "://"));) {
        at += 3;
        size_t end = strcspn(at, "/ '\"\n");
        for (size_t user = end; user-- > 0;) {
            if (at[user] != '@') continue;
            memset(at, '*', user);
            break;
        }
    }
}

void mp_msp_av_log_callback(void* context, int av_level, const char* format, va_list arguments) {
    // A line may come in pieces: only its first one is prefixed. FFmpeg's threads each write their own lines.
    static thread_local bool line_start = true;
    // FFmpeg's log contexts begin with a pointer to their AVClass, which is how their type can be
    // found from here.
    const AVClass* type = context ? *static_cast<const AVClass**>(context) : nullptr;
    if (context && !type)
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "libav* called av_log with context containing a broken AVClass!\n");
    int level = message_level(av_level & 255);  // the rest is a colour
    // Streams say in plain words why they fail, to whoever wants to know.
    if (type && !strcmp(type->class_name, "URLContext")) level = std::max(level, int(MSGL_V));
    int module = message_module(context, type);
    if (!mp_msg_test(module, level)) return;
    char text[2048];
    vsnprintf(text, sizeof text, format, arguments);
    mask_users(text);
    if (line_start && type)
        mp_msg(module, level, "[%s @ %p]%s", type->item_name(context), static_cast<const void*>(type), text);
    else
        mp_msg(module, level, "%s", text);
    // Without a newline the next piece continues this line: "a" and then "b\n" get one prefix,
    // before the "a".
    line_start = strchr(format, '\n') != nullptr;
}

// A version holds three numbers, with 8 bits each for the last two: 0x3C1F66 is 60.31.102.
// `expected` comes from the headers used for compiling; a difference is reported but stops
// nothing.
void report_library(int module, const char* name, unsigned version, unsigned expected, const char* configuration) {
    mp_msg(module, MSGL_INFO, "%s version %d.%d.%d (internal)\n", name, version >> 16, version >> 8 & 255,
           version & 255);
    if (version != expected)
        mp_msg(module, MSGL_INFO, "Mismatching header version %d.%d.%d\n", expected >> 16, expected >> 8 & 255,
               expected & 255);
    mp_msg(module, MSGL_V, "Configuration: %s\n", configuration);
    av_log_set_callback(mp_msp_av_log_callback);
}

}  // namespace

void init_avcodec() {
    static std::once_flag once;
    // Threads that arrive during the first call wait until it is done.
    std::call_once(once, [] {
        report_library(MSGT_DECVIDEO, "libavcodec", avcodec_version(), LIBAVCODEC_VERSION_INT, avcodec_configuration());
    });
}

void init_avformat() {
    static std::once_flag once;
    std::call_once(once, [] {
        report_library(MSGT_DEMUX, "libavformat", avformat_version(), LIBAVFORMAT_VERSION_INT,
                       avformat_configuration());
        avformat_network_init();
    });
}

// Options that came before the refused one stay set. A comma always ends an option, so a value
// can't contain one.
bool parse_avopts(void* object, const std::string& options) {
    if (!object) return false;
    for (size_t begin = 0; begin <= options.size();) {
        size_t end = std::min(options.find(',', begin), options.size());
        std::string name = options.substr(begin, end - begin);
        begin = end + 1;
        size_t equals = name.find('=');
        std::string value = equals == std::string::npos ? "" : name.substr(equals + 1);
        // Cut only now, since the value was copied from behind the "=". A name without one keeps
        // its length and goes with a null value, not an empty one.
        name.resize(std::min(equals, name.size()));
        const char* given = equals == std::string::npos ? nullptr : value.c_str();
        if (av_opt_set(object, name.c_str(), given, AV_OPT_SEARCH_CHILDREN) < 0) return false;
    }
    return true;
}
