// Tracks of timed text, of a DVD's subtitles, and of closed captions.
#include <algorithm>
#include <cstdio>

#include "engine/base/mp_msg.h"
#include "engine/demux/mov/esds.h"
#include "engine/demux/mov/mov.h"

namespace mov {

namespace {

char letter_of(const mov_track_t& track) {
    if (track.type != track_type::generic) return 0;
    if (track.fourcc == fourcc("tx3g") || track.fourcc == fourcc("text")) return 'm';
    return track.fourcc == fourcc("mp4s") ? 'v' : track.fourcc == fourcc("c608") ? 'c' : 0;
}

// Sixteen times 0x00YYUUVV, if it is there.
byte_span dvd_palette(const mov_track_t& track) {
    byte_reader atoms(track.desc_data);
    atoms.skip(8);
    while (const auto atom = next_chunk(atoms, chunk_layout::atom))
        if (const auto esds = atom->id == fourcc("esds") ? mp4_parse_esds(atom->body) : std::nullopt)
            return esds->decoderConfig;
    return {};
}

// The pictures keep the frame of their DVD when the film is scaled or cropped, which only the text of a VobSub index
// can tell beside the palette. They are drawn in grey.
std::string as_vobsub_index(const mov_track_t& track) {
    std::string text = "size: " + std::to_string(track.display_width) + 'x' + std::to_string(track.display_height);
    byte_reader palette(dvd_palette(track));
    if (palette.left() != 64) return text;
    for (text += "\npalette: "; palette.left();) {
        const int grey = std::clamp((int(palette.be32() >> 16 & 255) - 16) * 255 / 219, 0, 255);
        char colour[16];
        std::snprintf(colour, sizeof colour, "%06x%s", grey * 0x010101, palette.left() ? ", " : "\n");
        text += colour;
    }
    return text;
}

}  // namespace

bool is_subtitles(const mov_track_t& track) {
    return letter_of(track);
}

sh_sub_t* announce_subtitles(demuxer_t& demuxer, const mov_track_t& track) {
    sh_sub_t* sh = new_sh_sub_sid(&demuxer, track.id, track.id, track.language.c_str(), track.title.c_str());
    mp_msg(MSGT_DEMUX, MSGL_INFO, "[mov] Subtitle stream found, -sid %d\n", track.id);
    sh->type = letter_of(track);
    const std::string index = sh->type == 'v' ? as_vobsub_index(track) : "";
    sh->extradata.assign(index.begin(), index.end());
    return sh;
}

demux_packet_ptr as_caption_triplets(const demux_packet_t& sample) {
    std::vector<uint8_t> triplets;
    byte_reader atoms({sample.buffer, size_t(sample.len)});
    while (auto atom = next_chunk(atoms, chunk_layout::atom)) {
        const bool second_field = atom->id == fourcc("cdt2");
        while ((second_field || atom->id == fourcc("cdat")) && atom->body.left() >= 2)
            triplets.insert(triplets.end(), {uint8_t(0xFC | second_field), atom->body.u8(), atom->body.u8()});
    }
    demux_packet_ptr packet = triplets.empty() ? nullptr : new_demux_packet(int64_t(triplets.size()));
    if (!packet) return nullptr;
    std::ranges::copy(triplets, packet->buffer);
    packet->pts = sample.pts;
    return packet;
}

}  // namespace mov
