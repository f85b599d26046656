// The movie header: its clock, its tracks, its tags; all of which may be compressed.
#include <zlib.h>

#include "engine/base/mp_msg.h"
#include "engine/demux/mov/mov.h"

namespace mov {

namespace {

constexpr size_t MOST_TRACKS = 256;
constexpr uint32_t LARGEST_INFLATED = 64 << 20;

// \251 is octal for 0xA9, the first byte of QuickTime's text codes. An octal escape ends after
// three digits; a hexadecimal one would swallow letters such as the A of ART.
constexpr struct {
    uint32_t code;
    const char *label, *key;  // no key: it is only printed
} text_entries[] = {
    {fourcc("name"), "Name", "title"},
    {fourcc("\251nam"), "Name", "title"},
    {fourcc("\251ART"), "Artist", "artist"},
    {fourcc("\251alb"), "Album", "album"},
    {fourcc("\251gen"), "Genre", "genre"},
    {fourcc("\251aut"), "Author", "author"},
    {fourcc("\251cmt"), "Comment", "comments"},
    {fourcc("\251cpy"), "Copyright", "copyright"},
    {fourcc("\251day"), "Creation timestamp", nullptr},
    {fourcc("\251dir"), "Director", nullptr},
    {fourcc("\251fmt"), "Format", nullptr},
    {fourcc("\251inf"), "Info", nullptr},
    {fourcc("\251prd"), "Producer", nullptr},
    {fourcc("\251prf"), "Performer(s)", nullptr},
    {fourcc("\251req"), "Requirements", nullptr},
    {fourcc("\251src"), "Source providers", nullptr},
    {fourcc("\251swr"), "Software", "encoder"},
};

// Serves both the QuickTime strings and the MP4 item list, which share these codes. A code without
// a row, or an empty text, is passed over without a message.
void add_text(demuxer_t& demuxer, uint32_t code, const std::string& text) {
    for (const auto& entry : text_entries) {
        if (entry.code != code || text.empty()) continue;
        mp_msg(MSGT_DEMUX, MSGL_V, " %s: %s\n", entry.label, text.c_str());
        if (entry.key) demux_info_add(&demuxer, entry.key, text);
    }
}

// The reader comes by value, so the caller's own stays where it is and the same atoms can be
// searched again for another code, as read_item_list does with "data" and then "name".
std::optional<byte_reader> find_atom(byte_reader atoms, uint32_t id) {
    while (const auto atom = next_chunk(atoms, chunk_layout::atom))
        if (atom->id == id) return atom->body;
    return {};
}

// `header` is how many bytes stand in front of the text in the atom: 8 in "data", 4 in "name". A
// missing atom is treated like one without content.
std::string text_in(byte_reader item, uint32_t id, size_t header) {
    byte_reader body = find_atom(item, id).value_or(byte_reader());
    body.skip(header);
    return body.text(body.left());
}

// The tags of MP4 files.
void read_item_list(demuxer_t& demuxer, mov_priv_t& priv, byte_reader meta) {
    // Version and flags come before the atoms in here.
    meta.skip(4);
    byte_reader items = find_atom(meta, fourcc("ilst")).value_or(byte_reader());
    while (const auto item = next_chunk(items, chunk_layout::atom)) {
        // Cover pictures are binary, not text.
        if (item->id == fourcc("covr")) continue;
        const std::string text = text_in(item->body, fourcc("data"), 8);
        add_text(demuxer, item->id, text);
        // Items with this code are told apart by a "name" atom inside them, so the code alone
        // isn't enough to find the one about priming.
        if (item->id != fourcc("----") || text_in(item->body, fourcc("name"), 4) != "iTunSMPB") continue;
        constexpr unsigned LONGEST_PRIMING = 16384;
        // The text is a row of hexadecimal numbers, of which the second is the priming: "00000000
        // 00000840" gives 0x840 = 2112. The skipped first number doesn't count in sscanf's result,
        // hence 1. Values of 16384 and up are ignored, and priv.priming stays as it was.
        if (unsigned priming = 0; sscanf(text.c_str(), "%*x %8x", &priming) == 1 && priming < LONGEST_PRIMING)
            priv.priming = priming;
    }
}

void read_user_data(demuxer_t& demuxer, mov_priv_t& priv, byte_reader entries) {
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "mov: user data record found\n");
    mp_msg(MSGT_DEMUX, MSGL_V, "Quicktime Clip Info:\n");
    while (auto entry = next_chunk(entries, chunk_layout::atom)) {
        byte_reader& body = entry->body;
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "udta_id: %s (len: %zu)\n", code_text(entry->id).c_str(), body.left() + 8);
        if (entry->id == fourcc("meta")) {
            read_item_list(demuxer, priv, body);
            continue;
        }
        // A 16-bit length, a language code, then the text. Only the first string of an entry is
        // read.
        const size_t length = body.be16();
        body.skip(2);  // language
        add_text(demuxer, entry->id, body.text(length));
    }
}

