/*
 * Turns the text of a codec table into rows of video and audio codecs, then answers lookups over
 * them by FourCC or format number. load_codec_table tries files in turn and then the built-in
 * text. Each attempt goes through parse_codec_cfg to read_tables, where a table_reader collects
 * rows of its own that replace the global tables only once the whole text has parsed. The lookups
 * return pointers into those global vectors, so loading again invalidates every pointer handed out
 * before.
 */
#include "engine/codecs/codec_cfg.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <optional>
#include <sstream>
#include <string_view>

#include "engine/base/globals.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/codecs/builtin_codecs.h"
#include "engine/video/img_format.h"

// Row order matters: lookups walk from the front, so an earlier row wins over a later one with the
// same tag.
std::vector<codecs_t> video_codecs, audio_codecs;
int codecs_conf_release = 0;
std::string codecs_file;

namespace {

// The release in a table must be greater than this: 20111011 itself is refused, 20111012 is
// accepted.
constexpr int oldest_release = 20111011;

struct named_value {
    const char* name;
    int value;
};
constexpr named_value format_flags[] = {{"flip", CODECS_FLAG_FLIP},
                                        {"noflip", CODECS_FLAG_NOFLIP},
                                        {"yuvhack", CODECS_FLAG_YUVHACK},
                                        {"query", CODECS_FLAG_QUERY},
                                        {"static", CODECS_FLAG_STATIC}};
constexpr named_value row_flags[] = {{"seekable", CODECS_FLAG_SEEKABLE}, {"align16", CODECS_FLAG_ALIGN16}};
// list_codecs switches on these same numbers, so a new status needs a case there too.
constexpr named_value statuses[] = {{"working", 1}, {"crashing", -1}, {"untested", 2}, {"buggy", 0}};
// Single bits, because a cpuflags line ORs them together: "mmx,3dnow" gives 1 | 4 = 5.
constexpr named_value cpu_flags[] = {{"mmx", 1}, {"sse", 2}, {"3dnow", 4}};

// Returns a pointer to the row rather than its value, since 0 is a valid value ("buggy") and could
// not also mean "not found".
template <size_t N>
const named_value* find_value(const named_value (&table)[N], std::string_view name) {
    for (const named_value& row : table)
        if (equals_ignoring_case(name, row.name)) return &row;
    return nullptr;
}

// Empty parts are kept: "a,,b" gives "a", "" and "b", and an empty text gives one empty part. The
// <= in the loop is what yields the part after a trailing comma. The parts are views into the
// argument.
std::vector<std::string_view> split_at_commas(std::string_view text) {
    std::vector<std::string_view> parts;
    for (size_t start = 0; start <= text.size();) {
        const size_t end = std::min(text.find(',', start), text.size());
        parts.push_back(text.substr(start, end - start));
        start = end + 1;
    }
    return parts;
}

// Accepts the whole text or nothing, and leaves number untouched on failure. Base 0 means "0x10"
// is 16 and "010" is 8.
bool parse_number(std::string_view text, uint32_t& number) {
    // strtoul needs a terminating null, which a string_view doesn't promise.
    const std::string copy(text);
    char* end = nullptr;
    errno = 0;
    const unsigned long value = strtoul(copy.c_str(), &end, 0);
    // strtoul itself would skip leading blanks and take a sign, so the first character must be a
    // digit. errno catches values too large for unsigned long, and the last test those that fit a
    // 64-bit long but not 32 bits.
    if (copy.empty() || !isdigit(uint8_t(copy[0])) || *end || errno || value > UINT32_MAX) return false;
    number = uint32_t(value);
    return true;
}

// Thrown inside this file only; its text is the message.
struct table_error {
    std::string text;
};

// Splits the text into lines and each line into tokens, and consumes the tokens as keywords with
// operands. Errors leave as table_error from any depth. The tokens are views, so the text must
// outlive the reader; whatever a row keeps is copied into it.
class table_reader {
  public:
    explicit table_reader(std::string_view text) : rest_(text) {}

    // A row is complete only when the next codec header or the end of the text arrives, so check
    // runs at both places. It has to run before new_row, which may reallocate the vector that row
    // points into.
    void read() {
        read_release();
        codecs_t* row = nullptr;
        while (auto keyword = next_keyword()) {
            if (*keyword == "videocodec" || *keyword == "audiocodec") {
                check(row);
                row = &new_row(*keyword == "videocodec" ? video : audio, std::string(operand()));
            } else if (row) {
                read_line(*row, *keyword);
            } else {
                throw table_error{"parse error"};
            }
        }
        check(row);
    }

    std::vector<codecs_t> video, audio;
    int release = 0;
    // Number of the line last read, from 1, with blank and comment lines counted. A fault found by
    // check is therefore reported at the following codec header or the last line, not where the
    // row began.
    int line = 0;

