// Brings decoder and output together: an image format that both can live with, the filters this takes, and the size at
// which the film is shown.
#include <cstring>
#include <string_view>
#include <utility>

#include "engine/base/ffmpeg.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_video.h"
#include "engine/demux/demuxer.h"
#include "engine/video/filters/geometry/scale_formats.h"
#include "engine/video/vf.h"

int flip = -1, fullscreen = 0, vidmode = 0, softzoom = 0;
int vd_use_slices = -1;
float movie_aspect = -1;
int vo_gamma_gamma = 1000, vo_gamma_brightness = 1000, vo_gamma_contrast = 1000, vo_gamma_saturation = 1000,
    vo_gamma_hue = 1000;

namespace {

struct output_format {
    uint32_t fmt;
    uint8_t flags = 0;  // codecs_outflags
    unsigned index;     // in the codec's row; one past its end for a format that the row doesn't list
};

bool takes_any_format(vf_instance_t& vf) {
    vf_instance_t asking;
    asking.next = &vf;
    return best_output(asking, IMGFMT_YV12);
}

// A filter takes nothing when the next one refuses all that it can give. Each such filter, of the user's or one that
// turns the film upright, gets a scaler behind it, the last one first. False when there is none.
bool unblock(vf_instance_t& vf) {
    if (!vf.next) return false;
    const bool changed = unblock(*vf.next);
    if (!(vf.optional || vf.automatic) || vf.next->info == &vf_info_scale || takes_any_format(vf)) return changed;
    vf_instance_t* const scale = vf_open_filter(vf.next, "scale");
    if (!scale) return changed;
    scale->automatic = true;
    vf.next = scale;
    return true;
}

class negotiation {
  public:
    negotiation(sh_video_t& sh, vf_instance_t* head, uint32_t preferred) : sh_(sh), head_(head) {
        const codecs_t& row = *sh.codec;
        for (unsigned i = 0; i < CODECS_MAX_OUTFMT; i++) {
            if (row.outfmt[i] == CODECS_EMPTY) continue;
            formats_.push_back({row.outfmt[i], row.outflags[i], i});
            if (row.outfmt[i] == preferred) preferred = 0;
        }
        // FFmpeg's decoders learn new formats faster than their rows do.
        if (preferred && row.drv == "ffmpeg") formats_.push_back({preferred, 0, CODECS_MAX_OUTFMT});
    }

    // Opens filters in front of the chain until a format fits, at last also inside it. False when none does.
    bool run() {
        bool tried_palette = false;
        vf_instance_t* added_scale = nullptr;
        while (!round(!tried_palette)) {
            if (head_->info != &vf_info_scale && !tried_palette) {
                mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Could not find matching colorspace - retrying with -vf scale...\n");
                if (vf_instance_t* scale = open_in_front("scale")) {
                    added_scale = scale;
                    continue;
                }
            }
            if (palette_possible_ && !tried_palette) {
                mp_msg(MSGT_DECVIDEO, MSGL_V, "vd: Trying -vf palette...\n");
                tried_palette = true;
                if (open_in_front("palette")) continue;
            }
            if (added_scale && head_ == added_scale) {
                head_ = added_scale->next;
                vf_uninit_filter(std::exchange(added_scale, nullptr));
            }
            if (add_encoder() || convert_behind_filters()) continue;
            remove_encoder();
            return false;
        }
        return true;
    }

    vf_instance_t* head() const { return head_; }
    const output_format& chosen() const { return chosen_; }

  private:
    vf_instance_t* open_in_front(const char* name) {
        vf_instance_t* const vf = vf_open_filter(head_, name);
        if (!vf) return nullptr;
        vf->automatic = true;
        return head_ = vf;
    }

    bool decoder_gives(const output_format& format) {
        sh_.outfmtidx = taken_ ? chosen_.index : unsigned(-1);
        uint32_t fmt = format.fmt;
        return mpcodecs_control(sh_, VDCTRL_QUERY_FORMAT, &fmt) != CONTROL_FALSE;
    }

