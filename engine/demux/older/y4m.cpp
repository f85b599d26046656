// YUV4MPEG2, and its older form with a header of fixed places: lines of text between plain 4:2:0 pictures.
#include <algorithm>
#include <sstream>

#include "engine/base/mp_msg.h"
#include "engine/demux/chunks.h"
#include "engine/demux/older/simple_tracks.h"
#include "engine/demux/readers.h"
#include "engine/demux/seek_points.h"

namespace {

// What the header told, and the number of the next picture, from which its time is worked out. The
// defaults hold for whatever a header leaves out.
struct y4m_priv_t {
    int width = 0, height = 0;
    double fps = 15, pixel_aspect = 0;
    bool old_form = false;
    int64_t frame = 0;

    // Chroma sides round up for odd sizes: 5x3 takes 15 bytes of luma and twice 3x2 of chroma, 27
    // in all.
    int64_t picture_size() const { return int64_t(width) * height + 2 * int64_t((width + 1) / 2) * ((height + 1) / 2); }
};

std::string read_line(stream_t* stream) {  // empty when it doesn't end
    std::string line;
    // The newline is consumed but not returned. At most 255 letters may come before it, so binary
    // data can't be gathered without end.
    for (int letter; line.size() < 256 && (letter = stream_read_char(stream)) >= 0; line += char(letter))
        if (letter == '\n') return line;
    return {};
}

// "30000:1001" gives 29.97. Text that isn't two positive numbers, such as "0:0", gives `unknown`.
double ratio(const std::string& text, double unknown) {
    std::istringstream in(text);
    int above = 0, below = 0;
    char colon;
    in >> above >> colon >> below;
    return above > 0 && below > 0 ? double(above) / below : unknown;
}

// The old form has width, height and a rate code in fixed places; the newer one has words marked
// by their first letter. Fields found before a failure stay in `file`, so use it only after true.
bool parse_header(const std::string& line, y4m_priv_t& file) {
    std::istringstream words(line);
    std::string word;
    words >> word;
    file.old_form = word == "YUV4MPEG";
    if (file.old_form) {
        constexpr double rates[] = {25, 23.976, 24, 25, 29.97, 30, 50, 59.94, 60};
        unsigned code = 0;
        words >> file.width >> file.height >> code;
        // Code 4 means 29.97. A code that is absent or above 8 falls back to the first entry, 25.
        file.fps = rates[code < std::size(rates) ? code : 0];
    } else if (word != "YUV4MPEG2") {
        return false;
    }
    while (words >> word) {
        const std::string value = word.substr(1);
        if (word[0] == 'W') std::istringstream(value) >> file.width;
        if (word[0] == 'H') std::istringstream(value) >> file.height;
        if (word[0] == 'F') file.fps = ratio(value, 15);
        if (word[0] == 'A') file.pixel_aspect = ratio(value, 0);
        if (word[0] == 'C' && value != "420" && value != "420jpeg" && value != "420mpeg2" && value != "420paldv")
            return false;
    }
    // Later divisions by the height and by the picture size rely on both sides being positive.
    return std::min(file.width, file.height) > 0 && std::max(file.width, file.height) <= MAX_PICTURE_SIDE;
}

int y4m_check_file(demuxer_t& demuxer) {
    const int64_t start = stream_tell(demuxer.stream);
    // The tenth byte stays zero and ends the text for the comparisons below.
    char mark[10] = {};
    stream_read(demuxer.stream, mark, 9);
    if (std::string_view(mark) != "YUV4MPEG2" && std::string_view(mark) != "YUV4MPEG ") return 0;
    stream_seek(demuxer.stream, start);
    return mark[8] == '2' ? accept_when_named(demuxer) : DEMUXER_TYPE_Y4M;
}

demuxer_t* demux_open_y4m(demuxer_t& demuxer) {
    auto& file = demuxer.priv.make<y4m_priv_t>();
    if (!parse_header(read_line(demuxer.stream), file)) {
        mp_msg(MSGT_DEMUXER, MSGL_FATAL, "error parsing YUV4MPEG header: %s\n", "bad stream or frame header");
        return nullptr;
    }
    // 720x576 with pixels of 16:15 comes to 1.33. Without a pixel aspect the result stays 0.
    add_only_video(demuxer, fourcc("I420"), file.width, file.height, file.fps).aspect =
        float(file.pixel_aspect * file.width / file.height);
    demuxer.movi_start = stream_tell(demuxer.stream);
    // The 6 is the length of "FRAME" and its newline, the shortest line before a picture.
    const int64_t frames = (demuxer.stream->end_pos - demuxer.movi_start) / (file.picture_size() + 6);
    demuxer.duration = double(std::max<int64_t>(frames, 0)) / file.fps;
    if (!file.old_form) demuxer.seekable = false;  // the lines between its pictures may have any length
    return &demuxer;
}

int demux_y4m_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    auto& file = demuxer.priv.get<y4m_priv_t>();
    demuxer.filepos = stream_tell(demuxer.stream);
    const std::string line = read_line(demuxer.stream);
    // Where files were joined, another header stands between pictures. With the same size this
    // returns 1 without a packet, and the next call reads on; with another size the reading ends.
    if (y4m_priv_t joined; parse_header(line, joined))
        return joined.width == file.width && joined.height == file.height;
    if (!line.starts_with("FRAME") || !stream_holds(demuxer.stream, uint64_t(file.picture_size()))) return 0;
    // The file holds no times, so they come from the picture count: at 25 a second, picture 50 is
    // due at 2.0.
    return ds_read_packet(demuxer.video, demuxer.stream, file.picture_size(), double(file.frame++) / file.fps,
                          demuxer.filepos, DP_FLAG_KEY);
}

// Works only where each picture takes the same number of bytes, so that its place is a plain
// product. `frame` must move along with the stream, since the next packet's time is counted from
// it.
void demux_seek_y4m(demuxer_t& demuxer, float x, float, int flags) {
    auto& file = demuxer.priv.get<y4m_priv_t>();
    if (!file.old_form) return;
    // The upper clamp keeps the offset within 64 bits: the largest picture is about 4e8 bytes,
    // which makes 4e17 at most.
    file.frame =
        int64_t(std::clamp(seek_target(demuxer, x, flags, double(file.frame) / file.fps) * file.fps, 0.0, 1e9));
    stream_seek(demuxer.stream, demuxer.movi_start + file.frame * (file.picture_size() + 6));
}

}  // namespace

const demuxer_desc_t demuxer_desc_y4m = {
    .info = "YUV4MPEG2 demuxer",
    .name = "y4m",
    .shortdesc = "YUV4MPEG2",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_Y4M,
    .safe_check = 1,
    .check_file = y4m_check_file,
    .fill_buffer = demux_y4m_fill_buffer,
    .open = demux_open_y4m,
    .seek = demux_seek_y4m,
    .control = control_timed_packets,
};
