// The text subtitle on the screen: words, lines of about the same length, and their place.
#include <algorithm>
#include <cstdlib>

#include "engine/base/mp_msg.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/osd/osd_object.h"

namespace {

// The code limit is for the whole subtitle. The line limit holds for each of its texts and again
// for the screen, which keeps the repeated comparisons in balance_once affordable.
constexpr size_t most_lines = 16, most_codes = 1600;

// `length` is in pixels, with `charspace` and kerning counted in.
struct word {
    std::vector<int> codes;
    int length = 0;
    int spacing = 0;  // in front of it
};

struct screen_line {
    std::vector<word> words;
    int width = 0;
};

// `room` is how many more codes the subtitle may have.
std::vector<word> words_of(const std::string& text, font_desc_t& font, int frame_width, size_t& room) {
    // Every glyph adds `charspace`, though a line has one gap fewer than glyphs; starting at minus
    // one gap evens this out. With `charspace` -6, two glyphs of 16 make 6 + 10 + 10 = 26.
    std::vector<word> words = {{.length = -font.charspace}};
    int previous = -1;
    bool dropping = false;
    for (int code : utf8_codes(text)) {
        if (!room) break;
        room--;
        code = std::max(code, 1);
        if (code == ' ') {
            // Each space starts a new word, so a run of spaces leaves empty words that keep their
            // width.
            words.push_back({.spacing = font.charspace + font.spacewidth});
            previous = code;
            continue;
        }
        const int length = words.back().length + font.glyph(code).width + font.charspace + font.kerning(previous, code);
        if (length > frame_width && !dropping)
            mp_msg(MSGT_OSD, MSGL_WARN, "\nSubtitle word '%s' too long!\n", text.c_str());
        // Decided anew for each code: a narrower one may still fit after one was dropped. The
        // warning comes once for each run of dropped codes.
        dropping = length > frame_width;
        if (dropping) continue;
        words.back().codes.push_back(code);
        words.back().length = length;
        previous = code;
    }
    return words;
}

// Fills each line as far as `limit` allows. A word that is wider than that gets a line to itself,
// since an empty line takes anything; hence no line stays without words.
std::vector<screen_line> broken_into_lines(std::vector<word> words, const font_desc_t& font, int limit) {
    std::vector<screen_line> lines(1);
    for (word& next : words) {
        const int more = next.spacing + next.length;
        if (!lines.back().words.empty() && lines.back().width + more > limit)
            lines.push_back({.width = -2 * font.charspace - font.spacewidth});
        lines.back().width += more;
        lines.back().words.push_back(std::move(next));
    }
    return lines;
}

// Sums the differences of all pairs: 100, 60 and 20 give 40 + 80 + 40 = 160, and equal widths give
// 0.
int64_t unevenness(const std::vector<int>& widths) {
    int64_t sum = 0;
    for (size_t i = 0; i < widths.size(); i++)
        for (size_t k = 0; k < i; k++) sum += std::abs(widths[i] - widths[k]);
    return sum;
}

// Moves the one word down to the next line that helps most. False when none does.
bool balance_once(std::vector<screen_line>& lines, int limit) {
    std::vector<int> widths, best;
    for (const screen_line& line : lines) widths.push_back(line.width);
    int64_t least = unevenness(widths);
    size_t from = 0;
    for (size_t i = 0; i + 1 < lines.size(); i++) {
        if (lines[i].words.size() < 2) continue;
        const word& last = lines[i].words.back();
        std::vector<int> trial = widths;
        trial[i] -= last.length + last.spacing;
        trial[i + 1] += last.length + lines[i + 1].words.front().spacing;
        // Only a strict gain counts. The sum of whole numbers then falls with every move, which is
        // what ends the caller's loop.
        if (trial[i + 1] > limit || unevenness(trial) >= least) continue;
        least = unevenness(trial);
        best = std::move(trial);
        from = i;
    }
    if (best.empty()) return false;
    lines[from + 1].words.insert(lines[from + 1].words.begin(), std::move(lines[from].words.back()));
    lines[from].words.pop_back();
    for (const size_t i : {from, from + 1}) lines[i].width = best[i];
    return true;
}

bool is_blank(const screen_line& line) {
    return std::ranges::all_of(line.words, [](const word& one) { return one.codes.empty(); });
}

std::vector<screen_line> screen_lines(font_desc_t& font, int dxs, int dys) {
    const int limit = dxs * subtitle_width_percent / 100;
    const size_t fitting = std::min(most_lines, size_t(dys / std::max(font.height, 1)));
    std::vector<screen_line> all;
    size_t room = most_codes;
    for (const std::string& text : vo_sub->text) {
        if (!room) break;
        std::vector<screen_line> lines = broken_into_lines(words_of(text, font, dxs, room), font, limit);
        // Cutting comes before balancing, so that words are not moved into lines that get dropped.
        lines.resize(std::min(lines.size(), most_lines));
        while (balance_once(lines, limit)) continue;
        all.insert(all.end(), lines.begin(), lines.end());
    }
    // A page of captions is mostly empty, and higher than the frame when letters are large.
    for (auto line = all.begin(); line != all.end() && all.size() > fitting;)
        line = is_blank(*line) ? all.erase(line) : line + 1;
    // If removing blank lines was not enough, the last lines go.
    all.resize(std::min(all.size(), fitting));
    return all;
}

void draw_line(osd_obj_t& object, font_desc_t& font, const screen_line& line, int x, int y) {
    // Must advance exactly as words_of and broken_into_lines measured, or lines would miss their
    // computed edges.
    int previous = -1;
    for (const word& next : line.words) {
        for (const int code : next.codes) {
            const glyph_t& glyph = font.glyph(code);
            x += font.kerning(previous, code);
            object.merge(glyph.planes, x, y);
            x += glyph.width + font.charspace;
            previous = code;
        }
        x += font.spacewidth + font.charspace;
        previous = ' ';
    }
}

bool says_something(const subtitle_t& entry) {
    return std::ranges::any_of(entry.text,
                               [](const std::string& line) { return line.find_first_not_of(' ') != line.npos; });
}

}  // namespace