    bool round(bool ask_for_palette) {
        if (mp_msg_test(MSGT_DECVIDEO, MSGL_V)) {
            mp_msg(MSGT_DECVIDEO, MSGL_V, "Trying filter chain:");
            for (vf_instance_t* vf = head_; vf; vf = vf->next) mp_msg(MSGT_DECVIDEO, MSGL_V, " %s", vf->info->name);
            mp_msg(MSGT_DECVIDEO, MSGL_V, "\n");
        }
        taken_ = false;
        for (const output_format& format : formats_) {
            const int answer = head_->query_format(*head_, format.fmt);
            mp_msg(MSGT_CPLAYER, MSGL_DBG2, "vo_debug: query(%s) returned 0x%X (i=%u) \n", vo_format_name(format.fmt),
                   unsigned(answer), format.index);
            if (answer & VFCAP_CSP_SUPPORTED_BY_HW || (answer & VFCAP_CSP_SUPPORTED && !taken_)) {
                if (!decoder_gives(format)) {
                    mp_msg(MSGT_CPLAYER, MSGL_DBG2, "vo_debug: codec query_format(%s) returned FALSE\n",
                           vo_format_name(format.fmt));
                    continue;
                }
                taken_ = true;
                chosen_ = format;
                sh_.vo_flags = answer;
                if (answer & VFCAP_CSP_SUPPORTED_BY_HW) break;
            } else if (!(answer & (VFCAP_CSP_SUPPORTED | VFCAP_CSP_SUPPORTED_BY_HW)) && ask_for_palette &&
                       !palette_possible_ && (format.fmt == IMGFMT_BGR8 || format.fmt == IMGFMT_RGB8)) {
                palette_possible_ = decoder_gives(format);
            }
        }
        return taken_;
    }

    vf_instance_t** link_to_encoder() {
        vf_instance_t** link = &head_;
        while ((*link)->next && (*link)->next->next) link = &(*link)->next;
        return strcmp((*link)->info->name, "lavc") ? nullptr : link;
    }

    // An output that takes only coded MPEG pictures gets them coded.
    bool add_encoder() {
        vf_instance_t* output = head_;
        while (output->next) output = output->next;
        return !link_to_encoder() && output->query_format(*output, IMGFMT_MPEGPES) && vf_add_before_vo(&head_, "lavc");
    }

    void remove_encoder() {
        vf_instance_t** const link = link_to_encoder();
        if (link && (*link)->automatic) vf_uninit_filter(std::exchange(*link, (*link)->next));
    }

    bool convert_behind_filters() { return !std::exchange(converted_, true) && unblock(*head_); }

    sh_video_t& sh_;
    vf_instance_t* head_;
    std::vector<output_format> formats_;
    output_format chosen_{};
    bool taken_ = false, palette_possible_ = false, converted_ = false;
};

bool has_automatic(const vf_instance_t* head, const vf_info_t& info) {
    for (; head; head = head->next)
        if (head->info == &info && head->automatic) return true;
    return false;
}

// A phone that was held upright tells how to turn its film. Half a turn is a mirror here and a flip at the end.
void put_upright(sh_video_t& sh) {
    const vf_info_t& info = sh.rotation == 180 ? vf_info_mirror : vf_info_rotate;
    if (sh.rotation == 0 || has_automatic(sh.vfilter, info)) return;
    const char* const quarter = sh.rotation == 90 ? (sh.mirrored ? "0" : "1") : (sh.mirrored ? "3" : "2");
    vf_instance_t* const vf = vf_open_filter(sh.vfilter, info.name, {{"_oldargs_", quarter}});
    if (!vf) return;
    vf->automatic = true;
    sh.vfilter = vf;
}

int even(int size) {
    return size + size % 2;
}

void display_size(const sh_video_t& sh, int& width, int& height) {
    width = sh.disp_w;
    height = sh.disp_h;
    if (opt_screen_size_x || opt_screen_size_y) {
        const auto wanted = [](int option, int size) {
            if (vidmode) return option;
            if (!option) option = 1;
            return option <= 8 ? option * size : option;
        };
        width = wanted(opt_screen_size_x, sh.disp_w);
        height = wanted(opt_screen_size_y, sh.disp_h);
        return;
    }
    if (screen_size_xy >= 0.001f) {
        if (screen_size_xy <= 8) {
            width = int(float(width) * screen_size_xy);
            height = int(float(height) * screen_size_xy);
        } else {
            width = int(screen_size_xy);
            height = int(screen_size_xy * float(sh.disp_h) / float(sh.disp_w));
        }
    }
    if (sh.aspect <= 0.01f) {
        mp_msg(MSGT_CPLAYER, MSGL_INFO, "Movie-Aspect is undefined - no prescaling applied.\n");
        return;
    }
    mp_msg(MSGT_CPLAYER, MSGL_INFO, "Movie-Aspect is %.2f:1 - prescaling to correct movie aspect.\n",
           double(sh.aspect));
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_VIDEO_ASPECT=%1.4f\n", double(sh.aspect));
    const int wider = even(int(float(height) * sh.aspect));
    if (wider < width || screen_size_xy > 8)
        height = even(int(float(width) / sh.aspect));
    else
        width = wider;
}

}  // namespace

