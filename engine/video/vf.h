// The video filter chain: each filter configures and feeds the next; the last one is the output. Engine thread only.
#pragma once
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "engine/base/m_option.h"
#include "engine/base/private_data.h"
#include "engine/video/mp_image.h"

struct load_record_t;
extern load_record_t default_load;

enum vfcap : unsigned {
    VFCAP_CSP_SUPPORTED = 0x1,
    VFCAP_CSP_SUPPORTED_BY_HW = 0x2,
    VFCAP_OSD = 0x4,
    VFCAP_SWSCALE = 0x40,
    VFCAP_FLIP = 0x80,
    VFCAP_FLIPPED = 0x200,
    VFCAP_ACCEPT_STRIDE = 0x400,
    VFCAP_POSTPROC = 0x800,
    VFCAP_CONSTANT = 0x1000,
    VFCAP_EOSD = 0x2000,
    VFCAP_EOSD_UNSCALED = 0x4000,
    VOCAP_NOSLICES = 0x8000
};
enum vfctrl {
    VFCTRL_QUERY_MAX_PP_LEVEL = 4,
    VFCTRL_SET_PP_LEVEL = 5,   // int*
    VFCTRL_SET_EQUALIZER = 6,  // vf_equalizer_t*
    VFCTRL_DRAW_OSD = 7,
    VFCTRL_GET_EQUALIZER = 8,     // vf_equalizer_t*
    VFCTRL_CHANGE_RECTANGLE = 9,  // int[2]
    VFCTRL_FLIP_PAGE = 10,
    VFCTRL_DUPLICATE_FRAME = 11,
    VFCTRL_SKIP_NEXT_FRAME = 12,
    VFCTRL_SCREENSHOT = 14,  // int*, or null: 0 for one picture, else a series begins or ends
    VFCTRL_INIT_EOSD = 15,
    VFCTRL_DRAW_EOSD = 16,
    VFCTRL_GET_PTS = 17,          // double*
    VFCTRL_SET_DEINTERLACE = 18,  // int*
    VFCTRL_GET_DEINTERLACE = 19   // int*
};
inline constexpr int CONTROL_OK = 1, CONTROL_TRUE = 1, CONTROL_FALSE = 0, CONTROL_UNKNOWN = -1;
struct vf_equalizer_t {
    const char* item;
    int value;
};
enum vf_config_flags { VOFLAG_FULLSCREEN = 1, VOFLAG_MODESWITCHING = 2, VOFLAG_SWSCALE = 4, VOFLAG_FLIPPING = 8 };

// Arguments: name/value pairs, or the one pair {"_oldargs_", text}.
using vf_args_t = std::vector<std::pair<std::string, std::string>>;

struct vo_functions_t;
struct vf_instance_t;
struct vf_info_t {
    const char *info, *name, *author, *comment;
    int (*vf_open)(vf_instance_t& vf, const char* args);  // greater than 0 on success
    const m_struct_t* opts;  // describes the settings record in `priv`; null when there is none
};
extern const vf_info_t vf_info_scale, vf_info_rotate, vf_info_mirror, vf_info_flip;  // the chain inserts them by itself
extern const vf_info_t vf_info_vo;                                                   // its end
extern const vf_info_t* const filter_list[];                                         // ended by null

// The film that a chain works for.
struct vf_film_t {
    const load_record_t* load = &default_load;
    bool correct_pts = false;  // pictures come with good times of their own
    bool high_range = false;   // its pictures need all their bits until their colours are those of the screen
};

