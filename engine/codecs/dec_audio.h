// From audio packets to samples behind the filter chain. Engine thread only.
#pragma once
#include <string>
#include <vector>

#include "engine/codecs/dec_video.h"
#include "engine/demux/stheader.h"

enum ad_control { ADCTRL_RESYNC_STREAM = 1, ADCTRL_SKIP_FRAME = 2, ADCTRL_QUERY_FORMAT = 3 /* int* */ };

struct ad_functions_t {
    const mp_codec_info_t* info;
    int (*preinit)(sh_audio_t& sh);
    int (*init)(sh_audio_t& sh);
    int (*control)(sh_audio_t& sh, int command, void* argument);
    int (*decode_audio)(sh_audio_t& sh, uint8_t* buffer, int minlen, int maxlen);
};
extern const ad_functions_t* const mpcodecs_ad_drivers[];  // ended by null

extern std::vector<std::string> audio_codec_list, audio_driver_families;
extern int heard_channel;
extern float drc_level;

int init_best_audio_codec(sh_audio_t* sh, const std::vector<std::string>& codecs,
                          const std::vector<std::string>& families);
int init_audio_filters(sh_audio_t* sh, int in_rate, int* out_rate, int* out_channels, int* out_format);
void uninit_audio(sh_audio_t* sh);
int mp_decode_audio(sh_audio_t* sh, int minlen);  // 0 enough, -1 end or error, -2 the format changed
inline constexpr int remembered_sound = 2;        // seconds, at least
// Takes the last seconds of decoded sound back from behind the filters, so that they go through them again. False, and
// nothing happens, when that isn't remembered any more.
bool rewind_audio(sh_audio_t* sh, double seconds);
// Is sound of this format still coded, for a receiver to decode? It goes through the filters in whole frames, which
// can't be cut.
bool is_passed_through(int format);
void resync_audio_stream(sh_audio_t* sh);
void skip_audio_frame(sh_audio_t* sh);
void afm_help();
// Cuts the encoder's padding, as the packets taken have told it, off what a driver has just decoded; the bytes that are
// left. Drivers needn't care, if they take a packet only when its samples are due and give its last ones in one call.
int trim_padding(sh_audio_t& sh, uint8_t* samples, int length);

// For drivers.
inline constexpr int highest_sample_rate = 10'000'000;  // more is damage
// Believes the container about channels and sample rate. False when it says nothing, or what can't be.
bool take_container_format(sh_audio_t& sh);
// The speakers of surround sound as a WAVE header names them, which is a mask of FFmpeg's too. 0 when it doesn't.
uint32_t speakers_of(const sh_audio_t& sh);
// True when a sample with this time comes so late that silence is due first. The driver then returns what it has; it's
// called again when the silence is over.
bool audio_gap(sh_audio_t& sh, double pts);
void note_audio_time(sh_audio_t& sh, double pts);  // of the next sample that the driver gives, when it's known
// Drivers that take bytes as they come call this before they read: it takes the next packet when the last is used up,
// and notes its time. False when there is a gap.
bool begin_audio_packet(sh_audio_t& sh);
