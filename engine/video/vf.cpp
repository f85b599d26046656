/*
 * Builds and runs the chain of video filters, a list linked through `next` that ends in the
 * output. A filter is opened with its successor already there; configuration then runs down the
 * chain, adding converters where neighbours don't agree. Pictures take the same path through
 * put_image, while queued extra ones are fetched from the head. A filter that refuses its
 * configuration is marked, so that it can be taken out afterwards.
 */
#include "engine/video/vf.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filter_pictures.h"
#include "engine/video/longest_side.h"

std::vector<vf_setting_t> vf_settings;
int opt_screen_size_x, opt_screen_size_y;
float screen_size_xy;

namespace {

constexpr std::string_view text_argument = "_oldargs_";

// Null when `vf` is the head itself. With a null `vf`, this finds the last filter.
vf_instance_t* filter_before(vf_instance_t* head, const vf_instance_t* vf) {
    while (head && head->next != vf) head = head->next;
    return head;
}

// The queued call goes first, since it may need the pictures that are about to be dropped.
void forget_pictures(vf_instance_t& vf) {
    vf.continue_buffered_image = nullptr;
    if (vf.forget_pictures) vf.forget_pictures(vf);
}

}  // namespace

vf_instance_t* vf_open_plugin(const vf_info_t* const* list, vf_instance_t* next, const char* name,
                              const vf_args_t& args) {
    while (*list && strcmp((*list)->name, name)) list++;
    if (!*list) {
        mp_msg(MSGT_VFILTER, MSGL_ERR, "Couldn't find video filter '%s'.\n", name);
        return nullptr;
    }
    auto vf = std::make_unique<vf_instance_t>();
    vf->info = *list;
    vf->next = next;
    if (next) vf->film = next->film;
    // By default calls are handed on to the next filter. vf_open may replace these, so they must
    // be set before it runs.
    vf->config = vf_next_config;
    vf->control = vf_next_control;
    vf->query_format = vf_default_query_format;
    vf->put_image = vf_next_put_image;

    const char* text = nullptr;
    if (vf->info->opts) {
        vf->priv.adopt(m_struct_alloc(*vf->info->opts));
        // A filter with described options gets them field by field and never sees the plain text;
        // one without gets just the text.
        for (const auto& [field, value] : args)
            if (field != text_argument) m_struct_set(*vf->info->opts, &vf->priv.get<char>(), field, value);
    } else if (!args.empty() && args[0].first == text_argument) {
        // Points into `args`, so a filter that needs the text later must copy it.
        text = args[0].second.c_str();
    }
    // On failure the instance is freed without a call to its uninit.
    if (vf->info->vf_open(*vf, text) > 0) return vf.release();
    mp_msg(MSGT_VFILTER, MSGL_ERR, "Couldn't open video filter '%s'.\n", name);
    return nullptr;
}

vf_instance_t* vf_open_filter(vf_instance_t* next, const char* name, const vf_args_t& args) {
    std::string line = name;
    if (!args.empty() && args[0].first == text_argument)
        line += "=" + args[0].second;
    else
        for (const auto& [field, value] : args) line += " " + field + "=" + value;
    mp_msg(MSGT_VFILTER, MSGL_INFO, "Opening video filter: [%s]\n", line.c_str());
    return vf_open_plugin(filter_list, next, name, args);
}

// Goes backwards because each filter needs its successor: settings a, b before output o become a,
// b, o. One that can't be opened is skipped. Returns the new head.
vf_instance_t* append_filters(vf_instance_t* last) {
    for (auto setting = vf_settings.rbegin(); setting != vf_settings.rend(); ++setting)
        if (vf_instance_t* vf = vf_open_filter(last, setting->name.c_str(), setting->args)) {
            vf->optional = true;
            last = vf;
        }
    return last;
}

// Puts the filter between the output and what comes before it. When the output stands alone there
// is nothing before it, and the head itself changes. If opening fails, the chain stays as it was.
vf_instance_t* vf_add_before_vo(vf_instance_t** head, const char* name, const vf_args_t& args) {
    vf_instance_t* const last = filter_before(*head, nullptr);
    vf_instance_t* const previous = filter_before(*head, last);
    vf_instance_t* const vf = vf_open_filter(last, name, args);
    if (!vf) return nullptr;
    vf->automatic = true;
    (previous ? previous->next : *head) = vf;
    return vf;
}

