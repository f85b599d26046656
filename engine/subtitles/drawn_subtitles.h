// The subtitles that are no texts to the screen, but drawn into the pictures: pictures, teletext and tracks of
// captions. Leads the packets of the selected ones to their decoder when they are due. Engine thread only.
#pragma once
#include <cstdint>
#include <memory>
#include <span>

struct demuxer_t;
struct sh_sub_t;
struct vobsub_t;

extern std::unique_ptr<vobsub_t>& vo_vobsub;  // the set beside the film

bool is_drawn(const sh_sub_t& stream);
// Holds the latest packets of such a stream, so that the present subtitle is there at once when it is selected.
// `picture_pts` is the time of the picture that the packet came with, or MP_NOPTS_VALUE.
void keep_drawn_subtitle(sh_sub_t& stream, std::span<const uint8_t> data, double pts, double endpts,
                         double picture_pts);
// Brings the on-screen display to this time stamp, which may lie a little before the last one. Times in files count
// from `file_start`.
void update_drawn_subtitles(demuxer_t& demuxer, double pts, double file_start);
void forget_drawn_subtitles(demuxer_t& demuxer);  // before a seek
void close_drawn_subtitles();
