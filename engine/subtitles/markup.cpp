/*
 * Turns the markup of SubRip, MicroDVD and WebVTT texts into other markup, mostly ASS override
 * tags, and reduces ASS texts to their bare words. The converters eat their input from the front
 * through a string_view, with small helpers that take a piece or leave the view alone, and the two
 * main ones write into a buffer with a limit. SubRip keeps a stack of fonts to return to, MicroDVD
 * a table with one slot for each kind of code. Characters that could be mistaken for markup get
 * `no_code` behind them on the way in, and ass_plain_text() removes it on the way out. The views
 * in fonts and tags point into the input, which has to stay alive during the call.
 */
#include "engine/subtitles/markup.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdint>
#include <cstring>
#include <optional>
#include <vector>

#include "engine/base/mp_msg.h"
#include "engine/base/text.h"

namespace {

// A text that grows up to a limit.
class limited_text {
  public:
    explicit limited_text(size_t limit) : limit_(limit) {}

    bool full() const { return text_.size() >= limit_; }
    // Together with shorten() this undoes a failed attempt: note the size, write, and go back to
    // it.
    size_t size() const { return text_.size(); }
    void shorten(size_t size) { text_.resize(size); }
    // Takes as much as there is room for, so the text doesn't pass the limit: with 998 of 1000
    // bytes used, 2 more go in. This can split a character, which finish() puts right.
    void add(std::string_view part) { text_ += part.substr(0, limit_ - std::min(limit_, text_.size())); }
    void add_colour(uint32_t bgr) {
        // The tag has 13 characters for a 24-bit colour, and the zero behind them fits too.
        char tag[16];
        std::snprintf(tag, sizeof tag, "{\\c&H%06X&}", bgr);
        add(tag);
    }
    // Drops a last character that add() has split at the limit.
    std::string finish() { return std::string(cut_at_character(text_, full() ? limit_ : text_.size())); }

