#pragma once

// Formats of files that only name others. FFmpeg opens those by itself, wherever they lie.
inline constexpr const char* listFormats[] = {"hls", "dash", "concat", "imf"};
