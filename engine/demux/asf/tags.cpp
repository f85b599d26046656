// What an ASF header tells about the film beside its streams.
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/demux/asf/asf.h"
#include "engine/demux/sound/id3.h"

namespace {

using bytes = std::span<const uint8_t>;

// The names by which the player asks for them.
constexpr struct {
    // add_tag compares case by case, so "author" and "Author" need a row each. None of the usual
    // names is itself a stored one, which ends add_tag's recursion after one step; a new row must
    // keep it so.
    const char *stored, *usual;
} usual_names[] = {
    {"author", "artist"},       {"Author", "artist"},        {"comments", "comment"},
    {"Description", "comment"}, {"WM/AlbumTitle", "album"},  {"WM/AlbumArtist", "album_artist"},
    {"WM/Genre", "genre"},      {"WM/TrackNumber", "track"}, {"WM/PartOfSet", "disc"},
    {"WM/Year", "date"},        {"WM/Composer", "composer"}, {"WM/Publisher", "publisher"},
};

// The texts of the content description, in their order.
constexpr struct {
    // read_description pairs the lengths with these rows by place, so a row has to stay even if
    // its text is merely printed.
    const char *label, *key;  // no key: it is only printed
} descriptions[] = {
    {"Title", "title"}, {"Author", "author"}, {"Copyright", "copyright"}, {"Comment", "comments"}, {"Rating", nullptr}};

// The numbers 2 to 4 lie between BYTES and WORD and have no name here; read_asf_tags takes that
// whole range, with WORD, as numbers.
enum value_type { TEXT = 0, BYTES = 1, WORD = 5 };

// `name` is a copy, but `value` just points at bytes elsewhere, so the header must outlive the
// attributes.
struct attribute {
    int stream;  // 0: all
    std::string name;
    int type;
    bytes value;

    uint64_t number() const { return byte_reader(value).le(std::min<size_t>(value.size(), 8)); }
};

// The first text under a name stays. The usual name is tried even if the stored one was taken:
// "Author" also fills "artist", unless that is there already.
void add_tag(demuxer_t& demuxer, const std::string& name, const std::string& text) {
    if (text.empty()) return;
    if (!demux_info_get(&demuxer, name)) demux_info_add(&demuxer, name, text);
    for (const auto& row : usual_names)
        if (name == row.stored) add_tag(demuxer, row.usual, text);
}

void read_description(demuxer_t& demuxer, byte_reader object) {
    // The five lengths stand together ahead of the texts, so they get a reader of 2 * 5 = 10 bytes
    // while `object` goes on through the texts.
    byte_reader lengths = object.sub(2 * std::size(descriptions));
    mp_msg(MSGT_HEADER, MSGL_V, "\n");
    for (const auto& [label, key] : descriptions) {
        const bytes stored = object.bytes(lengths.le16());
        if (stored.empty()) continue;
        const std::string text = get_ucs2str(stored);
        mp_msg(MSGT_HEADER, MSGL_V, " %s: %s\n", label, text.c_str());
        if (key) add_tag(demuxer, key, text);
    }
    mp_msg(MSGT_HEADER, MSGL_V, "\n");
}

std::vector<attribute> read_attributes(bytes header) {
    std::vector<attribute> attributes;
    // A braced list is evaluated from left to right, so name, type and value are read as they lie
    // in the file. In the arguments of a plain call that order would not be certain.
    for (byte_reader object : asf_objects(header, asf_ext_content_desc_guid))
        for (int count = object.le16(); count-- && object.left();)
            attributes.push_back(
                {0, get_ucs2str(object.bytes(object.le16())), object.le16(), object.bytes(object.le16())});
    for (const asf_guid& guid : {asf_metadata_header, asf_metadata_library}) {
        for (byte_reader object : asf_objects(header, guid)) {
            for (int count = object.le16(); count-- && object.left();) {
                object.skip(2);  // language
                const int stream = object.le16(), name_size = object.le16(), type = object.le16();
                const uint32_t size = object.le32();
                attributes.push_back({stream, get_ucs2str(object.bytes(name_size)), type, object.bytes(size)});
            }
        }
    }
    return attributes;
}

void read_cover(demuxer_t& demuxer, byte_reader picture) {
    picture.skip(1);  // what it shows
    const uint32_t size = picture.le32();
    // get_ucs2str stops at the first zero unit, so of all the rest this takes just the type. The
    // loop below then counts zero units: "image/png" with an empty description takes 9 + 1 + 1 =
    // 11 units, and the image follows.
    const std::string type = get_ucs2str(picture.rest());
    for (int texts = 2; texts && picture.left();) texts -= !picture.le16();  // the type and a description
    const bytes image = picture.bytes(size);
    if (!image.empty()) demuxer_add_attachment(&demuxer, "", type, image.data(), image.size());
}

void read_pixel_shape(sh_video_t& track, int stream, const std::vector<attribute>& attributes) {
    uint16_t x = 0, y = 0;
    for (const attribute& one : attributes) {
        if (one.stream && one.stream != stream) continue;
        if (one.name == "AspectRatioX") x = uint16_t(one.number());
        if (one.name == "AspectRatioY") y = uint16_t(one.number());
    }
    set_pixel_shape(track, x, y);
}

void read_markers(demuxer_t& demuxer, const asf_priv_t& priv, byte_reader object) {
    object.skip(16);
    uint32_t count = object.le32();
    object.skip(2);
    object.skip(object.le16());  // name of the list
    while (count--) {
        object.skip(8);  // position
        // Times count 100 ns, so 1e4 make a millisecond: 55,000,000 with a preroll of 3 s gives
        // 5500 - 3000 = 2500.
        const double start = double(object.le64()) / 1e4 - priv.preroll * 1000;
        object.skip(10);
        const std::string name = get_ucs2str(object.bytes(2 * uint64_t(object.le32())));
        if (object.failed()) return;
        const auto milliseconds = uint64_t(std::max(start, 0.0) + 0.5);
        // A chapter ends where the next begins, so its end is filled in one round later.
        if (!demuxer.chapters.empty()) demuxer.chapters.back().end = milliseconds;
        demuxer_add_chapter(&demuxer, name, milliseconds, 0);
    }
}

}  // namespace

