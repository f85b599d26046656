// The files of a VobSub set, which are often passed around in an archive. Members are unpacked into memory.
#include <archive.h>
#include <archive_entry.h>
#include <unistd.h>

#include <filesystem>

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/subtitles/pictures/vobsub.h"

namespace {

// Tested before a block of at most 65536 bytes is added, so a member can end slightly above it.
// That still fits the int in rar_open().
constexpr size_t largest_member = 256 << 20;

// Of the first member whose name is wanted.
template <class Wanted>
std::optional<std::vector<uint8_t>> unrar_get(const std::string& path, Wanted wanted) {
    const std::unique_ptr<archive, decltype(&archive_read_free)> reader(archive_read_new(), archive_read_free);
    if (!reader) return std::nullopt;
    archive_read_support_format_rar(reader.get());
    archive_read_support_format_rar5(reader.get());
    // Only the two RAR readers are enabled, so an archive of another kind fails here or at its
    // first header.
    if (archive_read_open_filename(reader.get(), path.c_str(), 65536) != ARCHIVE_OK) return std::nullopt;
    archive_entry* entry;
    while (may_wait()) {
        const int status = archive_read_next_header(reader.get(), &entry);
        // After a warning the entry can still be used. The end of the archive and real errors both
        // end the search.
        if (status != ARCHIVE_OK && status != ARCHIVE_WARN) break;
        const char* const name = archive_entry_pathname(entry);
        if (name && wanted(std::filesystem::path(name))) {
            std::vector<uint8_t> bytes;
            uint8_t block[65536];
            la_ssize_t length;
            while ((length = archive_read_data(reader.get(), block, sizeof block)) > 0) {
                if (bytes.size() >= largest_member || !may_wait()) return std::nullopt;
                bytes.insert(bytes.end(), block, block + length);
            }
            // A member that breaks off is not used in part.
            if (length < 0) return std::nullopt;
            mp_msg(MSGT_GLOBAL, MSGL_V, "UnRAR: got file %s len %zu\n", name, bytes.size());
            return bytes;
        }
    }
    return std::nullopt;
}

}  // namespace

stream_ptr rar_open(const std::string& path) {
    // Nobody looks at this failure: a missing file only means that the archive is tried next.
    Failure unsaid;
    if (stream_t* file = open_stream(path, nullptr, &unsaid, engine_abort_token())) return stream_ptr(file);
    const std::filesystem::path file(path);
    const std::string rar = std::filesystem::path(file).replace_extension(".rar");
    if (access(rar.c_str(), R_OK)) return nullptr;
    // Folders inside the archive don't matter, but capitals do: "subs/film.idx" serves for
    // "film.idx". Only if this gives nothing is the archive read again from its start, for the
    // first member with the right extension in any case.
    auto bytes = unrar_get(rar, [&](const auto& member) { return member.filename() == file.filename(); });
    if (!bytes)
        bytes = unrar_get(rar, [&](const auto& member) {
            return equals_ignoring_case(member.extension().string(), file.extension().string());
        });
    return stream_ptr(bytes && !bytes->empty() ? new_memory_stream(bytes->data(), int(bytes->size())) : nullptr);
}
