/*
 * Turns one frame into interleaved 16-bit stereo. The decoder of its layer fills slots of subband
 * samples, which a synthesis filter for each channel turns into sound. Layer III first joins the
 * body to the bit reservoir in `main_data_`. Reservoir, overlap and filters carry over between
 * calls, so frames must come in stream order.
 */
#include "engine/mpegaudio/decoder.h"

#include "engine/mpegaudio/layer12.h"
#include "engine/mpegaudio/stereo.h"

namespace mpegaudio {
namespace {

// `main_data_begin` has nine bits at most and so reaches back no more than 511 bytes.
constexpr size_t reservoir_size = 512;

// `bits` is a copy, so the caller's position doesn't move.
void read_granule(const mp3_header& header, frame_bits bits, granule_info_t (&channels)[2], scale_factors (&factors)[2],
                  spectrum (&spectra)[2]) {
    for (int channel = 0; channel < header.channels; channel++) {
        granule_info_t& info = channels[channel];
        const size_t end = bits.position + size_t(info.part2_3_length);
        if (header.low_rate) {
            III_get_scale_factors_lsf(bits, info, channel == 1 && has_intensity(header), factors[channel]);
        } else {
            III_get_scale_factors_1(bits, info, factors[channel]);
        }
        III_dequantize_sample(bits, std::min(end, bits.size()), info, factors[channel], has_mid_side(header),
                              spectra[channel]);
        // The next channel starts where the side information says, however many bits were really
        // used here.
        bits.position = end;
    }
    undo_joint_stereo(header, channels[1], factors[1], spectra[0], spectra[1]);
}

}  // namespace

void decoder::do_layer3(const mp3_header& header, std::span<const uint8_t> body, subband_samples& out) {
    frame_bits side_bits(body.data(), body.size());
    layer3_side_info_t info;
    const bool valid = III_read_side_info(header, side_bits, info);

    // Must come before `start` is worked out, which counts back from the end of the old data.
    if (main_data_.size() > reservoir_size) main_data_.erase(main_data_.begin(), main_data_.end() - reservoir_size);
    long start = (long(main_data_.size()) - info.main_data_begin) * 8;  // negative: in frames that weren't seen
    const auto fresh = body.subspan(std::min(body.size(), size_t(header.side_info_size())));
    // Kept even when the side information is invalid, since later frames may reach back into these
    // bytes.
    main_data_.insert(main_data_.end(), fresh.begin(), fresh.end());
    if (!valid) return;
    const size_t size = main_data_.size();
    main_data_.resize(size + frame_bits::padding);

    frame_bits bits(main_data_.data(), size);
    // Lives across the granules, because the second may reuse scale factors of the first.
    scale_factors factors[2] = {};
    for (int granule = 0; granule < header.samples_per_frame / granule_lines; granule++) {
        auto& channels = info.granules[granule];
        spectrum spectra[2];
        bits.position = size_t(start);
        // A granule that begins too early isn't read, but `start` still moves on: from -1000, a
        // first granule of 1200 bits puts the second at 200, where it can be read.
        if (start >= 0) read_granule(header, bits, channels, factors, spectra);
        for (int channel = 0; channel < header.channels; channel++) {
            transform_granule(channels[channel], spectra[channel], overlap_[channel],
                              out[channel] + granule * subband_lines);
            start += channels[channel].part2_3_length;
        }
    }
    // Takes the padding off again, so that the next body joins on without a gap.
    main_data_.resize(size);
}

void decoder::decode(const mp3_header& header, std::span<const uint8_t> frame, heard_channels heard, int16_t* samples) {
    // Four bytes of header, and two of checksum if there is one.
    const auto body = frame.subspan(std::min<size_t>(frame.size(), header.has_crc ? 6 : 4));
    body_.assign(body.begin(), body.end());
    body_.resize(body.size() + frame_bits::padding);

    // The zeros are needed: decode_layer2 skips silent subbands without writing to them.
    alignas(32) subband_samples slots = {};
    if (header.layer == 3) {
        do_layer3(header, {body_.data(), body.size()}, slots);
    } else {
        (header.layer == 1 ? decode_layer1 : decode_layer2)(header, {body_.data(), body.size()}, slots);
    }

    const int count = header.samples_per_frame;
    int16_t planes[2][most_slots * subbands];
    for (int channel = 0; channel < header.channels; channel++)
        synthesise(filters_[channel], slots[channel], count / subbands, planes[channel]);
    const bool stereo = header.channels == 2;
    // Mono uses plane 0 twice. For stereo, `left` gives planes 0 and 0, `right` 1 and 1, and
    // `both` 0 and 1.
    const int16_t* left = planes[stereo && heard == heard_channels::right];
    const int16_t* right = planes[stereo && heard != heard_channels::left];
    for (int i = 0; i < count; i++) {
        samples[2 * i] = left[i];
        samples[2 * i + 1] = right[i];
    }
}

}  // namespace mpegaudio
