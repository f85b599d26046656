// In each encoding the same bytes are other letters. Those that follow each other as they do in one of its languages
// are the right ones. What they take is counted in bits: one bit more is half as likely.
#include "platform/text/charset.h"

#include <iconv.h>
#include <strings.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/text/alphabet.h"
#include "platform/text/letter_statistics.h"

namespace {

constexpr size_t longestSample = 8000;  // bytes

constexpr double besideLatin = 6;                         // an ideograph without a blank between them
constexpr double commonIdeograph = 14;                    // one of the thousands that every school teaches
constexpr double noText = 25;                             // a byte or a control character that stands in no text
constexpr double foreignWord = 2, mostForeignWords = 30;  // in Latin letters, where others are usual
constexpr double otherLanguage = 0.5, mostOtherLanguage = 16;
constexpr double certain = 14;

struct Encoding {
    const char* charset;
    const char* languages;
    double rarity;
    uint8_t firstCommon, lastCommon;  // first bytes of the common ideographs
};
constexpr Encoding encodings[] = {
    // the western one first
    {"WINDOWS-1252", "western", 0},
    {"WINDOWS-1250", "central", 4},
    {"WINDOWS-1251", "cyrillic", 3},
    {"WINDOWS-1253", "greek", 3},
    {"WINDOWS-1254", "turkish", 4},
    {"WINDOWS-1255", "hebrew", 3},
    {"WINDOWS-1256", "arabic", 3},
    {"WINDOWS-1257", "baltic", 6.5},
    {"WINDOWS-1258", "vietnamese", 5},
    {"CP874", "thai", 3},
    {"CP949", "korean", 3},
    {"CP932", "japanese", 3, 0x88, 0x97},
    {"EUC-JP", "japanese", 4, 0xB0, 0xCF},
    {"GB18030", "simplified", 3, 0xB0, 0xD7},
    {"BIG5-HKSCS", "traditional", 3, 0xA4, 0xC6},
    {"ISO-8859-15", "western", 2},
    {"ISO-8859-2", "central", 8},
    {"ISO-8859-5", "cyrillic", 7},
    {"ISO-8859-7", "greek", 7},
    {"KOI8-U", "cyrillic", 4},
    {"CP850", "western", 12},
    {"CP852", "central", 13},
    {"CP866", "cyrillic", 8},
    {"MACINTOSH", "western", 14},
    {"MAC-CYRILLIC", "cyrillic", 12},
};

// Takes one character after the other from a text.
class Decoder {
  public:
    explicit Decoder(const char* charset) : converter_(iconv_open("UTF-32LE", charset)) {
        for (size_t i = 0; i < 256; i++) {
            const char byte = char(i);
            single_[i] = isAscii(char32_t(i)) ? char32_t(i) : convert({&byte, 1});
        }
        if (isValid() && !std::count(single_.begin(), single_.end(), unfinished)) close();
    }
    ~Decoder() { close(); }
    Decoder(const Decoder&) = delete;
    Decoder& operator=(const Decoder&) = delete;

    // 0 for a byte that is none.
    char32_t take(std::string_view& text) const {
        char32_t c = single_[uint8_t(text[0])];
        size_t length = 1;
        while (c == unfinished && length < text.size()) c = convert(text.substr(0, ++length));
        if (c == unfinished) c = 0;
        text.remove_prefix(c ? length : 1);
        return c;
    }

  private:
    static constexpr char32_t unfinished = 0xFFFFFFFF;

    char32_t convert(std::string_view bytes) const {
        if (!isValid()) return 0;
        char32_t result[4] = {};
        char *in = const_cast<char*>(bytes.data()), *out = reinterpret_cast<char*>(result);
        size_t left = bytes.size(), room = sizeof result;
        iconv(converter_, nullptr, nullptr, nullptr, nullptr);
        if (iconv(converter_, &in, &left, &out, &room) == size_t(-1)) return errno == EINVAL ? unfinished : 0;
        if (!result[0]) iconv(converter_, nullptr, nullptr, &out, &room);  // it waited for an accent
        return result[0];
    }

    bool isValid() const { return converter_ != iconv_t(-1); }
    void close() {
        if (isValid()) iconv_close(converter_);
        converter_ = iconv_t(-1);
    }

