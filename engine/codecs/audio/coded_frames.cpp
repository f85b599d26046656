/*
 * Slides a window of one header over the stream, byte by byte, until the parser accepts it, then
 * reads the rest of the frame behind it. a_in_buffer_len stays 0 unless a whole frame was read.
 */
#include "engine/codecs/audio/coded_frames.h"

#include <cstring>

#include "engine/codecs/dec_audio.h"
#include "engine/demux/demuxer.h"

bool find_coded_frame(sh_audio_t& sh, int header_size, frame_parser parse) {
    sh.a_in_buffer_len = 0;
    if (sh.ds->buffer_pos >= sh.ds->buffer_size) note_audio_time(sh, ds_get_next_pts(sh.ds));
    uint8_t* const frame = sh.a_in_buffer.data();
    const auto read = [&](int at, int count) { return demux_read_data(sh.ds, frame + at, count) == count; };
    if (!read(0, header_size)) return false;
    int length;
    // A length below header_size would make the last read negative, and one above the buffer would
    // overrun it, so both count as no header.
    while ((length = parse(sh, frame)) < header_size || length > int(sh.a_in_buffer.size())) {
        memmove(frame, frame + 1, size_t(header_size - 1));
        if (!read(header_size - 1, 1)) return false;
    }
    if (!read(header_size, length - header_size)) return false;
    sh.a_in_buffer_len = length;
    return true;
}