// The body starts with the size that the header has once inflated. It is checked before anything
// is allocated, so a file can't ask for more than 64 MiB. Nothing is returned when the size is
// refused or zlib reports an error; a result that is merely shorter than announced is kept, with a
// warning.
std::optional<std::vector<uint8_t>> inflated_header(byte_reader body) {
    const uint32_t size = body.be32();
    if (body.failed() || size > LARGEST_INFLATED) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Invalid cmvd atom size %d\n", int(size));
        return {};
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "Compressed header size: %zu / %u\n", body.left(), size);
    z_stream zlib{};
    if (const int error = inflateInit(&zlib); error != Z_OK) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "QT cmov: inflateInit err %d\n", error);
        return {};
    }
    std::vector<uint8_t> plain(size);
    // zlib declares its input without const, but inflate doesn't write to it.
    zlib.next_in = const_cast<uint8_t*>(body.rest().data());
    zlib.avail_in = uInt(body.left());
    zlib.next_out = plain.data();
    zlib.avail_out = size;
    const int result = inflate(&zlib, Z_NO_FLUSH);
    // Cuts off what inflate didn't fill; those zero bytes would otherwise be read as atoms.
    plain.resize(zlib.total_out);
    inflateEnd(&zlib);
    // Z_OK means that inflate stopped before the end of its stream, for want of room or input.
    // What it has made until then is still used.
    if (result != Z_OK && result != Z_STREAM_END) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "QT cmov inflate: ERR %d\n", result);
        return {};
    }
    if (plain.size() != size)
        mp_msg(MSGT_DEMUX, MSGL_WARN, "Warning! moov size differs cmov: %u  zlib: %zu\n", size, plain.size());
    return plain;
}

void read_movie_clock(mov_priv_t& priv, byte_reader body, int level) {
    const size_t size = body.left();
    const bool wide = body.u8() == 1;
    // Behind the version byte come 3 bytes of flags and two dates, of 4 bytes each or, in version
    // 1, of 8: 3 + 2 * 4 = 11, or 3 + 2 * 8 = 19.
    body.skip(wide ? 19 : 11);
    priv.timescale = body.be32();
    mp_msg(MSGT_DEMUX, MSGL_V, "MOV: %*sMovie header (%zu bytes): tscale=%u  dur=%u\n", level, "", size, priv.timescale,
           uint32_t(body.be(wide ? 8 : 4)));
}

void read_track(mov_priv_t& priv, byte_reader atoms, int level) {
    if (priv.tracks.empty()) mp_msg(MSGT_DEMUX, MSGL_V, "--------------\n");
    // This reference holds only until the next track is added, as the vector may then move its
    // elements.
    mov_track_t& track = priv.tracks.emplace_back();
    // The id is the index in priv.tracks, which track_of relies on.
    track.id = int(priv.tracks.size()) - 1;
    mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Track #%d:\n", track.id);
    lschunks_intrak(priv, track, atoms, level + 1);
    mp_msg(MSGT_DEMUX, MSGL_V, "--------------\n");
}

}  // namespace

// The first character is in the lowest byte.
std::string code_text(uint32_t code) {
    return {char(code), char(code >> 8), char(code >> 16), char(code >> 24)};
}

void report_unknown_atom(uint32_t id, uint64_t size) {
    mp_msg(MSGT_DEMUX, MSGL_V, "MOV: unknown chunk: %s %d\n", code_text(id).c_str(), int(size));
}

// Goes through one list of atoms and calls itself for those that contain others. The limit on
// `level` bounds the recursion, however deeply a file nests them.
void lschunks(demuxer_t& demuxer, mov_priv_t& priv, byte_reader atoms, int level) {
    if (level > DEEPEST_LEVEL) return;
    while (auto atom = next_chunk(atoms, chunk_layout::atom)) {
        byte_reader& body = atom->body;
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "lschunks %s  %zu\n", code_text(atom->id).c_str(), body.left());
        switch (atom->id) {
            case fourcc("moov"):
            case fourcc("cmov"):
                lschunks(demuxer, priv, body, level + 1);
                break;
            case fourcc("dcom"):
                mp_msg(MSGT_DEMUX, MSGL_V, "Compressed header uses %s algo!\n", body.text(4).c_str());
                break;
            case fourcc("cmvd"):
                // The first entry is the movie atom's payload, put there by mov_check_file, so a
                // second means that a compressed header was already inflated. This also stops one
                // inside another.
                if (priv.headers.size() > 1) break;  // one is all that a movie has
                if (auto plain = inflated_header(body)) {
                    // The inflated bytes must outlive this call, since tracks keep spans into
                    // them. Adding an entry may move the inner vectors, but not the memory they
                    // own, so readers and spans into earlier entries stay valid.
                    byte_reader inner(priv.headers.emplace_back(std::move(*plain)));
                    // Steps over the size and code of the movie atom that was compressed, to the
                    // atoms in it.
                    inner.skip(8);
                    lschunks(demuxer, priv, inner, level + 1);
                }
                break;
            case fourcc("mvhd"):
                read_movie_clock(priv, body, level);
                break;
            case fourcc("mvex"):
                priv.has_fragments = true;
                break;
            case fourcc("trak"):
                if (priv.tracks.size() == MOST_TRACKS) {
                    mp_msg(MSGT_DEMUX, MSGL_WARN, "MOV: WARNING: too many tracks");
                    // Leaves the rest of this list unread, tags included; the tracks read so far
                    // stay.
                    return;
                }
                read_track(priv, body, level);
                break;
            case fourcc("udta"):
                read_user_data(demuxer, priv, body);
                break;
            default:
                report_unknown_atom(atom->id, body.left());
        }
    }
}

}  // namespace mov
