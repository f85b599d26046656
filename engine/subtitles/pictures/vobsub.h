// A DVD's subtitles as files of one name: ".idx" says when and where, ".sub" has the packets, ".ifo" may have the
// colours. They may also lie in an archive ".rar". Only the index is read at once. A set belongs to one thread.
#pragma once
#include <deque>
#include <string>

#include "engine/stream/stream.h"
#include "engine/subtitles/pictures/spudec.h"

struct vobsub_entry {
    int64_t time;      // ticks since the start of the film
    int64_t position;  // of its first packet in the ".sub"
    int64_t next_position = INT64_MAX;
};

struct vobsub_track {
    std::string language;
    std::vector<vobsub_entry> entries;  // in the order of their times
};

struct vobsub_packet {
    int64_t time;
    std::vector<uint8_t> data;  // one whole subtitle
};

struct vobsub_ifo {
    spu_palette palette;
    int width, height;
};

struct vobsub_t {
    std::array<vobsub_track, 32> tracks;
    int langidx = -1;   // the track that the index prefers
    int selected = -1;  // the one that is shown
    std::optional<vobsub_ifo> ifo;
    std::string extradata;  // for spudec_new_scaled()
    stream_ptr sub;

    const vobsub_entry* read_entry = nullptr;
    std::deque<vobsub_packet> unsent;  // of that entry
};

// `name` has no extension; `ifo` may be empty. Null when there is no such set. With `force` that is said, and an index
// isn't needed.
std::unique_ptr<vobsub_t> vobsub_open(const std::string& name, const std::string& ifo, bool force);
std::optional<vobsub_ifo> vobsub_parse_ifo(const std::string& path, bool force);
void vobsub_parse_index(vobsub_t& set, std::string_view text);  // up to the first line that is wrong

// The first track in one of these languages, "de,fr"; else `preferred`, else the first that there is, else -1.
int vobsub_set_from_lang(const vobsub_t& set, const std::string& languages, int preferred);
// The latest subtitle that has begun by `now`, unless it has been given already. `now` may jump.
std::optional<vobsub_packet> vobsub_get_packet(vobsub_t& set, int track, int64_t now);
void vobsub_seek(vobsub_t& set);  // what has been given is wanted again

// To 0x00YYUUVV: a colour of an index's palette, and plain 0xRRGGBB.
uint32_t vobsub_palette_to_yuv(uint32_t colour);
uint32_t vobsub_rgb_to_yuv(uint32_t colour);

// The file, or else the member with its name, or else with its extension, of the archive ".rar" beside it.
stream_ptr rar_open(const std::string& path);
