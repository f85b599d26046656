// The list of tracks, as the file has it.
#include <algorithm>

#include "engine/base/mp_msg.h"
#include "engine/demux/matroska/matroska.h"
#include "platform/decoding/ffmpeg_versions.h"
#include "platform/decoding/track_titles.h"

namespace mkv {

namespace {

constexpr size_t MOST_TRACKS = 1024, MOST_ENCODINGS = 8;
constexpr uint64_t LARGEST_PRIVATE_DATA = 32 << 20, LONGEST_STRIPPED_HEADER = 4096;

constexpr std::pair<uint32_t, int> flags[] = {{ID_FLAG_FORCED, AV_DISPOSITION_FORCED},
                                              {ID_FLAG_HEARING_IMPAIRED, AV_DISPOSITION_HEARING_IMPAIRED},
                                              {ID_FLAG_VISUAL_IMPAIRED, AV_DISPOSITION_VISUAL_IMPAIRED},
                                              {ID_FLAG_COMMENTARY, AV_DISPOSITION_COMMENT}};

const char* type_name(uint32_t type) {
    return type == TRACK_VIDEO      ? "Video"
           : type == TRACK_AUDIO    ? "Audio"
           : type == TRACK_SUBTITLE ? "Subtitle"
                                    : "unknown";
}

// Fills one entry. A value that can't be read makes it unreadable.
struct entry_reader {
    stream_t* stream;
    mkv_track_entry_t track = {};

    template <class Value>
    Value needed(std::optional<Value> value) {
        if (!value) track.is_readable = false;
        return value ? std::move(*value) : Value();
    }
    uint32_t number(const ebml_element& element, const char* label = nullptr) {
        const auto value = uint32_t(needed(ebml_read_uint(stream, element)));
        if (label) mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |  %s: %u\n", label, value);
        return value;
    }
    double fraction(const ebml_element& element, const char* label) {
        const double value = needed(ebml_read_float(stream, element));
        mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |  %s: %f\n", label, value);
        return value;
    }
    std::string text(const ebml_element& element, const char* label) {
        std::string value = needed(ebml_read_utf8(stream, element));
        mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |  %s: %s\n", label, value.c_str());
        return value;
    }

    void read_video(const ebml_element& video);
    void read_audio(const ebml_element& audio);
    void read_encoding(const ebml_element& master, mkv_encoding_t& encoding);
    void add_encoding(const ebml_element& master);
    void read_default_duration(const ebml_element& element);
    void read_entry(const ebml_element& entry);
};

void entry_reader::read_video(const ebml_element& video) {
    mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |  + Video track\n");
    for (ebml_children children(stream, video); const auto child = children.next();) {
        if (child->id == ID_PIXEL_WIDTH) track.width = number(*child, " + Pixel width");
        if (child->id == ID_PIXEL_HEIGHT) track.height = number(*child, " + Pixel height");
        if (child->id == ID_DISPLAY_WIDTH) track.display_width = number(*child, " + Display width");
        if (child->id == ID_DISPLAY_HEIGHT) track.display_height = number(*child, " + Display height");
        if (child->id == ID_FRAME_RATE)
            if (const double rate = fraction(*child, " + Frame rate"); rate > 0.001) track.default_duration = 1 / rate;
        if (child->id == ID_FIELD_ORDER) track.field_order = number(*child);
        if (child->id != ID_COLOUR) continue;
        for (ebml_children colours(stream, *child); const auto colour = colours.next();) {
            if (colour->id == ID_MATRIX_COEFFICIENTS) track.color_space = number(*colour);
            if (colour->id == ID_RANGE) track.color_range = number(*colour);
            if (colour->id == ID_TRANSFER_CHARACTERISTICS) track.color_curve = number(*colour);
        }
    }
}

void entry_reader::read_audio(const ebml_element& audio) {
    mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |  + Audio track\n");
    track.sampling_frequency = 8000;
    track.channels = 1;
    for (ebml_children children(stream, audio); const auto child = children.next();) {
        if (child->id == ID_SAMPLING_FREQUENCY)
            track.sampling_frequency = std::clamp(fraction(*child, " + Sampling frequency"), 0.0, 1e8);
        if (child->id == ID_BIT_DEPTH) track.bit_depth = uint16_t(number(*child, " + Bit depth"));
        if (child->id == ID_CHANNELS) track.channels = uint16_t(number(*child, " + Channels"));
    }
}

void entry_reader::read_encoding(const ebml_element& master, mkv_encoding_t& encoding) {
    for (ebml_children children(stream, master); const auto child = children.next();) {
        if (child->id == ID_CONTENT_ENCODING_ORDER) encoding.order = number(*child);
        if (child->id == ID_CONTENT_ENCODING_SCOPE) encoding.scope = number(*child);
        if (child->id == ID_CONTENT_ENCODING_TYPE) encoding.type = number(*child);
        if (child->id != ID_CONTENT_COMPRESSION) continue;
        for (ebml_children details(stream, *child); const auto detail = details.next();) {
            if (detail->id == ID_CONTENT_COMP_ALGO) encoding.algorithm = number(*detail);
            if (detail->id == ID_CONTENT_COMP_SETTINGS)
                encoding.settings = needed(read_block(stream, detail->size(), LONGEST_STRIPPED_HEADER));
        }
    }
}

void entry_reader::add_encoding(const ebml_element& master) {
    mkv_encoding_t encoding;
    read_encoding(master, encoding);
    if (encoding.type == 1) {
        mp_msg(MSGT_DEMUX, MSGL_WARN,
               "[mkv] Track number %u has been encrypted  and decryption has not yet been\n"
               "[mkv] implemented. Skipping track.\n",
               track.number);
    } else if (encoding.type) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "[mkv] Unknown content encoding type for track %u. Skipping track.\n",
               track.number);
    } else if (encoding.algorithm != ZLIB && encoding.algorithm != LZO && encoding.algorithm != STRIPPED_HEADER) {
        mp_msg(MSGT_DEMUX, MSGL_WARN,
               "[mkv] Track %u has been compressed with an unknown/unsupported compression\n"
               "[mkv] algorithm (%u). Skipping track.\n",
               track.number, encoding.algorithm);
    } else if (track.encodings.size() < MOST_ENCODINGS) {
        const auto place = std::ranges::lower_bound(track.encodings, encoding.order, {}, &mkv_encoding_t::order);
        track.encodings.insert(place, std::move(encoding));
        return;
    }
    track.is_readable = false;
}

