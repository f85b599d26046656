/*
 * Negotiates formats with the next filter and gets the pictures that a filter hands on. An output
 * is either a new picture to fill, an export that borrows the input's planes, or the next filter's
 * own picture, lent out beforehand through vf.dmpi. The helpers at the top keep attributes,
 * palette and ownership alike on these ways.
 */
#include "engine/video/filter_pictures.h"

#include "engine/base/mp_msg.h"
#include "engine/video/plane_view.h"

namespace {

void take_attributes(mp_image_t& to, const mp_image_t& from) {
    vf_clone_mpi_attributes(to, from);
    // In a packed picture, the second plane pointer is the palette.
    if (!(from.flags & MP_IMGFLAG_PLANAR)) to.planes[1] = from.planes[1];
}

void share_planes(mp_image_t& to, const mp_image_t& from) {
    std::copy_n(from.planes, 4, to.planes);
    std::copy_n(from.stride, 4, to.stride);
    // The owner goes along with the pointers, so the planes live as long as the picture that
    // borrows them.
    to.memory = from.memory;
}

mp_image_t* picture_to_fill(vf_instance_t& vf, uint32_t fmt, int w, int h) {
    constexpr unsigned flags =
        MP_IMGFLAG_ACCEPT_STRIDE | MP_IMGFLAG_PREFER_ALIGNED_STRIDE | MP_IMGFLAG_READABLE | MP_IMGFLAG_OVERWRITE;
    return vf_get_image(vf.next, fmt, MP_IMGTYPE_TEMP, flags, w, h);
}

}  // namespace

uint32_t vf_first_accepted(vf_instance_t& vf, const uint32_t* list, const vf_info_t* asker) {
    uint32_t best = 0;
    for (; *list; list++) {
        const int answer = vf.query_format(vf, *list);
        mp_msg(MSGT_VFILTER, MSGL_V, "[%s] query(%s) -> %d\n", (asker ? asker : vf.info)->name, vo_format_name(*list),
               answer & 3);
        if (answer & VFCAP_CSP_SUPPORTED_BY_HW) return *list;
        // Only remembered, since a later format may be taken as it is. If the first is merely
        // supported and the second native, the second wins.
        if (answer & VFCAP_CSP_SUPPORTED && !best) best = *list;
    }
    return best;
}

int vf_query_converted(vf_instance_t& vf, uint32_t outfmt) {
    // The picture gets converted on the way, so the answer can't promise native support.
    return vf_next_query_format(vf, outfmt) & ~int(VFCAP_CSP_SUPPORTED_BY_HW);
}

bool vf_next_takes_yv12(vf_instance_t& vf, const char* name) {
    if (vf_next_query_format(vf, IMGFMT_YV12) > 0) return true;
    mp_msg(MSGT_VFILTER, MSGL_WARN, "%s not supported by next filter/vo :(\n", name);
    return false;
}

mp_image_t* vf_new_output(vf_instance_t& vf, uint32_t fmt) {
    mp_image_t* const out = picture_to_fill(vf, fmt, -1, -1);
    if (out) out->pict_type = out->fields = 0;
    return out;
}

mp_image_t* vf_output_like(vf_instance_t& vf, const mp_image_t& mpi) {
    mp_image_t* const out = picture_to_fill(vf, mpi.imgfmt, mpi.w, mpi.h);
    if (out) take_attributes(*out, mpi);
    return out;
}

mp_image_t* vf_output_export(vf_instance_t& vf, const mp_image_t& mpi) {
    mp_image_t* const out =
        vf_get_image(vf.next, mpi.imgfmt, MP_IMGTYPE_EXPORT, MP_IMGFLAG_ACCEPT_STRIDE | MP_IMGFLAG_PRESERVE, -1, -1);
    if (!out) return nullptr;
    share_planes(*out, mpi);
    take_attributes(*out, mpi);
    return out;
}

int vf_pass_on(vf_instance_t& vf, const mp_image_t& mpi, double pts) {
    mp_image_t* const out = vf_output_export(vf, mpi);
    return out ? vf_next_put_image(vf, *out, pts) : 0;
}

void vf_lend_next_picture(vf_instance_t& vf, mp_image_t& mpi) {
    // Whoever asks for any but a temporary picture counts on finding it unchanged.
    if (mpi.flags & MP_IMGFLAG_PRESERVE || mpi.type != MP_IMGTYPE_TEMP || mpi.imgfmt != vf.next->fmt.orig_fmt) return;
    const unsigned flags = (mpi.flags & (0xFF | MP_IMGFLAG_RGB_PALETTE)) | MP_IMGFLAG_READABLE;
    vf.dmpi = vf_get_image(vf.next, mpi.imgfmt, mpi.type, flags, mpi.width, mpi.height);
    if (!vf.dmpi) return;
    // Here the input borrows from the output, the other way round than in an export: the filter
    // before draws into these planes.
    share_planes(mpi, *vf.dmpi);
    // The next picture may be laid out wider, and the chroma size has to follow.
    mpi.width = vf.dmpi->width;
    mp_image_set_chroma_size(mpi);
    // vf_output_in_place() looks for this flag to learn that the pixels are already in vf.dmpi.
    mpi.flags |= MP_IMGFLAG_DIRECT;
}

mp_image_t* vf_output_in_place(vf_instance_t& vf, const mp_image_t& mpi) {
    if (mpi.flags & MP_IMGFLAG_DIRECT && vf.dmpi) {
        take_attributes(*vf.dmpi, mpi);
        // Handed out once and then forgotten, so that a later picture can't be taken for this one.
        return std::exchange(vf.dmpi, nullptr);
    }
    mp_image_t* const out = vf_output_like(vf, mpi);
    if (out) copy_picture(*out, mpi);
    return out;
}
