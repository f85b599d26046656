/*
 * Finds the subtitle files that go with a film and hands them to a callback: text files in the
 * order of their rating, VobSub names until one loads. For text files the film's folder, the
 * folders that the options name from there and the user's "sub/" folder are scanned into one list,
 * which is sorted before any found file is loaded. Files that the user has named come before that
 * and don't depend on the search being on.
 */
#include "engine/subtitles/discovery.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "engine/base/languages.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/subtitles.h"

namespace {

namespace fs = std::filesystem;

// The limit holds for all folders together, as they share one list. The film's own folder is
// scanned first and so has the first claim on the places.
constexpr size_t most_candidates = 128;
constexpr std::string_view unicode_extensions[] = {".utf", ".utf8", ".utf-8"};
constexpr std::string_view extensions[] = {".sub", ".srt", ".smi", ".rt", ".txt",
                                           ".ssa", ".aqt", ".jss", ".js", ".ass"};

struct candidate {
    int priority;
    std::string path;
};

// Equal ratings are ordered by path as the locale sorts, so that the order in which the file
// system lists a folder doesn't matter.
bool compare_sub_priority(const candidate& a, const candidate& b) {
    return a.priority != b.priority ? a.priority > b.priority : std::strcoll(a.path.c_str(), b.path.c_str()) < 0;
}

// Small letters, and single blanks between words.
std::string normal_form(std::string_view name) {
    std::string form;
    for (const char c : lower_case(trimmed(name)))
        if (!strchr(" \t\r\n\v\f", c))
            form += c;
        else if (!form.ends_with(' '))
            form += ' ';
    return form;
}

bool can_be_read(const fs::path& file) {
    return access(file.c_str(), R_OK) == 0;
}

// Whether a part of a name, such as the "de" of "film.de.srt", is a language that the user asks for.
bool is_wanted_language(std::string_view part) {
    const std::vector<std::string> wanted = split(subtitle_languages, ',');
    return std::ranges::any_of(wanted, [&](const std::string& one) { return is_language(part, trimmed(one)); });
}

bool names_wanted_language(std::string rest) {
    // Punctuation becomes blanks so that each word can be tested alone: ".de.forced" is tried as
    // "de" and "forced".
    std::ranges::replace_if(
        rest, [](unsigned char c) { return std::ispunct(c); }, ' ');
    return std::ranges::any_of(split(rest, ' '), is_wanted_language);
}

// How well a name without its extension fits the film's; 0 not at all.
int priority_of(const std::string& name, const std::string& film, bool takes_any) {
    // With "de" wanted and a film called "film", "film de" gets 10, "film" 8, "film.de" 6 and
    // "film.fr" 4. An unrelated name gets 2, if `takes_any` is set and the fuzziness is at least
    // 2. Below a fuzziness of 1 nothing but the exact name counts.
    const std::string language = normal_form(subtitle_languages);
    if (!language.empty()) mp_msg(MSGT_SUBREADER, MSGL_DBG2, "Potential sub: %s\n", name.c_str());
    if (name == film) return 8;
    if (sub_match_fuzziness < 1) return 0;
    if (name.starts_with(film + ' ') && is_wanted_language(name.substr(film.size() + 1))) return 10;
    const size_t place = name.find(film);
    if (place == name.npos) return takes_any && sub_match_fuzziness >= 2 ? 2 : 0;
    const std::string rest = name.substr(place + film.size());
    return (language.empty() ? rest.empty() : names_wanted_language(rest)) ? 6 : 4;
}

void append_dir_subtitles(std::vector<candidate>& found, const fs::path& folder, const fs::path& film, bool takes_any,
                          bool takes_unicode) {
    // With an error code a folder that is missing or can't be opened throws nothing: the loop just
    // doesn't run.
    std::error_code error;
    fs::directory_iterator entry(folder, error);
    if (!error) mp_msg(MSGT_SUBREADER, MSGL_INFO, "Load subtitles in %s\n", folder.c_str());
    const std::string film_name = normal_form(film.stem().string());
    for (; !error && entry != fs::directory_iterator() && found.size() < most_candidates; entry.increment(error)) {
        const fs::path& file = entry->path();
        const std::string extension = normal_form(file.extension().string());
        const bool is_unicode = takes_unicode && std::ranges::count(unicode_extensions, extension);
        if (!is_unicode && !std::ranges::count(extensions, extension)) continue;
        // A ".sub" with an ".idx" beside it is the picture half of a VobSub set and no text.
        if (extension == ".sub" && can_be_read(fs::path(file).replace_extension(".idx"))) continue;
        const int priority = priority_of(normal_form(file.stem().string()), film_name, takes_any);
        // Ratings lie two apart, so the extra point puts a Unicode file before its equals without
        // reaching the next grade: 8 becomes 9, still below 10.
        if (priority && can_be_read(file)) found.push_back({priority + is_unicode, file});
    }
}

// The film's own, and those that the options name from there.
std::vector<fs::path> folders_near(const fs::path& film) {
    // The film's folder has to be the first, since the others are built from it. An absolute path
    // in the option replaces it, as the "/" of paths does.
    std::vector<fs::path> folders = {film.has_parent_path() ? film.parent_path() : "."};
    for (const std::string& path : sub_paths) folders.push_back(folders[0] / path);
    return folders;
}

// The option is cut at commas, which a name may have too.
std::vector<std::string> named_files() {
    std::string whole;
    for (const std::string& part : sub_name) whole += (whole.empty() ? "" : ",") + part;
    return can_be_read(whole) ? std::vector{whole} : sub_name;
}

// Asking a server for files that mostly aren't there would hold up every film.
bool is_searched(const std::string& film) {
    return sub_auto && can_be_read(film);
}

}  // namespace

void load_subtitles(const std::string& film, const std::string& sub_cp,
                    const std::function<void(const std::string& path, bool found)>& load) {
    for (const std::string& name : named_files()) load(name, false);
    if (!is_searched(film)) return;
    std::vector<candidate> found;
    for (const fs::path& folder : folders_near(film)) append_dir_subtitles(found, folder, film, true, sub_cp.empty());
    // This folder serves many films, so a name without the film's is not taken here, unlike beside
    // the film.
    append_dir_subtitles(found, config_file("sub/"), film, false, sub_cp.empty());
    std::ranges::sort(found, compare_sub_priority);
    for (const candidate& file : found) load(file.path, true);
}

void load_vob_subtitle(const std::string& film, const std::string& vobsub_name,
                       const std::function<bool(const std::string& name, bool named)>& load) {
    // A named set is the single attempt: if it fails, no search follows.
    if (!vobsub_name.empty()) {
        load(vobsub_name, true);
    } else if (is_searched(film)) {
        std::vector<fs::path> folders = folders_near(film);
        folders.push_back(config_file("sub/"));
        for (const fs::path& folder : folders)
            if (load(folder / fs::path(film).stem(), false)) return;
    }
}
