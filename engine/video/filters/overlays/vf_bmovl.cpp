// Lays over the film what another program draws through a named pipe. bmovl=HIDDEN:OPAQUE:PIPE
#include <cerrno>
#include <cstring>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/overlays/overlay_pipe.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

// A half-open rectangle in luma pixels. Crossed ends count as empty, and within(), erase_all() and
// clear() can all yield such an area.
struct area {
    int x1 = 0, y1 = 0, x2 = 0, y2 = 0;  // the second two lie outside

    bool empty() const { return x1 >= x2 || y1 >= y2; }
    // An area wholly outside the picture comes out crossed: columns 700 to 720 in a width of 640
    // become 700 to 640, which empty() catches.
    area within(int w, int h) const { return {std::max(x1, 0), std::max(y1, 0), std::min(x2, w), std::min(y2, h)}; }
    // The samples of a chroma plane, each of which belongs to the pixel at its lower right.
    area halved() const { return {x1 / 2, y1 / 2, x2 / 2, y2 / 2}; }
    // An empty area must not reach part(), which would be asked for a width or height of zero or
    // less.
    plane_view of(plane_view plane) const { return empty() ? plane_view{} : plane.part(x1, y1, x2 - x1, y2 - y1); }
};

// The overlay is kept between pictures as Y, U and V, with `alpha` as the weights that compose()
// blends by. `dirty` encloses what has been drawn and not yet trimmed away, so that compose() can
// leave the rest of the film alone.
struct bmovl_priv {
    int hidden = 0, opaque = 0;
    std::optional<overlay_pipe> pipe;
    int w = 0, h = 0;
    plane_buffer planes[3], alpha, own_alpha;  // the last as the images gave it
    area dirty;
};

area area_of(const overlay_command& command) {
    const auto& [w, h, x, y, alpha, clear] = command.numbers;
    return {x, y, x + w, y + h};
}

// Weight 0 makes a place vanish when blending. An opaque overlay ignores the weights, so there an
// erased place within `dirty` shows as black: luma 0 with neutral chroma 128.
void erase(bmovl_priv& p, area where) {
    where = where.within(p.w, p.h);
    for (plane_buffer* plane : {&p.planes[0], &p.alpha, &p.own_alpha}) fill_plane(where.of(plane->view()), 0);
    for (const int i : {1, 2}) fill_plane(where.halved().of(p.planes[i].view()), 128);
}

void erase_all(bmovl_priv& p) {
    erase(p, {0, 0, p.w, p.h});
    // Crossed ends are the neutral start for the minima and maxima in draw(): the first image
    // drawn sets all four edges.
    p.dirty = {p.w, p.h, 0, 0};
}

void clear(bmovl_priv& p, const area& gone) {
    erase(p, gone);
    // Moves an edge that lies in the erased stretch to the far end of it. With 10 to 50 dirty,
    // erasing 0 to 30 leaves 30 to 50; erasing 0 to 60 gives 60 to 0, which is empty; erasing 20
    // to 30 changes nothing.
    const auto trim = [](int& first, int& end, int gone_first, int gone_end) {
        if (first >= gone_first && first <= gone_end) first = gone_end;
        if (end >= gone_first && end <= gone_end) end = gone_first;
    };
    area& dirty = p.dirty;
    // Rows may be trimmed only if the erased area spans the full dirty width, and columns only if
    // it spans the full height. Otherwise something drawn would remain beside it, outside the new
    // rectangle.
    if (dirty.x1 >= gone.x1 && dirty.x2 <= gone.x2) trim(dirty.y1, dirty.y2, gone.y1, gone.y2);
    if (dirty.y1 >= gone.y1 && dirty.y2 <= gone.y2) trim(dirty.x1, dirty.x2, gone.x1, gone.x2);
}

// Starts from the images' own alpha each time, so that successive changes don't add up: 200 with
// -250 gives 0, and a later 0 brings back 200.
void derive_alpha(bmovl_priv& p, const area& where, int added) {
    const plane_view to = where.within(p.w, p.h).of(p.alpha.view()),
                     from = where.within(p.w, p.h).of(p.own_alpha.view());
    for (int y = 0; y < to.h; y++)
        for (int x = 0; x < to.w; x++) to.row(y)[x] = clipped(from.row(y)[x] + added);
}

