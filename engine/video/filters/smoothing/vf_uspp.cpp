// Takes out blocks and ringing: sends shifted copies of the picture through a wavelet codec at the picture's own
// quantiser, and takes the mean. Very slow. uspp=LEVEL:QUANTISER
#include <bit>

#include "engine/base/av_owned.h"
#include "engine/base/lavc.h"
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/smoothing/block_quantisers.h"
#include "engine/video/filters/smoothing/shifted_copies.h"
#include "engine/video/vf.h"

namespace {

constexpr int grid = 16;

// The encoder keeps its own reconstruction to itself, so its stream is decoded again.
class round_trip {
  public:
    // False when a codec isn't built in, an allocation has failed or a codec refuses to open. Both
    // sides must get the same size, that of the shifted copy with its border.
    bool open(int w, int h, AVPixelFormat format) {
        encoder_.reset(avcodec_alloc_context3(avcodec_find_encoder(AV_CODEC_ID_SNOW)));
        decoder_.reset(avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_SNOW)));
        if (!encoder_ || !decoder_ || !picture_ || !packet_) return false;
        encoder_->width = decoder_->width = w;
        encoder_->height = decoder_->height = h;
        encoder_->time_base = {1, 25};
        encoder_->gop_size = 300;
        // `code` expects a packet for each picture straight away, so the encoder mustn't hold
        // pictures back to reorder them.
        encoder_->max_b_frames = 0;
        encoder_->pix_fmt = format;
        encoder_->flags = AV_CODEC_FLAG_QSCALE | AV_CODEC_FLAG_LOW_DELAY;
        // libavcodec refuses to open encoders marked as experimental, Snow's among them, without
        // this.
        encoder_->strict_std_compliance = FF_COMPLIANCE_EXPERIMENTAL;
        encoder_->global_quality = 123;
        return avcodec_open2(encoder_.get(), nullptr, nullptr) >= 0 &&
               avcodec_open2(decoder_.get(), nullptr, nullptr) >= 0;
    }

    // `planes` begin where this copy does. False when the codec fails.
    bool code(const std::vector<plane_view>& planes, int quantiser) {
        // One frame serves as input and as output. Dropping the decoded picture of the last call
        // comes first, since the fields set below would otherwise overwrite its pointers. They
        // then borrow the caller's planes until the decoder puts its own picture there.
        av_frame_unref(picture_.get());
        picture_->width = encoder_->width, picture_->height = encoder_->height, picture_->format = encoder_->pix_fmt;
        picture_->quality = FF_QP2LAMBDA * quantiser;
        for (size_t i = 0; i < planes.size(); i++)
            picture_->data[i] = planes[i].data, picture_->linesize[i] = int(planes[i].stride);
        return avcodec_send_frame(encoder_.get(), picture_.get()) >= 0 &&
               avcodec_receive_packet(encoder_.get(), packet_.get()) >= 0 &&
               avcodec_send_packet(decoder_.get(), packet_.get()) >= 0 &&
               avcodec_receive_frame(decoder_.get(), picture_.get()) >= 0;
    }
    // Holds the decoded picture until the next call of `code`. The coordinates are those of the
    // plane, counted from the corner of the shifted copy.
    const uint8_t* result(int plane, int x, int y) const {
        return picture_->data[plane] + y * picture_->linesize[plane] + x;
    }

  private:
    av_owned<AVCodecContext> encoder_, decoder_;
    av_owned<AVFrame> picture_{av_frame_alloc()};
    av_owned<AVPacket> packet_{av_packet_alloc()};
};

// There is one codec pair for each copy, and it stays with that copy from picture to picture,
// because encoder and decoder predict from what they coded before.
struct uspp_priv {
    copies_level copies{.level = 4, .lowest = 0, .highest = 8};
    block_quantisers quantisers;
    std::vector<round_trip> codecs;
    plane_buffer sources[3];
};

int uspp_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<uspp_priv>();
    const AVPixelFormat format = fmt == IMGFMT_Y800 || fmt == IMGFMT_Y8 ? AV_PIX_FMT_GRAY8 : AV_PIX_FMT_YUV420P;
    // Level 4 makes 2^4 = 16 codec pairs. The number stays as it is until the next configuration,
    // even when the level is changed in between.
    p.codecs = std::vector<round_trip>(size_t(1) << p.copies.level);
    for (round_trip& codec : p.codecs)
        if (!codec.open(w + w % 2 + grid, h + h % 2 + grid, format))
            return vf_refuse(vf, "the Snow codec doesn't open");
    return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
}