int vf_next_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    // A side may exceed the limit if the input was already that large, so a filter isn't blamed
    // for the size of the film.
    const auto outgrows = [](int side, int of_input) { return side > std::max(of_input, longest_side); };
    if (outgrows(width, vf.w) || outgrows(height, vf.h)) return vf_refuse(vf, "Its pictures would be too large.");

    int answer = vf.next->query_format(*vf.next, fmt);
    if (!answer) {
        // The next filter is a scaler already, so another one isn't tried.
        if (vf.next->info == &vf_info_scale) return 0;
        vf_instance_t* const scale = vf_open_filter(vf.next, "scale");
        if (!scale) return 0;
        vf.next = scale;
        answer = scale->query_format(*scale, fmt);
        if (!answer) {
            mp_msg(MSGT_VFILTER, MSGL_ERR, "Cannot find matching colorspace, even by inserting 'scale' :(\n");
            return 0;
        }
    }
    mp_msg(MSGT_VFILTER, MSGL_V, "REQ: flags=0x%X  req=0x%X  \n", unsigned(answer), vf.reqs);
    // True when this filter needs strides and the next one doesn't accept them; "expand" then goes
    // in between.
    if (vf.reqs & ~unsigned(answer) & VFCAP_ACCEPT_STRIDE) {
        vf_instance_t* const expand = vf_open_filter(vf.next, "expand");
        if (!expand) return 0;
        vf.next = expand;
    }
    // Must be set before the call: vf_next_config compares with these as the input size, and
    // vf_get_image falls back on them.
    vf.next->w = width;
    vf.next->h = height;
    return vf_config_wrapper(*vf.next, width, height, d_width, d_height, flags, fmt);
}

int vf_config_wrapper(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags,
                      uint32_t fmt) {
    // A filter with constant capabilities can't be configured again. The same size and format
    // count as success, anything else is refused.
    if (vf.caps & VFCAP_CONSTANT && vf.fmt.configured) {
        if (width == vf.fmt.orig_w && height == vf.fmt.orig_h && fmt == vf.fmt.orig_fmt) return 1;
        mp_msg(MSGT_VFILTER, MSGL_ERR,
               "\nNew video file has different resolution or colorspace than the previous one.\n");
        return 0;
    }
    // What was kept or queued belongs to the old configuration.
    if (vf.fmt.configured) forget_pictures(vf);
    vf.fmt = {true, width, height, fmt};
    const int result = vf.config(vf, width, height, d_width, d_height, flags, fmt);
    vf.fmt.configured = result;
    // Read and cleared by vf_remove_refusing_filter.
    vf.refused = !result;
    return result;
}

int vf_next_query_format(vf_instance_t& vf, uint32_t fmt) {
    const int answer = vf.next->query_format(*vf.next, fmt);
    // A refusal must stay 0; adding the capabilities would make it look like consent.
    return answer ? answer | int(vf.caps) : 0;
}

int vf_default_query_format(vf_instance_t& vf, uint32_t fmt) {
    return fmt == IMGFMT_MPEGPES ? 0 : vf_next_query_format(vf, fmt);
}

int vf_next_control(vf_instance_t& vf, int request, void* data) {
    return vf.next->control(*vf.next, request, data);
}

// Notes the colours of the incoming picture, from which vf_next_put_image completes what the
// filter passes on.
int vf_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    vf.color_range = mpi.color_range;
    vf.color_space = mpi.color_space;
    vf.color_curve = mpi.color_curve;
    return vf.put_image(vf, mpi, pts);
}

int vf_next_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    // Gives back the use counted by vf_get_image. Below zero it is set to 0, since the search for
    // a free numbered slot looks for exactly that.
    if (--mpi.usage_count < 0) {
        mp_msg(MSGT_VFILTER, MSGL_V, "Bad mp_image usage count %i in vf_%s (type %i)\n", mpi.usage_count, vf.info->name,
               mpi.type);
        mpi.usage_count = 0;
    }
    if (mpi.color_range == AVCOL_RANGE_UNSPECIFIED) mpi.color_range = vf.color_range;
    if (mpi.color_space == AVCOL_SPC_UNSPECIFIED) mpi.color_space = vf.color_space;
    if (mpi.color_curve == AVCOL_TRC_UNSPECIFIED) mpi.color_curve = vf.color_curve;
    return vf_put_image(*vf.next, mpi, pts);
}

