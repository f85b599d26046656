/*
 * Keeps picture subtitles in a queue by their start times and picks the one for a given moment.
 * spudec_new_scaled sets up the handle, spudec_queue fills it, and spudec_heartbeat asks due_at
 * for the current one and makes it `visible`, which the drawing code reads. Pictures from DVDs
 * stay coded until they are first due; the others arrive as finished planes. A change of the
 * visible one sets `changed` and voids the scaled copy.
 */
#include "engine/subtitles/pictures/spudec.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <string>
#include <utility>

#include "engine/base/byte_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/pictures/vobsub.h"
#include "engine/subtitles/subtitles.h"

std::unique_ptr<spudec_handle_t>& vo_spudec = *new std::unique_ptr<spudec_handle_t>;  // outlives the end of main()

namespace {

// Of the subtitles that have begun, a few are kept so that time can go back to them.
constexpr size_t most_queued = 64, most_past = 8;

// All 16 numbers must be readable, or the palette that was there stays. `%n` tells how far the
// number reached, so that the comma behind it can be stepped over.
void read_palette(spudec_handle_t& spu, const char* numbers) {
    spu_palette palette;
    for (uint32_t& colour : palette) {
        int length = 0;
        if (std::sscanf(numbers, " %8x%n", &colour, &length) != 1) return;
        numbers += length + (numbers[length] == ',');
        colour = vobsub_palette_to_yuv(colour);
    }
    spu.global_palette = palette;
}

void read_custom_colours(spudec_handle_t& spu, const char* line) {
    std::array<uint32_t, 4> colours;
    unsigned unseen;
    if (std::sscanf(line, "custom colors: ON, tridx: %8x, colors: %8x, %8x, %8x, %8x", &unseen, &colours[0],
                    &colours[1], &colours[2], &colours[3]) != 5)
        return;
    // `tridx` is written as four digits of 0 or 1 but read as hexadecimal, so each digit fills a
    // nibble: 1001 marks the first and the last colour as unseen.
    for (size_t i = 0; i < 4; i++) colours[i] = vobsub_rgb_to_yuv(colours[i]) | (unseen >> (12 - 4 * i) & 1) << 31;
    spu.custom = colours;
}

void read_extradata(spudec_handle_t& spu, std::string_view extradata) {
    // Here the colours are taken as they are, whereas those of the text are converted to YUV
    // first.
    if (extradata.size() == sizeof(spu_palette)) {
        byte_reader bytes({reinterpret_cast<const uint8_t*>(extradata.data()), extradata.size()});
        for (uint32_t& colour : spu.global_palette.emplace()) colour = bytes.be32();
        return;
    }
    for (const std::string& line : split(extradata, '\n')) {
        int width, height;
        if (std::sscanf(line.c_str(), "size: %5dx%5d", &width, &height) == 2 && width > 0 && height > 0) {
            spu.orig_frame_width = width;
            spu.orig_frame_height = height;
        }
        if (line.starts_with("palette: ")) read_palette(spu, line.c_str() + 9);
        if (starts_ignoring_case(line, "forced subs: on")) spu.forced_subs_only = true;
        read_custom_colours(spu, line.c_str());
    }
}

// Rows of nothing needn't be scaled, or drawn with every picture.
void cut_empty_rows(osd_planes& image) {
    const auto covers = [](uint8_t transparency) { return transparency != 0; };
    const std::vector<uint8_t>& plane = image.transparency;
    const auto first = std::find_if(plane.begin(), plane.end(), covers);
    if (first == plane.end()) return image.allocate(0, 0);
    const int top = int((first - plane.begin()) / image.stride);
    // The distance to the reverse end is one more than the index of the last covered byte.
    const int bottom = int((plane.rend() - std::find_if(plane.rbegin(), plane.rend(), covers) - 1) / image.stride) + 1;
    // The new vector is complete before it replaces the one that it is copied from.
    for (std::vector<uint8_t>* bytes : {&image.brightness, &image.transparency})
        *bytes = std::vector(bytes->data() + image.at(0, top), bytes->data() + image.at(0, bottom));
    image.y += top;
    image.h = bottom - top;
}

std::shared_ptr<spu_packet_t> due_at(spudec_handle_t& spu, int64_t now) {
    const auto next = spu.queue.upper_bound(now);
    if (next == spu.queue.begin()) return nullptr;
    while (size_t(std::distance(spu.queue.begin(), next)) > most_past) spu.queue.erase(spu.queue.begin());
    const std::shared_ptr<spu_packet_t>& latest = std::prev(next)->second;
    if (now >= latest->end && spu.visible)
        mp_msg(MSGT_SPUDEC, MSGL_DBG2,
               "SPU not displayed: start_pts=%" PRId64 "  end_pts=%" PRId64 "  now_pts=%" PRId64 "\n", latest->start,
               latest->end, now);
    // Only the latest start counts: when that one is over, an earlier one with a later end doesn't
    // come back.
    if (now >= latest->end || (spu.forced_subs_only && !latest->forced)) return nullptr;
    if (latest->coded) {
        spu_decode_image(spu, *latest);
        // Marks it as decoded, so that this happens once. Palette and custom colours therefore
        // count as they are when it is first due.
        latest->coded.reset();
        cut_empty_rows(latest->image);
    }
    // An empty picture hides the one before it by being the latest.
    return latest->image.w && latest->image.h ? latest : nullptr;
}

}  // namespace

