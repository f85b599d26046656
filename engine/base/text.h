// Texts in other charsets, and other small helpers for texts.
#pragma once
#include <string>
#include <string_view>
#include <vector>

// Converts with iconv. What can't be converted becomes "?"; an unknown charset leaves the text as it is.
std::string convert_text(std::string_view text, const std::string& from, const std::string& to);
bool is_utf8(std::string_view text);
// Text of unknown charset, such as tags of music files: as it is when valid UTF-8, else read as what it most likely is.
std::string to_utf8(std::string_view text);

// Capitals and small letters of ASCII are the same, whatever the user's language makes of them.
bool equals_ignoring_case(std::string_view a, std::string_view b);
bool starts_ignoring_case(std::string_view text, std::string_view start);
size_t find_ignoring_case(std::string_view text, std::string_view word);  // npos when it isn't there
std::string lower_case(std::string_view text);
std::string_view trimmed(std::string_view text);
std::string replaced(std::string_view text, std::string_view what, std::string_view with);  // everywhere
std::vector<std::string> split(std::string_view text, char separator);
