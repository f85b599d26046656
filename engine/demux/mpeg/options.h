// Options of the readers of transport and program streams.
#pragma once

inline int ts_prog = 0;              // the program to play; 0: the first that has picture or sound
inline int ts_probe = 0;             // bytes to look through for tracks; 0: until they are found
inline int ts_keep_broken = 0;       // use packets that the receiver has marked as damaged
inline int audio_substream_id = -1;  // the only one to take of sound that has substreams
inline int ps_probe = 0;             // bytes of a video stream in which to look for its codec; 0: as many as it takes
