#pragma once
#include <string>

// The filter that mixes this many channels, in the engine's order, into as many as the user asks for. Empty when those
// are no fewer.
std::string downmix_filter(int channels, int wanted);
