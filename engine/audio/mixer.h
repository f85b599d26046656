// Volume and balance of what plays. Engine thread only.
#pragma once
struct af_stream_t;
struct ao_functions_t;

struct mixer_t {
    const ao_functions_t* audio_out = nullptr;
    af_stream_t* afilter = nullptr;
    int volstep = 3;
    bool soft_vol = false;  // the device isn't asked: as the option says, and once the volume filter is there
    bool muted = false;
    float last_l = 0, last_r = 0;
};
extern int soft_vol, volstep;
extern float soft_vol_max;

void mixer_setvolume(mixer_t* mixer, float l, float r);
void mixer_getvolume(mixer_t* mixer, float* l, float* r);
void mixer_getbothvolume(mixer_t* mixer, float* both);
void mixer_incvolume(mixer_t* mixer);
void mixer_decvolume(mixer_t* mixer);
void mixer_mute(mixer_t* mixer);
void mixer_setbalance(mixer_t* mixer, float balance);
void mixer_getbalance(mixer_t* mixer, float* balance);