std::string get_ucs2str(bytes text) {
    std::string narrow;
    bool is_ascii = true;
    // One char is kept per unit up to the first zero. If a unit is beyond ASCII these chars are
    // useless, but their number still gives the length to convert: "Né" is 2 units, thus 4 bytes.
    for (byte_reader units(text); const uint16_t unit = units.le16();) {
        narrow += char(unit);
        is_ascii &= unit < 0x80;
    }
    if (is_ascii) return narrow;
    return convert_text({reinterpret_cast<const char*>(text.data()), 2 * narrow.size()}, "UTF-16LE", "UTF-8");
}

// x:y is the shape of one pixel: 720x576 with 16:15 gives 720 * 16 / 15 / 576 = 1.33. A bitmap
// stored from the top down has a negative height, hence the abs. With a zero in x, y or the height
// the aspect stays as it was.
void set_pixel_shape(sh_video_t& track, double x, double y) {
    if (x && y && track.bih->biHeight)
        track.aspect = float(track.bih->biWidth * x / y / std::abs(double(track.bih->biHeight)));
}

// The content description goes first because add_tag keeps the first text of a name. The
// attributes are gathered once and serve both the tags and the pixel shapes.
void read_asf_tags(demuxer_t& demuxer, asf_priv_t& priv, bytes header) {
    for (const byte_reader& object : asf_objects(header, asf_content_desc_guid)) read_description(demuxer, object);
    const std::vector<attribute> attributes = read_attributes(header);
    for (const attribute& one : attributes) {
        if (one.name == "WM/Picture")
            read_cover(demuxer, byte_reader(one.value));
        else if (one.name == "ID3" && id3v2_tag_size(one.value))
            read_id3v2(demuxer, one.value);
        else if (one.type == TEXT)
            add_tag(demuxer, one.name, get_ucs2str(one.value));
        else if (one.type != BYTES && one.type <= WORD && !one.stream)
            add_tag(demuxer, one.name, std::to_string(one.number()));
    }
    for (auto& [number, track] : priv.tracks)
        if (track.video) read_pixel_shape(*track.video, number, attributes);
    for (const byte_reader& object : asf_objects(header, asf_marker_guid)) read_markers(demuxer, priv, object);
}
