// The rows of demuxer_list, one per container reader. Each is defined at the end of its reader's file.
#pragma once
#include "engine/demux/demuxer.h"

// MPEG streams

// AVI and ASF

// Sound files and RealMedia
extern const demuxer_desc_t demuxer_desc_audio;
extern const demuxer_desc_t demuxer_desc_aac;
extern const demuxer_desc_t demuxer_desc_rawaudio;
extern const demuxer_desc_t demuxer_desc_real;
extern const demuxer_desc_t demuxer_desc_realaudio;
extern const m_option_t demux_rawaudio_opts[];

// Matroska and QuickTime

// Ogg and older containers

// FFmpeg
extern const demuxer_desc_t demuxer_desc_lavf;
extern const demuxer_desc_t demuxer_desc_lavf_preferred;
