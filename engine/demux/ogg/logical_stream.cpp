/*
 * Makes timed frames of one stream's pages. take_page hands a page to libogg and sends each packet
 * it completes to take_packet, which gives headers to `format` and collects the rest in frames_
 * and lengths_, two lists in step with each other. give_times then fills in times from the page's
 * granule, for which the lengths of the page's packets must be known first. next_granule_ carries
 * the count from page to page, until a gap or a restart empties it.
 */
#include "engine/demux/ogg/logical_stream.h"

#include <algorithm>
#include <climits>
#include <numeric>
#include <utility>

#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"

demux_packet_ptr packet_of(const ogg_frame_t& frame) {
    demux_packet_ptr packet = packet_of(frame.bytes, frame.pts, frame.pos);
    if (!packet) return nullptr;
    if (frame.pts != MP_NOPTS_VALUE && frame.seconds > 0) packet->endpts = frame.pts + frame.seconds;
    packet->flags = frame.is_key ? DP_FLAG_KEY : 0;
    packet->skip_start = frame.skip_start;
    packet->skip_end = frame.skip_end;
    return packet;
}

void queue_ogg_frame(demux_stream_t* ds, const ogg_frame_t& frame) {
    // An OGM packet may be nothing but its header. Its length has counted in the times by then,
    // but nothing is queued for it.
    if (demux_packet_ptr packet = frame.bytes.empty() ? nullptr : packet_of(frame))
        ds_add_packet(ds, std::move(packet));
}

ogg_logical_stream_t::ogg_logical_stream_t(int serial, int index) : index(index) {
    ogg_stream_init(&state_, serial);
}

// Keeps joins_at_ and time_offset_, so that a further song still has its place in time after a
// seek within it.
void ogg_logical_stream_t::restart() {
    ogg_stream_reset(&state_);
    format.restart();
    unfinished_pos_ = -1;
    next_granule_.reset();
}

void ogg_logical_stream_t::begin_link(int serial, double time, bool has_headers) {
    restart();
    ogg_stream_reset_serialno(&state_, serial);
    // Without headers of its own, as when radio is joined in mid-song, the new stream is read by
    // the old format. With them, the next packet makes a new one.
    is_identified_ &= !has_headers;
    joins_at_ = time;
    time_offset_ = 0;
}

void ogg_logical_stream_t::take_header(std::span<const uint8_t> packet) {
    // The first packet names the format and is itself a header, so it goes on to
    // format.take_header as well.
    if (!std::exchange(is_identified_, true)) format = ogg_stream_format(packet, index);
    if (format.mapping != ogg_mapping::unknown) format.take_header(packet);
}

void ogg_logical_stream_t::take_packet(std::span<const uint8_t> packet, int64_t pos) {
    if (packet.empty()) return;
    if (!is_identified_ || format.is_header(packet)) return take_header(packet);
    if (format.mapping == ogg_mapping::unknown || !format.is_complete()) return;
    ogg_frame_t frame{.bytes = packet, .pos = pos, .pts = MP_NOPTS_VALUE, .seconds = 0, .is_key = true};
    if (format.mapping == ogg_mapping::ogm) {
        const ogm_packet parts = split_ogm_packet(packet);
        frame.bytes = parts.payload;
        frame.is_key = parts.is_key || !format.video;
    }
    frames_.push_back(frame);
    // Measured on the whole packet, since an OGM packet states its length in front of the payload.
    lengths_.push_back(format.length_of(packet));
}

const std::vector<ogg_frame_t>& ogg_logical_stream_t::take_page(ogg_found_page& page) {
    frames_.clear();
    lengths_.clear();
    // Bytes of a packet that doesn't end pile up in libogg, so it is given up at a quarter of
    // MAX_PACKET_SIZE.
    if (page.begins_stream() || state_.body_fill > MAX_PACKET_SIZE / 4) restart();
    // Has to follow restart(), which empties the count.
    if (page.begins_stream()) next_granule_ = 0;
    if (ogg_stream_pagein(&state_, &page) < 0) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "Ogg demuxer : got invalid page !!!!!\n");
        return frames_;
    }
    // A packet belongs to the page where it began: begun at 4000 and ended on the page at 8000, it
    // gets 4000. One that spans three pages keeps the first position, as unfinished_pos_ is handed
    // on below.
    int64_t pos = ogg_page_continued(&page) && unfinished_pos_ >= 0 ? unfinished_pos_ : page.pos;
    ogg_packet packet;
    while (const int result = ogg_stream_packetout(&state_, &packet)) {
        if (result > 0) {
            take_packet({packet.packet, size_t(packet.bytes)}, pos);
        } else {
            mp_msg(MSGT_DEMUX, MSGL_WARN, "Ogg : bad packet in stream %d\n", index);
            // What was lost has an unknown length, so counting on would give wrong times. The next
            // page that tells its granule starts the count again.
            next_granule_.reset();
        }
        pos = page.pos;
    }
    unfinished_pos_ = state_.lacing_returned < state_.lacing_fill ? pos : -1;
    if (!frames_.empty() && format.rate > 0) give_times(page);
    return frames_;
}

// A page tells the time of its last packet only: where that ends, or in OGM where it begins. The others are counted
// back from there. The last page may tell less than it holds, and the rest is padding.
void ogg_logical_stream_t::give_times(const ogg_found_page& page) {
    const bool tells_start = format.mapping == ogg_mapping::ogm;
    const double told = page.granule().value_or(-1);
    // In OGM 0 is a real place, that of the first packet. Elsewhere it would mean that nothing has
    // ended yet, and so tells nothing.
    const bool is_told = tells_start ? told >= 0 : told > 0;
    const double all = std::accumulate(lengths_.begin(), lengths_.end(), 0.0);
    // With the count at 10000, two packets of 1024 and 11500 told, the start stays at 10000 and
    // the last 548 samples become skip_end.
    const bool is_padded =
        !tells_start && page.ends_stream() && is_told && next_granule_ && told < *next_granule_ + all;
    // Three packets of 1024 that end at 5120 begin at 2048. In OGM, three of length 1 with 102
    // told begin at 100.
    if (is_told && !is_padded) next_granule_ = told - all + (tells_start ? lengths_.back() : 0);
    if (!next_granule_) return;
    double& granule = *next_granule_;
    // Done once for each link: its first known granule is laid on the end of the song before.
    if (joins_at_ != MP_NOPTS_VALUE) time_offset_ = std::exchange(joins_at_, MP_NOPTS_VALUE) - granule / format.rate;

    const auto time_of = [&](double place) { return (place - format.lead_in) / format.rate + time_offset_; };

    // Without lengths only the last packet has a time.
    const bool is_measured = all > 0 || frames_.size() == 1;
    for (size_t i = is_measured ? 0 : frames_.size() - 1; i < frames_.size(); i++) {
        ogg_frame_t& frame = frames_[i];
        frame.pts = time_of(granule);
        frame.seconds = lengths_[i] / format.rate;
        // A lead-in of 312 takes 312 samples off a first packet of 960. A longer one is spread
        // over several packets.
        if (format.lead_in) frame.skip_start = int(std::clamp(format.lead_in - granule, 0.0, lengths_[i]));
        granule += lengths_[i];
        if (is_padded) frame.skip_end = int(std::clamp(granule - told, 0.0, std::min<double>(lengths_[i], INT_MAX)));
    }
    end_time_ = time_of(is_padded ? told : granule);
}
