/*
 * Checks the stream functions against data whose bytes are known in advance. Files, memory blocks
 * and a cached file go through compare_random_reads, which repeats its steps on a plain vector,
 * while small inputs written by hand pin down number reading, line splitting, error texts and file
 * addresses. A pipe gets a test of its own, as its bytes come from a second thread. Streams that
 * are meant to open go into a stream_ptr as soon as they are created.
 */
#include "engine/stream/stream.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <random>
#include <thread>
#include <vector>

#include "engine/control/engine.h"
#include "engine/stream/source.h"
#include "tests/engine/stream/support.h"

namespace {

TEST(Stream, RandomReadsOfFilesAndMemoryGiveTheirBytes) {
    const auto data = random_bytes(300'000);
    const temporary_file file(data);
    for (unsigned seed = 0; seed < 4; seed++) {
        const stream_ptr from_file(open_stream(file.path()));
        ASSERT_TRUE(from_file);
        EXPECT_EQ(from_file->end_pos, int64_t(data.size()));
        compare_random_reads(*from_file, data, seed, 5000);
        const stream_ptr from_memory(new_memory_stream(data.data(), int(data.size())));
        compare_random_reads(*from_memory, data, seed, 5000);
    }
}

TEST(Stream, RandomReadsThroughTheCacheGiveTheSame) {
    const auto data = random_bytes(2'000'000);
    const temporary_file file(data);
    // The sizes lie on both sides of the file's 2,000,000 bytes: 700 asks for 716,800 and 4096 for
    // 4,194,304.
    for (const int kilobytes : {0, 256, 700, 4096}) {
        const stream_ptr stream(open_stream(file.path()));
        // Leaving the start first gives the later tell its meaning, since a cache that began again
        // at 0 would fail it.
        ASSERT_TRUE(stream_seek(stream.get(), 12'345));
        ASSERT_TRUE(stream_enable_cache(stream.get(), kilobytes * 1024, kilobytes * 512, kilobytes * 100));
        ASSERT_EQ(stream_tell(stream.get()), 12'345);
        ASSERT_TRUE(stream_seek(stream.get(), 0));
        compare_random_reads(*stream, data, unsigned(kilobytes), 4000);
        ASSERT_TRUE(stream_enable_cache(stream.get(), 300'000, 0, 0));  // smaller or larger, the place stays
        ASSERT_TRUE(stream_seek(stream.get(), 0));
        compare_random_reads(*stream, data, unsigned(kilobytes) + 1, 1000);
    }
}

TEST(Stream, NumbersAndTheEnd) {
    // Reads of two, four and three bytes use up these nine exactly, so the char read after them is
    // the first to get nothing.
    const uint8_t data[] = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    const stream_ptr stream(new_memory_stream(data, sizeof data));
    EXPECT_EQ(stream_read_word(stream.get()), 0x0102u);
    EXPECT_EQ(stream_read_dword_le(stream.get()), 0x06050403u);
    EXPECT_EQ(stream_read_be<3>(stream.get()), 0x070809u);
    EXPECT_FALSE(stream_eof(stream.get()));  // only a read that gets nothing finds the end
    EXPECT_EQ(stream_read_char(stream.get()), -256);
    EXPECT_TRUE(stream_eof(stream.get()));
    EXPECT_FALSE(stream_seek(stream.get(), 10));
    EXPECT_TRUE(stream_seek(stream.get(), 8));
    // Only one byte is left at 8. A whole word lies between 0 and 0xFFFF, so a negative value
    // can't be mistaken for data.
    EXPECT_LT(int(stream_read_word(stream.get())), 0);
    EXPECT_EQ(new_memory_stream(data, -1), nullptr);
}

TEST(Stream, LinesInThreeEncodings) {
    auto lines = [](std::string text, int max, int mode) {
        const stream_ptr stream(new_memory_stream(reinterpret_cast<const uint8_t*>(text.data()), int(text.size())));
        std::string result;
        std::vector<uint8_t> line(static_cast<size_t>(max));
        while (stream_read_until(stream.get(), line.data(), max, '\n', mode)) {
            // Appending stops at a zero byte, so this relies on each line being terminated within
            // max bytes.
            result += reinterpret_cast<char*>(line.data());
            result += '|';
        }
        return result;
    };
    auto wide = [](std::u16string text, bool big) {
        std::string result;
        for (const char16_t c : text) {
            result += char(big ? c >> 8 : c);
            result += char(big ? c : c >> 8);
        }
        return result;
    };
    EXPECT_EQ(lines("one\n\nthree", 100, STREAM_TEXT_BYTES), "one\n|\n|three|");
    // The terminator takes one of the five bytes, so "abcdef\n" comes out as "abcd" and then
    // "ef\n".
    EXPECT_EQ(lines("abcdef\n", 5, STREAM_TEXT_BYTES), "abcd|ef\n|");
    for (const bool big : {false, true}) {
        const int mode = big ? STREAM_TEXT_UTF16BE : STREAM_TEXT_UTF16LE;
        // Both bytes of U+0A0A equal '\n', so a search by single bytes would split the line there.
        // U+1F600 takes two units that must be joined.
        EXPECT_EQ(lines(wide(u"é€\n\U0001F600\u0A0A!", big), 100, mode), "é€\n|\U0001F600\u0A0A!|");
        // Halves of a pair without their partner must each become U+FFFD. The 0 only ends the
        // string, and the odd byte added below leaves the last half followed by an incomplete
        // unit, which still gives just one U+FFFD.
        const char16_t broken[] = {0xD83D, 'x', 0xDE00, '\n', 0xD83D, 0};
        EXPECT_EQ(lines(wide(broken, big) + "\x01", 100, mode), "\uFFFDx\uFFFD\n|\uFFFD|");
    }
}

TEST(Stream, PipesCanBeProbedAgain) {
    const auto data = random_bytes(3 << 20);
    const temporary_file file(data);
    const std::string fifo = file.path() + ".fifo";
    ASSERT_EQ(mkfifo(fifo.c_str(), 0600), 0);
    // Opening a fifo for writing waits for a reader, so doing it on this thread would block before
    // open_stream is reached.
    std::thread writer([&] {
        std::ofstream out(fifo, std::ios::binary);
        out.write(reinterpret_cast<const char*>(data.data()), std::streamsize(data.size()));
    });
    const stream_ptr stream(open_stream(fifo));
    ASSERT_TRUE(stream);
    std::vector<uint8_t> got(data.size());
    for (const int size : {10, 100'000, 2'000'000, int(data.size())}) {
        // Only the last pass runs after this call. Its seek to 0 must still succeed, but once it
        // has read all 3,145,728 bytes the start is out of reach.
        if (size > 2'000'000) stream->source->stop_keeping();
        ASSERT_TRUE(stream_seek(stream.get(), 0));
        ASSERT_EQ(stream_read(stream.get(), got.data(), size), size);
        ASSERT_TRUE(std::equal(got.begin(), got.begin() + size, data.begin()));
    }
    EXPECT_FALSE(stream_seek(stream.get(), 0));  // too far behind by now
    EXPECT_EQ(stream_read_char(stream.get()), -256);
    writer.join();
    unlink(fifo.c_str());
}

TEST(Stream, SaysWhyItCannotOpen) {
    const std::pair<const char*, const char*> cases[] = {
        {"/no/such/file", "There is no such file."},
        {"/tmp", "This is a folder."},
        {"nonsense://host/file", "Addresses that start with \"nonsense://\" can't be played."},
    };
    for (const auto& [url, expected] : cases) {
        Failure error;
        EXPECT_EQ(open_stream(url, nullptr, &error), nullptr);
        EXPECT_EQ(error.text(), expected);
    }
}

TEST(Stream, FileAddresses) {
    const temporary_file file({1, 2, 3}, "a b%41.bin");
    std::string address = "file://" + file.path();
    EXPECT_TRUE(stream_ptr(open_stream(address)));
    // The name on disk really contains "%41". Decoding "a%20b%2541" once gives "a b%41", while
    // decoding it twice would give "a bA" and miss the file.
    address.replace(address.find("a b%41"), 6, "a%20b%2541");
    EXPECT_TRUE(stream_ptr(open_stream(address)));
}

}  // namespace
