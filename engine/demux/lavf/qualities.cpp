#include "engine/demux/lavf/qualities.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <optional>
#include <utility>

#include "engine/base/text.h"

namespace {

using attributes = std::map<std::string, std::string, std::less<>>;

// "BANDWIDTH=2000000,AUDIO="main",..."; XML has blanks between them.
attributes parse_attributes(std::string_view text) {
    attributes result;
    while (true) {
        text.remove_prefix(std::min(text.find_first_not_of(", \t\r\n"), text.size()));
        const size_t equals = text.find('=');
        if (equals == text.npos) return result;
        const std::string name(trimmed(text.substr(0, equals)));
        text.remove_prefix(equals + 1);
        const bool quoted = text.starts_with('"') || text.starts_with('\'');
        const size_t end = std::min(quoted ? text.find(text.front(), 1) : text.find_first_of(", \t\r\n"), text.size());
        result[name] = text.substr(quoted, end - quoted);
        text.remove_prefix(std::min(end + quoted, text.size()));
    }
}

std::string value(const attributes& all, std::string_view name) {
    const auto found = all.find(name);
    return found == all.end() ? "" : found->second;
}

std::string megabits(int64_t rate) {
    char text[32];
    std::snprintf(text, sizeof text, "%.1f Mbit/s", double(rate) * 8 / 1e6);
    return text;
}

// HLS: a line that describes one, and then its address.

constexpr std::string_view stream_tag = "#EXT-X-STREAM-INF:", media_tag = "#EXT-X-MEDIA:";

std::vector<std::string_view> lines_of(std::string_view text) {
    std::vector<std::string_view> lines;
    while (!text.empty()) {
        const size_t end = std::min(text.find_first_of("\r\n"), text.size());
        if (end) lines.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

// Sound and subtitles in streams of their own belong to some qualities, and not to others.
bool is_media_of(std::string_view line, const attributes& quality) {
    const attributes media = parse_attributes(line.substr(media_tag.size()));
    return value(media, "GROUP-ID") == value(quality, value(media, "TYPE"));
}

std::vector<film_quality> read_hls(std::string_view text) {
    const std::vector<std::string_view> lines = lines_of(text);
    std::vector<film_quality> qualities;
    for (size_t i = 0; i + 1 < lines.size(); i++) {
        if (!lines[i].starts_with(stream_tag)) continue;
        const attributes traits = parse_attributes(lines[i].substr(stream_tag.size()));
        film_quality quality;
        std::sscanf(value(traits, "RESOLUTION").c_str(), "%dx%d", &quality.width, &quality.height);
        quality.rate = std::atoll(value(traits, "BANDWIDTH").c_str()) / 8;
        for (size_t k = 0; k < lines.size(); k++) {
            const std::string_view line = lines[k];
            const bool other = line.starts_with(stream_tag) || line.starts_with("#EXT-X-I-FRAME-STREAM-INF:");
            if (other && k != i) {
                k += line.starts_with(stream_tag);  // its address, too
                continue;
            }
            if (line.starts_with(media_tag) && !is_media_of(line, traits)) continue;
            quality.list.append(line) += '\n';
        }
        qualities.push_back(std::move(quality));
    }
    return qualities;
}

constexpr std::string_view duration_tag = "#EXTINF:", number_tag = "#EXT-X-MEDIA-SEQUENCE:",
                           range_tag = "#EXT-X-BYTERANGE:";

// DASH: elements "Representation", in sets of which each is a track.

struct representation {
    size_t start, end;  // in the text
    int set, width, height;
    int64_t rate;
    bool is_video;
};

std::vector<representation> representations_of(std::string_view text) {
    std::vector<representation> found;
    attributes set;
    int sets = 0;
    for (size_t at = 0; (at = text.find('<', at)) != text.npos; at++) {
        const std::string_view tag = text.substr(at, std::min(text.find('>', at), text.size()) - at);
        const bool is_set = tag.starts_with("<AdaptationSet");
        if (!is_set && !tag.starts_with("<Representation")) continue;
        attributes traits = parse_attributes(tag.substr(std::min(tag.find_first_of(" \t\r\n"), tag.size())));
        if (is_set) {
            set = std::move(traits);
            sets++;
            continue;
        }
        constexpr std::string_view closing = "</Representation>";
        const size_t close = text.find(closing, at);
        if (!tag.ends_with('/') && close == text.npos) return found;
        traits.insert(set.begin(), set.end());
        const auto number = [&](std::string_view name) { return std::atoll(value(traits, name).c_str()); };
        const bool is_video = value(traits, "mimeType").starts_with("video") || value(traits, "contentType") == "video";
        found.push_back({at, tag.ends_with('/') ? at + tag.size() + 1 : close + closing.size(), sets,
                         int(number("width")), int(number("height")), number("bandwidth") / 8, is_video});
    }
    return found;
}

std::vector<film_quality> read_dash(std::string_view text) {
    // FFmpeg reads the list of a live film again and again, and wouldn't know it any more.
    if (!is_dash(text) || is_live_dash(text)) return {};
    const std::vector<representation> all = representations_of(text);
    std::vector<film_quality> qualities;
    const auto first = std::ranges::find_if(all, &representation::is_video);
    for (const representation& wanted : all) {
        if (first == all.end() || wanted.set != first->set) continue;
        // Of each set the nearest one stays; of sound and texts the best.
        std::map<int, const representation*> kept;
        for (const representation& one : all) {
            const representation*& best = kept[one.set];
            const auto distance = [&](const representation& it) { return std::abs(it.rate - wanted.rate); };
            if (!best || (one.is_video ? distance(one) < distance(*best) : one.rate > best->rate)) best = &one;
        }
        film_quality quality{.width = wanted.width, .height = wanted.height, .rate = wanted.rate};
        size_t done = 0;
        for (const representation& one : all) {
            if (kept[one.set] == &one) continue;
            quality.list += text.substr(done, one.start - done);
            done = one.end;
        }
        quality.list += text.substr(done);
        qualities.push_back(std::move(quality));
    }
    return qualities;
}

}  // namespace

bool is_dash(std::string_view list) {
    return list.find("<MPD") != list.npos;
}

bool is_live_dash(std::string_view list) {
    const auto names = [&](std::string_view type) { return list.find(type) != list.npos; };
    return is_dash(list) && (names("type=\"dynamic\"") || names("type='dynamic'"));
}

std::vector<film_quality> read_qualities(const std::string& list) {
    std::vector<film_quality> qualities = list.starts_with('#') ? read_hls(list) : read_dash(list);
    // Sound alone is for links that carry no film.
    if (std::ranges::any_of(qualities, &film_quality::height))
        std::erase_if(qualities, [](const film_quality& one) { return !one.height; });
    std::ranges::stable_sort(qualities, std::greater(),
                             [](const film_quality& one) { return std::pair(one.height, one.rate); });
    if (qualities.size() < 2) return {};
    for (film_quality& one : qualities) {
        const bool alone = std::ranges::count(qualities, one.height, &film_quality::height) == 1;
        if (one.height) one.name = std::to_string(one.height) + "p";
        if (!alone) one.name += (one.name.empty() ? "" : ", ") + megabits(one.rate);
    }
    return qualities;
}

size_t best_quality(const std::vector<film_quality>& qualities, int pixels, int64_t bytes_per_second) {
    size_t best = 0;
    while (best + 1 < qualities.size()) {
        const film_quality &present = qualities[best], &next = qualities[best + 1];
        const bool too_heavy = bytes_per_second > 0 && present.rate > bytes_per_second;
        const bool too_large = std::max(next.width, next.height) >= pixels;
        if (!too_heavy && !too_large) break;
        best++;
    }
    return best;
}

std::string hls_list_from(const std::string& list, double begin) {
    if (list.find(duration_tag) == list.npos) return list;
    std::string kept, piece, last;  // with their tags
    double time = 0, duration = 0;
    uint64_t number = 0, range_end = 0;  // what a piece doesn't tell goes on from the one before
    bool keeps = false;
    for (const std::string_view line : lines_of(list)) {
        const std::string text(line);
        if (line.starts_with("#EXTM3U")) continue;
        if (line.starts_with(number_tag)) {
            number = std::strtoull(text.c_str() + number_tag.size(), nullptr, 10);
        } else if (line.starts_with(duration_tag)) {
            duration = std::atof(text.c_str() + duration_tag.size());
            piece += text + '\n';
        } else if (line.starts_with(range_tag)) {
            const size_t at = line.find('@');
            if (at != line.npos) range_end = std::strtoull(text.c_str() + at + 1, nullptr, 10);
            const uint64_t size = std::strtoull(text.c_str() + range_tag.size(), nullptr, 10);
            piece += std::string(range_tag) + std::to_string(size) + '@' + std::to_string(range_end) + '\n';
            range_end += size;
        } else if (line.starts_with('#')) {
            (piece.empty() ? kept : piece) += text + '\n';
        } else {
            time += duration;
            keeps = keeps || time > begin;
            last = std::exchange(piece, {}) + text + '\n';
            if (keeps) kept += last;
            number += !keeps;
        }
    }
    if (!keeps) {
        kept += last;
        number--;
    }
    return "#EXTM3U\n" + std::string(number_tag) + std::to_string(number) + '\n' + kept;
}