// One filter of a chain, made by vf_open_filter() with operations that hand everything on to the next filter.
struct vf_instance_t {
    const vf_info_t* info = nullptr;
    int (*config)(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t outfmt);
    int (*control)(vf_instance_t& vf, int request, void* data);
    int (*query_format)(vf_instance_t& vf, uint32_t fmt);  // vfcap bits; 0 when refused
    void (*get_image)(vf_instance_t& vf, mp_image_t& mpi) = nullptr;
    int (*put_image)(vf_instance_t& vf, mp_image_t& mpi, double pts);  // 1 when a picture reached the output
    void (*start_slice)(vf_instance_t& vf, mp_image_t& mpi) = nullptr;
    void (*draw_slice)(vf_instance_t& vf, uint8_t** src, int* stride, int w, int h, int x, int y) = nullptr;
    void (*uninit)(vf_instance_t& vf) = nullptr;
    int (*continue_buffered_image)(vf_instance_t& vf) = nullptr;
    // Drops the pictures and times that it holds back: after a seek, and before each `config` but the first.
    void (*forget_pictures)(vf_instance_t& vf) = nullptr;
    unsigned caps = VFCAP_ACCEPT_STRIDE, reqs = 0;
    int w = 0, h = 0;
    bool automatic = false;                                 // put in by the engine, not by the user
    bool optional = false;                                  // the user's: the film can do without
    bool refused = false;                                   // its last `config` failed
    int color_range = 0, color_space = 2, color_curve = 2;  // of the last picture that it was given
    struct {
        std::unique_ptr<mp_image_t> static_pics[2], temp_pic, export_pic, numbered_pics[50];
        int static_index = 0;
    } imgctx;
    struct {
        bool configured = false;
        int orig_w = 0, orig_h = 0;
        uint32_t orig_fmt = 0;
    } fmt;
    vf_instance_t* next = nullptr;
    vf_film_t film;
    mp_image_t* dmpi = nullptr;
    private_data priv;
};

struct vf_setting_t {
    std::string name;
    vf_args_t args;
};
extern std::vector<vf_setting_t> vf_settings;  // the user's filters
// The size that the user wants pictures shown at; 0 when not given.
extern int opt_screen_size_x, opt_screen_size_y;
extern float screen_size_xy;

// A chain is built from its end: the output, then each filter in front of what is there. The head owns nothing; free
// all with vf_uninit_filter_chain(). Filters that fail to open give null, after a message.
vf_instance_t* vf_open_output(const vo_functions_t& vo, const vf_film_t& film = {});
vf_instance_t* vf_open_plugin(const vf_info_t* const* list, vf_instance_t* next, const char* name,
                              const vf_args_t& args);
vf_instance_t* vf_open_filter(vf_instance_t* next, const char* name, const vf_args_t& args = {});
vf_instance_t* append_filters(vf_instance_t* last);
vf_instance_t* vf_add_before_vo(vf_instance_t** head, const char* name, const vf_args_t& args = {});
int vf_next_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt);
int vf_config_wrapper(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags,
                      uint32_t fmt);
int vf_next_query_format(vf_instance_t& vf, uint32_t fmt);
int vf_default_query_format(vf_instance_t& vf, uint32_t fmt);
int vf_next_control(vf_instance_t& vf, int request, void* data);
// Gives a chain a picture. 1 when any reached the output; the caller flips the page for the last of them. Filters that
// lag behind also answer 1 for their first picture: only the count tells for sure.
int vf_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts);
int64_t vf_pictures_output(vf_instance_t& head);
// May be called several times for one picture, or not at all. A picture that doesn't name its colours has those of the
// filter's input; those with MP_NOPTS_VALUE get evenly spaced times from the player.
int vf_next_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts);
void vf_next_draw_slice(vf_instance_t& vf, uint8_t** src, int* stride, int w, int h, int x, int y);
// A picture from the pools of `vf`, or of the first filter from there on that touches pictures. `type` is a pool, with
// the number of a numbered picture in its high half; -1 for `w` or `h` means the size of `vf`. Null when there is none.
mp_image_t* vf_get_image(vf_instance_t* vf, uint32_t outfmt, int type, unsigned flags, int w, int h);
// Has `next` called before the next picture is decoded; until then, the filter's input stays valid.
void vf_queue_frame(vf_instance_t& vf, int (*next)(vf_instance_t& vf));
int vf_output_queued_frame(vf_instance_t& head);
void vf_extra_flip(vf_instance_t& vf);
void vf_forget_pictures(vf_instance_t* head);  // after a seek
// After a failed configuration: takes out the filter that refused. False when it isn't one of the user's.
bool vf_remove_refusing_filter(vf_instance_t** head);
uint32_t vf_match_csp(vf_instance_t** head, const uint32_t* list, uint32_t preferred);
void vf_copy_rows(uint8_t* to, const uint8_t* from, int bytes, int rows, int to_stride, int from_stride);
void vf_mpi_clear(mp_image_t& mpi, int x0, int y0, int w, int h);
void vf_clone_mpi_attributes(mp_image_t& dst, const mp_image_t& src);
void vf_uninit_filter(vf_instance_t* vf);
void vf_uninit_filter_chain(vf_instance_t* head);