  private:
    std::string text_;
    size_t limit_;
};

bool take(std::string_view& text, std::string_view start) {
    // A failure leaves the text untouched, so that callers can try one start after another.
    if (!text.starts_with(start)) return false;
    text.remove_prefix(start.size());
    return true;
}

std::optional<int> take_number(std::string_view& text, int base = 10) {
    int number = 0;
    // from_chars() accepts a minus, but no plus, no blanks before the number and no "0x". When
    // there is no number, or it doesn't fit an int, the text stays as it was.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    if (error != std::errc()) return std::nullopt;
    text.remove_prefix(size_t(end - text.data()));
    return number;
}

// What comes before `end`, which is taken too. Nothing when it doesn't come.
std::optional<std::string_view> take_until(std::string_view& text, char end) {
    const size_t length = text.find(end);
    if (length == text.npos) return std::nullopt;
    const std::string_view part = text.substr(0, length);
    // The character `end` itself goes too, but isn't part of the result.
    text.remove_prefix(length + 1);
    return part;
}

// Names and numbers of characters

constexpr struct {
    std::string_view name;
    char32_t code;
} characters[] = {
    {"amp", '&'},      {"lt", '<'},        {"gt", '>'},       {"quot", '"'},     {"apos", '\''},
    {"lsquo", 0x2018}, {"rsquo", 0x2019},  {"sbquo", 0x201A}, {"ldquo", 0x201C}, {"rdquo", 0x201D},
    {"bdquo", 0x201E}, {"hellip", 0x2026}, {"ndash", 0x2013}, {"mdash", 0x2014}, {"bull", 0x2022},
    {"euro", 0x20AC},  {"trade", 0x2122},  {"lrm", 0x200E},   {"rlm", 0x200F},   {"zwnj", 0x200C},
    {"OElig", 0x152},  {"oelig", 0x153},   {"Scaron", 0x160}, {"scaron", 0x161}, {"Yuml", 0x178},
};
// The place in this list gives the code, so no name may be moved or left out: "Agrave" is at index
// 32 and stands for 0xA0 + 32 = 0xC0.
constexpr const char* latin1_characters[] = {  // from 0xA0 on
    "nbsp",   "iexcl",  "cent",   "pound",  "curren", "yen",    "brvbar", "sect",   "uml",    "copy",   "ordf",
    "laquo",  "not",    "shy",    "reg",    "macr",   "deg",    "plusmn", "sup2",   "sup3",   "acute",  "micro",
    "para",   "middot", "cedil",  "sup1",   "ordm",   "raquo",  "frac14", "frac12", "frac34", "iquest", "Agrave",
    "Aacute", "Acirc",  "Atilde", "Auml",   "Aring",  "AElig",  "Ccedil", "Egrave", "Eacute", "Ecirc",  "Euml",
    "Igrave", "Iacute", "Icirc",  "Iuml",   "ETH",    "Ntilde", "Ograve", "Oacute", "Ocirc",  "Otilde", "Ouml",
    "times",  "Oslash", "Ugrave", "Uacute", "Ucirc",  "Uuml",   "Yacute", "THORN",  "szlig",  "agrave", "aacute",
    "acirc",  "atilde", "auml",   "aring",  "aelig",  "ccedil", "egrave", "eacute", "ecirc",  "euml",   "igrave",
    "iacute", "icirc",  "iuml",   "eth",    "ntilde", "ograve", "oacute", "ocirc",  "otilde", "ouml",   "divide",
    "oslash", "ugrave", "uacute", "ucirc",  "uuml",   "yacute", "thorn",  "yuml"};

// Upper and lower case count, as "Auml" and "auml" are different characters. An unknown or empty
// name gives 0.
char32_t named_character(std::string_view name) {
    for (const auto& character : characters)
        if (name == character.name) return character.code;
    const auto* const latin1 = std::ranges::find(latin1_characters, name);
    return latin1 == std::end(latin1_characters) ? 0 : char32_t(0xA0 + (latin1 - latin1_characters));
}

// 0 for what is no text.
char32_t numbered_character(std::string_view number) {
    // "x41" is read with base 16 and gives 65, "65" with base 10 gives the same.
    const int base = take(number, "x") || take(number, "X") ? 16 : 10;
    const int code = take_number(number, base).value_or(0);
    const bool is_text = code == '\t' || code == '\n' || code >= ' ';
    // Digits have to fill the whole number, so "65a" is none. The mask finds 0xD800 to 0xDFFF, the
    // halves of UTF-16 pairs, which are no characters; 0x10FFFF is the last code of Unicode.
    return is_text && number.empty() && code < 0x110000 && (code & 0xFFF800) != 0xD800 ? char32_t(code) : 0;
}

// A character that a text wrote by name or number, to say that it is one and begins no tag or code.
std::string written(const std::string& character) {
    // ASS has an escape for braces. For "<" and the backslash it has none that would do here, so
    // `no_code` behind them keeps the next character from forming a tag or code with them.
    if (character == "{" || character == "}") return '\\' + character;
    return character == "<" || character == "\\" ? character + std::string(no_code) : character;
}

// Takes "&auml;" or "&#228;", as UTF-8; else the "&" alone.
std::string take_character(std::string_view& text) {
    // The text begins with "&". The ";" has to be among the first 12 bytes, which leaves 10 for
    // the name, as many as needed for "#x10FFFF" and more. A lone "&" thus doesn't search a long
    // text.
    const size_t end = text.substr(0, 12).find(';');
    const std::string_view name = end == text.npos ? "" : text.substr(1, end - 1);
    const char32_t code = name.starts_with('#') ? numbered_character(name.substr(1)) : named_character(name);
    // Without a known character just the "&" is taken, so the letters behind it are read as plain
    // text and the caller still moves on.
    text.remove_prefix(code ? end + 1 : 1);
    if (!code) return "&";
    // Old editors number the characters as Windows does.
    if (code >= 0x80 && code < 0xA0) return convert_text(std::string(1, char(code)), "WINDOWS-1252", "UTF-8");
    const std::u32string one(1, code);
    return convert_text({reinterpret_cast<const char*>(one.data()), sizeof code}, "UTF-32LE", "UTF-8");
}

// SubRip

constexpr struct {
    // Matched in this order and without regard to case. What a new row begins with must also be
    // among the characters that end plain text in subassconvert_subrip().
    std::string_view input, output;
} subrip_tags[] = {
    {"<i>", "{\\i1}"},  {"</i>", "{\\i0}"}, {"<b>", "{\\b1}"},  {"</b>", "{\\b0}"}, {"<u>", "{\\u1}"},
    {"</u>", "{\\u0}"}, {"<s>", "{\\s1}"},  {"</s>", "{\\s0}"}, {"{", "\\{"},       {"}", "\\}"},
    {"\n", "\\N"},      {"<br>", "\\N"},    {"<br/>", "\\N"},   {"<br />", "\\N"},
};

constexpr struct {
    std::string_view name;
    // Blue is in the highest byte, as ASS wants it, so red is 0x0000FF.
    uint32_t bgr;
} colours[] = {
    {"red", 0x0000FF},    {"blue", 0xFF0000},   {"lime", 0x00FF00},    {"aqua", 0xFFFF00},
    {"purple", 0x800080}, {"yellow", 0x00FFFF}, {"fuchsia", 0xFF00FF}, {"white", 0xFFFFFF},
    {"gray", 0x808080},   {"maroon", 0x000080}, {"olive", 0x008080},   {"black", 0x000000},
    {"silver", 0xC0C0C0}, {"teal", 0x808000},   {"green", 0x008000},   {"navy", 0x800000},
};

// The look inside one <font>, with what it inherits from those around it. A size of 0, no colour
// or an empty face mean that no tag has set it, and the style's own applies.
struct font {
    int size = 0;
    std::optional<uint32_t> colour;  // BGR
    std::string_view face;
};
// Bounds the stack: with this many on it, a further "<font " is written out as plain text.
constexpr size_t most_fonts = 16;  // with the one that the text starts with

// Starts behind the opening quote of the value and takes the closing one. When nothing comes back,
// part of the value may be gone already; open_font() then goes on from there.
std::optional<uint32_t> take_colour(std::string_view& text, std::string_view whole, limited_text& out) {
    if (take(text, "#")) {
        const std::optional<int> rgb = take_number(text, 16);
        if (!rgb || !take(text, "\"")) return std::nullopt;
        // Swaps red and blue: "#FF8000" is read as 0xFF8000 and becomes 0x0080FF.
        return uint32_t((*rgb & 0xFF) << 16 | (*rgb & 0xFF00) | (*rgb >> 16 & 0xFF));
    }
    const std::optional<std::string_view> name = take_until(text, '"');
    if (!name || name->empty()) return std::nullopt;
    for (const auto& colour : colours)
        if (equals_ignoring_case(*name, colour.name)) return colour.bgr;
    mp_msg(MSGT_SUBREADER, MSGL_WARN, "SubRip: unknown font color in subtitle: %.*s\n", int(whole.size()),
           whole.data());
    // An unknown name goes back to the style's colour. It doesn't make the tag valid, so unless
    // another attribute does, the caller removes this again.
    out.add("{\\c}");
    return std::nullopt;
}

// The attributes up to ">", which is taken too. False when this is no tag that says anything.
bool open_font(std::string_view& text, std::string_view whole, font& opened, limited_text& out) {
    // Tags are written while the attributes are read, before it is known whether the whole is
    // valid. On false the caller has to shorten the output and drop `opened`.
    bool valid = false;
    while (!text.empty() && text[0] != '>') {
        if (take(text, "size=\"")) {
            const std::optional<int> size = take_number(text);
            if (!size || !*size || !take(text, "\"")) return false;
            opened.size = *size;
            out.add("{\\fs" + std::to_string(*size) + "}");
            valid = true;
        } else if (take(text, "color=\"")) {
            if (const auto colour = take_colour(text, whole, out)) {
                opened.colour = colour;
                out.add_colour(*colour);
                valid = true;
            }
        } else if (take(text, "face=\"")) {
            const std::optional<std::string_view> face = take_until(text, '"');
            if (!face || face->empty()) return false;
            opened.face = *face;
            out.add("{\\fn" + std::string(*face) + "}");
            valid = true;
        } else {
            // Steps over blanks and unknown attributes one character at a time, until a known one
            // or the ">" comes.
            text.remove_prefix(1);
        }
    }
    return valid && take(text, ">");
}

// Goes back to how the text looked before the tag.
void close_font(const font& closed, const font& below, limited_text& out) {
    // Writes what differs, no more. Leaving size 20 inside size 30 gives "{\fs30}"; with no size
    // set below, "{\fs}" returns to that of the style.
    if (closed.size != below.size) out.add(below.size ? "{\\fs" + std::to_string(below.size) + "}" : "{\\fs}");
    if (closed.colour != below.colour) below.colour ? out.add_colour(*below.colour) : out.add("{\\c}");
    if (closed.face != below.face) out.add("{\\fn" + std::string(below.face) + "}");
}

// MicroDVD

constexpr char styles[] = "ibus";

struct microdvd_tag {
    // This order is the one in which open_tags() writes; close_tags() goes through it backwards.
    // `count` isn't a slot but the length of the table.
    enum slot { colour, font_name, size, charset, style, persistent_style, position, coordinates, count };
    // `on` marks a slot in use. A `persistent` one outlasts the "|", and `written` keeps it from
    // being repeated on the next line.
    bool on = false, persistent = false, written = false;
    // What x holds depends on the slot: a colour, a size, the bits of the styles, 1 or 0 for the
    // position, or a coordinate.
    int x = 0, y = 0;
    std::string_view text;
};

// One code, "{" included. False leaves the text as it is.
bool take_microdvd_tag(std::string_view& text, microdvd_tag (&tags)[microdvd_tag::count]) {
    if (text.size() < 3 || text[0] != '{' || text[2] != ':') return false;
    // Reading goes on in a copy. The text moves on at the very end, so that a code which breaks
    // off is left whole.
    std::string_view rest = text.substr(3);
    const char kind = text[1];
    // An upper-case letter means the whole entry, a lower-case one the line; "o" is the exception.
    microdvd_tag tag = {.on = true, .persistent = std::isupper(static_cast<unsigned char>(kind)) || kind == 'o'};
    microdvd_tag::slot slot;
    const auto number = [&](int& to, int base = 10) {
        const std::optional<int> value = take_number(rest, base);
        to = value.value_or(0);
        return value.has_value();
    };
    switch (kind) {
        case 'Y':
        case 'y': {
            slot = tag.persistent ? microdvd_tag::persistent_style : microdvd_tag::style;
            const auto letters = take_until(rest, '}');
            if (!letters) return false;
            // Bit i stands for the letter at place i of `styles`: "{y:i,b}" gives 1 | 2 = 3. Other
            // characters, such as the comma, are passed over.
            for (int i = 0; styles[i]; i++)
                if (letters->find(styles[i]) != letters->npos) tag.x |= 1 << i;
            break;
        }
        case 'C':
        case 'c':
            slot = microdvd_tag::colour;
            if (!number(tag.x, 16) || !take(rest, "}")) return false;
            // The bytes aren't swapped as for SubRip, since the value goes to add_colour() with
            // blue first.
            tag.x &= 0xFFFFFF;
            break;
        case 'F':
        case 'f':
        case 'H': {
            slot = kind == 'H' ? microdvd_tag::charset : microdvd_tag::font_name;
            const auto name = take_until(rest, '}');
            if (!name) return false;
            tag.text = *name;
            break;
        }
        case 'S':
        case 's':
            slot = microdvd_tag::size;
            if (!number(tag.x) || !take(rest, "}")) return false;
            break;
        case 'P':
            slot = microdvd_tag::position;
            if (rest.size() < 2 || rest[1] != '}') return false;
            // A "1" leaves the text in its usual place; with anything else open_tags() puts it at
            // the top.
            tag.x = rest[0] == '1';
            rest.remove_prefix(2);
            break;
        case 'o':
            slot = microdvd_tag::coordinates;
            if (!number(tag.x) || !take(rest, ",") || !number(tag.y) || !take(rest, "}")) return false;
            break;
        default:
            return false;
    }
    // A later code replaces an earlier one of its slot: "{y:i}{y:b}" gives bold alone. As it
    // starts with `written` false, a persistent one is written even when its predecessor has been.
    tags[slot] = tag;
    text = rest;
    return true;
}

void write_styles(int bits, bool on, limited_text& out) {
    for (int i = 0; i < 4; i++) {
        // Styles close in the reverse of the order in which they opened: bits 3 give "{\i1}{\b1}"
        // and later "{\b0}{\i0}".
        const int bit = on ? i : 3 - i;
        if (bits >> bit & 1) out.add(std::string("{\\") + styles[bit] + (on ? "1}" : "0}"));
    }
}

void open_tags(microdvd_tag (&tags)[microdvd_tag::count], limited_text& out) {
    for (int slot = 0; slot < microdvd_tag::count; slot++) {
        microdvd_tag& tag = tags[slot];
        // An ASS tag stays in force across "\N", so a persistent one is needed once.
        if (!tag.on || tag.written) continue;
        if (slot == microdvd_tag::colour) out.add_colour(uint32_t(tag.x));
        if (slot == microdvd_tag::font_name) out.add("{\\fn" + std::string(tag.text) + "}");
        if (slot == microdvd_tag::size) out.add("{\\fs" + std::to_string(tag.x) + "}");
        if (slot == microdvd_tag::style || slot == microdvd_tag::persistent_style) write_styles(tag.x, true, out);
        // In ASS, 8 is the middle of the top edge. A charset has no line here: its code is taken
        // from the text and leaves no tag.
        if (slot == microdvd_tag::position && !tag.x) out.add("{\\an8}");
        if (slot == microdvd_tag::coordinates)
            out.add("{\\pos(" + std::to_string(tag.x) + "," + std::to_string(tag.y) + ")}");
        tag.written = tag.persistent;
    }
}

void close_tags(microdvd_tag (&tags)[microdvd_tag::count], limited_text& out) {
    for (int slot = microdvd_tag::count - 1; slot >= 0; slot--) {
        microdvd_tag& tag = tags[slot];
        // Persistent tags stay in the table and in force. The position, the coordinates and the
        // charset have just persistent codes, so they need no closing.
        if (!tag.on || tag.persistent) continue;
        if (slot == microdvd_tag::style) write_styles(tag.x, false, out);
        if (slot == microdvd_tag::colour) out.add("{\\c}");
        if (slot == microdvd_tag::font_name) out.add("{\\fn}");
        if (slot == microdvd_tag::size) out.add("{\\fs}");
        // Frees the slot, or open_tags() would write the tag again on the next line.
        tag = {};
    }
}

// Plain text

// Tags that a converter left because something in them isn't as it should be, or because ASS has no such: nobody wants
// to read them.
size_t length_of_tag(std::string_view text) {
    static constexpr std::string_view names[] = {"i",    "b",    "u",  "s",      "font", "c",   "v",
                                                 "lang", "ruby", "rt", "center", "span", "big", "small"};
    std::string_view name = text.substr(1);
    const size_t time = name.find_first_not_of("0123456789:.");  // when the next words are sung, as "<00:01.200>"
    // In "<00:01.200>" the nine characters behind the "<" end at index 9, and the length is 9 + 2
    // = 11. Shorter ones, as in "<3>", stay as text.
    if (time != name.npos && time >= 9 && name[time] == '>') return time + 2;
    // With the slash gone, closing tags are found by the same names.
    take(name, "/");
    name = name.substr(0, name.find_first_not_of("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ"));
    if (std::none_of(std::begin(names), std::end(names), [&](auto one) { return equals_ignoring_case(name, one); }))
        return 0;
    // The ">" has to come before another "<", a backslash or the end of the line. Otherwise the
    // "<" is text, as in "a <b and c".
    const size_t end = text.find_first_of("<>\\\n", 1);
    return end != text.npos && text[end] == '>' ? end + 1 : 0;
}

// Is something drawn from here on, instead of written? The last "\p" of a block says so.
void read_drawing_mode(std::string_view block, bool& drawing) {
    // The digit tells "\p1" from "\pos" and its like. 0 ends the drawing, other digits begin one.
    for (size_t at = block.find("\\p"); at != block.npos; at = block.find("\\p", at + 2))
        if (at + 2 < block.size() && std::isdigit(static_cast<unsigned char>(block[at + 2])))
            drawing = block[at + 2] != '0';
}

}  // namespace

