// Sequences of pictures ("mf://"): which files belong to one.
#pragma once
#include <memory>
#include <string>
#include <vector>

struct mf_t {
    int curr_frame = 0;  // the next to deliver
    std::vector<std::string> names;
};

// The text is "@LIST-FILE", a list of names between commas, a numbered name such as "shot%03d.png", or a wildcard.
// Null when a wildcard matches nothing.
std::unique_ptr<mf_t> open_mf(const std::string& text);

// What the files can't say themselves ("w", "h", "fps" and "type").
extern int mf_w, mf_h;
extern double mf_fps;
extern std::string mf_type;
