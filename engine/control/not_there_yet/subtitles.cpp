// Stands in for the subtitles.
#include "engine/subtitles/subtitles.h"

#define not_there_yet __attribute__((weak))

not_there_yet int ass_enabled, sub_visibility = 1;
not_there_yet std::string sub_cp;
not_there_yet float sub_fps;
not_there_yet std::shared_ptr<sub_data_t> subdata;
not_there_yet void subtitles_init() {}
not_there_yet void subtitles_uninit() {}
not_there_yet void update_subtitles(sh_video_t*, double, demux_stream_t*, bool) {}
not_there_yet void step_sub(sub_data_t*, float, int) {}
not_there_yet ass_track* current_ass_track;
not_there_yet external_subtitle::~external_subtitle() {}
not_there_yet std::shared_ptr<external_subtitle> load_subtitle_file(const std::string&, float, const std::string&) {
    return nullptr;
}
