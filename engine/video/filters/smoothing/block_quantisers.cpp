/*
 * Keeps the quantiser table of a picture, one entry per 16 x 16 block, and looks up places in it.
 * take() must have returned true before at() is called, as it sets the table's size.
 */
#include "engine/video/filters/smoothing/block_quantisers.h"

#include <algorithm>

bool block_quantisers::take(const mp_image_t& mpi) {
    constexpr int b_picture = 3;
    if (fixed > 0) return true;
    if (own_for_b_pictures) forget();
    // A B picture's table is used only if none from another kind is held.
    if (mpi.qscale && (mpi.pict_type != b_picture || table_.empty() || !from_reference_)) {
        columns_ = (mpi.w + 15) / 16;
        if (mpi.qstride > 0) columns_ = std::min(columns_, mpi.qstride);
        // A stride of 0 means one row for the whole picture.
        rows_ = mpi.qstride > 0 ? (mpi.h + 15) / 16 : 1;
        table_.resize(size_t(columns_ * rows_));
        for (int y = 0; y < rows_; y++)
            std::copy_n(mpi.qscale + y * mpi.qstride, columns_, &table_[size_t(y * columns_)]);
        type_ = mpi.qscale_type;
        from_reference_ = mpi.pict_type != b_picture;
    }
    chroma_x_shift_ = mpi.chroma_x_shift, chroma_y_shift_ = mpi.chroma_y_shift;
    return !table_.empty();
}

int block_quantisers::at(int plane, int x, int y) const {
    if (fixed > 0) return std::min(fixed, highest);
    const int column = std::clamp(x >> (4 - (plane ? chroma_x_shift_ : 0)), 0, columns_ - 1);
    const int row = std::clamp(y >> (4 - (plane ? chroma_y_shift_ : 0)), 0, rows_ - 1);
    return std::max(0, norm_qscale(table_[size_t(row * columns_ + column)], type_));
}