    iconv_t converter_;  // of those with longer characters
    std::array<char32_t, 256> single_;
};

struct Reading {
    const char* charset;
    double cost;
    std::u32string text;
};

Reading readAs(const Encoding& encoding, const Decoder& decoder, std::string_view text) {
    const Alphabet& alphabet = Alphabet::of(encoding.languages);
    Reading reading{encoding.charset, encoding.rarity};
    double& cost = reading.cost;
    char32_t before = ' ';
    Alphabet::Letter letterBefore = alphabet.find(before);
    while (!text.empty()) {
        const auto first = uint8_t(text[0]);
        const char32_t c = decoder.take(text);
        reading.text += c;
        if (c == 0 || (c >= 0x80 && c < 0xA0)) {
            cost += noText;
            continue;
        }
        Alphabet::Letter letter = alphabet.find(c);
        if (!isAscii(before) || !isAscii(c)) {
            if (alphabet.hasIdeographs()) {
                if (!letter.place && first >= encoding.firstCommon && first <= encoding.lastCommon)
                    letter.bits = commonIdeograph;
                if (isAsciiLetter(before) || isAsciiLetter(c)) cost += besideLatin;
            }
            cost += alphabet.bitsBehind(letterBefore, letter) + Alphabet::bitsOfCase(before, c);
        }
        before = c;
        letterBefore = letter;
    }
    return reading;
}

// What the letters that are the same in all encodings say about the language.
std::map<std::string_view, double> costOfLanguages(std::string_view text) {
    std::map<std::string_view, double> costs;
    for (const char* name : {"western", "central", "turkish", "baltic", "vietnamese"}) costs[name] = 0;
    double words = 0;
    char32_t before = ' ';
    for (const char byte : text) {
        const char32_t c = uint8_t(byte);
        if (isAscii(before) && isAscii(c) && (isAsciiLetter(before) || isAsciiLetter(c))) {
            words += !isAsciiLetter(before);
            for (auto& [name, cost] : costs) {
                const Alphabet& alphabet = Alphabet::of(name);
                cost += otherLanguage * alphabet.bitsBehind(alphabet.find(before), alphabet.find(c));
            }
        }
        before = c;
    }
    const double least = std::ranges::min_element(costs, {}, [](const auto& one) { return one.second; })->second;
    for (auto& [name, cost] : costs) cost = std::min(cost - least, mostOtherLanguage);
    for (const Encoding& encoding : encodings)
        costs.emplace(encoding.languages, std::min(foreignWord * words, mostForeignWords));
    return costs;
}

bool isAllAscii(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char c) { return isAscii(uint8_t(c)); });
}

// The lines that tell the most: those with letters beyond ASCII, and a few others.
std::string sampleOf(std::string_view text) {
    std::string telling, others;
    while (!text.empty() && telling.size() < longestSample) {
        const std::string_view line = text.substr(0, std::min(text.find_first_of("\r\n"), text.size() - 1) + 1);
        std::string& lines = isAllAscii(line) ? others : telling;
        lines += line.substr(0, longestSample - std::min(longestSample, lines.size()));
        text.remove_prefix(line.size());
    }
    return telling + '\n' + others;
}

// Texts without a mark are UTF-16 when every other byte is nearly always 0.
const char* utf16WithoutMark(std::string_view bytes) {
    bytes = bytes.substr(0, 4096);
    size_t zeros[2] = {};
    for (size_t i = 0; i < bytes.size(); i++) zeros[i % 2] += !bytes[i];
    if (bytes.size() < 4 || (zeros[0] + zeros[1]) * 5 < bytes.size()) return nullptr;
    return zeros[1] > zeros[0] ? "UTF-16LE" : "UTF-16BE";
}

// Bytes of the UTF-8 character that the text begins with; 0 when there is none.
size_t utf8Length(std::string_view text) {
    const auto byte = [&](size_t i) { return i < text.size() ? uint8_t(text[i]) : 0; };
    const uint8_t lead = byte(0), second = byte(1);
    const size_t length = lead < 0x80                   ? 1
                          : lead >= 0xC2 && lead < 0xE0 ? 2
                          : lead >= 0xE0 && lead < 0xF0 ? 3
                          : lead >= 0xF0 && lead < 0xF5 ? 4
                                                        : 0;
    for (size_t i = 1; i < length; i++)
        if ((byte(i) & 0xC0) != 0x80) return 0;
    // Overlong forms, surrogates, beyond Unicode
    const bool isNone = (lead == 0xE0 && second < 0xA0) || (lead == 0xED && second >= 0xA0) ||
                        (lead == 0xF0 && second < 0x90) || (lead == 0xF4 && second >= 0x90);
    return isNone ? 0 : length;
}

