#include "platform/text/alphabet.h"

#include <locale.h>
#include <wctype.h>

#include <map>

#include "platform/text/letter_statistics.h"

namespace {

constexpr double followsRarely = 6;  // in addition to what the letter takes by itself
constexpr double unknownLetter = 18;

// Knows the letters of all languages, whatever the user's is.
locale_t unicode() {
    static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return locale;
}

char32_t small(char32_t c) {
    if (isAscii(c)) return isAsciiLetter(c) ? c | 0x20 : c;
    return unicode() ? char32_t(towlower_l(wint_t(c), unicode())) : c;
}

bool isLetter(char32_t c) {
    return isAscii(c) ? isAsciiLetter(c) : unicode() && iswalpha_l(wint_t(c), unicode());
}

char32_t readCharacter(const char*& utf8) {
    const auto lead = uint8_t(*utf8++);
    if (isAscii(lead)) return lead;
    const int more = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    char32_t c = lead & (0x3F >> more);
    for (int i = 0; i < more; i++) c = c << 6 | (uint8_t(*utf8++) & 0x3F);
    return c;
}

template <class Found>
void readLine(const char*& text, Found found) {
    int bits = 0;
    for (char32_t c; (c = readCharacter(text)) != '\n';) {
        if (c >= 'A' && c <= 'Z')
            bits = int(c - 'A');
        else
            found(c, bits);
    }
}

}  // namespace

Alphabet::Alphabet(const char* lines) {
    readLine(lines, [&](char32_t c, int bits) { letters_.emplace(c, Letter{double(bits), letters_.size() + 1}); });
    if (!*lines) return;
    followers_.resize((letters_.size() + 1) * (letters_.size() + 1));
    while (*lines) {
        const size_t row = letters_.at(readCharacter(lines)).place * (letters_.size() + 1);
        readLine(lines, [&](char32_t c, int bits) { followers_[row + letters_.at(c).place] = uint8_t(bits + 1); });
    }
}

const Alphabet& Alphabet::of(std::string_view languages) {
    static const auto all = [] {
        std::map<std::string_view, Alphabet> result;
        for (const LetterStatistics& one : letterStatistics) result.emplace(one.languages, one.lines);
        return result;
    }();
    return all.at(languages);
}

Alphabet::Letter Alphabet::find(char32_t c) const {
    const bool isSign = isAscii(c) && !isAsciiLetter(c);
    const auto found = letters_.find(!isSign ? small(c) : c >= '0' && c <= '9' ? '0' : ' ');
    return found == letters_.end() ? Letter{unknownLetter, 0} : found->second;
}

double Alphabet::bitsBehind(const Letter& before, const Letter& letter) const {
    if (hasIdeographs()) return letter.bits;
    const uint8_t known = followers_[before.place * (letters_.size() + 1) + letter.place];
    return known ? known - 1 : letter.bits + (before.place ? followsRarely : 0);
}

// Words begin with capitals, or have no others.
double Alphabet::bitsOfCase(char32_t before, char32_t c) {
    if (small(c) == c) return 0;
    return !isLetter(before) ? 0.7 : small(before) == before ? 7 : 1.5;
}