void entry_reader::read_default_duration(const ebml_element& element) {
    const double duration = double(needed(ebml_read_uint(stream, element))) * 1e-9;
    if (duration > 0) {
        track.default_duration = duration;
        mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |  + Default duration: %.3fms ( = %.3f fps)\n", duration * 1000,
               1 / duration);
    } else {
        mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |  + Default duration: 0");
    }
}

void entry_reader::read_entry(const ebml_element& entry) {
    int disposition = 0;
    std::string language_tag;  // tells more, and stands in for the old code
    for (ebml_children children(stream, entry); const auto child = children.next();) {
        if (child->id == ID_TRACK_NUMBER) track.number = number(*child, "+ Track number");
        if (child->id == ID_CODEC_ID) track.codec_id = text(*child, "+ Codec ID");
        if (child->id == ID_FLAG_DEFAULT) track.is_default = number(*child, "+ Default flag");
        if (child->id == ID_NAME) track.name = text(*child, "+ Name");
        if (child->id == ID_LANGUAGE) track.language = text(*child, "+ Language");
        if (child->id == ID_LANGUAGE_TAG) language_tag = text(*child, "+ Language tag");
        for (const auto& [id, flag] : flags)
            if (child->id == id && number(*child)) disposition |= flag;
        if (child->id == ID_CODEC_DELAY) track.codec_delay = number(*child) * 1e-9;
        if (child->id == ID_DEFAULT_DURATION) read_default_duration(*child);
        if (child->id == ID_VIDEO) read_video(*child);
        if (child->id == ID_AUDIO) read_audio(*child);
        if (child->id == ID_TRACK_TYPE) {
            track.type = number(*child);
            mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |  + Track type: %s\n", type_name(track.type));
        }
        if (child->id == ID_CODEC_PRIVATE) {
            track.private_data = needed(read_block(stream, child->size(), LARGEST_PRIVATE_DATA));
            mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |  + CodecPrivate, length %zu\n", track.private_data.size());
        }
        if (child->id != ID_CONTENT_ENCODINGS) continue;
        for (ebml_children encodings(stream, *child); const auto encoding = encodings.next();)
            if (encoding->id == ID_CONTENT_ENCODING) add_encoding(*encoding);
    }
    track.name = titleWithFlags(track.name, disposition);
    if (!language_tag.empty()) track.language = language_tag;
}

}  // namespace

void demux_mkv_read_tracks(stream_t* stream, mkv_priv_t& priv, const ebml_element& tracks) {
    mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |+ segment tracks...\n");
    for (ebml_children children(stream, tracks); const auto child = children.next();) {
        if (child->id != ID_TRACK_ENTRY || priv.tracks.size() == MOST_TRACKS) continue;
        mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] | + a track...\n");
        entry_reader reader{stream};
        reader.read_entry(*child);
        if (!priv.track(reader.track.number)) priv.tracks.push_back(std::move(reader.track));
    }
}

}  // namespace mkv
