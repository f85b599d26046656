/*
 * Shared parts of the colour filters: an output that borrows unchanged planes, a table lookup for
 * the changed ones, and the handling of equalizer requests. A filter calls
 * changed_planes::output() first and then fills each plane it named, usually with apply_lut().
 */
#include "engine/video/filters/colours/equalizer.h"

#include "engine/video/bands.h"

mp_image_t* changed_planes::output(vf_instance_t& vf, const mp_image_t& mpi, std::array<bool, 3> changed) {
    // With nothing to change, no memory is taken and all planes are borrowed.
    if (changed == std::array<bool, 3>{}) return vf_output_export(vf, mpi);
    // The width is rounded up to a multiple of 64: 720 becomes 768.
    own_.width = (mpi.w + 63) & ~63, own_.height = mpi.h;
    if (!mp_image_setfmt(&own_, mpi.imgfmt) || !mp_image_alloc_planes(&own_)) return nullptr;
    mp_image_t* const out = vf_output_export(vf, mpi);
    if (!out) return nullptr;
    for (size_t i = 0; i < changed.size(); i++)
        if (changed[i]) out->planes[i] = own_.planes[i], out->stride[i] = own_.stride[i];
    // Whoever keeps the output keeps both; if the input can't be kept, neither can the output.
    if (mpi.memory)
        out->memory = std::make_shared<std::array<std::shared_ptr<const void>, 2>>(std::array{mpi.memory, own_.memory});
    return out;
}

void apply_lut(plane_view to, plane_view from, const level_map& map) {
    // Each output row depends on its own input row alone, so bands may be cut anywhere.
    for_each_band(to.h, 1, [&](int first, int end) {
        for (int y = first; y < end; y++)
            std::transform(from.row(y), from.row(y) + to.w, to.row(y),
                           [levels = map.data()](uint8_t level) { return levels[level]; });
    });
}

int vf_equalizer_control(vf_instance_t& vf, int request, void* data, std::initializer_list<equalizer_item> items) {
    if (request != VFCTRL_SET_EQUALIZER && request != VFCTRL_GET_EQUALIZER) return vf_next_control(vf, request, data);
    auto& asked = *static_cast<vf_equalizer_t*>(data);
    const auto item = std::ranges::find(items, std::string_view(asked.item), &equalizer_item::name);
    // A setting that this filter doesn't have may belong to one further down the chain.
    if (item == items.end()) return vf_next_control(vf, request, data);
    if (request == VFCTRL_SET_EQUALIZER)
        item->set(asked.value);
    else
        asked.value = item->get();
    return CONTROL_TRUE;
}