void draw(bmovl_priv& p, const overlay_command& command) {
    const auto& [w, h, left, top, added_alpha, clear_first] = command.numbers;
    // Comes before the test for an empty area, so even an image that lies wholly outside the
    // picture clears the old overlay.
    if (clear_first) erase_all(p);
    const area seen = area_of(command).within(p.w, p.h);
    if (seen.empty()) return;
    p.dirty = {std::min(p.dirty.x1, seen.x1), std::min(p.dirty.y1, seen.y1), std::max(p.dirty.x2, seen.x2),
               std::max(p.dirty.y2, seen.y2)};
    const pixel_layout& layout = *command.layout;
    const plane_view luma = p.planes[0].view(), u = p.planes[1].view(), v = p.planes[2].view(),
                     alpha = p.own_alpha.view();
    for (int y = seen.y1; y < seen.y2; y++) {
        for (int x = seen.x1; x < seen.x2; x++) {
            // Counts from the image's own corner, not from the visible part: with `left` at -10,
            // picture column 0 takes image column 10. `pixels` must hold all `w` x `h` pixels, the
            // hidden ones included.
            const uint8_t* const pixel = &command.pixels[size_t(((y - top) * w + x - left) * layout.bytes)];
            const int red = pixel[layout.red], green = pixel[layout.green], blue = pixel[layout.blue];
            // White gives (879 * 255 >> 10) + 16 = 234. For greys the chroma factors cancel out,
            // or nearly so, and leave 128.
            luma.row(y)[x] = uint8_t(((263 * red + 516 * green + 100 * blue) >> 10) + 16);
            alpha.row(y)[x] = layout.alpha < 0 ? 255 : pixel[layout.alpha];
            // Chroma is taken from the pixel with odd row and odd column alone, without averaging.
            // halved() and the alpha lookup in compose() rely on the same choice.
            if (!(x & y & 1)) continue;
            u.row(y / 2)[x / 2] = uint8_t(((-152 * red - 298 * green + 450 * blue) >> 10) + 128);
            v.row(y / 2)[x / 2] = uint8_t(((450 * red - 376 * green - 73 * blue) >> 10) + 128);
        }
    }
    derive_alpha(p, seen, added_alpha);
}

// False when this picture is to go without the overlay.
bool obey(bmovl_priv& p, const overlay_command& command) {
    const auto is = [&](const char* word) { return command.word.starts_with(word); };
    const auto& [w, h, x, y, alpha, clear_first] = command.numbers;
    if (command.layout) {
        if (!command.pixels.empty()) draw(p, command);
    } else if (is("CLEAR")) {
        mp_msg(MSGT_VFILTER, MSGL_DBG2, "\nDEBUG: CLEAR: %d %d %d %d\n\n", w, h, x, y);
        clear(p, area_of(command));
    } else if (is("ALPHA")) {
        mp_msg(MSGT_VFILTER, MSGL_DBG2, "\nDEBUG: ALPHA: %d %d %d %d %d\n\n", w, h, x, y, alpha);
        // A size of 0 x 0 covers no pixels, so derive_alpha() does nothing then; the command's
        // effect is to go back from opaque to blending.
        if (!w && !h) p.opaque = false;
        derive_alpha(p, area_of(command), alpha);
    } else if (is("OPAQUE")) {
        p.opaque = true;
    } else if (is("SHOW") || is("HIDE")) {
        p.hidden = is("HIDE");
    } else {
        // FLUSH leaves the stored overlay as it is and merely keeps it off this one picture, as an
        // unknown word does.
        if (!is("FLUSH"))
            mp_msg(MSGT_VFILTER, MSGL_WARN, "\nvf_bmovl: Unknown command: '%s'. Ignoring.\n", command.word.c_str());
        return false;
    }
    return true;
}

// Every `Step`th value of `alphas` counts.
template <int Step>
VECTORISED void blend_row(uint8_t* __restrict to, const uint8_t* overlay, const uint8_t* alphas, int count) {
    for (int x = 0; x < count; x++) {
        const uint8_t alpha = alphas[Step * x], over = overlay[x], under = to[x];
        // The weights add up to 255 but the shift divides by 256, so the two ends need their own
        // cases: 255 * 200 >> 8 would give 199 instead of 200. In between, alpha 128 with 200 over
        // 100 gives 149.
        const auto mixed = uint8_t((alpha * over + (255 - alpha) * under) >> 8);
        to[x] = alpha == 0 ? under : alpha == 255 ? over : mixed;
    }
}

