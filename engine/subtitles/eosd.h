// Coloured overlay images (styled subtitles, overlays) for filters and outputs that draw them. Engine thread only.
#pragma once

struct eosd_source_t;

struct eosd_settings_t {
    int w = 0, h = 0, srcw = 0, srch = 0;
    int mt = 0, mb = 0, ml = 0, mr = 0;  // margins
    int unscaled = 0;
    int changed = 0;
};
struct eosd_image_list_t {
    eosd_source_t* first_source = nullptr;
    int changed = 0;
};

void eosd_configure(const eosd_settings_t& settings);
void eosd_render_frame(double seconds, eosd_image_list_t* images);
void eosd_uninit();
