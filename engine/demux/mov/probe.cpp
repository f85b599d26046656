// The top-level atoms: is this a movie, or a list of references to others?
#include <cinttypes>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/mov/mov.h"

namespace mov {

namespace {

// 128 MiB; the limit for a movie header, which is held in memory whole.
constexpr uint64_t LARGEST_HEADER = 128 << 20;

constexpr struct {
    uint32_t code;
    const char* name;
} brands[] = {
    {fourcc("M4A "), "Apple iTunes AAC-LC Audio"},
    {fourcc("M4P "), "Apple iTunes AAC-LC Protected Audio"},
    {fourcc("3gp1"), "3GPP Profile 1"},
    {fourcc("3gp2"), "3GPP Profile 2"},
    {fourcc("3g2a"), "3GPP Profile 2"},
    {fourcc("3gp3"), "3GPP Profile 3"},
    {fourcc("3gp4"), "3GPP Profile 4"},
    {fourcc("3gp5"), "3GPP Profile 5"},
    {fourcc("isom"), "ISO Base Media"},
    {fourcc("mmp4"), "Mobile ISO/IEC 14496-1 (MPEG-4 system)"},
    {fourcc("mp41"), "ISO/IEC 14496-1 (MPEG-4 system) v1"},
    {fourcc("mp42"), "ISO/IEC 14496-1 (MPEG-4 system) v2"},
    {fourcc("qt  "), "Original QuickTime"},
};

// Only prints what the file says of itself; mov_check_file doesn't decide by it. Of a long list no
// more than 256 bytes are read, which is the major brand, the version and up to 62 compatible
// brands.
void report_brands(stream_t* stream, const chunk_t& atom) {
    constexpr int64_t MOST_READ = 256;
    const auto body = read_block(stream, uint64_t(std::min(atom.size, MOST_READ)));
    if (!body) return;
    byte_reader bytes(*body);
    // Little-endian, because fourcc codes have their first character in the lowest byte. The
    // version behind it is an ordinary big-endian number.
    const uint32_t major = bytes.le32();
    const char* name = nullptr;
    for (const auto& brand : brands)
        if (brand.code == major) name = brand.name;
    if (name)
        mp_msg(MSGT_DEMUX, major == fourcc("isom") ? MSGL_V : MSGL_INFO, "ISO: File Type Major Brand: %s\n", name);
    else
        mp_msg(MSGT_DEMUX, MSGL_WARN, "ISO: Unknown File Type Major Brand: %s\n", code_text(major).c_str());
    const uint32_t minor = bytes.be32();
    mp_msg(MSGT_DEMUX, MSGL_V, "ISO: File Type Minor Version: %d\n", int(minor));
    for (int i = 0; bytes.left() >= 4; i++) {
        const std::string brand = bytes.text(4);
        mp_msg(MSGT_DEMUX, MSGL_V, "ISO: File Type Compatible Brand #%d: %s\n", i, brand.c_str());
    }
}

// Each entry of the list is an atom with its own atoms for the reference and its conditions.
// `in_entry` lets the function call itself for an entry but not for one inside another, so it goes
// one level down at most.
void queue_references(demuxer_t& demuxer, byte_reader atoms, bool in_entry = false) {
    while (auto atom = next_chunk(atoms, chunk_layout::atom)) {
        byte_reader& body = atom->body;
        if (atom->id == fourcc("rmda") && !in_entry) {
            queue_references(demuxer, body, true);
        } else if (atom->id == fourcc("rdrf")) {
            body.skip(8);  // flags and kind
            const uint32_t length = body.be32();
            auto packet = packet_of(body.bytes(body.capped_count(length, 1)), 0, 0);
            // An empty reference isn't queued, so it doesn't count as one in is_reference_movie
            // either.
            if (!packet || !packet->len) continue;
            // The reference itself is the packet's content; the video queue serves as the
            // playlist.
            ds_add_packet(demuxer.video, std::move(packet));
            mp_msg(MSGT_DEMUX, MSGL_V, "Added reference to playlist\n");
        } else if (atom->id == fourcc("rmdr")) {
            // The rate is the second half of these 8 bytes, and int() keeps just the low 32 bits.
            mp_msg(MSGT_DEMUX, MSGL_V, "  min. data rate: %d bits/sec\n", int(body.be64()));
        } else if (atom->id == fourcc("rmqu")) {
            mp_msg(MSGT_DEMUX, MSGL_V, "  quality index: %d\n", int(body.be32()));
        }
    }
}

// True when the header is a list of references, which are then queued.
bool is_reference_movie(demuxer_t& demuxer, byte_reader header) {
    const auto first = next_chunk(header, chunk_layout::atom);
    if (!first || first->id != fourcc("rmra")) return false;
    mp_msg(MSGT_DEMUX, MSGL_INFO, "MOV: Reference Media file!!!\n");
    queue_references(demuxer, first->body);
    return demuxer.video->packs > 0;
}

}  // namespace

// Returns the type of demuxer for the file, or 0 when it isn't a movie that can be played. It
// walks the top-level atoms until it has both a header and data, in whichever order they come, and
// looks no further: with the header in front, the walk ends at the data.
int mov_check_file(demuxer_t& demuxer) {
    mp_msg(MSGT_DEMUX, MSGL_V, "Checking for MOV\n");
    std::optional<std::vector<uint8_t>> header;  // read at once: a pipe has no way back to it
    bool has_data = false, first = true;
    for (chunk_walker walker(demuxer.stream, chunk_layout::atom); !header || !has_data; first = false) {
        const auto atom = walker.next();
        if (!atom) break;
        switch (atom->id) {
            case fourcc("free"):
            case fourcc("junk"):
            case fourcc("skip"):
                mp_msg(MSGT_DEMUX, MSGL_DBG2, "MOV: free space (len: %" PRId64 ")\n", atom->end() - atom->start);
                break;
            case fourcc("PICT"):
            case fourcc("pnot"):
                break;
            case fourcc("ftyp"):
                report_brands(demuxer.stream, *atom);
                break;
            case fourcc("moov"):
                mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Movie header found!\n");
                mp_msg(MSGT_DEMUX, MSGL_DBG2, "MOV: Movie header: start: %" PRIx64 " end: %" PRIx64 "\n", atom->body,
                       atom->end());
                // A header that can't be read leaves this empty, so the walk goes on, and the file
                // is refused unless another one follows.
                header = read_block(demuxer.stream, uint64_t(atom->size), LARGEST_HEADER);
                if (header && is_reference_movie(demuxer, byte_reader(*header)))
                    return demuxer.type = DEMUXER_TYPE_PLAYLIST;
                break;
            case fourcc("wide"):
                mp_msg(MSGT_DEMUX, MSGL_V, "MOV: 'WIDE' chunk found!\n");
                // With no data seen so far, this atom counts as data itself; after that it changes
                // nothing.
                if (has_data) break;
                [[fallthrough]];
            case fourcc("mdat"):
                mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Movie DATA found!\n");
                mp_msg(MSGT_DEMUX, MSGL_DBG2, "MOV: Movie data: start: %" PRIx64 " end: %" PRIx64 "\n", atom->body,
                       atom->end());
                has_data = true;
                break;
            default:
                // A file has to begin with one of the codes above to be taken for a movie. Later
                // on, unknown atoms are reported and stepped over.
                if (first) return 0;
                report_unknown_atom(atom->id, uint64_t(atom->end() - atom->start));
        }
    }
    if (header && has_data) {
        // The private data is made only now, so a refused file leaves none behind. The payload
        // becomes the first entry of `headers`, which lschunks counts on when it looks for a
        // second one.
        demuxer.priv.make<mov_priv_t>().headers.push_back(std::move(*header));
        return DEMUXER_TYPE_MOV;
    }
    // One of the two is missing here, so at most one warning is printed; a file with neither is
    // refused without any.
    if (header) mp_msg(MSGT_DEMUX, MSGL_WARN, "MOV: missing data (mdat) chunk! Maybe broken file...\n");
    if (has_data) mp_msg(MSGT_DEMUX, MSGL_WARN, "MOV: missing header (moov/cmov) chunk! Maybe broken file...\n");
    return 0;
}

}  // namespace mov