  private:
    // Returns false only at the end of the text; a blank or comment line returns true with no
    // tokens. A # or ; begins a comment only where a token would start, so "a#b" is one token.
    bool next_line() {
        if (rest_.empty()) return false;
        const size_t end = std::min(rest_.find('\n'), rest_.size());
        std::string_view text = rest_.substr(0, end);
        // The last line may lack a newline; end + 1 would then pass the end of the view, which
        // remove_prefix doesn't allow.
        rest_.remove_prefix(std::min(end + 1, rest_.size()));
        line++;
        tokens_.clear();
        position_ = 0;
        while (true) {
            const size_t start = text.find_first_not_of(" \t\r\v\f");
            if (start == text.npos || text[start] == '#' || text[start] == ';') return true;
            text.remove_prefix(start);
            size_t length, used;
            if (text[0] == '"' || text[0] == '\'') {
                // A quoted token must close on the same line with the same quote character. For
                // "ab" in quotes, length is 3, the token is the 2 characters between, and 4
                // characters are used up.
                length = text.find(text[0], 1);
                if (length == text.npos) throw table_error{"parse error"};
                tokens_.push_back(text.substr(1, length - 1));
                used = length + 1;
            } else {
                length = used = std::min(text.find_first_of(" \t\r\v\f"), text.size());
                tokens_.push_back(text.substr(0, length));
            }
            text.remove_prefix(used);
        }
    }

    // Tokens left over on the current line are taken as a further keyword before a new line is
    // read, so one line can hold several statements.
    std::optional<std::string_view> next_keyword() {
        while (position_ == tokens_.size())
            if (!next_line()) return {};
        return tokens_[position_++];
    }

    // Never moves on to the next line: operands must stand on the same line as their keyword.
    std::string_view operand() {
        if (position_ == tokens_.size()) throw table_error{"parse error"};
        return tokens_[position_++];
    }
    std::string_view optional_operand() {
        return position_ < tokens_.size() ? tokens_[position_++] : std::string_view();
    }

    // The release must be the first statement. A text without any statement is accepted, with
    // release 0 and no codecs.
    void read_release() {
        auto keyword = next_keyword();
        if (!keyword) return;  // nothing but comments
        uint32_t number = 0;
        if (*keyword != "release" || !parse_number(operand(), number) || number <= oldest_release)
            throw table_error{"This codecs.conf is too old and incompatible with this Tovarin release!"};
        release = int(number);
    }

    // Names must be unique within one table only, so a video and an audio codec may share one. The
    // reference holds until the next row is added to the same table.
    static codecs_t& new_row(std::vector<codecs_t>& table, std::string name) {
        for (const codecs_t& row : table)
            if (row.name == name) throw table_error{"Codec name '" + name + "' isn't unique."};
        codecs_t& row = table.emplace_back();
        // CODECS_EMPTY marks a free slot; add_tag, read_image_formats and find_codec all rely on
        // it.
        std::fill(std::begin(row.fourcc), std::end(row.fourcc), CODECS_EMPTY);
        std::fill(std::begin(row.outfmt), std::end(row.outfmt), CODECS_EMPTY);
        std::fill(std::begin(row.infmt), std::end(row.infmt), CODECS_EMPTY);
        row.name = std::move(name);
        return row;
    }

    static void check(codecs_t* row) {
        if (!row) return;
        const char* problem = nullptr;
        if (!std::all_of(row->name.begin(), row->name.end(), [](uint8_t c) { return isalnum(c); }))
            problem = "\ncodec(%s) name is not valid!\n";
        else if (row->drv.empty())
            problem = "\ncodec(%s) does not have a driver!\n";
        if (problem) {
            mp_msg(MSGT_CODECCFG, MSGL_ERR, problem, row->name.c_str());
            throw table_error{"Codec is not defined correctly."};
        }
        // This waits until the row is finished, because read_line rejects an info line when info
        // is already filled.
        if (row->info.empty()) row->info = row->name;
    }

    // Slots fill from the front, so the first free one also ends the used part, and the duplicate
    // search stops there. fourccmap has the same index as fourcc: slot 2 of one belongs to slot 2
    // of the other.
    static void add_tag(codecs_t& row, uint32_t tag, uint32_t map, const char* duplicate) {
        uint32_t* const end = row.fourcc + CODECS_MAX_FOURCC;
        uint32_t* const slot = std::find(row.fourcc, end, CODECS_EMPTY);
        if (std::find(row.fourcc, slot, tag) != slot) throw table_error{duplicate};
        if (slot == end) throw table_error{"too many FourCCs/formats..."};
        *slot = tag;
        row.fourccmap[slot - row.fourcc] = map;
    }