bool code_copies(uspp_priv& p, const mp_image_t& mpi, const std::vector<grid_offset>& offsets) {
    // At offset 0 a copy begins 16 samples before the picture, so the sources need a mirrored
    // border at least that wide. Rounding up an odd size can take one sample more.
    for (int i = 0; i < mpi.planes_with_samples(); i++) p.sources[i].take_mirrored(plane_of(mpi, i), grid + 1);
    // The whole picture is coded with the one quantiser found at its first block, and with no less
    // than 1.
    const int quantiser = std::max(1, p.quantisers.at(0, 0, 0));
    // Not a vector of bool, which packs its items into shared words: the copies write their
    // results at the same time.
    std::vector<char> coded(offsets.size());
    run_side_by_side(int(offsets.size()), [&](int copy) {
        const auto [x, y] = offsets[size_t(copy)];
        std::vector<plane_view> planes;
        for (int i = 0; i < mpi.planes_with_samples(); i++) {
            const int shift = i > 0;
            // The size is given as 0 because `code` uses nothing but the pointer and the stride.
            // The shift rounds down, so offset 5 gives -11 in luma and -6 in chroma, and
            // `take_mean` must round the same way to find the picture again.
            planes.push_back(p.sources[i].view().part((x - grid) >> shift, (y - grid) >> shift, 0, 0));
        }
        coded[size_t(copy)] = p.codecs[size_t(copy)].code(planes, quantiser);
    });
    // One failed copy is enough to give up the picture, which `uspp_put_image` then passes on
    // unfiltered.
    return std::ranges::count(coded, false) == 0;
}

void take_mean(const uspp_priv& p, plane_view to, int plane, const std::vector<grid_offset>& offsets, int first,
               int end) {
    // The number of copies is a power of two up to 256, so the scale divides without a remainder.
    // With 16 copies of a sample of 100 the sum is 1600, times 16 is 25600, and the shift by 8
    // gives 100 again before any dither.
    const int shift = plane > 0, scale = 256 / int(offsets.size());
    std::vector<int> sums(size_t(to.w));
    for (int y = first; y < end; y++) {
        std::ranges::fill(sums, 0);
        for (size_t copy = 0; copy < offsets.size(); copy++) {
            const int left = (offsets[copy].x - grid) >> shift, top = (offsets[copy].y - grid) >> shift;
            // Undoes the shift: a copy that began at -11 has the first column of the picture at
            // its own column 11.
            const uint8_t* const row = p.codecs[copy].result(plane, -left, y - top);
            for (size_t x = 0; x < sums.size(); x++) sums[x] += row[x];
        }
        for (int x = 0; x < to.w; x++)
            to.row(y)[x] = clipped((sums[size_t(x)] * scale + 4 * ordered_dither[y & 7][x & 7]) >> 8);
    }
}

int uspp_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<uspp_priv>();
    // The level can be changed while running, but there are no more codecs than `uspp_config`
    // made, so a higher level has to wait for the next configuration.
    const int level = std::min(p.copies.level, std::countr_zero(p.codecs.size()));
    const std::vector<grid_offset> offsets = grid_offsets(grid, level);
    // `take` stands first so that it is called for each picture, whatever the rest of the
    // condition says.
    const bool wanted = p.quantisers.take(mpi) && (level > 0 || !(mpi.flags & MP_IMGFLAG_DIRECT));
    // All copies are coded before any output is written. `take_mean` then reads from the codecs
    // alone, so the output may share its memory with the input.
    const bool coded = wanted && code_copies(p, mpi, offsets);
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view from, int plane) {
        if (!coded) return copy_plane(to, from);
        for_each_band(to.h, 1, [&](int first, int end) { take_mean(p, to, plane, offsets, first, end); });
    });
}

int uspp_open(vf_instance_t& vf, const char* args) {
    init_avcodec();
    auto& p = vf.priv.make<uspp_priv>();
    // -1 marks a level that wasn't given. That and levels above the highest leave the default of 4
    // in place. The third argument is read but has no effect.
    int level = -1, unused_mode = 0;
    if (vf_read_arguments(vf, args, {&level, &p.quantisers.fixed, &unused_mode}) < 0) return 0;
    if (level >= 0 && level <= p.copies.highest) p.copies.level = level;
    p.quantisers.own_for_b_pictures = true;
    vf.query_format = vf_accepts_420<IMGFMT_Y800, IMGFMT_Y8>;
    vf.config = uspp_config;
    vf.get_image = vf_lend_next_picture;
    vf.put_image = uspp_put_image;
    vf.control = [](vf_instance_t& vf, int request, void* data) {
        return vf.priv.get<uspp_priv>().copies.control(vf, request, data);
    };
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_uspp = {"ultra simple/slow postprocess", "uspp", "", "", uspp_open, nullptr};
