/*
 * Keeps the state of the display and decides when its objects are laid out and drawn. Changes only
 * mark an object; vo_update_osd() later lays out the marked ones, and those last laid out for
 * another frame size, and drops fonts that no longer fit. vo_draw_text() passes the visible
 * objects to a callback and takes back their changed marks. vo_remove_text() therefore has to come
 * before it for the same frame, while the marks and the old places still stand. vo_osd_layer()
 * gathers the same blocks into a copy that can be kept.
 */
#include "engine/subtitles/osd/osd.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "engine/base/engine_thread.h"
#include "engine/base/engine_time.h"
#include "engine/base/mp_msg.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/osd/osd_object.h"
#include "engine/subtitles/pictures/spudec.h"

const subtitle_t* vo_sub;
int sub_justify;
std::string vo_osd_text;
int vo_osd_progbar_type = -1, vo_osd_progbar_value = 100;
int force_load_font, vo_osd_changed_flag;
bool vo_osd_requested;
float vo_osd_teletext_scale = 1;

namespace {

constexpr engine_time::time_point never = engine_time::time_point::max();
constexpr int updates_until_settled = 6;  // of a new frame size, before fonts are made for it

// `tried` tells a font that failed to load from one not yet asked for, so a failure is not
// repeated until drop_fonts().
struct lazy_font {
    std::unique_ptr<font_desc_t> font;
    bool tried = false;
};

struct display {
    // The last one is drawn on top.
    osd_obj_t objects[5] = {{OSDTYPE_TELETEXT}, {OSDTYPE_SPU}, {OSDTYPE_PROGBAR}, {OSDTYPE_SUBTITLE}, {OSDTYPE_OSD}};
    int changed_status = 0;
    lazy_font osd_font, subtitle_font;
    int font_width = 0, font_height = 0;  // the frame size that they are made for
    int asked_width = 0, asked_height = 0, asked_in_row = 0;
    engine_time::time_point text_until = never, bar_until = never;
    osd_layer layer;
};
display& osd = *new display;  // the engine's thread may outlive the end of main()

// Uses the frame size noted by drop_fonts(), which is why vo_update_osd() checks the fonts before
// it lays anything out.
font_desc_t* loaded(lazy_font& slot, const std::string& name, float scale) {
    if (!std::exchange(slot.tried, true)) slot.font = load_font(name, osd.font_width, osd.font_height, scale);
    return slot.font.get();
}

// Has side effects: it takes back force_load_font and counts calls, so ask once per round.
bool fonts_are_stale(int dxs, int dys) {
    if (std::exchange(force_load_font, 0) || !osd.font_width) return true;
    // Bit 2 of subtitle_autoscale makes the width matter, bit 1 the height.
    const bool other_size =
        (dxs != osd.font_width && subtitle_autoscale & 2) || (dys != osd.font_height && subtitle_autoscale & 1);
    if (!other_size) return false;
    // A size that is new both ways starts the count at 0, and the sixth call after it that keeps
    // either side gives true. A window being resized thus doesn't load fonts at each step.
    if (dxs == osd.asked_width || dys == osd.asked_height) return ++osd.asked_in_row >= updates_until_settled;
    osd.asked_width = dxs;
    osd.asked_height = dys;
    osd.asked_in_row = 0;
    return false;
}

void drop_fonts(int dxs, int dys) {
    osd.osd_font = {};
    osd.subtitle_font = {};
    osd.font_width = osd.asked_width = dxs;
    osd.font_height = osd.asked_height = dys;
    osd.asked_in_row = 0;
    // What has been laid out was made with the old fonts, so everything has to be done again.
    for (osd_obj_t& object : osd.objects) object.force_update = true;
}

void hide_what_has_expired() {
    const auto expired = [](engine_time::time_point& until, osd_type type) {
        if (until == never || engine_now() < until) return false;
        // Disarmed first, so that it fires once for each message or bar.
        until = never;
        vo_osd_changed(type);
        return true;
    };
    if (expired(osd.text_until, OSDTYPE_OSD)) vo_osd_text.clear();
    if (expired(osd.bar_until, OSDTYPE_PROGBAR)) vo_osd_progbar_type = -1;
}

void lay_out_picture(osd_obj_t& object) {
    if (!subtitle_look.sub_visibility || !vo_spudec) return;
    // The callback only notes the place. The pixels are not kept, so vo_draw_text() asks the
    // decoder for them again.
    spudec_draw_scaled(*vo_spudec, object.dxs, object.dys, [&](int x, int y, int w, int h, auto...) {
        object.bbox = {x, y, x + w, y + h};
        object.visible = true;
    });
}

void lay_out(osd_obj_t& object, int dxs, int dys) {
    // Starts as hidden; the function for the type has to make it visible again.
    const bool was_visible = std::exchange(object.visible, false);
    object.dxs = dxs;
    object.dys = dys;
    // Cleared before the layout, so that a mark set in the course of it survives.
    object.force_update = false;
    switch (object.type) {
        case OSDTYPE_OSD:
            lay_out_message(object);
            break;
        case OSDTYPE_SUBTITLE:
            lay_out_subtitle(object);
            break;
        case OSDTYPE_PROGBAR:
            lay_out_progress_bar(object);
            break;
        case OSDTYPE_SPU:
            lay_out_picture(object);
            break;
        case OSDTYPE_TELETEXT:
            lay_out_teletext(object);
            break;
    }
    // An object that has just vanished has changed too, or its old place would never be cleared.
    // The mark stays until vo_draw_text().
    object.changed |= object.visible || was_visible;
    const osd_box& box = object.bbox;
    if (object.visible)
        mp_msg(MSGT_OSD, MSGL_DBG2, "OSD update: %d;%d %dx%d  \n", box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1);
}

}  // namespace

