// What MPEG video carries beside its pictures. Readers lie below the subtitles, so the play loop puts these here.
#pragma once
#include <cstdint>
#include <span>

inline void (*take_dvd_captions)(std::span<const uint8_t> behind_cc) = nullptr;
