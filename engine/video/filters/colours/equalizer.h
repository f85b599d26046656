// What the filters have in common that change brightness and colours.
#pragma once
#include <array>
#include <string_view>

#include "engine/video/filters/plane_filters.h"

// Makes an output that has new memory for the planes that change, and shares the others with the input.
class changed_planes {
  public:
    // The caller fills the planes that it names. Null when there is no picture.
    mp_image_t* output(vf_instance_t& vf, const mp_image_t& mpi, std::array<bool, 3> changed);

  private:
    mp_image_t own_;
};

using level_map = std::array<uint8_t, 256>;
void apply_lut(plane_view to, plane_view from, const level_map& map);

// A setting that the player reads and changes, on a scale from -100 to 100.
struct equalizer_item {
    std::string_view name;
    std::function<int()> get;
    std::function<void(int value)> set;
};
// All of a filter's `control`.
int vf_equalizer_control(vf_instance_t& vf, int request, void* data, std::initializer_list<equalizer_item> items);
