// Coloured overlay images (styled subtitles, overlays) for filters and outputs that draw them. Each source owns its
// images; the records come from a common pool. Engine thread only.
#pragma once
#include <cstdint>

struct eosd_image_t {
    eosd_image_t* next = nullptr;
    const uint8_t* bitmap = nullptr;  // coverage
    uintptr_t opaque = 0;             // the source's own
    int w = 0, h = 0, stride = 0;
    uint32_t color = 0;  // RGBA, A the transparency
    int dst_x = 0, dst_y = 0;
};

struct eosd_settings_t {
    int w = 0, h = 0, srcw = 0, srch = 0;
    int mt = 0, mb = 0, ml = 0, mr = 0;  // margins
    int unscaled = 0;
    int changed = 0;
};

struct eosd_source_t {
    eosd_image_t* images = nullptr;
    eosd_image_t** images_tail = &images;
    void (*update)(eosd_source_t& source, const eosd_settings_t& settings, double seconds) = nullptr;
    void (*uninit)(eosd_source_t& source) = nullptr;
    int changed = 0;  // the images differ from those of the last frame
    int z_index = 0;  // low ones are drawn first
    bool initialized = false;
    eosd_source_t* next = nullptr;

    eosd_source_t(int z_index, decltype(update) update, decltype(uninit) uninit)
        : update(update), uninit(uninit), z_index(z_index) {}
    eosd_source_t(const eosd_source_t&) = delete;
};

struct eosd_image_list_t {
    eosd_source_t* first_source = nullptr;
    int changed = 0;
};

void eosd_register(eosd_source_t& source);  // once, for the life of the process; more does nothing
bool eosd_registered(const eosd_source_t& source);
void eosd_configure(const eosd_settings_t& settings);
void eosd_render_frame(double seconds, eosd_image_list_t* images);
void eosd_uninit();  // the sources give back what they hold, and stay

eosd_image_t* eosd_image_alloc();  // null when too many are in use
void eosd_image_append(eosd_source_t& source, eosd_image_t* image);
void eosd_image_remove(eosd_source_t& source, eosd_image_t* image, eosd_image_t** previous);
void eosd_image_remove_all(eosd_source_t& source);
