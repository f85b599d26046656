/*
 * Looks for a header byte by byte and accepts it by its context, since sound data can look like a
 * header. A result with size 0 asks for more bytes, with the junk before them already counted.
 */
#include "engine/mpegaudio/frame_search.h"

#include <algorithm>

namespace mpegaudio {
namespace {

constexpr size_t header_size = 4;

bool are_alike(const mp3_header& one, const mp3_header& other) {
    return one.layer == other.layer && one.samplerate == other.samplerate;
}

}  // namespace

found_frame find_frame(std::span<const uint8_t> bytes, const std::optional<mp3_header>& previous, bool at_end) {
    size_t start = 0;
    for (; start + header_size <= bytes.size(); start++) {
        mp3_header header, next;
        const int length = bytes[start] == 0xFF ? mp_get_mp3_header(&bytes[start], &header) : -1;
        if (length <= 0) continue;
        const size_t size = size_t(length), left = bytes.size() - start;
        if (start == 0 && previous && are_alike(header, *previous)) {
            if (size > left && !at_end) break;
            return {start, std::min(size, left), header};
        }
        if (size == left) return {start, size, header};
        if (size + header_size > left) {
            // The next header isn't there yet, so the search waits at this one. At the end of the
            // stream the candidate is given up instead.
            if (!at_end) break;
        } else if (mp_get_mp3_header(&bytes[start + size], &next) > 0 && are_alike(header, next)) {
            return {start, size, header};
        }
    }
    // Up to three last bytes aren't junk, as a header may begin in them.
    return {.junk = start};
}

bool is_free_format(std::span<const uint8_t> bytes) {
    if (bytes.size() < header_size || bytes[2] >> 4) return false;
    // The upper four bits hold the bit rate index. Index 1 stands in for 0 so that the other
    // fields can be checked.
    const uint8_t with_rate[header_size] = {bytes[0], bytes[1], uint8_t(bytes[2] | 0x10), bytes[3]};
    return mp_get_mp3_header(with_rate, nullptr) > 0;
}

}  // namespace mpegaudio
