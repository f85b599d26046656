/*
 * Cuts the stream into units at its start codes and collects them in one buffer. Searching for a
 * code uses it up, so its last byte waits in `next_nal` until read_video_packet writes the code
 * back in front of its unit. A sync must therefore come before the first read.
 */
#include "engine/demux/video_units.h"

#include <memory>

#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"

int videobuf_len = 0, next_nal = -1, videobuf_code_len = 0;

namespace {

constexpr uint32_t START_CODE = 0x00000100;
constexpr int SEARCH_LIMIT = 10 << 20;

// When the stream ends right behind 00 00 01, no code waits and the result is 0.
int found_code(demux_stream_t* ds) {
    uint8_t value;
    bool got = demux_read_data(ds, &value, 1) == 1;
    next_nal = got ? value : -1;
    videobuf_code_len = got ? 4 : 0;
    return got ? 0x100 + next_nal : 0;
}

}  // namespace

uint8_t* videobuffer() {
    static const std::unique_ptr<uint8_t[]> bytes(new uint8_t[VIDEOBUFFER_SIZE + MP_INPUT_BUFFER_PADDING_SIZE]);
    return bytes.get();
}

int sync_video_packet(demux_stream_t* ds) {
    if (videobuf_code_len) return 0x100 + next_nal;
    int skipped;
    if (demux_pattern_3(ds, nullptr, SEARCH_LIMIT, &skipped, START_CODE)) return found_code(ds);
    if (skipped == SEARCH_LIMIT) mp_msg(MSGT_DEMUXER, MSGL_ERR, "parse_es: could not sync video stream!\n");
    next_nal = -1;
    return 0;
}

int skip_video_packet(demux_stream_t* ds) {
    videobuf_code_len = 0;
    return sync_video_packet(ds);
}

int read_video_packet(demux_stream_t* ds) {
    // Four bytes of start code and at least one of content must fit.
    if (VIDEOBUFFER_SIZE - videobuf_len < 5) return 0;
    uint8_t* unit = videobuffer() + videobuf_len;
    unit[0] = unit[1] = 0;
    unit[2] = 1;
    unit[3] = uint8_t(next_nal);
    int read;
    bool found = demux_pattern_3(ds, unit + 4, VIDEOBUFFER_SIZE - videobuf_len - 4, &read, START_CODE);
    // `read` includes the 00 00 01 of the next unit: 103 bytes read with a code found make 4 + 103
    // - 3 = 104.
    int size = 4 + read - (found ? 3 : 0);
    videobuf_len += size;
    next_nal = -1;
    videobuf_code_len = 0;
    if (found) found_code(ds);
    return size;
}
