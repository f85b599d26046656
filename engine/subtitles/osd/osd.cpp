#include "engine/subtitles/osd/osd.h"

#include <utility>

const subtitle_t* vo_sub;
int sub_justify;

namespace {

int vo_osd_changed_status;

}  // namespace

int vo_osd_changed(int type) {
    return std::exchange(vo_osd_changed_status, type);
}

void set_osd_subtitle(const subtitle_t* entry) {
    vo_sub = entry;
    vo_osd_changed(OSDTYPE_SUBTITLE);
}
