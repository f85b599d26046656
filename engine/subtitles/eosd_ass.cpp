// Subtitles as images, for outputs that draw such. The screen shows them as text; then nothing here ever runs, and no
// font is looked for.
#include <ass/ass.h>

#include "engine/demux/demuxer.h"
#include "engine/subtitles/ass_bridge.h"
#include "engine/subtitles/eosd.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/track.h"

namespace {

// Made by the first update that has a track to draw, and null again after eosd_ass_uninit().
ass_renderer* renderer;
// A view, not a copy: the attachments have to stay where they are until new_renderer() has read
// them.
std::span<const demux_attachment_t> attached;

void configure(const eosd_settings_t& settings) {
    ass_configure(renderer, settings.w, settings.h, settings.unscaled);
    ass_set_margins(renderer, settings.mt, settings.mb, settings.ml, settings.mr);
    const double width = settings.w - settings.ml - settings.mr, height = settings.h - settings.mt - settings.mb;
    // Margins that take up the whole area, or a source without a size, would lead to a useless
    // ratio or a division by zero below. The aspect set before stays then.
    if (width <= 0 || height <= 0 || settings.srcw <= 0 || settings.srch <= 0) return;
    // An area of 1920x1080 without margins has 1.78; for a source of 720x576, which has 1.25, the
    // aspect becomes 1.42.
    ass_set_pixel_aspect(renderer, width / height / (double(settings.srcw) / settings.srch));
}

void add_attached_fonts(ass_library* library) {
    for (const auto& [name, type, data] : attached)
        if (type.find("font") != type.npos || type.ends_with("opentype"))
            ass_add_font(library, name.c_str(), reinterpret_cast<const char*>(data.data()), int(data.size()));
}

ass_renderer* new_renderer() {
    ass_library* const library = ass_library_handle();
    if (!library) return nullptr;
    ass_set_extract_fonts(library, extract_embedded_fonts);
    // The fonts go into the library before ass_configure_fonts() sets up the renderer that picks
    // from them.
    if (extract_embedded_fonts) add_attached_fonts(library);
    ass_renderer* const made = ass_renderer_init(library);
    if (made) ass_configure_fonts(made);
    return made;
}

void eosd_ass_update(eosd_source_t& source, const eosd_settings_t& settings, double seconds) {
    const subtitle_moment moment = subtitles_at(seconds);
    ass_image* image = nullptr;
    if (moment.track) {
        if (!renderer) renderer = new_renderer();
        if (!renderer) return;
        if (settings.changed || !source.initialized) configure(settings);
        source.initialized = true;
        image = moment.track->render(renderer, moment.milliseconds, &source.changed);
    }
    // Without a track, render() isn't called and can't report a change. The end of the last text
    // shows here: no new image, but old ones still in the source.
    if (!image != !source.images) source.changed = 2;
    if (!source.changed) return;
    eosd_image_remove_all(source);
    for (; image; image = image->next) {
        eosd_image_t* const copy = eosd_image_alloc();
        if (!copy) return;
        // This takes the pointer and not the pixels, which still belong to libass.
        copy->bitmap = image->bitmap;
        copy->w = image->w;
        copy->h = image->h;
        copy->stride = image->stride;
        copy->color = image->color;
        copy->dst_x = image->dst_x;
        copy->dst_y = image->dst_y;
        eosd_image_append(source, copy);
    }
}

void eosd_ass_uninit(eosd_source_t& source) {
    // The images point to bitmaps of the renderer, so they go before it does.
    eosd_image_remove_all(source);
    if (!renderer) return;
    ass_renderer_done(renderer);
    renderer = nullptr;
    ass_clear_fonts(ass_library_handle());
}

}  // namespace

void offer_attached_fonts(std::span<const demux_attachment_t> attachments) {
    attached = attachments;
}

void eosd_ass_init() {
    static eosd_source_t eosd_ass(10, eosd_ass_update, eosd_ass_uninit);
    eosd_register(eosd_ass);
}
