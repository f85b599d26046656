// The comments of a stream as tags of the file.
#include "engine/base/text.h"
#include "engine/demux/headers/vorbis_comments.h"
#include "engine/demux/ogg/ogg.h"

namespace {

// Pairs the key in the stream with the name of our tag. Keys are compared without regard to case,
// so "title" becomes "Title" too.
constexpr std::pair<const char*, const char*> info_keys[] = {
    {"ENCODED_USING", "Software"}, {"ENCODER_URL", "Encoder URL"}, {"TITLE", "Title"}, {"ARTIST", "Artist"},
    {"COMMENT", "Comments"},       {"DATE", "Creation Date"},      {"GENRE", "Genre"}, {"ALBUM", "Album"},
    {"TRACKNUMBER", "Track"},      {"LANGUAGE", "Language"},
};

}  // namespace

// Returns the value of LANGUAGE, empty if there is none and the last one if there are several. It
// is also in the table, so it becomes a tag as well.
std::string ogg_read_comments(demuxer_t& demuxer, const ogg_track& track) {
    std::string language;
    for (const auto& [key, value] : read_vorbis_comments(demuxer, byte_reader(track.format.comments))) {
        if (equals_ignoring_case(key, "LANGUAGE")) language = value;
        for (const auto& [theirs, ours] : info_keys)
            if (equals_ignoring_case(key, theirs)) demux_info_add(&demuxer, ours, value);
    }
    return language;
}