// A damaged letter doesn't make a text something else: in other encodings, few bytes happen to look like this.
bool isMostlyUtf8(std::string_view text) {
    size_t good = 0, bad = 0;
    while (!text.empty()) {
        const size_t length = utf8Length(text);
        if (length != 1) (length ? good : bad) += std::max<size_t>(length, 1);
        text.remove_prefix(std::max<size_t>(length, 1));
    }
    return good > 3 * bad;
}

}  // namespace

bool isUtf8(std::string_view text) {
    while (!text.empty()) {
        const size_t length = utf8Length(text);
        if (!length) return false;
        text.remove_prefix(length);
    }
    return true;
}

std::string statedCharset(std::string_view text) {
    static constexpr std::pair<std::string_view, const char*> marks[] = {{{"\xFF\xFE\0\0", 4}, "UTF-32LE"},
                                                                         {{"\0\0\xFE\xFF", 4}, "UTF-32BE"},
                                                                         {"\xFF\xFE", "UTF-16LE"},
                                                                         {"\xFE\xFF", "UTF-16BE"}};
    for (const auto& [mark, charset] : marks)
        if (text.starts_with(mark)) return charset;
    if (const char* charset = utf16WithoutMark(text)) return charset;
    // These write everything in ASCII, and say so.
    static constexpr std::pair<std::string_view, const char*> escapes[] = {
        {"\x1B$B", "ISO-2022-JP"}, {"\x1B$@", "ISO-2022-JP"}, {"\x1B$)C", "ISO-2022-KR"}, {"\x1B$)A", "ISO-2022-CN"}};
    for (const auto& [escape, charset] : escapes)
        if (text.find(escape) != text.npos) return charset;
    return isMostlyUtf8(text) ? "UTF-8" : "";
}

CharsetGuess guessCharset(std::string_view text, std::string_view usual) {
    const std::string stated = statedCharset(text);
    const bool isDamagedUtf8 = stated == "UTF-8" && !isUtf8(text);
    if (!stated.empty() && !isDamagedUtf8) return {stated, true, 0};
    static std::mutex mutex;  // held for the decoders, which take longer to open than to use
    const std::lock_guard lock(mutex);
    static const std::vector<std::unique_ptr<const Decoder>> decoders = [] {
        std::vector<std::unique_ptr<const Decoder>> all;
        for (const Encoding& encoding : encodings) all.push_back(std::make_unique<Decoder>(encoding.charset));
        return all;
    }();
    const std::string sample = sampleOf(text);
    const std::map<std::string_view, double> languages = costOfLanguages(sample);
    std::vector<Reading> readings;
    for (size_t i = 0; i < std::size(encodings); i++) {
        readings.push_back(readAs(encodings[i], *decoders[i], sample));
        readings.back().cost += languages.at(encodings[i].languages);
        if (encodings[i].charset == usual) readings.back().cost -= 4;
    }
    if (isDamagedUtf8) {  // or a few letters that happen to look like it
        const Decoder utf8("UTF-8");
        for (const LetterStatistics& one : letterStatistics) {
            readings.push_back(readAs({"UTF-8", one.languages, 0, 0xE4, 0xED}, utf8, sample));
            readings.back().cost += languages.at(one.languages);
        }
    }
    const Reading& best = *std::ranges::min_element(readings, {}, &Reading::cost);
    const bool sure = std::ranges::all_of(
        readings, [&](const Reading& other) { return other.cost - best.cost > certain || other.text == best.text; });
    return {best.charset, sure && !isDamagedUtf8, readings.front().cost - best.cost};
}

size_t unitOf(const char* charset) {
    const auto begins = [charset](const char* name) { return strncasecmp(charset, name, strlen(name)) == 0; };
    if (begins("UTF-16") || begins("UTF16") || begins("UCS-2")) return 2;
    return begins("UTF-32") || begins("UTF32") || begins("UCS-4") ? 4 : 1;
}
