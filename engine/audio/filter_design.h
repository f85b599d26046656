// Designing the filters that sound filters are made of.
#pragma once

enum af_window {
    AF_WINDOW_BOXCAR = 1,
    AF_WINDOW_TRIANG = 2,
    AF_WINDOW_HAMMING = 4,
    AF_WINDOW_HANNING = 8,
    AF_WINDOW_BLACKMAN = 16,
    AF_WINDOW_FLATTOP = 17,
    AF_WINDOW_KAISER = 18,  // its beta is `opt`
    AF_WINDOW_MASK = 0x1F
};
enum af_filter_kind {
    AF_FILTER_LP = 0x10000,
    AF_FILTER_HP = 0x20000,  // odd lengths only
    AF_FILTER_BP = 0x40000,
    AF_FILTER_BS = 0x80000  // odd lengths only
};

float af_filter_fir(unsigned n, const float* w, const float* x);  // the sum of their products

// Fills the n taps of w. fc points to the cut-off, or to both for a band, as parts of half the sample rate. 0, or -1
// when there is no such filter.
int af_filter_design_fir(unsigned n, float* w, const float* fc, unsigned flags, float opt);

// Turns a second-order section a(s)/b(s) into a digital one with a cut-off of fc at the sample rate fs, and multiplies
// its gain into k. `coef` gets four numbers. 0, or -1 when Q isn't within 1 and 1000.
int af_filter_szxform(const float* a, const float* b, float Q, float fc, float fs, float* k, float* coef);

void af_window_boxcar(int n, float* w);
void af_window_triang(int n, float* w);
void af_window_hanning(int n, float* w);
void af_window_hamming(int n, float* w);
void af_window_blackman(int n, float* w);
void af_window_flattop(int n, float* w);
void af_window_kaiser(int n, float* w, float b);
