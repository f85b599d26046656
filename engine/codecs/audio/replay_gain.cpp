/*
 * Collects gain and peak from comments passed one at a time, then turns them into a factor for the
 * samples.
 */
#include "engine/codecs/audio/replay_gain.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "engine/base/text.h"

namespace {

void read_vorbis_comment(const char* comment, const char* keyword, float& out) {
    if (!starts_ignoring_case(comment, keyword)) return;
    const char* number = comment + strlen(keyword);
    // std::from_chars() accepts neither spaces nor a plus sign. It stops at a unit such as " dB",
    // and without a number `value` stays NAN and `out` is kept.
    number += strspn(number, " +");
    float value = NAN;
    std::from_chars(number, number + strlen(number), value);
    if (std::isfinite(value)) out = value;
}

}  // namespace

void replay_gain::read(const char* comment) {
    for (const char* keyword : {"replaygain_album_gain=", "rg_audiophile="})
        read_vorbis_comment(comment, keyword, gain);
    // Zero means not yet known. An album value overwrites a track value, whichever comes first.
    if (gain == 0)
        for (const char* keyword : {"replaygain_track_gain=", "rg_radio="}) read_vorbis_comment(comment, keyword, gain);
    read_vorbis_comment(comment, "replaygain_album_peak=", peak);
    if (peak == 0)
        for (const char* keyword : {"replaygain_track_peak=", "rg_peak="}) read_vorbis_comment(comment, keyword, peak);
}

float replay_gain::scale() const {
    const float wanted = std::pow(10.f, gain / 20);
    // At 6 dB `wanted` is about 2; with a peak of 0.8 the product is 1.6, so the result is 1 / 0.8
    // = 1.25. An unknown peak of 0 never reaches the division.
    return std::min(wanted * peak > 1 ? 1 / peak : wanted, 15.f);
}
