#include "engine/audio/reorder_ch.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "engine/base/mp_msg.h"

namespace {

// A code tells the layout, whether there is a low-frequency channel (0x80), and the number of channels.
constexpr int layouts = 5;
constexpr int channel_layout_mapping_5ch[layouts] = {0x6D05, 0x6F05, 0x6C05, 0x6C05, 0x6E05};
constexpr int channel_layout_mapping_6ch[layouts] = {0x7186, 0x7386, 0x7086, 0x7086, 0x7286};
constexpr int channel_layout_mapping_8ch[layouts] = {0x7888, 0x7A88, 0x7788, 0x7788, 0x7988};

struct permutation {
    int from, to;
    uint8_t source[8];  // which channel of the old order each place of the new one takes
};
constexpr permutation permutations[] = {
    {0x6C05, 0x6D05, {0, 1, 3, 4, 2}},          {0x6C05, 0x6E05, {0, 2, 1, 3, 4}},
    {0x6C05, 0x6F05, {2, 0, 1, 3, 4}},          {0x6D05, 0x6C05, {0, 1, 4, 2, 3}},
    {0x6D05, 0x6E05, {0, 4, 1, 2, 3}},          {0x6D05, 0x6F05, {4, 0, 1, 2, 3}},
    {0x6E05, 0x6C05, {0, 2, 1, 3, 4}},          {0x6E05, 0x6D05, {0, 2, 3, 4, 1}},
    {0x6E05, 0x6F05, {1, 0, 2, 3, 4}},          {0x6F05, 0x6C05, {1, 2, 0, 3, 4}},
    {0x6F05, 0x6D05, {1, 2, 3, 4, 0}},          {0x6F05, 0x6E05, {1, 0, 2, 3, 4}},
    {0x7086, 0x7186, {0, 1, 4, 5, 2, 3}},       {0x7086, 0x7286, {0, 2, 1, 4, 5, 3}},
    {0x7086, 0x7386, {2, 0, 1, 4, 5, 3}},       {0x7186, 0x7086, {0, 1, 4, 5, 2, 3}},
    {0x7186, 0x7286, {0, 4, 1, 2, 3, 5}},       {0x7186, 0x7386, {4, 0, 1, 2, 3, 5}},
    {0x7186, 0x7486, {5, 0, 4, 1, 2, 3}},       {0x7286, 0x7086, {0, 2, 1, 5, 3, 4}},
    {0x7286, 0x7186, {0, 2, 3, 4, 1, 5}},       {0x7286, 0x7386, {1, 0, 2, 3, 4, 5}},
    {0x7386, 0x7086, {1, 2, 0, 5, 3, 4}},       {0x7386, 0x7186, {1, 2, 3, 4, 0, 5}},
    {0x7386, 0x7286, {1, 0, 2, 3, 4, 5}},       {0x7486, 0x7186, {1, 3, 4, 5, 2, 0}},
    {0x7586, 0x7186, {1, 2, 4, 5, 0, 3}},       {0x7788, 0x7888, {0, 1, 4, 5, 2, 3, 6, 7}},
    {0x7888, 0x7788, {0, 1, 4, 5, 2, 3, 6, 7}}, {0x7888, 0x7A88, {4, 0, 1, 2, 3, 6, 7, 5}},
    {0x7988, 0x7888, {0, 2, 3, 4, 1, 5, 6, 7}}, {0x7B88, 0x7888, {1, 2, 4, 5, 0, 3, 6, 7}},
};

template <int Size>
void permute(uint8_t* frame, const uint8_t* source, int channels, int frames) {
    uint8_t old[8 * Size];
    for (; frames > 0; frames--, frame += channels * Size) {
        memcpy(old, frame, size_t(channels) * Size);
        for (int k = 0; k < channels; k++) memcpy(frame + k * Size, old + source[k] * Size, Size);
    }
}

}  // namespace

void reorder_channel_nch(void* buffer, int from, int to, int channels, int samples, int sample_size) {
    const int* codes = channels == 5   ? channel_layout_mapping_5ch
                       : channels == 6 ? channel_layout_mapping_6ch
                       : channels == 8 ? channel_layout_mapping_8ch
                                       : nullptr;
    if (from == to || !codes || from < 0 || from >= layouts || to < 0 || to >= layouts) return;
    reorder_channel(buffer, codes[from], codes[to], samples, sample_size);
}

void reorder_channel(void* buffer, int from_code, int to_code, int samples, int sample_size) {
    if (from_code == to_code) return;
    if ((from_code & 0xFF) != (to_code & 0xFF)) {
        mp_msg(MSGT_GLOBAL, MSGL_WARN, "[reorder_channel] different channel count between current and target: %x, %x\n",
               from_code, to_code);
        return;
    }
    const permutation* known =
        std::find_if(std::begin(permutations), std::end(permutations),
                     [&](const permutation& p) { return p.from == from_code && p.to == to_code; });
    if (known == std::end(permutations)) {
        mp_msg(MSGT_GLOBAL, MSGL_WARN, "[reorder_channel] unsupported from %x to %x, %d * %d\n", from_code, to_code,
               samples, sample_size);
        return;
    }
    auto* bytes = static_cast<uint8_t*>(buffer);
    const int channels = from_code & 0x7F, frames = samples / channels;
    switch (sample_size) {
        case 1:
            return permute<1>(bytes, known->source, channels, frames);
        case 2:
            return permute<2>(bytes, known->source, channels, frames);
        case 3:
            return permute<3>(bytes, known->source, channels, frames);
        case 4:
            return permute<4>(bytes, known->source, channels, frames);
        case 8:
            return permute<8>(bytes, known->source, channels, frames);
        default:
            mp_msg(MSGT_GLOBAL, MSGL_WARN,
                   "[reorder_ch] Unsupported sample size: %d, please report this error on the Tovarin mailing list.\n",
                   sample_size);
    }
}
