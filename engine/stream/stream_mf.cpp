// "mf://": a sequence of pictures. Its demuxer reads the files itself.
#include <glob.h>
#include <sys/stat.h>

#include <fstream>
#include <optional>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/stream/backends.h"
#include "engine/stream/mf.h"

int mf_w = 0, mf_h = 0;
double mf_fps = 25;
std::string mf_type;

namespace {

constexpr int allowed_gaps = 5;

bool add_if_there(mf_t& mf, const std::string& name) {
    struct stat info;
    if (stat(name.c_str(), &info) == 0) {
        mf.names.push_back(name);
        return true;
    }
    mp_msg(MSGT_STREAM, MSGL_V, "[mf] file not found: '%s'\n", name.c_str());
    return false;
}

void add_listed(mf_t& mf, std::istream& list) {
    for (std::string line; std::getline(list, line);) {
        while (line.size() > 1 && isspace(uint8_t(line.back()))) line.pop_back();
        add_if_there(mf, line);
    }
}

void add_separated(mf_t& mf, const std::string& text) {
    for (size_t start = 0, end; start <= text.size(); start = end + 1) {
        end = std::min(text.find(',', start), text.size());
        add_if_there(mf, text.substr(start, end - start));
    }
}

// A name with one number in it, "%d" or "%03d"; "%%" is the sign itself. The pattern comes from outside, so printf
// never sees it.
struct numbered_name {
    std::string before, after;
    size_t width = 0;
    char padding = ' ';

    static std::optional<numbered_name> parse(const std::string& text) {
        numbered_name name;
        bool has_number = false;
        for (size_t at = 0; at < text.size(); at++) {
            if (text[at] != '%' || text[++at] == '%') {
                (has_number ? name.after : name.before) += text[at];
                continue;
            }
            const size_t letter = text.find_first_not_of("0123456789", at);
            if (has_number || letter == text.npos || letter - at > 3 || !strchr("diu", text[letter])) return {};
            has_number = true;
            if (text[at] == '0') name.padding = '0';
            if (letter > at) name.width = size_t(std::stoi(text.substr(at)));
            at = letter;
        }
        return has_number ? std::optional(name) : std::nullopt;
    }
    std::string with(int number) const {
        const std::string text = std::to_string(number);
        return before + std::string(width > text.size() ? width - text.size() : 0, padding) + text + after;
    }
};

void add_numbered(mf_t& mf, const numbered_name& name) {
    for (int number = 0, gaps = 0; gaps < allowed_gaps; number++) gaps += !add_if_there(mf, name.with(number));
}

bool add_matching(mf_t& mf, std::string text) {
    if (text.find('*') == text.npos) text += '*';
    mp_msg(MSGT_STREAM, MSGL_INFO, "[mf] search expr: %s\n", text.c_str());
    glob_t found = {};
    const bool any = glob(text.c_str(), 0, nullptr, &found) == 0;
    for (size_t i = 0; any && i < found.gl_pathc; i++) {
        struct stat info;
        if (stat(found.gl_pathv[i], &info) == 0 && !S_ISDIR(info.st_mode)) mf.names.push_back(found.gl_pathv[i]);
    }
    globfree(&found);
    return any;
}

bool mf_stream_open(stream_t& stream, int& file_format) {
    stream.type = STREAMTYPE_MF;
    file_format = DEMUXER_TYPE_MF;
    return true;
}

const char* const protocols[] = {"mf", nullptr};

}  // namespace

std::unique_ptr<mf_t> open_mf(const std::string& text) {
    auto mf = std::make_unique<mf_t>();
    std::ifstream list;
    if (text.starts_with("@")) {
        list.open(text.substr(1));
        if (!list) mp_msg(MSGT_STREAM, MSGL_INFO, "[mf] %s is not indirect filelist\n", text.c_str() + 1);
    }
    if (list.is_open()) {
        add_listed(*mf, list);
    } else if (text.find(',') != text.npos) {
        mp_msg(MSGT_STREAM, MSGL_INFO, "[mf] filelist: %s\n", text.c_str());
        add_separated(*mf, text);
    } else if (const auto name = numbered_name::parse(text)) {
        mp_msg(MSGT_STREAM, MSGL_INFO, "[mf] search expr: %s\n", text.c_str());
        add_numbered(*mf, *name);
    } else if (!add_matching(*mf, text)) {
        return nullptr;
    }
    mp_msg(MSGT_STREAM, MSGL_INFO, "[mf] number of files: %zu\n", mf->names.size());
    return mf;
}

const stream_info_t stream_info_mf = {
    .info = "Image sequence", .name = "mf", .protocols = protocols, .remote = false, .open = mf_stream_open};
