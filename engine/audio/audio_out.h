// Where sound leaves the engine. Engine thread only.
#pragma once
#include <string>
#include <vector>

struct ao_info_t {
    const char *name, *short_name, *author, *comment;
};
enum ao_control_code {
    AOCONTROL_GET_VOLUME = 4,
    AOCONTROL_SET_VOLUME = 5,
    AOCONTROL_GET_QUEUED = 6,  // float*: seconds that reset() would still drop
    AOCONTROL_SET_LEAD = 7     // float*: seconds that it takes, if these are more than usual and it has room for them
};
enum ao_play_flags { AOPLAY_FINAL_CHUNK = 1 };  // no more follows: take also what isn't a whole `outburst`

struct ao_functions_t {
    const ao_info_t* info;
    int (*control)(int command, void* argument);
    int (*init)(int rate, int channels, int format, int flags);
    void (*uninit)(int immed);  // 0: let the end be heard first
    void (*reset)();
    int (*get_space)();
    int (*play)(const void* data, int len, int flags);  // bytes taken
    float (*get_delay)();                               // seconds until the last byte taken has been heard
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
