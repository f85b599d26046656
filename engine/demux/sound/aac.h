// For readers that can't tell how long a bare AAC file plays.
#pragma once
struct stream_t;

// Seconds, projected from parts of a remote file. Leaves the stream anywhere.
double aac_length(stream_t* stream);
