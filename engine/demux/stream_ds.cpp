// A stream over the packets of a demux stream: a container inside another one.
#include "engine/demux/demuxer.h"
#include "engine/stream/backends.h"

namespace {

struct ds_priv {
    demux_stream_t* ds;
};

int ds_fill_buffer(stream_t& stream, uint8_t* buffer, int size) {
    return demux_read_data(stream.priv.get<ds_priv>().ds, buffer, size);
}

}  // namespace

stream_t* new_ds_stream(demux_stream_t* ds) {
    stream_ptr stream(new stream_t);
    stream->type = STREAMTYPE_DS;
    stream->fill_buffer = ds_fill_buffer;
    stream->priv.make<ds_priv>().ds = ds;
    start_stream(*stream);
    return stream.release();
}
