// Turns pictures upside down. No pixel moves: the rows are described from the last to the first.
#include "engine/video/vf.h"

namespace {

// Flips by pointing each plane at its last row and negating the stride, so the cost doesn't depend
// on the picture's size. Where the caller accepts strides, flip_get_image hands it the next
// filter's picture described this way, and it draws upside down by itself; flip_put_image then
// only passes that picture on. Otherwise flip_put_image exports the finished picture with the same
// description. When flip_config finds that no flipping is needed, both stand aside.
void describe_upside_down(mp_image_t& to, const mp_image_t& from) {
    for (int i = 0; i < from.planes_with_samples(); i++) {
        // With 480 rows and a stride of 720, the plane begins 479 * 720 = 344880 bytes further on
        // and steps by -720.
        to.planes[i] = from.planes[i] + int64_t(from.rows(i, from.height) - 1) * from.stride[i];
        to.stride[i] = -from.stride[i];
    }
}

// One that the engine put in stays when the stream changes, and then flips only if the new pictures need it.
struct flip_priv {
    bool active = true;
};

int flip_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    // A flip that the user asked for is unconditional. The flag is taken off below, so that
    // nothing behind flips the picture back.
    vf.priv.get<flip_priv>().active = !vf.automatic || flags & VOFLAG_FLIPPING;
    return vf_next_config(vf, width, height, d_width, d_height, flags & ~unsigned(VOFLAG_FLIPPING), fmt);
}

void flip_get_image(vf_instance_t& vf, mp_image_t& mpi) {
    // The caller will be given negative strides, so it must have said that it follows them.
    if (!vf.priv.get<flip_priv>().active || !(mpi.flags & MP_IMGFLAG_ACCEPT_STRIDE)) return;
    mp_image_t* const dmpi = vf_get_image(vf.next, mpi.imgfmt, mpi.type, mpi.flags, mpi.width, mpi.height);
    if (!dmpi) return;
    describe_upside_down(mpi, *dmpi);
    mpi.flags |= MP_IMGFLAG_DIRECT;
    mpi.memory = dmpi->memory;
    mpi.priv.lend(*dmpi);
}

int flip_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    if (!vf.priv.get<flip_priv>().active) return vf_next_put_image(vf, mpi, pts);
    if (mpi.flags & MP_IMGFLAG_DIRECT) {
        // Lent by flip_get_image. The samples are in place already; just the attributes and the
        // second plane of packed formats are missing.
        auto& dmpi = mpi.priv.get<mp_image_t>();
        if (!(mpi.flags & MP_IMGFLAG_PLANAR)) dmpi.planes[1] = mpi.planes[1];
        vf_clone_mpi_attributes(dmpi, mpi);
        return vf_next_put_image(vf, dmpi, pts);
    }
    mp_image_t* const dmpi =
        vf_get_image(vf.next, mpi.imgfmt, MP_IMGTYPE_EXPORT, MP_IMGFLAG_ACCEPT_STRIDE, mpi.width, mpi.height);
    if (!dmpi) return 0;
    vf_clone_mpi_attributes(*dmpi, mpi);
    describe_upside_down(*dmpi, mpi);
    if (!(mpi.flags & MP_IMGFLAG_PLANAR)) dmpi->planes[1] = mpi.planes[1];
    // Held only during the call below. Letting go afterwards keeps the exported picture from
    // holding on to the source's memory.
    dmpi->memory = mpi.memory;
    const int result = vf_next_put_image(vf, *dmpi, pts);
    dmpi->memory.reset();
    return result;
}

int flip_open(vf_instance_t& vf, const char*) {
    vf.config = flip_config;
    vf.get_image = flip_get_image;
    vf.put_image = flip_put_image;
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.priv.make<flip_priv>();
    return 1;
}

}  // namespace

const vf_info_t vf_info_flip = {"flip image upside-down", "flip", "", "", flip_open, nullptr};
