// MPEG-1 and MPEG-2 pictures by libmpeg2. It decodes into counted blocks that go down the filter chain uncopied.
#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <deque>
#include <utility>

#include "engine/base/ffmpeg.h"
#include "engine/codecs/video/video_drivers.h"

extern "C" {
#include <mpeg2dec/mpeg2.h>
}

namespace {

// Packets go through parse, which steps the library from state to state: a sequence header sets up
// two grey references, a picture header gets memory and a decision on hiding, and a finished
// picture joins a queue in display order. Each call of decode takes at most one picture from that
// queue, configures the chain if the shape has changed, and exports the block. The library holds
// bare pointers into picture memory, so older, newer and between must keep those pictures alive
// while it may refer to them.
constexpr size_t most_waiting = 32;
constexpr int pictures_held = 2;  // one for reordering, one whose end only the next packet shows
using time_tags = std::array<uint32_t, 2>;

struct picture_shape {
    uint32_t format = 0;
    int width = 0, height = 0;
    float aspect = 0;
    bool operator==(const picture_shape&) const = default;
};

struct picture {
    mp_image_t image;
    picture_shape shape;
    // Starts as true, so the grey references are never shown. take_finished sets it again on
    // queueing, so no picture is queued twice.
    bool hidden = true;
};
using picture_ptr = std::shared_ptr<picture>;

struct libmpeg2_priv {
    std::unique_ptr<mpeg2dec_t, decltype(&mpeg2_close)> mpeg2dec{mpeg2_init(), mpeg2_close};
    mp_image_t pool;                    // hands out the blocks
    picture_ptr older, newer, between;  // the two references and the B picture: all that the library points to
    std::deque<picture_ptr> waiting;
    // Keeps the exported picture alive until decode takes the next one from the queue.
    picture_ptr shown;
    picture_shape configured;
    int references = 0;  // decoded since the start or the last seek
    bool closed_group = false;
};

picture_shape shape_of(const mpeg2_sequence_t& sequence) {
    picture_shape shape{IMGFMT_444P, int(sequence.picture_width), int(sequence.picture_height)};
    // Chroma as wide as luma is 4:4:4, only narrower is 4:2:2, narrower and lower is 4:2:0.
    if (sequence.chroma_width < sequence.width)
        shape.format = sequence.chroma_height < sequence.height ? IMGFMT_YV12 : IMGFMT_422P;
    // 720 by 576 with pixels of 16:15 gives 11520 / 8640, about 1.33. A height of zero leaves 0,
    // and configure then keeps the stream's own aspect.
    if (const double height = double(sequence.display_height) * sequence.pixel_height; height > 0)
        shape.aspect = float(double(sequence.display_width) * sequence.pixel_width / height);
    return shape;
}

// Gives the library the memory of its next picture. Null when there is none.
picture_ptr supply_picture(libmpeg2_priv& priv, const mpeg2_sequence_t& sequence) {
    const picture_shape shape = shape_of(sequence);
    // Memory is needed for the coded size in whole macroblocks, while the shape has the size to
    // show: 1080 rows are coded as 1088.
    priv.pool.width = int(sequence.width);
    priv.pool.height = int(sequence.height);
    mp_image_setfmt(&priv.pool, shape.format);
    mp_image_set_chroma_size(priv.pool);
    if (!mp_image_alloc_planes(&priv.pool)) return nullptr;
    auto next = std::make_shared<picture>(picture{priv.pool, shape});
    // The picture's address serves as the buffer's id, by which take_finished recognises it.
    mpeg2_set_buf(priv.mpeg2dec.get(), next->image.planes, next.get());
    return next;
}

// Damage may claim any size, and the memory for it would be filled at once.
bool is_possible(unsigned width, unsigned height) {
    return av_image_check_size(width, height, 0, nullptr) >= 0;
}

// A stream may begin with pictures that refer to others: they get grey ones.
bool begin_sequence(libmpeg2_priv& priv, const mpeg2_sequence_t& sequence) {
    if (!is_possible(sequence.width, sequence.height)) return false;
    // From here on the library decodes into memory from mpeg2_set_buf: first the two references,
    // then one buffer for each picture.
    mpeg2_custom_fbuf(priv.mpeg2dec.get(), 1);
    priv.references = 0;
    for (picture_ptr* reference : {&priv.older, &priv.newer}) {
        if (!(*reference = supply_picture(priv, sequence))) return false;
        const mp_image_t& image = (*reference)->image;
        for (int i = 0; i < 3; i++)
            memset(image.planes[i], 0x80, size_t(image.stride[i]) * size_t(image.rows(i, image.height)));
    }
    return true;
}

bool begin_picture(libmpeg2_priv& priv, const mpeg2_info_t& info, int flags) {
    const picture_ptr next = supply_picture(priv, *info.sequence);
    // Prediction reads the references with the new picture's layout, so format and coded size must
    // agree with them.
    if (!next || !priv.newer || next->shape.format != priv.newer->shape.format ||
        next->image.width != priv.newer->image.width || next->image.height != priv.newer->image.height)
        return false;
    const mpeg2_picture_t& coded = *info.current_picture;
    mp_image_t& image = next->image;
    image.pict_type = int(coded.flags & PIC_MASK_CODING_TYPE);
    image.fields = MP_IMGFIELD_ORDERED | (coded.flags & PIC_FLAG_TOP_FIELD_FIRST ? MP_IMGFIELD_TOP_FIRST : 0) |
                   (coded.flags & PIC_FLAG_REPEAT_FIRST_FIELD ? MP_IMGFIELD_REPEAT_FIRST : 0) |
                   (coded.flags & PIC_FLAG_PROGRESSIVE_FRAME ? 0 : MP_IMGFIELD_INTERLACED);
    // The tags are the two halves of the packet's time, split bit for bit in decode.
    if (coded.flags & PIC_FLAG_TAGS) image.pts = std::bit_cast<double>(time_tags{coded.tag, coded.tag2});

    // Flag 2 hides any picture, flag 1 below just B pictures.
    next->hidden = flags & 2 || next->shape.format == IMGFMT_444P;
    if (image.pict_type == PIC_FLAG_CODING_TYPE_B) {
        next->hidden |= flags & 1 || (priv.references < 2 && !priv.closed_group);
        priv.between = next;
    } else {
        // The oldest reference is let go here, but lives on if it is still waiting or shown.
        priv.older = std::exchange(priv.newer, next);
        priv.references = std::min(priv.references + 1, 2);
    }
    // A hidden picture isn't decoded either, which saves the time for it.
    mpeg2_skip(priv.mpeg2dec.get(), next->hidden);
    return true;
}

void take_finished(libmpeg2_priv& priv, const mpeg2_info_t& info) {
    // With the queue full, a finished picture is dropped.
    if (!info.display_fbuf || priv.waiting.size() >= most_waiting) return;
    for (const picture_ptr& known : {priv.older, priv.newer, priv.between})
        if (known && known.get() == info.display_fbuf->id && !std::exchange(known->hidden, true))
            priv.waiting.push_back(known);
}

void parse(libmpeg2_priv& priv, uint8_t* data, size_t size, int flags) {
    mpeg2dec_t* const decoder = priv.mpeg2dec.get();
    const mpeg2_info_t& info = *mpeg2_info(decoder);
    mpeg2_buffer(decoder, data, data + size);
    // STATE_BUFFER means that the bytes are used up, so the caller's memory isn't needed after the
    // loop.
    for (mpeg2_state_t state; (state = mpeg2_parse(decoder)) != STATE_BUFFER;) {
        if (state == STATE_GOP) priv.closed_group = info.gop && info.gop->flags & GOP_FLAG_CLOSED_GOP;
        if (state == STATE_SLICE || state == STATE_END || state == STATE_INVALID_END) take_finished(priv, info);
        // On failure the full reset also forgets the sequence: the rest of the packet is dropped
        // and decoding resumes at a new sequence header.
        if ((state == STATE_SEQUENCE && !begin_sequence(priv, *info.sequence)) ||
            (state == STATE_PICTURE && !(info.sequence && begin_picture(priv, info, flags))))
            return mpeg2_reset(decoder, 1);
    }
}

int init(sh_video_t& sh) {
    if (sh.disp_w > 0 && sh.disp_h > 0 && !is_possible(unsigned(sh.disp_w), unsigned(sh.disp_h))) return 0;
    // Must precede make, as the new object calls mpeg2_init and the library settles its processor
    // routines no later than that.
    mpeg2_accel(MPEG2_ACCEL_DETECT);
    auto& priv = sh.context.make<libmpeg2_priv>();
    if (!priv.mpeg2dec) return 0;
    // Some containers keep the sequence header to themselves.
    if (sh.bih.extra_size() > 4 && !memcmp(sh.bih.extra(), "\0\0\1\xB3", 4))
        parse(priv, sh.bih.extra(), sh.bih.extra_size(), 0);
    return 1;
}

int control(sh_video_t& sh, int command, void* argument) {
    auto& priv = sh.context.get<libmpeg2_priv>();
    if (command == VDCTRL_QUERY_UNSEEN_FRAMES) return 10 + pictures_held + int(priv.waiting.size());
    if (command != VDCTRL_RESYNC_STREAM) return vd_offer_format(priv.configured.format, command, argument);
    // Not a full reset: the sequence stays known, so decoding can resume without a new header.
    mpeg2_reset(priv.mpeg2dec.get(), 0);
    priv.waiting.clear();
    priv.references = 0;
    // The newest reference may not have been shown yet and would otherwise come out after the
    // seek.
    if (priv.newer) priv.newer->hidden = true;
    return CONTROL_TRUE;
}

bool configure(sh_video_t& sh, libmpeg2_priv& priv, const picture_shape& shape) {
    if (shape == priv.configured) return true;
    // Set before the chain is configured, so that control offers the new format if asked
    // meanwhile. A refusal clears it, and the next picture tries again.
    priv.configured = shape;
    if (shape.aspect > 0) sh.aspect = shape.aspect;
    if (mpcodecs_config_vo(&sh, shape.width, shape.height, shape.format)) return true;
    priv.configured = {};
    return false;
}

mp_image_t* decode(sh_video_t& sh, uint8_t* data, int len, int flags) {
    auto& priv = sh.context.get<libmpeg2_priv>();
    if (len > 0) {
        const auto tags = std::bit_cast<time_tags>(sh.packet_pts);
        // The tags must be set before the bytes go in, since the library gives them to a picture
        // that starts in those bytes.
        mpeg2_tag_picture(priv.mpeg2dec.get(), tags[0], tags[1]);
        parse(priv, data, size_t(len), flags);
    } else if (!data) {
        // The last reference comes out only when something follows it, so at the end of the stream
        // an end code does. Further calls without data drain the queue one by one.
        uint8_t sequence_end[] = {0, 0, 1, 0xB7};
        parse(priv, sequence_end, sizeof sequence_end, flags);
    }
    if (priv.waiting.empty()) return nullptr;
    priv.shown = std::move(priv.waiting.front());
    priv.waiting.pop_front();
    if (!configure(sh, priv, priv.shown->shape)) return nullptr;
    mp_image_t* const mpi =
        mpcodecs_get_image(&sh, MP_IMGTYPE_EXPORT, MP_IMGFLAG_PRESERVE | MP_IMGFLAG_READABLE, sh.disp_w, sh.disp_h);
    if (!mpi) return nullptr;
    const mp_image_t& image = priv.shown->image;
    std::ranges::copy(image.planes, mpi->planes);
    std::ranges::copy(image.stride, mpi->stride);
    mpi->memory = image.memory;
    mpi->pict_type = image.pict_type;
    mpi->fields = image.fields;
    mpi->pts = image.pts;
    return mpi;
}

constexpr mp_codec_info_t info = {"libmpeg2 MPEG 1/2 Video decoder", "libmpeg2", "", "", "native"};

}  // namespace

const vd_functions_t mpcodecs_vd_libmpeg2 = {&info, init, vd_free_context, control, decode};
