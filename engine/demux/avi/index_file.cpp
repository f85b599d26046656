// An index kept beside its film: a mark, the number of rows, and the rows as they are in memory.
#include <cerrno>
#include <fstream>

#include "engine/base/mp_msg.h"
#include "engine/demux/avi/avi.h"

namespace {

constexpr std::string_view MARK = "MPIDX1";

}  // namespace

std::optional<std::vector<AVIINDEXENTRY>> load_avi_index(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        mp_msg(MSGT_HEADER, MSGL_ERR, "Can't read index file %s: %s\n", path.c_str(), strerror(errno));
        return {};
    }
    std::string mark(MARK.size(), 0);
    if (!file.read(mark.data(), MARK.size()) || mark != MARK) {
        mp_msg(MSGT_HEADER, MSGL_ERR, "%s is not a valid Tovarin index file.\n", path.c_str());
        return {};
    }
    uint32_t count = 0;
    file.read(reinterpret_cast<char*>(&count), sizeof count);
    std::vector<AVIINDEXENTRY> rows;
    for (AVIINDEXENTRY row; rows.size() < count && file.read(reinterpret_cast<char*>(&row), sizeof row);)
        rows.push_back(row);
    if (!file) {
        mp_msg(MSGT_HEADER, MSGL_ERR, "premature end of index file %s\n", path.c_str());
        return {};
    }
    mp_msg(MSGT_HEADER, MSGL_INFO, "Loaded index file: %s\n", path.c_str());
    return rows;
}

void save_avi_index(const std::string& path, std::span<const AVIINDEXENTRY> rows) {
    const auto count = uint32_t(rows.size());
    std::ofstream file(path, std::ios::binary);
    file << MARK;
    file.write(reinterpret_cast<const char*>(&count), sizeof count);
    file.write(reinterpret_cast<const char*>(rows.data()), std::streamsize(rows.size_bytes()));
    file.close();
    if (file)
        mp_msg(MSGT_HEADER, MSGL_INFO, "Saved index file: %s\n", path.c_str());
    else
        mp_msg(MSGT_HEADER, MSGL_ERR, "Couldn't write index file %s: %s\n", path.c_str(), strerror(errno));
}
