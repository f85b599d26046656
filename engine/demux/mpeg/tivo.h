// TiVo recordings have their captions in records of their own. The reader puts them into the video stream as user data
// that begins with "TY", so that they come to the decoder of captions together with their picture.
#pragma once
#include <cstdint>
#include <span>

// The play loop puts the subtitles' own functions here.
struct tivo_caption_hooks {
    void (*process)(std::span<const uint8_t> data) = [](std::span<const uint8_t>) {};  // what follows "TY"
    void (*clear)() = [] {};                                                           // behind a seek
    void (*end)() = [] {};                                                             // of the recording
};
inline tivo_caption_hooks tivo_captions;
