// The lines of text in a YUV4MPEG stream.
#pragma once
#include "engine/demux/stheader.h"
#include "engine/stream/stream.h"

enum class y4m_result { ok, out_of_range, cut_short, bad_header, unknown_tag, bad_magic, end_of_file, new_stream };
const char* y4m_strerr(y4m_result result);

struct y4m_stream_info_t {
    int width = -1, height = -1;
    double fps = 15, sample_aspect = 0;
    bool has_full_range = false;
    first_field field_order = first_field::unknown;
    bool is_420 = true;

    bool is_playable() const;
    int64_t frame_length() const { return int64_t(width) * height + 2 * int64_t((width + 1) / 2) * ((height + 1) / 2); }
};

// Of either form. After a fault `info` has all that could be understood.
y4m_result y4m_read_stream_header(stream_t* stream, y4m_stream_info_t& info);
// With `new_stream`, the line was the header of a further stream, and `joined` is what that says.
y4m_result y4m_read_frame_header(stream_t* stream, y4m_stream_info_t& joined);
