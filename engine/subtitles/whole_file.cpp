/*
 * Reads a stream or a file into one string, block by block, until it ends or the limit is reached.
 */
#include "engine/subtitles/whole_file.h"

#include "engine/stream/stream.h"

std::string read_whole_stream(stream_t* stream, size_t limit) {
    std::string bytes;
    char block[65536];
    while (const int length = stream_read(stream, block, sizeof block)) {
        bytes.append(block, size_t(length));
        // Checked after the append, so the result may exceed `limit` by part of a block.
        if (bytes.size() >= limit) break;
    }
    return bytes;
}

std::string read_whole_file(const std::string& path, size_t limit) {
    Failure unsaid;
    const stream_ptr stream(path.empty() ? nullptr : open_stream(path, nullptr, &unsaid));
    return stream ? read_whole_stream(stream.get(), limit) : std::string();
}
