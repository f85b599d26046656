// What the application keeps about a file between two plays, as far as the engine has a part in it. Engine thread only.
#pragma once
struct mp_context_t;

// Drops the decoder's switches that were chosen for pictures of another size. Before the decoder is opened.
void drop_unfitting_switches(mp_context_t& player);
// Tells the application what the file that has just started holds.
void report_codecs(const mp_context_t& player);
