// How letters follow each other in the languages that share an encoding. What they take is counted in bits: one more is
// half as likely. Any thread.
#pragma once
#include <cstdint>
#include <string_view>
#include <unordered_map>
#include <vector>

constexpr bool isAscii(char32_t c) {
    return c < 0x80;
}
constexpr bool isAsciiLetter(char32_t c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

class Alphabet {
  public:
    static const Alphabet& of(std::string_view languages);  // as letterStatistics names them

    struct Letter {
        double bits;   // by itself
        size_t place;  // 0 when the languages don't have it
    };
    Letter find(char32_t c) const;  // capitals are small letters here
    double bitsBehind(const Letter& before, const Letter& letter) const;
    static double bitsOfCase(char32_t before, char32_t c);

    bool hasIdeographs() const { return followers_.empty(); }  // then all that counts is how common each one is

    explicit Alphabet(const char* statistics);

  private:
    std::unordered_map<char32_t, Letter> letters_;
    std::vector<uint8_t> followers_;  // bits + 1; 0 when it was hardly seen
};
