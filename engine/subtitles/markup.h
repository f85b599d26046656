// The styling of plain subtitle formats, and the override tags of ASS that it becomes: "{\i1}", "\N" for a new line...
// All texts are UTF-8. Plain functions, usable from any thread.
#pragma once
#include <string>
#include <string_view>

inline constexpr size_t longest_subtitle = 1000;  // bytes of one entry; what comes behind is left out

// SubRip's tags <i>, <b>, <u>, <s> and <font>. Braces become "\{" and "\}". Never cuts a character.
std::string subassconvert_subrip(std::string_view text, size_t limit = longest_subtitle);
// MicroDVD's codes, such as {y:i}, and "|" for a new line.
std::string subassconvert_microdvd(std::string_view text, size_t limit = longest_subtitle);

// WebVTT's tags and entities, as far as SubRip has the same ones; other tags go.
std::string webvtt_to_subrip(std::string_view text);
void decode_entities(std::string& text);  // "&amp;" and the few others that subtitles use

// What an ASS text says, without how it looks. Lines are separated by "\n"; empty ones are left out.
std::string ass_plain_text(std::string_view text);

std::string_view cut_at_character(std::string_view text, size_t limit);
