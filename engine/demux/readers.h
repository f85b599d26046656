// The rows of demuxer_list, one per container reader. Each is defined at the end of its reader's file.
#pragma once
#include "engine/demux/demuxer.h"

// MPEG streams

// AVI and ASF

// Sound files and RealMedia

// Matroska and QuickTime

// Ogg and older containers

// FFmpeg
extern const demuxer_desc_t demuxer_desc_lavf;
extern const demuxer_desc_t demuxer_desc_lavf_preferred;
