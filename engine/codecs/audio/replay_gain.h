// The loudness correction that the comments of a Vorbis stream ask for; the album's goes before the track's.
#pragma once

struct replay_gain {
    float gain = 0, peak = 0;  // decibels; a part of full scale

    void read(const char* comment);  // any comment, in the order of the stream
    float scale() const;             // never so much that the peak clips
};
