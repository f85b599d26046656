// Frames of FLAC. They tell their time but not their size: one ends where the next begins.
#pragma once
#include "engine/demux/byte_window.h"

struct flac_frame {
    int64_t number;  // of the frame, or of its first sample where blocks vary
    bool blocks_vary;
    int samples;
    int samplerate, bits;  // 0: as the stream's header says
    int channels;

    bool sounds_like(const flac_frame& other) const;
    int64_t next_number() const { return number + (blocks_vary ? samples : 1); }
};

std::optional<flac_frame> parse_flac_frame(std::span<const uint8_t> header);
// Offsets count from the window's position, which stays.
std::optional<flac_frame> flac_frame_at(byte_window& window, size_t offset);

struct flac_extent {
    size_t size;
    bool proven;  // by the next frame's number, or by its own checksum
};
flac_extent flac_frame_extent(byte_window& window, size_t offset, const flac_frame& frame);

bool begins_flac_frames(byte_window& window, size_t offset);  // that can be decoded without the stream's header
// Moves on to the first frame before `limit`. One that isn't like `usual` must be proven.
std::optional<flac_frame> find_flac_frame(byte_window& window, const flac_frame& usual, int64_t limit = NO_END);