// Cuts to at most `limit` bytes, and by one character more if the cut went through one. With "a"
// and a two-byte character, a limit of 2 leaves a lead byte without its second, so "a" remains.
std::string_view cut_at_character(std::string_view text, size_t limit) {
    text = text.substr(0, limit);
    size_t last = text.size();  // behind the first byte of the last character
    while (last > 0 && text.size() - last < 3 && (text[last - 1] & 0xC0) == 0x80) last--;
    // A last byte that is ASCII is whole, and stray continuation bytes without a beginning are
    // left alone. Otherwise the bytes from the lead byte on have to be valid UTF-8 by themselves.
    const bool whole = last == 0 || static_cast<unsigned char>(text[last - 1]) < 0xC0 || is_utf8(text.substr(last - 1));
    return whole ? text : text.substr(0, last - 1);
}

std::string subassconvert_subrip(std::string_view text, size_t limit) {
    const std::string_view whole = text;
    limited_text out(limit);
    // The first font is the style's own, so there is one to inherit from and to return to.
    std::vector<font> fonts(1);
    while (!text.empty() && !out.full()) {
        const std::string_view before = text;
        // The loop goes on after a match, so "<i><b>" is done in a single pass. If something was
        // taken, the outer loop starts over, which also makes sure that there is a first character
        // to look at below.
        for (const auto& tag : subrip_tags)
            if (starts_ignoring_case(text, tag.input)) {
                out.add(tag.output);
                text.remove_prefix(tag.input.size());
            }
        if (text.size() != before.size()) continue;
        if (text[0] == '&') {
            out.add(written(take_character(text)));
        } else if (starts_ignoring_case(text, "</font>")) {
            text.remove_prefix(7);
            // A "</font>" too many is swallowed without effect, and the first font stays on the
            // stack.
            if (fonts.size() > 1) {
                close_font(fonts.back(), fonts[fonts.size() - 2], out);
                fonts.pop_back();
            }
        } else if (starts_ignoring_case(text, "<font ") && fonts.size() < most_fonts) {
            const size_t size = out.size();
            std::string_view rest = text.substr(6);
            // Begins as a copy of the font around it, so that attributes the tag doesn't name are
            // inherited.
            font opened = fonts.back();
            if (open_font(rest, whole, opened, out)) {
                fonts.push_back(opened);
                text = rest;
            } else {
                // The text hasn't moved, so the "<" and what follows are written as plain text
                // below.
                out.shorten(size);
            }
        }
        if (text.size() == before.size()) {
            // The search starts at 1 because nothing above wanted the first character. It goes out
            // as text, which also guarantees that each round takes at least one byte.
            const size_t plain = std::min(text.find_first_of("<{}\n&", 1), text.size());
            out.add(text.substr(0, plain));
            text.remove_prefix(plain);
        }
    }
    return out.finish();
}

