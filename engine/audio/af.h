// The audio filter chain. Engine thread only.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/audio/af_format.h"
#include "engine/base/private_data.h"

inline constexpr int AF_NCH = 8;
enum af_result { AF_DETACH = 2, AF_OK = 1, AF_TRUE = 1, AF_FALSE = 0, AF_UNKNOWN = -1, AF_ERROR = -2 };

struct af_data_t {
    uint8_t* audio = nullptr;                    // interleaved
    int len = 0;                                 // bytes
    int rate = 0, nch = 0, format = 0, bps = 0;  // bps: bytes per sample of one channel
};

enum af_control_code : unsigned {
    AF_CONTROL_REINIT = 0x10000100,       // af_data_t*
    AF_CONTROL_POST_CREATE = 0x20000100,  // af_cfg_t*
    AF_CONTROL_PRE_DESTROY = 0x20000200,
    AF_CONTROL_COMMAND_LINE = 0x20000300,       // const char*
    AF_CONTROL_RESAMPLE_RATE = 0x40000100,      // int*
    AF_CONTROL_FORMAT_FMT = 0x40000400,         // int*
    AF_CONTROL_CHANNELS = 0x40000600,           // int*
    AF_CONTROL_CHANNELS_ROUTING = 0x40000800,   // af_control_ext_t*: int[2] (from, to) and the pair's number
    AF_CONTROL_CHANNELS_NR = 0x40000900,        // int*: pairs
    AF_CONTROL_CHANNELS_ROUTER = 0x40000A00,    // int*: the pairs count
    AF_CONTROL_VOLUME_ON_OFF = 0x40000B00,      // int[AF_NCH]
    AF_CONTROL_VOLUME_SOFTCLIP = 0x40000C00,    // int*
    AF_CONTROL_VOLUME_LEVEL = 0x40000D00,       // float[AF_NCH], dB
    AF_CONTROL_VOLUME_PROBE = 0x40000E00,       // float[AF_NCH], dB: power now; can only be read
    AF_CONTROL_VOLUME_PROBE_MAX = 0x40000F00,   // float[AF_NCH], dB: the most so far; can only be read
    AF_CONTROL_COMP_ON_OFF = 0x40001000,        // int[AF_NCH]
    AF_CONTROL_COMP_THRESH = 0x40001100,        // float[AF_NCH], dB
    AF_CONTROL_COMP_ATTACK = 0x40001200,        // float[AF_NCH], ms
    AF_CONTROL_COMP_RELEASE = 0x40001300,       // float[AF_NCH], ms
    AF_CONTROL_COMP_RATIO = 0x40001400,         // float[AF_NCH]
    AF_CONTROL_GATE_ON_OFF = 0x40001500,        // int[AF_NCH]
    AF_CONTROL_GATE_THRESH = 0x40001600,        // float[AF_NCH], dB
    AF_CONTROL_GATE_ATTACK = 0x40001700,        // float[AF_NCH], ms
    AF_CONTROL_GATE_RELEASE = 0x40001800,       // float[AF_NCH], ms
    AF_CONTROL_GATE_RANGE = 0x40001900,         // float[AF_NCH], dB
    AF_CONTROL_PAN_LEVEL = 0x40001A00,          // af_control_ext_t*
    AF_CONTROL_PAN_NOUT = 0x40001B00,           // int*
    AF_CONTROL_PAN_BALANCE = 0x40001C00,        // float*
    AF_CONTROL_EQUALIZER_GAIN = 0x40001D00,     // af_control_ext_t*: float[10], dB
    AF_CONTROL_DELAY_LEN = 0x40001E00,          // float[AF_NCH], ms
    AF_CONTROL_SUB_CH = 0x40001F00,             // int*
    AF_CONTROL_SUB_FC = 0x40002000,             // float*, Hz
    AF_CONTROL_EXPORT_SZ = 0x40003000,          // int*, samples
    AF_CONTROL_ES_MUL = 0x40003100,             // float*
    AF_CONTROL_CENTER_CH = 0x40003200,          // int*
    AF_CONTROL_SS_FREQ = 0x40003300,            // float*, Hz
    AF_CONTROL_SS_DECAY = 0x40003400,           // float*
    AF_CONTROL_PLAYBACK_SPEED = 0x40003500,     // float*
    AF_CONTROL_SCALETEMPO_AMOUNT = 0x40003600,  // float*
    AF_CONTROL_GET = 0x1                        // added to a code that sets
};
struct af_control_ext_t {
    void* arg;
    int ch;
};

struct af_instance_t;
enum af_info_flags { AF_FLAGS_REENTRANT = 0, AF_FLAGS_NOT_REENTRANT = 1 };
struct af_info_t {
    const char *info, *name, *author, *comment;
    int flags;
    int (*open)(af_instance_t& af);
};
extern const af_info_t* const af_filter_list[];  // ended by null

struct af_instance_t {
    const af_info_t* info = nullptr;
    int (*control)(af_instance_t& af, unsigned command, void* argument) = nullptr;
    af_data_t* (*play)(af_instance_t& af, af_data_t* data) = nullptr;
    private_data setup;
    af_data_t data;               // what it puts out
    std::vector<uint8_t> buffer;  // behind data.audio
    bool idle = false;            // has nothing to do, but may not leave the chain: blocks go past it
    af_instance_t *next = nullptr, *prev = nullptr;
    double delay = 0;  // bytes of input held back
    double mul = 1;    // output length / input length
    unsigned id = 0;   // never given twice
};

enum af_force {
    AF_FORCE_MODE = 3,  // 0 and 1 insert converters, 2 only fast ones, 3 none
    AF_FORCE_FLOAT = 4  // decoders and filters that can work with floats do
};
struct af_cfg_t {
    int force = 1;                  // af_force
    std::vector<std::string> list;  // filters that every chain begins with
};
extern af_cfg_t af_cfg;

struct af_stream_t {
    af_instance_t *first = nullptr, *last = nullptr;
    af_data_t input, output;
    af_cfg_t cfg;
    std::string downmix;       // text of the filter that mixes surround sound for fewer loudspeakers, when there is one
    unsigned downmix_id = 0;   // that filter
    unsigned last_mix_id = 0;  // likewise at the end, where the device has fewer
};

int af_init(af_stream_t* s);
int af_reinit(af_stream_t* s, af_instance_t* af);
void af_uninit(af_stream_t* s);
af_instance_t* af_add(af_stream_t* s, const std::string& text);
void af_remove(af_stream_t* s, af_instance_t* af);
af_instance_t* af_get(af_stream_t* s, const std::string& name);
af_instance_t* af_control_any_rev(af_stream_t* s, unsigned command, void* argument);
af_data_t* af_play(af_stream_t* s, af_data_t* data);
double af_calc_filter_multiplier(af_stream_t* s);
double af_calc_delay(af_stream_t* s);
void af_help();
void af_fix_parameters(af_data_t* data);

// For filters.
int af_lencalc(double mul, const af_data_t* data);
int af_resize_local_buffer(af_instance_t& af, const af_data_t* data);  // makes `buffer` fit what comes of `data`
int af_test_output(af_instance_t& af, af_data_t* out);
int af_from_dB(int n, const float* in, float* out, float k, float mn, float mx);
int af_to_dB(int n, const float* in, float* out, float k);
int af_from_ms(int n, const float* in, int* out, int rate, float mn, float mx);
int af_to_ms(int n, const int* in, float* out, int rate);
float af_softclip(float a);

extern int audio_output_channels;  // that the user asks for
