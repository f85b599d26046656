// Where sound leaves the engine. Engine thread only.
#pragma once
#include <string>
#include <vector>

struct ao_info_t {
    const char *name, *short_name, *author, *comment;
};
enum ao_control_code { AOCONTROL_GET_VOLUME = 4, AOCONTROL_SET_VOLUME = 5 };

struct ao_functions_t {
    const ao_info_t* info;
    int (*control)(int command, void* argument);
    int (*init)(int rate, int channels, int format, int flags);
    void (*uninit)(int immed);
    void (*reset)();
    int (*get_space)();
    int (*play)(const void* data, int len, int flags);
    float (*get_delay)();
    void (*pause)();
    void (*resume)();
};
extern const ao_functions_t* const audio_out_drivers[];  // ended by null

struct ao_data_t {
    int samplerate, channels, format, bps, outburst, buffersize, pts;
};
extern ao_data_t ao_data;
extern std::string ao_subdevice;
extern std::vector<std::string> audio_driver_list;

const ao_functions_t* init_best_audio_out(const std::vector<std::string>& list, int rate, int channels, int format,
                                          int flags);
void list_audio_out();