std::string subassconvert_plain(std::string_view text, size_t limit) {
    std::string escaped;
    for (const char c : text) {
        // In "C:\new" this keeps "\n" from being read as a code for a new line. The tags of SubRip
        // still work, and the added bytes count towards the limit.
        escaped += c;
        if (c == '\\') escaped += no_code;
    }
    return subassconvert_subrip(escaped, limit);
}

std::string subassconvert_microdvd(std::string_view text, size_t limit) {
    limited_text out(limit);
    microdvd_tag tags[microdvd_tag::count];
    while (true) {
        // Codes count at the beginning of a line; further on they stay as text. "{y:i}Hi|there"
        // becomes "{\i1}Hi{\i0}\Nthere", whereas with "{Y:i}" the second line is italic too.
        while (take_microdvd_tag(text, tags)) {
        }
        open_tags(tags, out);
        const size_t end = text.find('|');
        out.add(text.substr(0, end));
        if (end == text.npos) return out.finish();
        close_tags(tags, out);
        out.add("\\N");
        text.remove_prefix(end + 1);
    }
}

void decode_entities(std::string& text) {
    std::string result;
    // One pass over the text, and what comes out isn't read again: "&amp;lt;" gives "&lt;" and not
    // "<".
    for (std::string_view rest = text; !rest.empty();) {
        const size_t plain = std::min(rest.find('&'), rest.size());
        result += rest.substr(0, plain);
        rest.remove_prefix(plain);
        if (!rest.empty()) result += written(take_character(rest));
    }
    text = std::move(result);
}

