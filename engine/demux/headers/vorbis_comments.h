// The list of tags that Xiph's codecs carry: "KEY=value", after the name of the encoder.
#pragma once
#include "engine/base/byte_reader.h"
#include "engine/demux/demuxer.h"

struct vorbis_comment_t {
    std::string key, value;  // neither is empty
};

// Those that mark chapters aren't returned: they become the demuxer's chapters, unless it has some.
std::vector<vorbis_comment_t> read_vorbis_comments(demuxer_t& demuxer, byte_reader block);
