// What tracks are called, apart from their language.
#pragma once
#include <string>
#include <string_view>

struct AVStream;

// MP4 names tracks by their "handler", or beside it. Most programs leave their own name there, or count channels: then
// it is empty.
std::string titleInMp4(std::string_view name);

// `disposition` is a set of FFmpeg's flags. What they tell becomes a title, as in "Forced", unless the title says so.
std::string titleWithFlags(std::string title, int disposition);

std::string titleOf(const AVStream& stream);
