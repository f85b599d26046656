// The library that reads and draws ASS subtitles.
#pragma once
#include <memory>
#include <span>
#include <string>

#include "engine/subtitles/subtitles.h"

struct ass_library;
struct ass_renderer;
struct demux_attachment_t;

ass_library* ass_library_handle();  // made when first asked for; lives as long as the process. Any thread

// Any thread. Null, after a message, when there is no memory for it.
std::shared_ptr<subtitle_track> new_track_for(const sh_sub_t& stream);
// Null when the text, which is UTF-8, is no ASS or SSA or says nothing.
std::shared_ptr<subtitle_track> ass_read_stream(const std::string& text);
std::shared_ptr<subtitle_track> ass_read_subdata(const sub_data_t& set);

void ass_configure_fonts(ass_renderer* renderer);
void ass_configure(ass_renderer* renderer, int width, int height, bool unscaled);

// The selected track, null when there is none or it is hidden, and its time at that time stamp.
struct subtitle_moment {
    std::shared_ptr<subtitle_track> track;
    int64_t milliseconds;
};
subtitle_moment subtitles_at(double pts);  // any thread
void eosd_ass_init();                      // offers the images of the selected track to outputs that draw such
// What is attached to the film, valid until the next call. Its fonts are copied when images are first asked for.
void offer_attached_fonts(std::span<const demux_attachment_t> attachments);
