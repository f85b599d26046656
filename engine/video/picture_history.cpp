/*
 * Keeps recent pictures in a queue, newest first, sharing their memory where there is some and
 * copying the pixels otherwise.
 */
#include "engine/video/picture_history.h"

#include "engine/video/plane_view.h"

bool picture_history::push(const mp_image_t& mpi, double pts) {
    // Must come before the blocks of the newest picture are taken over below, so that they belong
    // to the same size and format.
    if (size() && (mpi.w != pictures_[0].w || mpi.h != pictures_[0].h || mpi.imgfmt != pictures_[0].imgfmt)) clear();
    mp_image_t kept = mpi;
    if (!mpi.memory) {
        if (size()) kept.blocks = pictures_[0].blocks, kept.block_size = pictures_[0].block_size;
        if (!mp_image_alloc_planes(&kept)) return false;
        copy_picture(kept, mpi);
    }
    kept.flags = (kept.flags & ~unsigned(MP_IMGFLAG_DIRECT | MP_IMGFLAG_DRAW_CALLBACK)) | MP_IMGFLAG_PRESERVE;
    kept.qscale = nullptr;
    kept.pts = pts;
    pictures_.push_front(std::move(kept));
    if (pictures_.size() > length_) pictures_.pop_back();
    return true;
}

const mp_image_t& picture_history::operator[](int age) const {
    // With three pictures, age 5 is cut to 2.
    return pictures_[size_t(std::min(age, size() - 1))];
}
