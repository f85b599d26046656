// Input from a tuner. These devices have none: the name is known, and refused.
#include "engine/base/demuxer_type.h"
#include "engine/demux/demuxer.h"

extern const demuxer_desc_t demuxer_desc_tv = {
    .info = "TV input",
    .name = "tv",
    .shortdesc = "TV",
    .author = "",
    .comment = "not on this device",
    .type = DEMUXER_TYPE_TV,
    .fill_buffer = [](demuxer_t&, demux_stream_t&) { return 0; },
    .open = [](demuxer_t&) -> demuxer_t* { return nullptr; },
    .why_unseekable = "TV input is not seekable! (Seeking will probably be for changing channels ;)",
};
