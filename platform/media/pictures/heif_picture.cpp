#include "platform/media/pictures/heif_picture.h"

#include <libheif/heif.h>

#include <QColorSpace>
#include <QLibrary>
#include <QScopeGuard>
#include <climits>

#include "platform/foundation/disk_names.h"
#include "platform/media/pictures/frame_image.h"
#include "platform/media/pictures/picture_size.h"

extern "C" {
#include <libavutil/frame.h>
}

namespace {

struct Heif {
    QLibrary library{"heif", 1};
    bool complete = true;

    template <class Function>
    Function* find(const char* name) {
        auto* function = reinterpret_cast<Function*>(library.resolve(name));
        complete = complete && function;
        return function;
    }
#define FUNCTION(name) decltype(heif_##name)* name = find<decltype(heif_##name)>("heif_" #name)
    FUNCTION(context_alloc);
    FUNCTION(context_free);
    FUNCTION(context_read_from_file);
    FUNCTION(context_read_from_memory_without_copy);
    FUNCTION(context_get_primary_image_handle);
    FUNCTION(image_handle_get_width);
    FUNCTION(image_handle_get_height);
    FUNCTION(image_handle_get_raw_color_profile_size);
    FUNCTION(image_handle_get_raw_color_profile);
    FUNCTION(image_handle_get_list_of_thumbnail_IDs);
    FUNCTION(image_handle_get_thumbnail);
    FUNCTION(image_handle_release);
    FUNCTION(decode_image);
    FUNCTION(image_get_width);
    FUNCTION(image_get_height);
    FUNCTION(image_get_bits_per_pixel_range);
    FUNCTION(image_get_plane_readonly);
    FUNCTION(image_get_nclx_color_profile);
    FUNCTION(nclx_color_profile_free);
    FUNCTION(image_release);
#undef FUNCTION
};

// Colours are converted after scaling: the whole picture in RGB would take several times the memory.
QImage scaled(const Heif& heif, const heif_image* image, QSize room) {
    const int bits = heif.image_get_bits_per_pixel_range(image, heif_channel_Y);
    AVFrame frame{};
    frame.format = bits == 8    ? AV_PIX_FMT_YUV420P
                   : bits == 10 ? AV_PIX_FMT_YUV420P10
                   : bits == 12 ? AV_PIX_FMT_YUV420P12
                                : AV_PIX_FMT_NONE;
    frame.width = frame.height = INT_MAX;
    for (const heif_channel channel : {heif_channel_Y, heif_channel_Cb, heif_channel_Cr}) {
        frame.data[channel] =
            const_cast<uint8_t*>(heif.image_get_plane_readonly(image, channel, &frame.linesize[channel]));
        if (!frame.data[channel] || heif.image_get_bits_per_pixel_range(image, channel) != bits) return {};
        const int step = channel == heif_channel_Y ? 1 : 2;
        frame.width = std::min(frame.width, step * heif.image_get_width(image, channel));
        frame.height = std::min(frame.height, step * heif.image_get_height(image, channel));
    }
    if (frame.format == AV_PIX_FMT_NONE) return {};
    frame.colorspace = AVCOL_SPC_BT470BG;
    frame.color_range = AVCOL_RANGE_JPEG;
    if (heif_color_profile_nclx* colors = nullptr; !heif.image_get_nclx_color_profile(image, &colors).code && colors) {
        frame.colorspace = AVColorSpace(colors->matrix_coefficients);
        frame.color_trc = AVColorTransferCharacteristic(colors->transfer_characteristics);
        if (!colors->full_range_flag) frame.color_range = AVCOL_RANGE_MPEG;
        heif.nclx_color_profile_free(colors);
    }
    return imageOf(frame, shrunkInto({frame.width, frame.height}, room));
}

QImage decoded(const Heif& heif, const heif_image_handle* handle, QSize room) {
    heif_image* image = nullptr;
    const auto release = qScopeGuard([&] {
        if (image) heif.image_release(image);
    });
    // Panoramas of phones are the largest pictures. They come in tiles, and take no more memory than others.
    if (pixelsOf({heif.image_handle_get_width(handle), heif.image_handle_get_height(handle)}) >
            mostDecodedPixels * 4 / 3 ||
        heif.decode_image(handle, &image, heif_colorspace_YCbCr, heif_chroma_420, nullptr).code) {
        return {};
    }
    QImage picture = scaled(heif, image, room);
    QByteArray profile(qsizetype(heif.image_handle_get_raw_color_profile_size(handle)), 0);
    if (!profile.isEmpty() && !heif.image_handle_get_raw_color_profile(handle, profile.data()).code)
        picture.setColorSpace(QColorSpace::fromIccProfile(profile));
    return picture;
}

}  // namespace

QImage readHeifPicture(const PictureFile& file, QSize room, PictureVersion version) {
    static const Heif heif;
    if (!heif.complete) return {};
    heif_context* context = heif.context_alloc();
    heif_image_handle *whole = nullptr, *thumbnail = nullptr;
    const auto release = qScopeGuard([&] {
        if (thumbnail) heif.image_handle_release(thumbnail);
        if (whole) heif.image_handle_release(whole);
        heif.context_free(context);
    });
    const QByteArray& bytes = file.bytes;
    const heif_error failure =
        bytes.isEmpty()
            ? heif.context_read_from_file(context, DiskNames::pathOnDisk(file.path), nullptr)
            : heif.context_read_from_memory_without_copy(context, bytes.constData(), size_t(bytes.size()), nullptr);
    if (failure.code || heif.context_get_primary_image_handle(context, &whole).code) {
        return {};
    }
    if (version == PictureVersion::whole) return decoded(heif, whole, room);
    heif_item_id id = 0;
    if (heif.image_handle_get_list_of_thumbnail_IDs(whole, &id, 1) != 1 ||
        heif.image_handle_get_thumbnail(whole, id, &thumbnail).code) {
        return {};
    }
    return decoded(heif, thumbnail, room);
}
