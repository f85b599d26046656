// What the engine keeps about a file between two plays: one text of 19 fields. Engine thread only.
#pragma once
struct mp_context_t;

// Takes the decoder's switches from the record of the file that is being opened, before its decoder is.
void loadfileSettings(mp_context_t& player);
// Writes the record of the file that has just started.
void savefileSettings(const mp_context_t& player);
