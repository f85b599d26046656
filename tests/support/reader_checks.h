// What every container reader must stand, judged by ffprobe. A folder of tests brings its table:
//
//     INSTANTIATE_TEST_SUITE_P(Avi, Reader, testing::Values(
//         reader_case{.file = "containers/film.avi", .reader = "avi", .chosen = true}), reader_case_name);
//
// Each row becomes four tests: the packets (whole, in small pieces, with unknown length), length and start, seeks, and
// damage (cut, flipped bits).
#pragma once
#include <gtest/gtest.h>

#include "tests/support/byte_composer.h"
#include "tests/support/probe.h"

// How near our packets come to those of ffprobe, which cuts them into frames.
enum class packets_are {
    same,        // number, sizes, times and key flags
    same_sizes,  // number and sizes; times where ours have one
    same_bytes,  // cut elsewhere, but as many bytes in all; the first time
    present,     // repacked
};

struct reader_case {
    std::string file;     // below VESMIRA_MEDIA
    std::string reader;   // as -demuxer takes it; empty: whichever is chosen
    bool chosen = false;  // it also gets the file unasked
    packets_are video = packets_are::same, audio = packets_are::same, subtitles = packets_are::same;
    double time_tolerance = 0.001;  // seconds
    double length_tolerance = 0.1;  // below 0: length and start aren't looked at
    bool seeks = true;
    bool plays_without_length = true;  // false: it only has to end then
};

class Reader : public testing::TestWithParam<reader_case> {};
std::string reader_case_name(const testing::TestParamInfo<reader_case>& info);

// For composed files: cut and with bits flipped, the forced reader must come to an end, also after seeks.
void expect_damage_ends(const byte_composer& whole, const std::string& reader, const std::string& name = "");
byte_composer file_bytes(const std::string& path);
int drain(demuxer_t* demuxer);  // takes picture and sound in turn, as a player does; how many packets