std::string webvtt_to_subrip(std::string_view text) {
    std::string result;
    while (!text.empty()) {
        const size_t start = text.find('<');
        result += text.substr(0, start);
        if (start == text.npos) break;
        text.remove_prefix(start);
        const size_t end = text.find('>');
        // A "<" without its ">" drops the rest of the text.
        if (end == text.npos) break;
        // Classes say nothing here: "<i.loud>" is "<i>".
        const std::string_view tag = text.substr(1, std::min(text.find_first_of(". \t\n"), end) - 1);
        // Other tags vanish, but not the words between them: "<c.red>Hi</c>" gives "Hi".
        for (const std::string_view kept : {"i", "/i", "b", "/b", "u", "/u"})
            if (tag == kept) result += '<' + std::string(tag) + '>';
        text.remove_prefix(end + 1);
    }
    return result;
}

std::string ass_plain_text(std::string_view text) {
    std::string plain;
    // Lasts from block to block, until one says "\p0". Meanwhile the text is coordinates and not
    // words, so it is left out.
    bool drawing = false;
    while (!text.empty()) {
        const char c = text[0], next = text.size() > 1 ? text[1] : 0;
        // Override tags that came through a converter, as in "\{\an8\}Text", are still no text.
        const size_t brace = text.starts_with("\\{\\") ? text.find_first_of("{}", 2) : text.npos;
        // The next brace decides: a "}" makes it a converted block, while another "{" means that
        // the first was an escaped brace of the text.
        const bool converted = brace != text.npos && text[brace] == '}';
        size_t used = 1;
        if (c == '{' || converted) {
            const std::string_view block = text.substr(0, text.find('}'));
            if (!converted) read_drawing_mode(block, drawing);
            // A block that isn't closed takes all the rest.
            used = std::min(block.size() + 1, text.size());
        } else if (c == '\\' && next && strchr("Nnh{}", next)) {
            used = 2;
            if (!drawing) plain += next == 'h' ? ' ' : next == '{' || next == '}' ? next : '\n';
        } else if ((c == '\\' || c == '<') && text.substr(1).starts_with(no_code)) {
            used = 1 + no_code.size();
            if (!drawing) plain += c;
        } else if (c == '<' && length_of_tag(text)) {
            used = length_of_tag(text);
        } else if (c != '}' && c != '\r' && !drawing) {
            plain += c == '\t' ? ' ' : c;
        }
        text.remove_prefix(used);
    }
    std::string result;
    for (const std::string& line : split(plain, '\n')) {
        // Lines of nothing but blanks go, and "\n" is put between those that remain, not behind
        // the last.
        const std::string_view words = trimmed(line);
        if (!words.empty()) result.append(result.empty() ? "" : "\n").append(words);
    }
    return result;
}
