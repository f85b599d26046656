/*
 * Connects libFuzzer with the parsers that a program offers. At the start a word such as "--name"
 * chooses one, and each input then goes to it; without a known name the program lists the names
 * and ends, so no input comes before a choice. fuzz_file() needs TEST_TMPDIR to be set.
 */
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "engine/base/mp_msg.h"
#include "tests/fuzz/fuzz.h"

namespace {

fuzz_parser parser;

}  // namespace

extern "C" int LLVMFuzzerInitialize(int* count, char*** words) {
    mp_msg_level_all = -1;
    mp_msg_init();  // TOVARIN_VERBOSE=9 brings the messages back
    const auto parsers = fuzz_parsers();
    for (int i = 1; i < *count; i++) {
        // Words without two dashes, such as libFuzzer's own options, are passed over, and so are
        // unknown names. The last known one counts.
        const auto named = strncmp((*words)[i], "--", 2) ? parsers.end() : parsers.find((*words)[i] + 2);
        if (named != parsers.end()) parser = named->second;
    }
    if (parser) return 0;
    for (const auto& [name, function] : parsers) puts(name.c_str());
    exit(0);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    parser({data, size});
    return 0;
}

// A new one takes the other's place, as when a program has saved it.
std::string fuzz_file(std::span<const uint8_t> bytes) {
    static const std::string path = std::string(getenv("TEST_TMPDIR")) + "/input", next = path + ".new";
    // The stream is a temporary that closes at the end of this statement, so the bytes are written
    // out before the file gets its final name.
    std::ofstream(next, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), long(bytes.size()));
    std::filesystem::rename(next, path);
    return path;
}
