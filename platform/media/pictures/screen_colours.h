#pragma once

#include <array>
#include <cstdint>

struct AVFrame;

// How an ordinary screen shows films in high dynamic range, or with more colours than it has. Highlights keep their
// shades, and what lies below them its brightness.
class ScreenColours {
  public:
    static constexpr int white = 4 * 255;  // of 10 bits, as FFmpeg's scaler makes them of any film

    // Null for frames that go to the screen as they are. The first call for each kind takes a moment. Any thread.
    static const ScreenColours* of(const AVFrame& frame);

    // Into pixels of QImage::Format_RGB32.
    void convert(const uint16_t* red, const uint16_t* green, const uint16_t* blue, uint32_t* pixels, int count) const;

  private:
    enum class Curve { ordinary, pq, hlg };
    explicit ScreenColours(Curve curve);

    using Light = float __attribute__((vector_size(16)));  // red, green and blue of the screen, and what the eye sees

    // Values for light from almost nothing to 1, evenly by its logarithm.
    template <class Value>
    class ByLight {
      public:
        template <class Function>
        void fill(Function valueOf);
        Value at(float light) const;
        std::array<uint32_t, 3> at(Light light) const;

      private:
        static constexpr int octaves = 24, bitsInOctave = 9;
        std::array<Value, (octaves << bitsInOctave) + 1> values_;
    };

    const Curve curve_;
    std::array<Light, 1024> red_, green_, blue_;
    ByLight<float> system_;  // by what the eye sees: how much brighter than the camera's light a screen has to be
    ByLight<float> gain_;    // by the brightest of the three
    ByLight<uint8_t> byte_;
};