    static uint32_t fourcc(std::string_view text) {
        if (text.size() != 4) throw table_error{"parse error"};
        return imgfmt_fourcc(text[0], text[1], text[2], text[3]);
    }

    // Cuts the list into groups of exactly four characters with a comma between, so a trailing
    // comma fails on the empty group after it. Without a second operand each tag maps to itself;
    // with one, all tags of the line map to that same FourCC.
    void read_fourccs(codecs_t& row) {
        std::string_view list = operand();
        const std::string_view map = optional_operand();
        while (true) {
            const uint32_t tag = fourcc(list.substr(0, 4));
            add_tag(row, tag, map.empty() ? tag : fourcc(map), "duplicated FourCC");
            list.remove_prefix(4);
            if (list.empty()) return;
            if (list[0] != ',') throw table_error{"parse error"};
            list.remove_prefix(1);
        }
    }

    // Shares the fourcc slots with read_fourccs, so both kinds of line count towards the same
    // limit and the same duplicate check.
    void read_format(codecs_t& row) {
        uint32_t tag, map;
        if (!parse_number(operand(), tag)) throw table_error{"parse error (format ID not a number?)"};
        map = tag;
        const std::string_view alias = optional_operand();
        if (!alias.empty() && !parse_number(alias, map))
            throw table_error{"parse error (format ID alias not a number?)"};
        add_tag(row, tag, map, "duplicated format ID");
    }

    // The flags apply to every format named on this line. Further lines append after the slots
    // already used, each with its own flags, and the shared N makes both arrays equally long.
    template <size_t N>
    void read_image_formats(uint32_t (&formats)[N], uint8_t (&flags)[N]) {
        const auto names = split_at_commas(operand());
        const std::string_view flag_names = optional_operand();
        unsigned bits = 0;
        if (!flag_names.empty())
            for (std::string_view name : split_at_commas(flag_names)) {
                const named_value* flag = find_value(format_flags, name);
                if (!flag) throw table_error{"parse error"};
                bits |= unsigned(flag->value);
            }
        size_t slot = size_t(std::find(formats, formats + N, CODECS_EMPTY) - formats);
        for (std::string_view name : names) {
            const uint32_t fmt = imgfmt_by_name(std::string(name).c_str());
            if (!fmt) throw table_error{"parse error"};
            if (slot == N) throw table_error{"too many out..."};
            formats[slot] = fmt;
            flags[slot++] = uint8_t(bits);
        }
    }

    // Takes eleven numbers, separated by blanks with an optional comma after each: one for f1, one
    // each for f2 and f3, and eight for f4. The row's guid is written only after all have parsed.
    void read_guid(codecs_t& row) {
        uint32_t numbers[11];
        for (uint32_t& number : numbers) {
            std::string_view text = operand();
            if (!text.empty() && text.back() == ',') text.remove_suffix(1);
            if (!parse_number(text, number)) throw table_error{"parse error"};
        }
        row.guid.f1 = numbers[0];
        row.guid.f2 = uint16_t(numbers[1]);
        row.guid.f3 = uint16_t(numbers[2]);
        std::copy(numbers + 3, numbers + 11, row.guid.f4);
    }

    // Keywords match by exact case, unlike the flag and status names. A second info line is an
    // error, comment lines are joined by newlines, flags and cpuflags accumulate, and a repeated
    // driver, dll, guid or status replaces the earlier one.
    void read_line(codecs_t& row, std::string_view keyword) {
        if (keyword == "info") {
            if (!row.info.empty()) throw table_error{"parse error"};
            row.info = operand();
        } else if (keyword == "comment") {
            if (!row.comment.empty()) row.comment += '\n';
            row.comment += operand();
        } else if (keyword == "fourcc") {
            read_fourccs(row);
        } else if (keyword == "format") {
            read_format(row);
        } else if (keyword == "driver") {
            row.drv = operand();
        } else if (keyword == "dll") {
            row.dll = operand();
        } else if (keyword == "guid") {
            read_guid(row);
        } else if (keyword == "out") {
            read_image_formats(row.outfmt, row.outflags);
        } else if (keyword == "in") {
            read_image_formats(row.infmt, row.inflags);
        } else if (keyword == "flags") {
            const named_value* flag = find_value(row_flags, operand());
            if (!flag) throw table_error{"parse error"};
            row.flags |= uint16_t(flag->value);
        } else if (keyword == "status") {
            const named_value* status = find_value(statuses, operand());
            if (!status) throw table_error{"parse error"};
            row.status = int16_t(status->value);
        } else if (keyword == "cpuflags") {
            for (std::string_view name : split_at_commas(operand())) {
                const named_value* flag = find_value(cpu_flags, name);
                if (!flag) throw table_error{"parse error"};
                row.cpuflags |= uint16_t(flag->value);
            }
        } else {
            throw table_error{"parse error"};
        }
    }

