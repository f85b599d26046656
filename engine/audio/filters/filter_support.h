// Small things that most filters of sound need.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>

#include "engine/audio/af.h"
#include "engine/base/m_option.h"

// All of a reinit for a filter that takes and gives this format; `nch` 0 for as many channels as come.
inline int af_work_in(af_instance_t& af, void* input, int format, int nch = 0) {
    if (!input) return AF_ERROR;
    auto* const in = static_cast<af_data_t*>(input);
    af.data = {.rate = in->rate, .nch = nch ? nch : in->nch, .format = format, .bps = af_fmt2bits(format) / 8};
    return af_test_output(af, in);
}

// Reads "a:b:c" into the variables, in their order. A slip is told, but no reason to be without the filter: what stands
// behind it keeps its value.
inline void af_read_arguments(const af_instance_t& af, const void* text,
                              std::initializer_list<argument_target> targets) {
    read_arguments(af.info->name, static_cast<const char*>(text), targets);
}

// All of a control that sets a value, or with AF_CONTROL_GET reads it.
template <class Value>
int af_set_or_get(unsigned command, void* argument, Value& value) {
    auto& outside = *static_cast<Value*>(argument);
    command& AF_CONTROL_GET ? outside = value : value = outside;
    return AF_OK;
}

template <class Sample>
std::span<Sample> af_samples(const af_data_t* data) {
    return {reinterpret_cast<Sample*>(data->audio), size_t(data->len) / sizeof(Sample)};
}

// Calls `work` with the first sample of each frame.
template <class Sample, class Work>
af_data_t* af_each_frame(af_data_t* data, Work work) {
    const std::span<Sample> samples = af_samples<Sample>(data);
    for (size_t i = 0, nch = size_t(data->nch); i + nch <= samples.size(); i += nch) work(&samples[i]);
    return data;
}

// Makes the block the first `len` bytes of the filter's own buffer.
inline af_data_t* af_give_buffer(af_instance_t& af, af_data_t* data, int len) {
    *data = af.data;
    data->audio = af.buffer.data();
    data->len = len;
    return data;
}

inline int16_t af_to_16_bits(double value) {
    return int16_t(std::fmin(std::fmax(value, -32768.0), 32767.0));
}

// What feeds back on itself dies away into numbers that processors are very slow at.
inline float af_without_tiny(float value) {
    return std::abs(value) < 1e-20f ? 0 : value;
}

// An `open` for a filter with these two operations and a record that begins with its defaults.
template <class Record, auto Control, auto Play>
int af_open_with(af_instance_t& af) {
    af.control = Control;
    af.play = Play;
    af.setup.make<Record>();
    return AF_OK;
}
