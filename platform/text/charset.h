// Texts that don't say which encoding they are in. Any thread.
#pragma once
#include <string>
#include <string_view>

bool isUtf8(std::string_view text);
// The charset that the bytes leave no doubt about, such as UTF-16LE; else empty. Nothing but ASCII may be anything.
std::string statedCharset(std::string_view text);

struct CharsetGuess {
    std::string charset;  // as iconv knows it
    bool sure;            // read in any other way, the letters would make no words
    double notWestern;    // how many bits speak for this rather than for WINDOWS-1252, which most texts are in
};
// The longer the text, the better the guess: some names are words in two languages.
// Those in the usual charset are a little more likely to be words in that one.
CharsetGuess guessCharset(std::string_view text, std::string_view usual = {});

// How many bytes to leave out at a bad character: with less, all that follows in a text of pairs would be torn apart.
size_t unitOf(const char* charset);