// Hands the slice on if the next filter takes slices; otherwise copies it into the stored picture,
// at most three planes of it.
void vf_next_draw_slice(vf_instance_t& vf, uint8_t** src, int* stride, int w, int h, int x, int y) {
    if (vf.next->draw_slice) {
        vf.next->draw_slice(*vf.next, src, stride, w, h, x, y);
        return;
    }
    if (!vf.dmpi) {
        mp_msg(MSGT_VFILTER, MSGL_ERR, "draw_slice: dmpi not stored by vf_%s\n", vf.info->name);
        return;
    }
    const mp_image_t& to = *vf.dmpi;
    for (int i = 0; i < std::min(to.planes_with_samples(), 3); i++)
        vf_copy_rows(to.at(i, x, y), src[i], to.row_bytes(i, w), to.rows(i, h), to.stride[i], stride[i]);
}

void vf_copy_rows(uint8_t* to, const uint8_t* from, int bytes, int rows, int to_stride, int from_stride) {
    for (; rows > 0; rows--, to += to_stride, from += from_stride) memcpy(to, from, size_t(bytes));
}

void vf_queue_frame(vf_instance_t& vf, int (*next)(vf_instance_t& vf)) {
    vf.continue_buffered_image = next;
}

// The filter nearest the output goes first, as what an earlier one sends would pass through it
// while it still has a picture waiting. A result of 0 means that nothing came out, and the search
// starts again.
int vf_output_queued_frame(vf_instance_t& head) {
    while (true) {
        vf_instance_t* last = nullptr;
        for (vf_instance_t* vf = &head; vf; vf = vf->next)
            if (vf->continue_buffered_image) last = vf;
        if (!last) return 0;
        // Cleared before the call, so that the function can queue itself again.
        const int result = std::exchange(last->continue_buffered_image, nullptr)(*last);
        if (result > 0) {
            head.control(head, VFCTRL_DRAW_OSD, nullptr);
            head.control(head, VFCTRL_DRAW_EOSD, nullptr);
        }
        if (result) return result;
    }
}

// The overlays have to be drawn before the flip shows the page.
void vf_extra_flip(vf_instance_t& vf) {
    vf_next_control(vf, VFCTRL_DRAW_OSD, nullptr);
    vf_next_control(vf, VFCTRL_DRAW_EOSD, nullptr);
    vf_next_control(vf, VFCTRL_FLIP_PAGE, nullptr);
}

void vf_forget_pictures(vf_instance_t* head) {
    for (; head; head = head->next) forget_pictures(*head);
}

// Clears the marks along the way, so an old refusal isn't counted next time. `link` is the pointer
// that leads to the filter, which lets the head be removed like the others. False when nobody
// refused or the last to do so isn't optional.
bool vf_remove_refusing_filter(vf_instance_t** head) {
    vf_instance_t** link = nullptr;  // to the last that failed: those before it only passed its answer on
    for (vf_instance_t** place = head; *place; place = &(*place)->next)
        if (std::exchange((*place)->refused, false)) link = place;
    if (!link || !(*link)->optional) return false;
    mp_msg(MSGT_VFILTER, MSGL_ERR, "Video filter '%s' can't work on this film, and is left out.\n",
           (*link)->info->name);
    vf_uninit_filter(std::exchange(*link, (*link)->next));
    return true;
}

// Tries the chain as it is, then with a scaler in front. `preferred` matters only for the scaler.
// If that finds no format either, the scaler is closed again and the head stays.
uint32_t vf_match_csp(vf_instance_t** head, const uint32_t* list, uint32_t preferred) {
    if (const uint32_t best = vf_first_accepted(**head, list)) return best;
    if ((*head)->info == &vf_info_scale) return 0;
    vf_instance_t* const scale = vf_open_filter(*head, "scale");
    if (!scale) return 0;
    const uint32_t best =
        preferred && scale->query_format(*scale, preferred) ? preferred : vf_first_accepted(*scale, list);
    if (best)
        *head = scale;
    else
        vf_uninit_filter(scale);
    return best;
}

// Doesn't unlink the filter; the caller must have taken it out of the chain.
void vf_uninit_filter(vf_instance_t* vf) {
    if (vf->uninit) vf->uninit(*vf);
    delete vf;
}

void vf_uninit_filter_chain(vf_instance_t* head) {
    while (head) vf_uninit_filter(std::exchange(head, head->next));
}