std::unique_ptr<spudec_handle_t> spudec_new_scaled(std::optional<spu_palette> palette, int frame_width,
                                                   int frame_height, std::string_view extradata) {
    auto spu = std::make_unique<spudec_handle_t>();
    spu->global_palette = palette;
    spu->orig_frame_width = frame_width;
    spu->orig_frame_height = frame_height;
    // After the arguments, so that the extradata overrides them.
    read_extradata(*spu, extradata);
    // A DVD's subtitles have its full size, also when its pictures are smaller.
    if (spu->orig_frame_width <= 720 && spu->orig_frame_height <= 576) {
        // So 352x240 becomes 720x480 and 352x288 becomes 720x576, as does a size of 0x0.
        spu->orig_frame_width = 720;
        spu->orig_frame_height = spu->orig_frame_height == 480 || spu->orig_frame_height == 240 ? 480 : 576;
    }
    return spu;
}

void spudec_set_font_factor(spudec_handle_t& spu, double factor) {
    // A factor of 0.75 gives 72, the handle's default; large ones end at 0.
    spu.font_start_level = std::max(int(240 - 224 * factor), 0);
}

void spudec_set_forced_subs_only(spudec_handle_t& spu, bool forced_only) {
    spu.forced_subs_only = forced_only;
    mp_msg(MSGT_SPUDEC, MSGL_DBG2, "SPU: Display only forced subs now %s\n", forced_only ? "enabled" : "disabled");
}

void spudec_queue(spudec_handle_t& spu, spu_packet_t subtitle) {
    // Read before the move. A subtitle with the same start replaces the queued one.
    const int64_t start = subtitle.start;
    spu.queue[start] = std::make_shared<spu_packet_t>(std::move(subtitle));
    // The earliest start goes, which may be the subtitle just added. A visible one stays alive
    // through `spu.visible`.
    if (spu.queue.size() > most_queued) spu.queue.erase(spu.queue.begin());
}

// `x` and `y` are places in the frame, from which those of the planes are subtracted. The grey is
// (R + 2G + B) / 4, capped by the opacity: 0x80FFFFFF gives brightness 128 and transparency 128.
void spudec_set_paletted(osd_planes& planes, const uint8_t* pal_img, int pal_stride, const uint32_t* palette, int x,
                         int y, int w, int h) {
    uint8_t greys[256], transparencies[256];
    for (int i = 0; i < 256; i++) {
        const uint32_t colour = palette[i], opacity = colour >> 24;
        const uint32_t grey = ((colour & 255) + 2 * (colour >> 8 & 255) + (colour >> 16 & 255)) >> 2;
        greys[i] = uint8_t(std::min(grey, opacity));
        transparencies[i] = spu_negated(int(opacity));
    }
    for (int row = 0; row < h; row++) {
        const uint8_t* const from = pal_img + ptrdiff_t(row) * pal_stride;
        const size_t to = planes.at(x - planes.x, y - planes.y + row);
        std::transform(from, from + w, &planes.brightness[to], [&](uint8_t index) { return greys[index]; });
        std::transform(from, from + w, &planes.transparency[to], [&](uint8_t index) { return transparencies[index]; });
    }
}

void spudec_heartbeat(spudec_handle_t& spu, int64_t now) {
    std::shared_ptr<spu_packet_t> due = due_at(spu, now);
    // Marked on the subtitle itself, so going back in time doesn't count it twice; while subtitles
    // are hidden it stays unmarked.
    if (due && subtitle_look.sub_visibility && !std::exchange(due->counted, true)) subtitles_shown++;
    // Compares the objects, so a replacement with the same start counts as a change.
    if (due == spu.visible) return;
    spu.visible = std::move(due);
    spu.changed = true;
    // No drawn size is 0, so the next drawing has to scale anew.
    spu.scaled_frame_width = spu.scaled_frame_height = 0;
}

bool spudec_changed(spudec_handle_t& spu) {
    // Asking clears the answer, so a second caller would miss the change.
    return std::exchange(spu.changed, false);
}