    std::string_view rest_;
    std::vector<std::string_view> tokens_;
    size_t position_ = 0;
};

// Clears the tables first, so a failed read leaves both empty rather than holding the previous
// codecs.
bool read_tables(std::string_view text) {
    video_codecs.clear();
    audio_codecs.clear();
    // Declared outside the try block so that the handler can still read its line number.
    table_reader reader(text);
    try {
        reader.read();
    } catch (const table_error& error) {
        mp_msg(MSGT_CODECCFG, MSGL_ERR, "%s at line %d\n", error.text.c_str(), reader.line);
        return false;
    }
    codecs_conf_release = reader.release;
    video_codecs = std::move(reader.video);
    audio_codecs = std::move(reader.audio);
    mp_msg(MSGT_CODECCFG, MSGL_INFO, "%zu audio & %zu video codecs\n", audio_codecs.size(), video_codecs.size());
    return true;
}

// Searches the rows after start, or from the first when start is null, so passing the last result
// back in walks through all matches. start must point into this same table. With force the next
// row is returned whatever its tags. fourccmap is written only on a tag match, not for force or a
// "null" driver.
const codecs_t* find_codec(const std::vector<codecs_t>& table, uint32_t fourcc, uint32_t* fourccmap,
                           const codecs_t* start, bool force) {
    for (const codecs_t* row = start ? start + 1 : table.data(); row < table.data() + table.size(); row++) {
        if (force) return row;
        const uint32_t* const end = row->fourcc + CODECS_MAX_FOURCC;
        // Unused slots hold CODECS_EMPTY too, so searching for that value would match any row with
        // a free slot.
        const uint32_t* const slot = fourcc == CODECS_EMPTY ? end : std::find(row->fourcc, end, fourcc);
        if (slot != end) {
            if (fourccmap) *fourccmap = row->fourccmap[slot - row->fourcc];
            return row;
        }
        if (row->drv == "null") return row;  // takes everything
    }
    return nullptr;
}

}  // namespace

// A null path selects the built-in table. Returns 1 on success and 0 when the file can't be read
// or parsed; both tables are empty after a failure.
int parse_codec_cfg(const char* path) {
    if (!path) return read_tables(builtin_codecs);
    std::ifstream file(path);
    std::ostringstream text;
    if (file) text << file.rdbuf();
    if (!file) {
        mp_msg(MSGT_CODECCFG, MSGL_V, "%s\n", strerror(errno));
        video_codecs.clear();
        audio_codecs.clear();
        return 0;
    }
    return read_tables(text.str());
}

const codecs_t* find_video_codec(uint32_t fourcc, uint32_t* fourccmap, const codecs_t* start, bool force) {
    return find_codec(video_codecs, fourcc, fourccmap, start, force);
}

const codecs_t* find_audio_codec(uint32_t fourcc, uint32_t* fourccmap, const codecs_t* start, bool force) {
    return find_codec(audio_codecs, fourcc, fourccmap, start, force);
}

// The first source that parses ends the search. A file that is absent or has an error just leads
// to the next one, and an empty codecs_file is skipped.
bool load_codec_table() {
    const auto load = [](const std::string& path) { return !path.empty() && parse_codec_cfg(path.c_str()); };
    if (load(codecs_file) || load(config_file("codecs.conf")) || load("/usr/local/etc/tovarin/codecs.conf"))
        return true;
    if (!parse_codec_cfg(nullptr)) return false;
    mp_msg(MSGT_CPLAYER, MSGL_V, "Using built-in default codecs.conf.\n");
    return true;
}

void list_codecs(bool audio) {
    if (video_codecs.empty() && audio_codecs.empty()) load_codec_table();  // asked for before start-up
    mp_msg(MSGT_CODECCFG, MSGL_INFO, "%s",
           audio ? "ac:     afm:      status:   info:  [lib/dll]\n" : "vc:     vfm:      status:   info:  [lib/dll]\n");
    for (const codecs_t& row : audio ? audio_codecs : video_codecs) {
        // The status texts are padded to eight characters to keep the info column aligned.
        const char* status = "unknown ";
        switch (row.status) {
            case -1:
                status = "crashing";
                break;
            case 0:
                status = "problems";
                break;
            case 1:
                status = "working ";
                break;
            case 2:
                status = "untested";
                break;
        }
        if (row.dll.empty())
            mp_msg(MSGT_CODECCFG, MSGL_INFO, "%-11s %-9s %s  %s\n", row.name.c_str(), row.drv.c_str(), status,
                   row.info.c_str());
        else
            mp_msg(MSGT_CODECCFG, MSGL_INFO, "%-11s %-9s %s  %s  [%s]\n", row.name.c_str(), row.drv.c_str(), status,
                   row.info.c_str(), row.dll.c_str());
    }
}
