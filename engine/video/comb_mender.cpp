/*
 * Replaces an interlaced picture by a mended copy, with the picture before it as a help. Cheap
 * checks come first, then the watch decides whether there are combs at all, and only then is
 * memory taken and each plane mended in bands.
 */
#include "engine/video/comb_mender.h"

#include "engine/video/bands.h"
#include "engine/video/plane_view.h"

int shows_combs = 1;

namespace {

PicturePlane rows_of(const mp_image_t& picture, int plane) {
    const plane_view view = plane_of(picture, plane);
    return {view.data, view.stride, view.w, view.h};
}

bool can_be_mended(const mp_image_t& picture) {
    int bits = 0;
    return picture.fields & MP_IMGFIELD_INTERLACED && picture.num_planes == 3 &&
           !(picture.flags & (MP_IMGFLAG_DIRECT | MP_IMGFLAG_DRAW_CALLBACK)) &&
           mp_get_chroma_shift(picture.imgfmt, nullptr, nullptr, &bits) && bits == 8;
}

}  // namespace

void comb_mender::mend(mp_image_t& picture, bool is_late) {
    if (!can_be_mended(picture) || !watch_.hasTime(is_late)) return;
    // The push comes before the look, so that a picture without combs still serves as the earlier
    // one for the next.
    if (!pictures_.push(picture, picture.pts) || !watch_.sees(rows_of(picture, 0))) return;
    mp_image_t result = picture;
    result.blocks = mended_.blocks;
    result.block_size = mended_.block_size;
    if (!mp_image_alloc_planes(&result)) return;
    // Without a stated order, the top field counts as first.
    const bool top_first = !(picture.fields & MP_IMGFIELD_ORDERED) || picture.fields & MP_IMGFIELD_TOP_FIRST;
    for_each_band(picture.h, 4, [&](int first, int end) {
        for (int i = 0; i < 3; i++) {
            const PicturePlane before = rows_of(pictures_[1], i);
            mendCombs(rows_of(result, i), rows_of(picture, i), pictures_.size() > 1 ? &before : nullptr, top_first,
                      picture.rows(i, first), picture.rows(i, end));
        }
    });
    // No longer marked as interlaced, so can_be_mended() would turn it down.
    result.fields = 0;
    mended_.blocks = result.blocks;
    mended_.block_size = result.block_size;
    picture = std::move(result);
}
