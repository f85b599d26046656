// "mf://": a sequence of pictures. Its demuxer reads the files itself.
#include "engine/demux/demuxer.h"
#include "engine/stream/backends.h"

namespace {

bool mf_stream_open(stream_t& stream, int& file_format) {
    stream.type = STREAMTYPE_MF;
    file_format = DEMUXER_TYPE_MF;
    return true;
}

const char* const protocols[] = {"mf", nullptr};

}  // namespace

const stream_info_t stream_info_mf = {
    .info = "Image sequence", .name = "mf", .protocols = protocols, .open = mf_stream_open};
