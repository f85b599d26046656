// How often letters are used and follow each other, in the languages that share an encoding.
#pragma once

struct LetterStatistics {
    const char* languages;
    // Each line is a letter, and behind it those that follow. A capital says how many bits these take: A none, B one...
    // The first line is about all letters by themselves. "0" stands for all digits and " " for what is no letter.
    const char* lines;
};
extern const LetterStatistics letterStatistics[14];