int mpcodecs_config_vo(sh_video_t* sh, int w, int h, uint32_t preferred_format) {
    if (w) sh->disp_w = w;
    if (h) sh->disp_h = h;
    if (sh->disp_w <= 0 || sh->disp_h <= 0) return 0;
    mp_msg(MSGT_DECVIDEO, MSGL_V, "VDec: vo config request - %d x %d (preferred colorspace: %s)\n", sh->disp_w,
           sh->disp_h, vo_format_name(preferred_format));

    vf_instance_t* output = sh->vfilter;
    while (output->next) output = output->next;
    output->film.high_range = sh->color_curve == AVCOL_TRC_SMPTE2084 || sh->color_curve == AVCOL_TRC_ARIB_STD_B67;
    put_upright(*sh);
    negotiation formats(*sh, sh->vfilter, preferred_format);
    const bool agreed = formats.run();
    sh->vfilter = formats.head();
    if (!agreed) {
        // Perhaps for a filter of the user's that wants what nobody can give: then the film goes on without it.
        for (vf_instance_t* vf = sh->vfilter; vf->next; vf = vf->next) vf->refused = !takes_any_format(*vf);
        if (vf_remove_refusing_filter(&sh->vfilter)) return mpcodecs_config_vo(sh, w, h, preferred_format);
        mp_msg(MSGT_CPLAYER, MSGL_WARN,
               "The selected video_out device is incompatible with this codec.\n"
               "Try appending the scale filter to your filter list,\ne.g. -vf spp,scale instead of -vf spp.\n");
        sh->vf_initialized = -1;
        return 0;
    }
    const output_format& chosen = formats.chosen();
    mp_msg(MSGT_CPLAYER, MSGL_V, "VDec: using %s as output csp (no %u)\n", vo_format_name(chosen.fmt), chosen.index);
    sh->outfmtidx = chosen.index;
    sh->outfmt = chosen.fmt;

    bool flipped = flip > 0;
    if (flip < 0) flipped = (chosen.flags & (CODECS_FLAG_FLIP | CODECS_FLAG_NOFLIP)) == CODECS_FLAG_FLIP;
    if (load_of(*sh).is_flipped > 0) flipped = !flipped;
    if (sh->rotation == (sh->mirrored ? 0 : 180)) flipped = !flipped;
    if (sh->vo_flags & VFCAP_FLIPPED) flipped = !flipped;
    if (flipped && !(sh->vo_flags & VFCAP_FLIP) && !has_automatic(sh->vfilter, vf_info_flip))
        vf_add_before_vo(&sh->vfilter, "flip");

    if (movie_aspect > -1)
        sh->aspect = movie_aspect;
    else if (sh->stream_aspect != 0)
        sh->aspect = sh->stream_aspect;
    int d_width, d_height;
    display_size(*sh, d_width, d_height);
    const unsigned flags = (fullscreen ? VOFLAG_FULLSCREEN : 0) | (vidmode ? VOFLAG_MODESWITCHING : 0) |
                           (softzoom ? VOFLAG_SWSCALE : 0) | (flipped ? VOFLAG_FLIPPING : 0);
    mp_msg(MSGT_CPLAYER, MSGL_V, "VO Config (%dx%d->%dx%d,flags=%u,'%s',0x%X)\n", sh->disp_w, sh->disp_h, d_width,
           d_height, flags, "Tovarin", chosen.fmt);

    vf_instance_t& vf = *sh->vfilter;
    vf.w = sh->disp_w;
    vf.h = sh->disp_h;
    if (!vf_config_wrapper(vf, sh->disp_w, sh->disp_h, d_width, d_height, flags, chosen.fmt)) {
        if (vf_remove_refusing_filter(&sh->vfilter)) return mpcodecs_config_vo(sh, w, h, preferred_format);
        mp_msg(MSGT_CPLAYER, MSGL_WARN, "FATAL: Cannot initialize video driver.\n");
        sh->vf_initialized = -1;
        return 0;
    }
    sh->vf_initialized = 1;
    const std::pair<const char*, int> colours[] = {{"gamma", vo_gamma_gamma},
                                                   {"brightness", vo_gamma_brightness},
                                                   {"contrast", vo_gamma_contrast},
                                                   {"saturation", vo_gamma_saturation},
                                                   {"hue", vo_gamma_hue}};
    for (const auto& [item, value] : colours)
        if (value != 1000 && !set_video_colors(sh, item, value))
            mp_msg(MSGT_CPLAYER, MSGL_WARN, "-%s has no effect without the filter %s.\n", item,
                   std::string_view(item) == "hue" ? "hue" : "eq2");
    return 1;
}
