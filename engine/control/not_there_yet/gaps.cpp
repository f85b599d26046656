// Stands in for rooms that are still being filled, so that the engine links. Each goes when the real one arrives.
#include "engine/audio/af_format.h"
#include "engine/codecs/dec_audio.h"
#include "engine/codecs/dec_video.h"
#include "engine/stream/stream.h"
#include "engine/subtitles/closed_captions.h"
#include "engine/subtitles/subtitles.h"
#include "engine/video/img_format.h"

#define not_there_yet __attribute__((weak))

not_there_yet int af_str2fmt_short(std::string_view) {
    return -1;
}
not_there_yet uint32_t imgfmt_by_name(const char*) {
    return 0;
}
not_there_yet const char* const* imgfmt_names() {
    static const char* const none[] = {nullptr};
    return none;
}
not_there_yet void resync_audio_stream(sh_audio_t*) {}
not_there_yet void resync_video_stream(sh_video_t*) {}
not_there_yet bool stream_enable_cache(stream_t*, int64_t, int64_t, int64_t) {
    return true;
}
not_there_yet std::vector<ass_event_t> visible_subtitles() {
    return {};
}
not_there_yet void subcc_process_data(const uint8_t*, int) {}
not_there_yet void ty_processuserdata(const uint8_t*, int) {}
