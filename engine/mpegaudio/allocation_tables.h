// What the allocation of a subband means in layer II (ISO/IEC 11172-3, tables B.2; ISO/IEC 13818-3, table B.1).
#pragma once
#include <cstdint>

namespace mpegaudio {

struct allocation_run {
    int end;              // the first subband that it doesn't hold for
    int width;            // bits of the allocation
    uint16_t levels[16];  // of the quantiser, by allocation
};

inline constexpr allocation_run high_rates[] = {
    {3, 4, {0, 3, 7, 15, 31, 63, 127, 255, 511, 1023, 2047, 4095, 8191, 16383, 32767, 65535}},
    {11, 4, {0, 3, 5, 7, 9, 15, 31, 63, 127, 255, 511, 1023, 2047, 4095, 8191, 65535}},
    {23, 3, {0, 3, 5, 7, 9, 15, 31, 65535}},
    {30, 2, {0, 3, 5, 65535}}};
inline constexpr allocation_run low_rates[] = {
    {2, 4, {0, 3, 5, 9, 15, 31, 63, 127, 255, 511, 1023, 2047, 4095, 8191, 16383, 32767}},
    {12, 3, {0, 3, 5, 9, 15, 31, 63, 127}}};
inline constexpr allocation_run low_frequencies[] = {
    {4, 4, {0, 3, 5, 7, 9, 15, 31, 63, 127, 255, 511, 1023, 2047, 4095, 8191, 16383}},
    {11, 3, {0, 3, 5, 9, 15, 31, 63, 127}},
    {30, 2, {0, 3, 5, 9}}};

struct allocation_table {
    const allocation_run* runs;
    int limit;  // subbands
};
inline constexpr allocation_table alloc_0{high_rates, 27}, alloc_1{high_rates, 30}, alloc_2{low_rates, 8},
    alloc_3{low_rates, 12}, alloc_4{low_frequencies, 30};

}  // namespace mpegaudio