void lay_out_subtitle(osd_obj_t& object) {
    font_desc_t* const font = vo_sub && subtitle_look.sub_visibility && says_something(*vo_sub) ? sub_font() : nullptr;
    if (!font || !font->glyph('(').planes.h) return;
    const int dxs = object.dxs, dys = object.dys;
    const std::vector<screen_line> lines = screen_lines(*font, dxs, dys);
    if (lines.empty()) return;

    const int widest = std::ranges::max_element(lines, {}, &screen_line::width)->width;
    const int left = (dxs - widest) / 2;
    // Lines advance by the font's height, but the last needs a whole cell: three lines with height
    // 24 and cells of 32 take 80.
    const int height = int(lines.size() - 1) * font->height + font->glyph('(').planes.h;
    // `sub_alignment` 0 puts the top of the block at `sub_pos`, 1 its middle and 2 its bottom: 100
    // percent of 480 with height 80 and 2 gives 400.
    int y = dys * subtitle_look.sub_pos / 100 - height * subtitle_look.sub_alignment / 2;
    // The lower edge is applied last, so a block higher than the frame loses its top and keeps its
    // last line.
    y = std::min(std::max(y, 0), dys - height);
    object.allocate({sub_justify ? std::min(10, left) : left, y, (dxs + widest) / 2, y + height});

    // Alignments run in rows of three: 1, 4 and 7 are left, 2, 5 and 8 centred, 3, 6 and 9 right.
    // Other values are centred.
    const int column = vo_sub->alignment >= 1 && vo_sub->alignment <= 9 ? (vo_sub->alignment - 1) % 3 : 1;
    for (const screen_line& line : lines) {
        const int centred = (dxs - line.width) / 2;
        // Mirrors the left edge. In a frame of 720 with a widest line of 500, `left` is 110; a
        // line of 300 is centred at 210 and starts at 420 - 110 - 1 = 309, so it ends at 609, just
        // inside 610.
        const int flush_right = 2 * centred - left - (centred != left);
        draw_line(object, *font, line, column == 0 ? left : column == 1 ? centred : flush_right, y);
        y += font->height;
    }
}
