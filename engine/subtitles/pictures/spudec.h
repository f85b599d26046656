// Subtitles that are pictures: those of DVDs, which it decodes itself, and those that others have decoded. It keeps
// them by their times, so that time may also go back a little. Engine thread only.
#pragma once
#include <array>
#include <cmath>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "engine/subtitles/osd/osd_planes.h"

// Times are ticks of 1/90000 s.
inline constexpr int64_t SPU_OPEN_END = INT64_MAX;
inline int64_t spu_ticks(double seconds) {
    return std::abs(seconds) < 1e12 ? std::llround(seconds * 90000) : 0;
}

using spu_palette = std::array<uint32_t, 16>;  // 0x00YYUUVV

// What a DVD's subtitle makes of its four colours. Those that it doesn't name are as in the one before.
struct spu_colours {
    std::array<uint8_t, 4> palette = {}, alpha = {};
};

// One subtitle.
struct spu_packet_t {
    int64_t start = 0, end = 0;
    bool forced = false;
    int frame_width = 0, frame_height = 0;  // of the frame that its place refers to
    osd_planes image;

    // Those of DVDs stay as they came until they are due; `image` only has their place and size.
    std::shared_ptr<const std::vector<uint8_t>> coded;
    size_t field_start[2] = {};  // of the even and the odd rows
    spu_colours colours;
    bool names_alpha = false;  // itself

    bool counted = false;  // among `subtitles_shown`
};

struct spudec_handle_t {
    std::optional<spu_palette> global_palette;      // none: greys are made up
    std::optional<std::array<uint32_t, 4>> custom;  // colours that replace those of every subtitle; bit 31: unseen
    int orig_frame_width = 0, orig_frame_height = 0;
    std::vector<std::pair<int, int>> larger_frames;  // when that one is a guess: tried for a subtitle that lies outside
    int font_start_level = 72;                       // the darkest grey that is made up
    bool forced_subs_only = false;

    std::vector<uint8_t> fragments;
    spu_colours colours;                                     // of the subtitle that came last
    std::map<int64_t, std::shared_ptr<spu_packet_t>> queue;  // by their starts
    std::shared_ptr<spu_packet_t> visible;
    bool changed = false;

    osd_planes scaled;  // the visible one
    int scaled_frame_width = 0, scaled_frame_height = 0;
};
extern std::unique_ptr<spudec_handle_t>& vo_spudec;  // the one that the on-screen display shows

// `extradata` is a palette of 64 bytes, or the text of a VobSub index; what it says comes first.
std::unique_ptr<spudec_handle_t> spudec_new_scaled(std::optional<spu_palette> palette, int frame_width,
                                                   int frame_height, std::string_view extradata);
void spudec_set_font_factor(spudec_handle_t& spu, double factor);
void spudec_set_forced_subs_only(spudec_handle_t& spu, bool forced_only);

// A DVD's packet, or the next piece of one. Damaged ones are dropped with a warning.
void spudec_assemble(spudec_handle_t& spu, std::span<const uint8_t> data, int64_t pts);
void spudec_queue(spudec_handle_t& spu, spu_packet_t subtitle);  // an empty one clears the screen
// Paints a picture with a palette of 256 times 0xAARRGGBB into planes that hold it whole.
void spudec_set_paletted(osd_planes& planes, const uint8_t* pal_img, int pal_stride, const uint32_t* palette, int x,
                         int y, int w, int h);

void spudec_heartbeat(spudec_handle_t& spu, int64_t now);  // makes the subtitle of that moment the visible one
bool spudec_changed(spudec_handle_t& spu);                 // since this was last asked
inline bool spudec_visible(const spudec_handle_t& spu) {
    return spu.visible != nullptr;
}
// Draws it at its place in a frame of that size, as far as it lies within.
void spudec_draw_scaled(spudec_handle_t& spu, int dxs, int dys, const draw_alpha_t& draw_alpha);

// For the decoder's own files.
void spu_decode_image(const spudec_handle_t& spu, spu_packet_t& subtitle);
inline uint8_t spu_negated(int value) {  // opacity to transparency, and back
    return uint8_t(-value);
}
