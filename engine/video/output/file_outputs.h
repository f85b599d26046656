// What the outputs that write pictures to files have in common.
#pragma once
#include <string>

#include "engine/base/output_file.h"
#include "engine/video/plane_view.h"
#include "engine/video/video_out.h"

// The table of a driver that takes whole pictures through `control`, and has no use for the other operations.
constexpr vo_functions_t picture_writer(
    const vo_info_t* info, decltype(vo_functions_t::preinit) preinit, decltype(vo_functions_t::config) config,
    decltype(vo_functions_t::control) control, void (*uninit)() = [] {}) {
    return {.info = info,
            .preinit = preinit,
            .config = config,
            .control = control,
            .draw_frame = [](uint8_t**) { return -1; },
            .draw_slice = [](uint8_t**, int*, int, int, int, int) { return -1; },
            .draw_osd = [] {},
            .flip_page = [] {},
            .check_events = [] {},
            .uninit = uninit};
}

// Makes the folder if need be. False, after messages in the driver's name, when nothing can be written there.
bool prepare_output_folder(const char* driver, const std::string& path, bool verbose);
// Says why the file that `errno` is about wasn't made.
void tell_file_not_made(const char* driver);

std::string eight_digits(int number);
void append_rows(std::string& bytes, plane_view plane);
// U or V of a 4:2:0 picture, without the half samples of an odd size.
plane_view whole_chroma(const mp_image_t& mpi, int plane);
