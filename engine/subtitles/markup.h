// The styling of plain subtitle formats, and the override tags of ASS that it becomes: "{\i1}", "\N" for a new line...
// All texts are UTF-8. Plain functions, usable from any thread.
#pragma once
#include <string>
#include <string_view>

inline constexpr size_t longest_subtitle = 1000;  // bytes of one entry; what comes behind is left out

// Behind a "<" or a backslash, which is nothing but that then. It isn't seen itself.
inline constexpr std::string_view no_code = "\u2060";

// SubRip's tags <i>, <b>, <u>, <s>, <br> and <font>, and characters by name or number. Braces become "\{" and "\}".
// Never cuts a character.
std::string subassconvert_subrip(std::string_view text, size_t limit = longest_subtitle);
// The same for text that knows no codes, such as MP4's own: a backslash is one.
std::string subassconvert_plain(std::string_view text, size_t limit = longest_subtitle);
// MicroDVD's codes, such as {y:i}, and "|" for a new line.
std::string subassconvert_microdvd(std::string_view text, size_t limit = longest_subtitle);

// WebVTT's tags, as far as SubRip has the same ones; others go.
std::string webvtt_to_subrip(std::string_view text);
void decode_entities(std::string& text);  // "&amp;", "&eacute;", "&#233;", "&#xE9;"

// What an ASS text says, without how it looks. Lines are separated by "\n"; empty ones are left out.
std::string ass_plain_text(std::string_view text);

std::string_view cut_at_character(std::string_view text, size_t limit);
