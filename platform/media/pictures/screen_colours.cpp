#include "platform/media/pictures/screen_colours.h"

#include <algorithm>
#include <bit>
#include <cmath>

extern "C" {
#include <libavutil/frame.h>
}

namespace {

// Light is 1 where such films have their brightest: at 1000 candela a square metre. White paper has 203.
constexpr double brightest = 1000, paper = 203;

// BT.2100's perceptual quantiser.
double lightOfPq(double code) {
    constexpr double m1 = 2610 / 16384.0, m2 = 2523 / 32.0, c1 = 3424 / 4096.0, c2 = 2413 / 128.0, c3 = 2392 / 128.0;
    const double power = std::pow(code, 1 / m2);
    return std::pow(std::max(power - c1, 0.0) / (c2 - c3 * power), 1 / m1) * 10000 / brightest;
}

// Its hybrid of a gamma and a logarithm, as the camera saw it.
double lightOfHlg(double code) {
    constexpr double a = 0.17883277, b = 0.28466892, c = 0.55991073;
    return code <= 0.5 ? code * code / 3 : (std::exp((code - c) / a) + b) / 12;
}

// A screen that ended at white paper would show the darker part as it is. To have room for what is brighter, it adds
// less and less from a knee on, until the brightest takes all it has.
double gainFor(double light) {
    constexpr double most = brightest / paper, knee = 0.3, rest = 1 - knee, top = (most - knee) / rest;
    const double above = (light * most - knee) / rest;
    return above <= 0 ? most : (knee + rest * above / (1 + above * (1 - 1 / top))) / light;
}

constexpr double screenGamma = 2.4;

// From BT.2020's red, green and blue to those of ordinary screens; the fourth row is its luminance.
constexpr float shares[4][3] = {{1.6605f, -0.5876f, -0.0728f},
                                {-0.1246f, 1.1329f, -0.0083f},
                                {-0.0182f, -0.1006f, 1.1187f},
                                {0.2627f, 0.6780f, 0.0593f}};

constexpr uint32_t bitsOfOne = std::bit_cast<uint32_t>(1.f);
constexpr int mantissaBits = 23;

}  // namespace

template <class Value>
template <class Function>
void ScreenColours::ByLight<Value>::fill(Function valueOf) {
    constexpr int steps = 1 << bitsInOctave;
    for (size_t i = 0; i < values_.size(); ++i) {
        const int place = int(i) - octaves * steps, octave = place >> bitsInOctave;
        values_[i] = Value(valueOf(std::ldexp(1 + double(place - octave * steps) / steps, octave)));
    }
}

template <class Value>
Value ScreenColours::ByLight<Value>::at(float light) const {
    constexpr float least = 1.f / (1 << octaves);
    const uint32_t bits = std::bit_cast<uint32_t>(std::clamp(light, least, 1.f));
    return values_[(bits - (bitsOfOne - (octaves << mantissaBits))) >> (mantissaBits - bitsInOctave)];
}

template <class Value>
std::array<uint32_t, 3> ScreenColours::ByLight<Value>::at(Light light) const {
    using Bits = uint32_t __attribute__((vector_size(16)));
    const Light least = Light{} + 1.f / (1 << octaves), most = Light{} + 1;
    light = light > least ? light : least;
    light = light < most ? light : most;
    const Bits i =
        (std::bit_cast<Bits>(light) - (bitsOfOne - (octaves << mantissaBits))) >> (mantissaBits - bitsInOctave);
    return {values_[i[0]], values_[i[1]], values_[i[2]]};
}

ScreenColours::ScreenColours(Curve curve) : curve_(curve) {
    for (int i = 0; i < 1024; ++i) {
        const double code = std::min(double(i) / white, 1.0);
        const double light = curve == Curve::pq    ? lightOfPq(code)
                             : curve == Curve::hlg ? lightOfHlg(code)
                                                   : std::pow(code, screenGamma);
        for (int row = 0; row < 4; ++row) {
            red_[size_t(i)][row] = float(light) * shares[row][0];
            green_[size_t(i)][row] = float(light) * shares[row][1];
            blue_[size_t(i)][row] = float(light) * shares[row][2];
        }
    }
    system_.fill([](double light) { return std::pow(light, 0.2); });
    gain_.fill([&](double light) { return curve == Curve::ordinary ? 1 : gainFor(light); });
    byte_.fill([](double light) { return std::lround(255 * std::pow(light, 1 / screenGamma)); });
}

const ScreenColours* ScreenColours::of(const AVFrame& frame) {
    if (frame.color_trc == AVCOL_TRC_SMPTE2084) {
        static const ScreenColours pq(Curve::pq);
        return &pq;
    }
    if (frame.color_trc == AVCOL_TRC_ARIB_STD_B67) {
        static const ScreenColours hlg(Curve::hlg);
        return &hlg;
    }
    if (frame.colorspace == AVCOL_SPC_BT2020_NCL || frame.colorspace == AVCOL_SPC_BT2020_CL) {
        static const ScreenColours wide(Curve::ordinary);
        return &wide;
    }
    return nullptr;
}

void ScreenColours::convert(const uint16_t* red, const uint16_t* green, const uint16_t* blue, uint32_t* pixels,
                            int count) const {
    constexpr uint16_t most = 1023;
    for (int i = 0; i < count; ++i) {
        const uint16_t r = std::min(red[i], most), g = std::min(green[i], most), b = std::min(blue[i], most);
        const Light light = red_[r] + green_[g] + blue_[b];
        float strongest = std::max({light[0], light[1], light[2]}), gain = 1;
        if (curve_ == Curve::hlg) strongest *= gain = system_.at(light[3]);
        gain *= gain_.at(strongest);
        const auto shown = byte_.at(light * gain);
        pixels[i] = 0xFF000000u | shown[0] << 16 | shown[1] << 8 | shown[2];
    }
}
