// Ogg and OGM files. This header is shared by the reader's files.
#pragma once
#include <cmath>
#include <deque>

#include "engine/demux/ogg/logical_stream.h"
#include "engine/demux/seek_points.h"

struct ogg_track : ogg_logical_stream_t {
    using ogg_logical_stream_t::ogg_logical_stream_t;

    double wanted_from = -HUGE_VAL;  // behind a seek: what is over by then is passed over
    bool awaits_key = false;         // and so is all before a key frame
    bool has_new_headers = false;    // those of a further song, which the decoder is still to hear of
};

struct ogg_demux_priv_t {
    ogg_page_finder pages;
    std::deque<ogg_track> tracks;  // an index here is the slot of the header
    double last_time = 0;
    int64_t link_pos = 0;  // where the song begins that is being read

    // Only known once the whole file has been read through.
    key_index seek_points;
    std::vector<seek_point> links;  // further songs, in a file that has any

    ogg_track* find(int serial);
};

// packets.cpp
demux_stream_t* queue_of(const demuxer_t& demuxer, const ogg_track& track);           // null unless it is selected
ogg_track* ogg_find_page_stream(ogg_demux_priv_t& priv, const ogg_found_page& page);  // may begin a further song
void demux_ogg_add_packets(demuxer_t& demuxer, ogg_track& track, const std::vector<ogg_frame_t>& frames);
int demux_ogg_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds);

// comments.cpp: tags and chapters go to the demuxer. The language of the track, empty when none is told.
std::string ogg_read_comments(demuxer_t& demuxer, const ogg_track& track);

// seeking.cpp
// Is this local file one of songs that follow each other, such as recorded radio? Leaves the stream anywhere.
bool ogg_joins_songs(stream_t* stream);
bool ogg_has_directshow_sound(stream_t* stream);  // leaves the stream anywhere, too
void ogg_scan_granules(demuxer_t& demuxer);       // finds the length; reading goes on as if nothing had been
void demux_ogg_seek(demuxer_t& demuxer, float x, float audio_delay, int flags);
