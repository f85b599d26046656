#include "tests/support/reader_checks.h"

namespace {

reader_case played_through(const std::string& file, const std::string& reader, packets_are video) {
    return {.file = "older/" + file,
            .reader = reader,
            .video = video,
            .audio = packets_are::same_bytes,
            .length_tolerance = -1,
            .seeks = false};
}

INSTANTIATE_TEST_SUITE_P(Older, Reader,
                         testing::Values(played_through("game.roq", "roq", packets_are::same_sizes),
                                         played_through("game.cpk", "film", packets_are::present),
                                         played_through("commented.mjpg", "smjpeg", packets_are::same),
                                         played_through("plain.y4m", "y4m", packets_are::same)),
                         reader_case_name);

}  // namespace
