/*
 * Keeps a list of image sources ordered by `z_index`, and a fixed pool of records for their
 * images. eosd_configure() notes new sizes, and the next eosd_render_frame() lets the sources
 * update, gathers their change flags and clears them. Records wander between the free list and a
 * source's own list, and have to go back through eosd_image_remove() to be used again.
 */
#include "engine/subtitles/eosd.h"

#include <tuple>

namespace {

eosd_source_t* sources;
eosd_settings_t settings;
eosd_image_t pool[127];
eosd_image_t* image_pool;  // the free ones

// Leaves out `changed`, so that the flag doesn't count as a difference.
auto sizes(const eosd_settings_t& s) {
    return std::tie(s.w, s.h, s.srcw, s.srch, s.mt, s.mb, s.ml, s.mr, s.unscaled);
}

}  // namespace

bool eosd_registered(const eosd_source_t& source) {
    for (const eosd_source_t* one = sources; one; one = one->next)
        if (one == &source) return true;
    return false;
}

void eosd_register(eosd_source_t& source) {
    if (eosd_registered(source)) return;
    // Walks along the links themselves, so the head needs no special case. Among equals the
    // newcomer goes first.
    eosd_source_t** place = &sources;
    while (*place && (*place)->z_index < source.z_index) place = &(*place)->next;
    source.next = *place;
    *place = &source;
}

void eosd_configure(const eosd_settings_t& wanted) {
    if (sizes(wanted) == sizes(settings)) return;
    settings = wanted;
    settings.changed = 1;
}

void eosd_render_frame(double seconds, eosd_image_list_t* images) {
    *images = {sources, 0};
    for (eosd_source_t* source = sources; source; source = source->next) {
        if (source->update) source->update(*source, settings, seconds);
        images->changed |= source->changed;
        source->changed = 0;
    }
    // Cleared after the loop, so that each source has seen it.
    settings.changed = 0;
}

void eosd_uninit() {
    for (eosd_source_t* source = sources; source; source = source->next) {
        if (source->uninit) source->uninit(*source);
        source->initialized = false;
    }
}

eosd_image_t* eosd_image_alloc() {
    // Fills the free list once, at the first call.
    static const bool filled = [] {
        for (eosd_image_t& image : pool) {
            image.next = image_pool;
            image_pool = &image;
        }
        return true;
    }();
    eosd_image_t* const image = filled ? image_pool : nullptr;
    if (image) image_pool = image->next;
    return image;
}

void eosd_image_append(eosd_source_t& source, eosd_image_t* image) {
    image->next = nullptr;
    *source.images_tail = image;
    source.images_tail = &image->next;
}

void eosd_image_remove(eosd_source_t& source, eosd_image_t* image, eosd_image_t** previous) {
    *previous = image->next;
    // When the last image goes, the tail must step back, or the next append would write into a
    // freed record.
    if (source.images_tail == &image->next) source.images_tail = previous;
    image->next = image_pool;
    image_pool = image;
}

void eosd_image_remove_all(eosd_source_t& source) {
    while (source.images) eosd_image_remove(source, source.images, &source.images);
}
