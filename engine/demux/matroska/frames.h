// From the bytes of a block to what decoders take.
#pragma once
#include "engine/demux/matroska/block_walker.h"

namespace mkv {

// The frames of a laced block; none when they don't fit it.
std::vector<std::span<const uint8_t>> split_laces(lacing kind, std::span<const uint8_t> data);

// Matroska leaves out most of the headers of WavPack. Null when the frame is damaged.
demux_packet_ptr restore_wavpack(const demux_packet_t& frame, uint16_t version);
// WebM puts a line for the name and one for the settings before the text of a cue.
demux_packet_ptr webvtt_text(const demux_packet_t& frame);

}  // namespace mkv
