#include "engine/demux/headers/video_units.h"

#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"

namespace {

constexpr uint32_t START_CODE = 0x00000100;
constexpr int SEARCH_LIMIT = 10 << 20;

int found_code(demux_stream_t* ds) {
    uint8_t value;
    bool got = demux_read_data(ds, &value, 1) == 1;
    ds->next_nal = got ? value : -1;
    return got ? 0x100 + ds->next_nal : 0;
}

}  // namespace

uint8_t* videobuffer(demux_stream_t* ds) {
    if (!ds->videobuffer) ds->videobuffer.reset(new uint8_t[VIDEOBUFFER_SIZE + MP_INPUT_BUFFER_PADDING_SIZE]);
    return ds->videobuffer.get();
}

int sync_video_packet(demux_stream_t* ds) {
    if (ds->next_nal >= 0) return 0x100 + ds->next_nal;
    int skipped;
    if (read_to_start_code(ds, nullptr, SEARCH_LIMIT, &skipped, START_CODE)) return found_code(ds);
    if (skipped == SEARCH_LIMIT) mp_msg(MSGT_DEMUXER, MSGL_ERR, "parse_es: could not sync video stream!\n");
    return 0;
}

int skip_video_packet(demux_stream_t* ds) {
    ds->next_nal = -1;
    return sync_video_packet(ds);
}

int read_video_packet(demux_stream_t* ds) {
    if (VIDEOBUFFER_SIZE - ds->videobuf_len < 5) return 0;
    uint8_t* unit = videobuffer(ds) + ds->videobuf_len;
    unit[0] = unit[1] = 0;
    unit[2] = 1;
    unit[3] = uint8_t(ds->next_nal);
    int read;
    bool found = read_to_start_code(ds, unit + 4, VIDEOBUFFER_SIZE - ds->videobuf_len - 4, &read, START_CODE);
    int size = 4 + read - (found ? 3 : 0);
    ds->videobuf_len += size;
    ds->next_nal = -1;
    if (found) found_code(ds);
    return size;
}
