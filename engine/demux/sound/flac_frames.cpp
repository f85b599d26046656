/*
 * Recognizes FLAC frames by their headers and works out where they end. `parse_flac_frame` decodes
 * a header and tests its checksum, but compressed data can hold such bytes by chance. So
 * `flac_frame_extent` looks for a fitting frame behind it, or for a checksum that holds over the
 * whole frame, and `find_flac_frame` relies on this for frames unlike the usual one. Only
 * `find_flac_frame` moves the window; the others peek.
 */
#include "engine/demux/sound/flac_frames.h"

extern "C" {
#include <libavutil/crc.h>
}

#include <bit>
#include <cstring>

#include "engine/base/abort_flag.h"

namespace {

constexpr size_t LONGEST_HEADER = 16;
constexpr int samplerates[] = {0, 88200, 176400, 192000, 8000, 16000, 22050, 24000, 32000, 44100, 48000, 96000};
// The -1 marks a code that `parse_flac_frame` refuses, while 0 leaves the answer to the stream's
// header.
constexpr int sample_bits[] = {0, 8, 12, -1, 16, 20, 24, 32};

// The bytes include the stored checksum at their end, which brings the sum to zero when nothing is
// damaged.
bool sums_to_zero(AVCRCId kind, std::span<const uint8_t> bytes) {
    return !av_crc(av_crc_get_table(kind), 0, bytes.data(), bytes.size());
}

// Coded like a character of UTF-8; -1 when it isn't.
int64_t read_number(byte_reader& bytes) {
    const uint8_t first = bytes.u8();
    const int length = std::countl_one(first);
    if (length == 1 || length == 8) return -1;
    // The leading ones of the first byte tell the length, and the shift binds before the `&`. For
    // C4 80 the length is 2, the first byte gives 4, and the second makes it 4 << 6 | 0 = 256.
    int64_t number = first & 0x7F >> length;
    for (int i = 1; i < length; i++) {
        const uint8_t next = bytes.u8();
        if (next >> 6 != 2) return -1;
        number = number << 6 | (next & 0x3F);
    }
    return number;
}

int read_samples(byte_reader& bytes, int code) {
    // Codes 6 and 7 put the size less one in one or two bytes behind the number. The others are
    // computed: code 5 gives 144 << 5 = 4608, code 12 gives 4096.
    if (code == 6 || code == 7) return int(bytes.be(size_t(code - 5))) + 1;
    return code == 1 ? 192 : code < 6 ? 144 << code : 1 << code;
}

int read_samplerate(byte_reader& bytes, int code) {
    if (code < 12) return samplerates[code];
    return code == 12 ? bytes.u8() * 1000 : bytes.be16() * (code == 14 ? 10 : 1);
}

// The next offset at which a header may begin, or where the bytes at hand end.
size_t next_mark(std::span<const uint8_t> bytes, size_t offset) {
    while (const void* found = memchr(bytes.data() + offset, 0xFF, bytes.size() - offset)) {
        offset = size_t(static_cast<const uint8_t*>(found) - bytes.data());
        // A 0xFF at the very end counts as a possible mark, because its second byte isn't at hand
        // yet.
        if (offset + 1 == bytes.size() || (bytes[offset + 1] & 0xFE) == 0xF8) return offset;
        offset++;
    }
    return bytes.size();
}

}  // namespace

bool flac_frame::sounds_like(const flac_frame& other) const {
    return samplerate == other.samplerate && bits == other.bits && channels == other.channels &&
           blocks_vary == other.blocks_vary;
}

std::optional<flac_frame> flac_frame_at(byte_window& window, size_t offset) {
    byte_reader all(window.peek(offset + LONGEST_HEADER));
    all.skip(offset);
    return parse_flac_frame(all.rest());
}

std::optional<flac_frame> parse_flac_frame(std::span<const uint8_t> header) {
    byte_reader bytes(header);
    const int mark = bytes.be16(), timing = bytes.u8(), layout = bytes.u8();
    const int size_code = timing >> 4, rate_code = timing & 15, channel_code = layout >> 4;
    if ((mark & 0xFFFE) != 0xFFF8 || !size_code || rate_code == 15 || channel_code > 10 || layout & 1) return {};
    // The fields are initialized in the order written, which is the order of the bytes in the
    // header: number, samples, rate. The reader depends on it.
    const flac_frame frame{.number = read_number(bytes),
                           .blocks_vary = bool(mark & 1),
                           .samples = read_samples(bytes, size_code),
                           .samplerate = read_samplerate(bytes, rate_code),
                           .bits = sample_bits[layout >> 1 & 7],
                           .channels = channel_code < 8 ? channel_code + 1 : 2};
    // This is the header's checksum; stepping over it makes `position()` include it in the sum
    // below.
    bytes.skip(1);
    if (bytes.failed() || frame.number < 0 || frame.bits < 0) return {};
    if (!sums_to_zero(AV_CRC_8_ATM, header.first(bytes.position()))) return {};
    return frame;
}

flac_extent flac_frame_extent(byte_window& window, size_t offset, const flac_frame& frame) {
    constexpr int NEAR = 16;  // frames that damage may have taken
    const size_t uncompressed = size_t(frame.samples) * size_t(frame.channels) * 5 + 64;
    const size_t largest = 4 * uncompressed + (64 << 10);  // poor encoders make frames grow
    const auto is_whole = [&](size_t end) {
        return sums_to_zero(AV_CRC_16_ANSI, window.peek(end).subspan(offset, end - offset));
    };
    size_t end = offset + 1;
    int checked = 0;
    // When no mark is left in the bytes at hand, `end` moves to where they stop and the next round
    // peeks further. At the end of the data the frame takes all that remains, proven only by its
    // checksum.
    while (end - offset < largest) {
        const auto bytes = window.peek(end + 1);
        if (bytes.size() <= end) return {bytes.size() - offset, is_whole(bytes.size())};
        end = next_mark(bytes, end);
        if (end == bytes.size()) continue;
        if (const auto next = flac_frame_at(window, end)) {
            const int64_t ahead = next->number - frame.next_number();
            const bool alike = next->sounds_like(frame);
            // After fixed frame 7, a like frame numbered 8 has `ahead` 0 and proves the end at
            // once. Other candidates need the checksum, which runs over the whole frame and is
            // therefore tried 16 times at most. A like frame numbered 10 that fails it ends the
            // search unproven, as frames between are probably lost.
            if ((alike && !ahead) || (checked++ < NEAR && is_whole(end))) return {end - offset, true};
            const bool near = ahead > 0 && ahead <= NEAR * (frame.next_number() - frame.number);
            if (alike && (near || end - offset > uncompressed)) break;
        }
        end++;
    }
    return {end - offset, false};
}

bool begins_flac_frames(byte_window& window, size_t offset) {
    const auto frame = flac_frame_at(window, offset);
    return frame && frame->samplerate && frame->bits && flac_frame_extent(window, offset, *frame).proven;
}

std::optional<flac_frame> find_flac_frame(byte_window& window, const flac_frame& usual, int64_t limit) {
    while (window.tell() < limit && may_wait()) {
        if (const auto frame = flac_frame_at(window, 0)) {
            // A frame with the usual format and block size is taken without the costly search for
            // its end.
            const bool as_usual = frame->sounds_like(usual) && frame->samples == usual.samples;
            if (as_usual || flac_frame_extent(window, 0, *frame).proven) return frame;
        }
        const auto bytes = window.peek(1);
        if (bytes.empty()) break;
        window.skip(int64_t(next_mark(bytes, 1)));
    }
    return {};
}