// A new teletext scale takes effect only when the font is loaded again, hence the use of
// force_load_font.
font_desc_t* vo_font() {
    return loaded(osd.osd_font, font_name, osd_font_scale_factor * vo_osd_teletext_scale);
}

font_desc_t* sub_font() {
    return loaded(osd.subtitle_font, sub_font_name.empty() ? font_name : sub_font_name,
                  subtitle_look.text_font_scale_factor);
}

// Only marks the objects; the layout waits for the next vo_update_osd().
int vo_osd_changed(int type) {
    assert_engine_thread();
    for (osd_obj_t& object : osd.objects) object.force_update |= object.type == type;
    return std::exchange(osd.changed_status, type);
}

void set_osd_subtitle(const subtitle_t* entry) {
    vo_sub = entry;
    vo_osd_changed(OSDTYPE_SUBTITLE);
}

void osd_show_text(const std::string& text, int milliseconds) {
    vo_osd_text = text;
    // A new message also replaces the time left to the one before.
    osd.text_until = engine_now() + std::chrono::milliseconds(milliseconds);
    vo_osd_changed(OSDTYPE_OSD);
}

void osd_show_bar(int symbol, double fraction, int milliseconds) {
    vo_osd_progbar_type = symbol;
    // One half becomes 127 and the whole 255.
    vo_osd_progbar_value = int(std::clamp(fraction, 0.0, 1.0) * 255);
    osd.bar_until = engine_now() + std::chrono::milliseconds(milliseconds);
    vo_osd_changed(OSDTYPE_PROGBAR);
}

void vo_init_osd() {
    // Drops the fonts as well, and this display's hold on the last layer.
    osd = {};
    vo_sub = nullptr;
    sub_justify = 0;
    vo_osd_text.clear();
    vo_osd_progbar_type = -1;
    vo_osd_teletext_scale = 1;
}

void free_osd_list() {
    vo_init_osd();
    // Comes after vo_init_osd(), which destroys the fonts that still depend on the library.
    done_freetype();
}

// The result covers all changes since the last drawing, not just those found now: a message and a
// subtitle give 2 + 4 = 6.
int vo_update_osd(int dxs, int dys) {
    // Comes first, so that what has expired is gone in this same update.
    hide_what_has_expired();
    int changed = 0;
    do {
        if (fonts_are_stale(dxs, dys)) drop_fonts(dxs, dys);
        for (osd_obj_t& object : osd.objects) {
            if (object.force_update || object.dxs != dxs || object.dys != dys) lay_out(object, dxs, dys);
            if (!object.changed) continue;
            changed |= 1 << object.type;
            mp_msg(MSGT_OSD, MSGL_DBG2, "OSD chg: %d  V: %s  pb:%d  \n", object.type, object.visible ? "yes" : "no",
                   vo_osd_progbar_type);
        }
    } while (force_load_font);  // a teletext page may ask for a smaller one
    return changed;
}

void vo_draw_text(int dxs, int dys, const draw_alpha_t& draw_alpha) {
    vo_update_osd(dxs, dys);
    for (osd_obj_t& object : osd.objects) {
        // Set before the callback, which may read it. Hidden objects lose their mark here too.
        vo_osd_changed_flag = std::exchange(object.changed, false);
        if (!object.visible) continue;
        if (object.type != OSDTYPE_SPU)
            draw_clipped(object.planes, dxs, dys, draw_alpha);
        else if (vo_spudec)
            spudec_draw_scaled(*vo_spudec, dxs, dys, draw_alpha);
        // Hidden objects keep their old place, where vo_remove_text() needs it only as long as
        // they are marked as changed.
        object.old_bbox = object.bbox;
    }
}

void vo_remove_text(int dxs, int dys, const std::function<void(int x, int y, int w, int h)>& clear) {
    vo_update_osd(dxs, dys);
    for (const osd_obj_t& object : osd.objects) {
        const osd_box& old = object.old_bbox;
        // The frame may have become smaller since the last drawing.
        const osd_box box = {old.x1, old.y1, std::min(old.x2, dxs), std::min(old.y2, dys)};
        if (box.empty() || !(object.changed || object.visible)) continue;
        vo_osd_changed_flag = object.changed;
        clear(box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1);
    }
}

// Goes by the last layout and starts none. The edges count as touching: a box from 20 to 100 meets
// a range that begins at 100.
bool vo_osd_check_range_update(int x1, int y1, int x2, int y2) {
    return std::ranges::any_of(osd.objects, [&](const osd_obj_t& object) {
        const osd_box& box = object.bbox;
        return object.visible && box.x1 <= x2 && box.x2 >= x1 && box.y1 <= y2 && box.y2 >= y1;
    });
}

osd_layer vo_osd_layer(int dxs, int dys) {
    if (!vo_update_osd(dxs, dys)) return osd.layer;
    std::vector<osd_planes> pieces;
    vo_draw_text(dxs, dys, [&](int x, int y, int w, int h, const uint8_t* src, const uint8_t* srca, int stride) {
        // The last row ends after `w` bytes, not a full stride: 3 rows of 10 with stride 16 make
        // 42 bytes to copy.
        const size_t size = size_t(h - 1) * size_t(stride) + size_t(w);
        pieces.push_back({x, y, w, h, stride, {src, src + size}, {srca, srca + size}});
    });
    // Puts a new object in place instead of altering the old one, which another thread may still
    // be reading.
    osd.layer = pieces.empty() ? nullptr : std::make_shared<const std::vector<osd_planes>>(std::move(pieces));
    return osd.layer;
}
