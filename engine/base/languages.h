#pragma once
#include <string>
#include <string_view>

// The three letters by which libraries know the language of a tag: "ger" for "de", "deu" and "de-AT". What isn't known
// stays, less its region.
std::string language_code(std::string_view tag);

// Whether a track in `language` is what somebody asks for, however the two are written.
bool is_language(std::string_view language, std::string_view wanted);
