// The atoms of one track. Its tables stay where they are, until the index is built of them.
#include <algorithm>

#include "engine/base/mp_msg.h"
#include "engine/demux/mov/mov.h"
#include "platform/decoding/ffmpeg_versions.h"
#include "platform/decoding/track_titles.h"

namespace mov {

namespace {

// Walks the atoms of one track and fills its mov_track_t with header fields, language, title,
// edits and the places of its sample tables. lschunks_intrak takes one atom after another: those
// with a layout of their own go to a read_ function, the rest to read_listed_atom, which looks
// them up in two tables. A container found there leads back into lschunks_intrak one level deeper,
// so the two call each other until the nesting ends or DEEPEST_LEVEL is passed. The readers get
// their byte_reader by value, so what they consume doesn't move the walk of the caller. Where an
// atom occurs twice, the later one mostly replaces what the earlier one stored.
constexpr int64_t LONGEST_TIME = int64_t(1) << 48;  // sums of such can't overflow
constexpr size_t MOST_EDITS = 1 << 16;

// Each name is searched for inside the text of a kind atom, so several can match and their flags
// add up.
constexpr std::pair<const char*, int> roles[] = {{"forced-subtitle", AV_DISPOSITION_FORCED},
                                                 {"caption", AV_DISPOSITION_HEARING_IMPAIRED},
                                                 {"commentary", AV_DISPOSITION_COMMENT},
                                                 {"description", AV_DISPOSITION_VISUAL_IMPAIRED}};

// A type other than unknown makes the atom a mere marker: the track takes that type and the body
// isn't read.
constexpr struct {
    uint32_t id;
    const char* name;
    track_type type;  // unknown: it holds further atoms
} plain_atoms[] = {
    {fourcc("mdia"), "Media stream", track_type::unknown},     {fourcc("minf"), "Media info", track_type::unknown},
    {fourcc("stbl"), "Sample info", track_type::unknown},      {fourcc("edts"), "Edit atom", track_type::unknown},
    {fourcc("tref"), "Track references", track_type::unknown}, {fourcc("vmhd"), "Video header", track_type::video},
    {fourcc("smhd"), "Sound header", track_type::audio},       {fourcc("gmhd"), "Generic header", track_type::generic},
    {fourcc("nmhd"), "Generic header", track_type::generic},
};

// stco and co64 fill the same member. The row size of 4 or 8 that is stored with the table tells
// later readers how wide an offset is.
constexpr struct {
    uint32_t id;
    table mov_track_t::*rows;
    size_t row_size;
    const char *name, *unit;
    bool tells_version;
} table_atoms[] = {
    {fourcc("stts"), &mov_track_t::durmap, 8, "Sample duration table!", "blocks", false},
    {fourcc("ctts"), &mov_track_t::offsets, 8, "Composition offset table!", "blocks", false},
    {fourcc("stsc"), &mov_track_t::chunkmap, 12, "Sample->Chunk mapping table! ", "blocks", true},
    {fourcc("stco"), &mov_track_t::chunks, 4, "Chunk offset table!", "chunks", false},
    {fourcc("co64"), &mov_track_t::chunks, 8, "64bit chunk offset table!", "chunks", false},
    {fourcc("stss"), &mov_track_t::sync_samples, 4, "Syncing samples (keyframes) table!", "entries", true},
};

// The first of the Macintosh's codes; others spell themselves.
constexpr const char* mac_languages[] = {"eng", "fra", "ger", "ita", "dut", "swe", "spa", "dan", "por",
                                         "nor", "heb", "jpn", "ara", "fin", "gre", "ice", "mlt", "tur",
                                         "hrv", "chi", "urd", "hin", "tha", "kor", "lit", "pol", "hun",
                                         "est", "lav", "smi", "fao", "per", "rus", "chi"};

// Packed codes hold three letters of five bits, counted from 0x60. 0x15C7 splits into 5, 14 and 7,
// which gives "eng".
std::string language_of(unsigned code) {
    if (code < std::size(mac_languages)) return mac_languages[code];
    // Below 0x400 the first letter would be zero, which is no letter. 0x7FFF stands for an
    // unspecified language, and larger values have a bit beyond the fifteen.
    if (code < 0x400 || code >= 0x7FFF) return "";
    return {char(0x60 + (code >> 10 & 31)), char(0x60 + (code >> 5 & 31)), char(0x60 + (code & 31))};
}

// The count comes from the file, so capped_count limits it to the rows that the body can hold
// before it is multiplied. The rows stay undecoded.
table take_table(byte_reader& body, uint32_t count, size_t row_size) {
    return {body.bytes(body.capped_count(count, row_size) * row_size), row_size};
}

// The first byte is the version and the other three are flags: 0x01000002 gives "
// (ver:1,flags:2)".
std::string version_text(uint32_t word) {
    return " (ver:" + std::to_string(word >> 24) + ",flags:" + std::to_string(word & 0xFFFFFF) + ")";
}

// The value is read unsigned and capped before the cast, so a 64-bit field of all ones becomes
// LONGEST_TIME and not -1.
int64_t read_time(byte_reader& body, bool wide) {
    return int64_t(std::min<uint64_t>(body.be(wide ? 8 : 4), LONGEST_TIME));
}

void read_track_header(mov_track_t& track, byte_reader body, int level) {
    mp_msg(MSGT_DEMUX, MSGL_V, "MOV: %*sTrack header!\n", level, "");
    const size_t size = body.left();
    const int version = body.u8();
    const uint32_t flags = body.be24();
    // Two dates come before the number of the track. Version 1 widens them from 4 to 8 bytes, as
    // it does the duration below, so a wrong width here would shift all later fields.
    body.skip(version == 1 ? 16 : 8);
    track.number = body.be32();
    track.enabled = flags & 1;
    body.skip(4);
    const int64_t duration = read_time(body, version == 1);
    body.skip(8);
    // The 32-bit read takes two fields at once, the alternate group and the volume; the cast keeps
    // the lower half, the volume.
    const int layer = body.be16(), volume = uint16_t(body.be32());
    if (!body.failed())
        mp_msg(MSGT_DEMUX, MSGL_V, "tkhd len=%zu ver=%d flags=0x%X id=%u dur=%d lay=%d vol=%d\n", size, version, flags,
               track.number, int(duration), layer, volume);
    body.skip(2);
    for (int32_t& factor : track.matrix) factor = int32_t(body.be32());
    // Width and height are 16.16 fixed point and lose their fraction here: 0x02800000 gives 640.
    track.display_width = int(body.be32() >> 16);
    track.display_height = int(body.be32() >> 16);
}

void read_media_header(mov_track_t& track, byte_reader body, int level) {
    mp_msg(MSGT_DEMUX, MSGL_V, "MOV: %*sMedia header!\n", level, "");
    const bool wide = body.u8() == 1;
    // Skips three bytes of flags and two dates, of 8 bytes each when wide, else of 4.
    body.skip(wide ? 19 : 11);
    track.timescale = body.be32();
    track.length = read_time(body, wide);
    const unsigned language = body.be16();
    // Code 0 means "eng", so a header that is cut short must not get here, or the track could pass
    // for English.
    if (!body.failed()) track.language = language_of(language);
}

void read_handler(mov_track_t& track, byte_reader body, int level) {
    body.skip(4);
    // Read as little-endian because the values are compared with fourcc(), just like the ids of
    // atoms.
    const uint32_t kind = body.le32(), subtype = body.le32(), maker = body.le32();
    body.skip(8);
    // QuickTime counts the letters, MP4 ends them by a zero.
    if (body.left() && body.rest()[0] == body.left() - 1) body.skip(1);
    const std::string name = body.text(body.left());
    mp_msg(MSGT_DEMUX, MSGL_V, "MOV: %*sHandler header: %s/%s (%s) %s\n", level, "", code_text(kind).c_str(),
           code_text(subtype).c_str(), code_text(maker).c_str(), name.c_str());
    // A handler's name is second choice: it fills an empty title, while read_user_data overwrites
    // whatever is there. So the name atom wins in whichever order the two come. A dhlr describes
    // the data and not the track, so its name is left out.
    if (kind != fourcc("dhlr") && track.title.empty()) track.title = titleInMp4(name);
    if (kind == fourcc("mhlr"))
        track.media_handler = subtype;
    else if (kind != fourcc("dhlr"))
        mp_msg(MSGT_DEMUX, MSGL_V, "MOV: unknown handler class: 0x%X (%s)\n", kind, code_text(kind).c_str());
}

void read_user_data(mov_track_t& track, byte_reader atoms) {
    while (auto atom = next_chunk(atoms, chunk_layout::atom)) {
        // Built from the whole range because a kind atom has zeros before and between its strings.
        // The search below must look past them, whereas the title ends at the first zero through
        // c_str().
        const std::string text(atom->body.rest().begin(), atom->body.rest().end());
        if (atom->id == fourcc("name"))
            if (const std::string title = titleInMp4(text.c_str()); !title.empty()) track.title = title;
        for (const auto& [role, flag] : roles)
            if (atom->id == fourcc("kind") && text.find(role) != text.npos) track.disposition |= flag;
    }
}

void read_descriptions(mov_track_t& track, byte_reader body, int level) {
    // Reads version, flags and count in one go; the cast keeps the lower 32 bits, which are the
    // count.
    const auto count = uint32_t(body.be64());
    mp_msg(MSGT_DEMUX, MSGL_V, "MOV: %*sDescription list! (cnt:%u)\n", level, "", count);
    for (uint32_t i = 0; i < count; i++) {
        const auto entry = next_chunk(body, chunk_layout::atom);
        if (!entry) break;
        const uint32_t code = entry->id == fourcc("yv12") ? fourcc("I420") : entry->id;
        mp_msg(MSGT_DEMUX, MSGL_V, "MOV: %*s desc #%u: %s  (%d bytes)\n", level, "", i, code_text(code).c_str(),
               int(entry->body.left()) - 8);
        // The first entry has no predecessor. Later ones are compared with the entry just before,
        // since track.fourcc is overwritten in each round.
        if (i && code != track.fourcc) mp_msg(MSGT_DEMUX, MSGL_WARN, "MOV: WARNING: Variable FourCC detected!?\n");
        track.fourcc = code;
        // The last entry wins, for the code as for the data. The data begins behind the entry's
        // size and code, and the offsets in video_header.cpp count from there.
        track.desc_data = entry->body.rest();
    }
}

void read_sizes(mov_track_t& track, byte_reader body, int level) {
    const uint32_t version = body.be32();
    track.samplesize = body.be32();
    const uint32_t count = body.be32();
    mp_msg(MSGT_DEMUX, MSGL_V, "MOV: %*sSample size table! (entries=%u ss=%u)%s\n", level, "", count, track.samplesize,
           version_text(version).c_str());
    // A samplesize other than zero holds for all samples, and no table follows it. The table is
    // then left with no rows, whatever the count says.
    track.sizes = take_table(body, track.samplesize ? 0 : count, 4);
}

void read_edits(mov_track_t& track, byte_reader body, int level) {
    const uint32_t version = body.be32(), count = body.be32();
    mp_msg(MSGT_DEMUX, MSGL_V, "MOV: %*sEdit list table (%u entries)%s\n", level, "", count,
           version_text(version).c_str());
    const bool wide = version >> 24 == 1;
    // A row has two times and a speed: 8 + 8 + 4 bytes in version 1, otherwise 4 + 4 + 4.
    // MOST_EDITS bounds the memory that a long list can claim.
    track.editlist.assign(std::min(body.capped_count(count, wide ? 20 : 12), MOST_EDITS), {});
    int index = 0;
    for (mov_editlist_t& edit : track.editlist) {
        edit.duration = read_time(body, wide);
        // Unlike the duration this is signed: 0xFFFFFFFF must become -1, the mark of an empty
        // edit, and not 4294967295. So just the upper end is capped.
        edit.media_time = std::min(wide ? int64_t(body.be64()) : int32_t(body.be32()), LONGEST_TIME);
        // The speed is used for the message alone, but has to be read to reach the next row.
        // 0x00010000 is 1.0.
        const double speed = int32_t(body.be32()) / 65536.0;
        mp_msg(MSGT_DEMUX, MSGL_V, "MOV: %*s  entry#%d: duration: %d  start time: %d  speed: %3.1fx\n", level, "",
               index, int(edit.duration), int(edit.media_time), speed);
        index++;
    }
}

// False when it is none of those that the tables above describe.
bool read_listed_atom(mov_priv_t& priv, mov_track_t& track, memory_chunk atom, int level) {
    for (const auto& row : plain_atoms) {
        if (row.id != atom.id) continue;
        mp_msg(MSGT_DEMUX, MSGL_V, "MOV: %*s%s!\n", level, "", row.name);
        if (row.type == track_type::unknown)
            lschunks_intrak(priv, track, atom.body, level + 1);
        else
            track.type = row.type;
        return true;
    }
    for (const auto& row : table_atoms) {
        if (row.id != atom.id) continue;
        // All atoms of this table begin with the same two words, so one reader serves them; the
        // row tells which member gets the result.
        const uint32_t version = atom.body.be32(), count = atom.body.be32();
        mp_msg(MSGT_DEMUX, MSGL_V, "MOV: %*s%s (%u %s)%s\n", level, "", row.name, count, row.unit,
               row.tells_version ? version_text(version).c_str() : "");
        track.*row.rows = take_table(atom.body, count, row.row_size);
        return true;
    }
    return false;
}

}  // namespace

// Can be entered again for the same track at a deeper level, and adds to what is already in it.
// The limit on the level keeps a deeply nested file from using up the stack.
void lschunks_intrak(mov_priv_t& priv, mov_track_t& track, byte_reader atoms, int level) {
    if (level > DEEPEST_LEVEL) return;
    while (auto atom = next_chunk(atoms, chunk_layout::atom)) {
        byte_reader& body = atom->body;
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "lschunks %s  %zu\n", code_text(atom->id).c_str(), body.left());
        switch (atom->id) {
            case fourcc("tkhd"):
                read_track_header(track, body, level);
                break;
            case fourcc("mdhd"):
                read_media_header(track, body, level);
                break;
            case fourcc("hdlr"):
                read_handler(track, body, level);
                break;
            case fourcc("stsd"):
                read_descriptions(track, body, level);
                break;
            case fourcc("stsz"):
                read_sizes(track, body, level);
                break;
            case fourcc("elst"):
                read_edits(track, body, level);
                break;
            // These are numbers of other tracks, those that hold the chapters, so they are
            // gathered for the whole file in priv and not in this track.
            case fourcc("chap"):
                while (body.left() >= 4) priv.chapter_tracks.push_back(body.be32());
                break;
            case fourcc("udta"):
                read_user_data(track, body);
                break;
            case fourcc("code"):
            case fourcc("free"):
                break;
            case fourcc("mdat"):
                mp_msg(MSGT_DEMUX, MSGL_WARN, "Hmm, strange MOV, parsing mdat in lschunks?\n");
                // Ends this level only. The callers go on with the atoms behind the container.
                return;
            default:
                // read_listed_atom works on a copy of the atom, so body.left() still tells the
                // full size for the report.
                if (!read_listed_atom(priv, track, *atom, level)) report_unknown_atom(atom->id, body.left());
        }
    }
}

}  // namespace mov