void compose(bmovl_priv& p, mp_image_t& out) {
    const plane_view alpha = p.alpha.view();
    for (int i = 0; i < 3; i++) {
        // Cut first and halved afterwards, so that chroma indices stay within the planes even if
        // `dirty` reaches past the picture.
        const area where = i ? p.dirty.within(p.w, p.h).halved() : p.dirty.within(p.w, p.h);
        const plane_view to = where.of(plane_of(out, i)), from = where.of(p.planes[i].view());
        if (p.opaque) copy_plane(to, from);
        for (int y = 0; y < to.h && !p.opaque; y++) {
            // Chroma sample (3, 5) is weighted by the alpha of pixel (7, 11), the one whose colour
            // draw() stored there.
            if (i)
                blend_row<2>(to.row(y), from.row(y), alpha.row(2 * (where.y1 + y) + 1) + 2 * where.x1 + 1, to.w);
            else
                blend_row<1>(to.row(y), from.row(y), alpha.row(where.y1 + y) + where.x1, to.w);
        }
    }
}

int bmovl_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<bmovl_priv>();
    p.w = w, p.h = h;
    try {
        for (plane_buffer* plane : {&p.planes[0], &p.alpha, &p.own_alpha}) plane->resize(w, h);
        for (const int i : {1, 2}) p.planes[i].resize((w + 1) / 2, (h + 1) / 2);
    } catch (const std::bad_alloc&) {
        mp_msg(MSGT_VFILTER, MSGL_ERR, "vf_bmovl: Could not allocate memory for bitmap buffer: %s\n", strerror(ENOMEM));
        return 0;
    }
    // Needs the new size and buffers. A new configuration thus starts with an empty overlay, while
    // `hidden` and `opaque` stay as they were.
    erase_all(p);
    return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
}

int bmovl_put_image(vf_instance_t& vf, mp_image_t& mpi, double) {
    auto& p = vf.priv.get<bmovl_priv>();
    const std::optional<overlay_command> command = p.pipe->next();
    // At most one command is taken per picture, and it is obeyed even while the overlay is hidden,
    // so that drawing can go on unseen. Without a command the stored overlay is shown again.
    const bool shown = (!command || obey(p, *command)) && !p.hidden && !p.dirty.empty();
    if (!shown) return vf_pass_on(vf, mpi, MP_NOPTS_VALUE);
    mp_image_t* const out = vf_output_in_place(vf, mpi);
    if (!out) return 0;
    compose(p, *out);
    return vf_next_put_image(vf, *out, MP_NOPTS_VALUE);
}

int bmovl_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<bmovl_priv>();
    int path_at = 0;
    // %n is reached only after both numbers and both colons, so `path_at` stays 0 for anything
    // shorter. "0:1:/tmp/pipe" gives 4.
    if (args) sscanf(args, "%d:%d:%n", &p.hidden, &p.opaque, &path_at);
    if (!path_at || !args[path_at]) {
        mp_msg(MSGT_VFILTER, MSGL_ERR,
               "vf_bmovl: Bad arguments!\nvf_bmovl: Arguments are 'bool hidden:bool opaque:string fifo'\n");
        return 0;
    }
    const std::string path = args + path_at;
    // The path ends at the first space; without one, find() returns npos and all of it is taken.
    p.pipe.emplace(path.substr(0, path.find(' ')));
    vf.query_format = [](vf_instance_t&, uint32_t fmt) -> int {
        return fmt == IMGFMT_YV12 ? int(VFCAP_CSP_SUPPORTED) : 0;
    };
    vf.config = bmovl_config;
    vf.put_image = bmovl_put_image;
    return 1;
}

}  // namespace

// `extern` is needed because a const object at namespace scope is otherwise visible in its own
// source file only.
extern const vf_info_t vf_info_bmovl = {
    "Read bitmaps from a FIFO and display them in window", "bmovl", "", "", bmovl_open, nullptr};
