// A file with one track of sound and no container around it. Each format is one of these, in the demuxer's `priv`.
#pragma once
#include "engine/demux/byte_window.h"

class sound_file {
  public:
    virtual ~sound_file() = default;
    virtual bool read_packet(demuxer_t& demuxer) = 0;  // queues one; false at the end
    // To this time stamp or shortly before. With `early` the player drops what comes too soon, so the decoder can be
    // given a run-up.
    virtual void seek(demuxer_t& demuxer, double time, bool early) = 0;
    virtual double next_pts() const = 0;
};

// Announces the track, selects it, and hands `file` to the demuxer.
sh_audio_t& begin_sound_file(demuxer_t& demuxer, std::shared_ptr<sound_file> file, uint32_t format);

// The operations of such readers.
int sound_file_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds);
void sound_file_seek(demuxer_t& demuxer, float x, float audio_delay, int flags);
int sound_file_control(demuxer_t& demuxer, int command, void* argument);

// The formats of the reader "audio", each from the window's position on. False, and no track, when it isn't taken.
bool open_mpeg_audio(demuxer_t& demuxer, byte_window& window);
bool open_wav(demuxer_t& demuxer, byte_window& window);
bool open_flac(demuxer_t& demuxer, byte_window& window);
// Do enough frames of one kind follow each other, from so many bytes behind the position on?
bool begins_mpeg_audio(byte_window& window, size_t offset);
