/*
 * Finds a title for a track in the container's tags and FFmpeg's disposition flags. titleOf()
 * reads the tags, titleInMp4() empties names that tell nothing of the track, and titleWithFlags()
 * comes last, so that a flag can fill a title left empty.
 */
#include "platform/decoding/track_titles.h"

#include <algorithm>
#include <cctype>

extern "C" {
#include <libavformat/avformat.h>
}

namespace {

constexpr const char* programs[] = {"handle", "core media", "google", "muxer"};
// Compared as a whole, while a program's name may stand anywhere: "Stereo" goes, "Stereo Mix"
// stays. Both lists have to be in lower case.
constexpr const char* layouts[] = {"mono", "stereo", "surround", "5.1", "audio", "sound", "video", "subtitle", "text"};

struct Flag {
    int disposition;
    const char* title;
};
// The order counts: an empty title takes the first flag that is set, and later ones then add
// nothing.
constexpr Flag flags[] = {{AV_DISPOSITION_FORCED, "Forced"},
                          {AV_DISPOSITION_HEARING_IMPAIRED, "SDH"},
                          {AV_DISPOSITION_COMMENT, "Commentary"},
                          {AV_DISPOSITION_VISUAL_IMPAIRED, "Audio Description"}};

std::string lowered(std::string_view text) {
    std::string result(text);
    std::ranges::transform(result, result.begin(), [](unsigned char letter) { return char(std::tolower(letter)); });
    return result;
}

std::string tag(const AVStream& stream, const char* key) {
    const AVDictionaryEntry* entry = av_dict_get(stream.metadata, key, nullptr, 0);
    return entry ? entry->value : "";
}

}  // namespace

std::string titleInMp4(std::string_view name) {
    const std::string known = lowered(name);
    const bool isProgram =
        std::ranges::any_of(programs, [&](const char* one) { return known.find(one) != known.npos; });
    return isProgram || std::ranges::count(layouts, known) ? std::string() : std::string(name);
}

std::string titleWithFlags(std::string title, int disposition) {
    const bool isForced = lowered(title).find("forced") != title.npos;
    for (const auto& [flag, name] : flags) {
        if (!(disposition & flag)) continue;
        // A title that is there only gains "Forced": "English" becomes "English, Forced".
        if (title.empty())
            title = name;
        else if (flag == AV_DISPOSITION_FORCED && !isForced)
            title += std::string(", ") + name;
    }
    return title;
}

std::string titleOf(const AVStream& stream) {
    const std::string handler = tag(stream, "handler_name");
    std::string title = tag(stream, "title");
    // Where there is a handler, the title is sifted too; without one, "Stereo" stays.
    if (!handler.empty()) title = titleInMp4(title);
    return titleWithFlags(title.empty() ? titleInMp4(handler) : title, stream.disposition);
}
