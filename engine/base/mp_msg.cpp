/*
 * Filters printf-style messages by a threshold for each module and writes those that pass to
 * standard output or standard error. mp_msg packs its arguments for mp_msg_va, which asks
 * mp_msg_test first, then formats, cuts, cleans and converts the text, and takes the lock only to
 * write it. Thresholds, switches and charset are plain globals read outside that lock, so they
 * have to be set before other threads write.
 */
#include "engine/base/mp_msg.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>

#include "engine/base/globals.h"
#include "engine/base/text.h"

namespace {

// Thresholds of single modules, plus 1; 0 when a module has none. Lines for programs are written when asked for.
std::array<int, MSGT_MAX> mp_msg_levels = [] {
    // The added 1 lets the zeros mean "no threshold", since 0 itself is a level, MSGL_FATAL.
    std::array<int, MSGT_MAX> levels{};
    levels[MSGT_IDENTIFY] = MSGL_WARN + 1;
    return levels;
}();

}  // namespace

int mp_msg_level_all = MSGL_STATUS;
bool mp_msg_module, mp_msg_to_stderr;
std::string mp_msg_charset = "noconv";

namespace {

constexpr size_t longest_message = 3072;

const struct {
    int module;
    const char* name;
} module_names[] = {
    {MSGT_GLOBAL, "global"},     {MSGT_CPLAYER, "cplayer"},     {MSGT_VIDEOOUT, "vo"},
    {MSGT_AUDIOOUT, "ao"},       {MSGT_DEMUXER, "demuxer"},     {MSGT_DEMUX, "demux"},
    {MSGT_HEADER, "header"},     {MSGT_AVSYNC, "avsync"},       {MSGT_CFGPARSER, "cfgparser"},
    {MSGT_DECAUDIO, "decaudio"}, {MSGT_DECVIDEO, "decvideo"},   {MSGT_SEEK, "seek"},
    {MSGT_OPEN, "open"},         {MSGT_CACHE, "cache"},         {MSGT_STREAM, "stream"},
    {MSGT_HALVURE, "halvure"},   {MSGT_SPUDEC, "spudec"},       {MSGT_PLAYTREE, "playtree"},
    {MSGT_INPUT, "input"},       {MSGT_VFILTER, "vfilter"},     {MSGT_OSD, "osd"},
    {MSGT_NETWORK, "network"},   {MSGT_CODECCFG, "codeccfg"},   {MSGT_FONT, "font"},
    {MSGT_VOBSUB, "vobsub"},     {MSGT_SUBREADER, "subreader"}, {MSGT_AFILTER, "afilter"},
    {MSGT_MUXER, "muxer"},       {MSGT_IDENTIFY, "identify"},   {MSGT_ASS, "ass"},
    {MSGT_TELETEXT, "teletext"},
};

// Also guards `status_line_open`, and keeps line break, module name and text of one message
// together.
std::mutex output_mutex;
bool status_line_open;  // the last text was a status line without its end

const char* module_name(int module) {
    for (const auto& row : module_names)
        if (row.module == module) return row.name;
    return nullptr;
}

}  // namespace

void mp_msg_init() {
    // Without the variable `verbose` keeps its value; a text that doesn't start with a number
    // gives 0.
    if (const char* text = std::getenv("TOVARIN_VERBOSE")) verbose = std::atoi(text);
    const char* charset = std::getenv("TOVARIN_CHARSET");
    mp_msg_charset = charset ? charset : "noconv";
}

int mp_msg_module_by_name(std::string_view name) {
    for (const auto& row : module_names)
        if (name == row.name) return row.module;
    return -1;
}

bool mp_msg_test(int module, int level) {
    // Unknown numbers are judged as MSGT_GLOBAL, which also keeps the index inside the table.
    if (module < 0 || module >= MSGT_MAX) module = MSGT_GLOBAL;
    const int own = mp_msg_levels[size_t(module)];
    // With no threshold of its own, mp_msg_level_all at 5 and `verbose` at 1, a module prints
    // levels up to 6.
    return level <= (own ? own - 1 : mp_msg_level_all) + verbose;
}

void mp_msg_set_level(int module, int level) {
    // The module is used as an index unchecked, so callers have to deal with a -1 from
    // mp_msg_module_by_name first.
    mp_msg_levels[size_t(module)] = level < 0 ? 0 : level + 1;
}

void mp_msg_va(int module, int level, const char* format, va_list arguments) {
    if (!mp_msg_test(module, level)) return;
    char buffer[longest_message];
    int length = std::vsnprintf(buffer, sizeof buffer, format, arguments);
    if (length <= 0) return;
    // vsnprintf answers the length that the whole text would have had, not what it stored.
    if (size_t(length) >= sizeof buffer) {  // cut behind a whole character, and keep the end of the line
        // Byte 3070 is the last one before the closing zero. Going back over continuation bytes
        // ends at the start of a character, which the line break then replaces.
        length = sizeof buffer - 2;
        while (length > 0 && (buffer[length] & 0xC0) == 0x80) length--;
        buffer[length++] = '\n';
        buffer[length] = 0;
    }
    std::string text(buffer, size_t(length));
    // Titles in films could give orders to the terminal.
    std::replace_if(
        text.begin(), text.end(), [](char c) { return uint8_t(c) < ' ' && !strchr("\n\r\t\b", c); }, '?');
    // Comes after cutting and cleaning, because the cut relies on the bytes being UTF-8.
    if (mp_msg_charset != "noconv") text = convert_text(text, "UTF-8", mp_msg_charset);

    FILE* out = level <= MSGL_WARN || mp_msg_to_stderr ? stderr : stdout;
    std::lock_guard lock(output_mutex);
    if (status_line_open && level != MSGL_STATUS) std::fputc('\n', out);
    if (const char* name = mp_msg_module ? module_name(module) : nullptr) std::fprintf(out, "%s: ", name);
    std::fwrite(text.data(), 1, text.size(), out);
    // A status line without a line break stays open, so that the next message of another level
    // starts on a fresh line.
    status_line_open = level == MSGL_STATUS && text.back() != '\n';
    std::fflush(out);
}

void mp_msg(int module, int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    mp_msg_va(module, level, format, arguments);
    va_end(arguments);
}
