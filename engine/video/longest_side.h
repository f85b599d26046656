#pragma once

// Of the pictures that are made here; decoders may hand on larger ones.
inline constexpr int longest_side = 16384;
