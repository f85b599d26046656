// Playlists. They come from everywhere, so each reader takes what it understands and passes over the rest.
#include <algorithm>
#include <charconv>
#include <map>

#include "engine/base/globals.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/control/play_tree.h"
#include "engine/stream/address.h"
#include "engine/stream/closed_places.h"
#include "engine/stream/stream.h"
#include "platform/text/charset.h"

namespace {

// Providers have lists of a hundred thousand stations and more. Tags and tiny lines take up many times their size.
constexpr size_t usual_playlist = 4 << 20, largest_playlist = 64 << 20, most_line_ends = 2 << 20;

// A place named by a playlist, seen from where the playlist lies.
std::string resolved(std::string place, const std::string& playlist) {
    // An address stands as it is. An empty place stays empty, which the callers take as nothing
    // named.
    if (has_scheme(place) || place.empty()) return place;
    if (!has_scheme(playlist)) {
        // Lists from Windows say "Music\a.mp3", which becomes "Music/a.mp3". Where there is a "/"
        // already, a backslash may be part of the name and is kept.
        if (place.find('/') == place.npos) std::replace(place.begin(), place.end(), '\\', '/');
        // A list named without a folder lies in the current one, so the place is right relative to
        // that as it stands.
        return playlist.find('/') == playlist.npos ? place : mp_path_join(playlist, place);
    }
    // The name of a file, or what an old player has left of one in another alphabet: not a query.
    if (place.starts_with('?')) return address_beside(playlist, "") + place;
    return address_beside(playlist, place);
}

// The views point into `text`, which has to outlive them. "\r", "\n" and "\r\n" all end a line:
// the empty piece inside "\r\n" is dropped like a blank line.
std::vector<std::string_view> lines_of(std::string_view text) {
    std::vector<std::string_view> lines;
    for (size_t start = 0; start < text.size();) {
        const size_t end = std::min(text.find_first_of("\r\n", start), text.size());
        if (const std::string_view line = trimmed(text.substr(start, end - start)); !line.empty())
            lines.push_back(line);
        start = end + 1;
    }
    return lines;
}

// ASX and SMIL.

struct element {
    std::string name;  // lower case; with a leading "/" where it ends
    std::map<std::string, std::string> attributes;
    bool closed = false;  // "<name/>"
    std::string text;     // behind it
};

// One pass from left to right: what an entity turns into isn't looked at again, so "&amp;lt;"
// gives "&lt;" and not "<". A bare "&" or an entity that isn't in the table goes through
// unchanged.
std::string without_entities(std::string_view text) {
    static const std::pair<const char*, const char*> entities[] = {
        {"&amp;", "&"}, {"&lt;", "<"}, {"&gt;", ">"}, {"&quot;", "\""}, {"&apos;", "'"}};
    std::string result;
    for (size_t i = 0; i < text.size();) {
        const auto* entity = std::find_if(std::begin(entities), std::end(entities), [&](const auto& row) {
            return starts_ignoring_case(text.substr(i), row.first);
        });
        if (entity == std::end(entities)) {
            result += text[i++];
        } else {
            result += entity->second;
            i += std::string_view(entity->first).size();
        }
    }
    return result;
}

// Not an XML reader: these lists are rarely well-formed, with bare "&" and tags in mixed case.
std::vector<element> elements_of(std::string_view text) {
    // `text` shrinks from the front while it is read. After a complete tag it begins with that
    // tag's ">", which tells the next round that whatever comes before the next "<" belongs to the
    // last element.
    std::vector<element> elements;
    while (true) {
        const size_t open = text.find('<');
        if (open == text.npos) return elements;
        if (!elements.empty() && text.starts_with('>'))
            elements.back().text = without_entities(trimmed(text.substr(1, open - 1)));
        text.remove_prefix(open + 1);
        if (text.starts_with("!--")) {
            // What is left begins with "-->" and not with ">", so the text behind a comment
            // doesn't replace that of the last element. A comment without an end takes the rest
            // with it.
            text.remove_prefix(std::min(text.find("-->"), text.size()));
            continue;
        }
        const auto skip_blanks = [&] { text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size())); };
        element& found = elements.emplace_back();
        // The search begins at the second character, so that the "/" of "</entry>" stays in the
        // name.
        const size_t name_end = std::min(text.find_first_of(" \t\r\n>/", 1), text.size());
        found.name = lower_case(text.substr(0, name_end));
        text.remove_prefix(name_end);
        for (skip_blanks(); !text.empty() && text.front() != '>'; skip_blanks()) {
            // Set anew for each part of the tag: only a "/" without an attribute behind it counts.
            found.closed = text.front() == '/';
            if (found.closed) {
                text.remove_prefix(1);
                continue;
            }
            // At least one character is taken, even a stray "=", or the loop would stand still on
            // a broken tag.
            const size_t end = std::min(text.find_first_of("= \t\r\n>", 1), text.size());
            const std::string name = lower_case(text.substr(0, end));
            text.remove_prefix(end);
            skip_blanks();
            if (!text.starts_with('=')) continue;
            text.remove_prefix(1);
            skip_blanks();
            const bool quoted = text.starts_with('"') || text.starts_with('\'');
            // Without quotes a value ends at a blank or ">" but not at "/", which addresses are
            // full of. Within quotes a ">" belongs to the value.
            const size_t stop = quoted ? text.find(text.front(), 1) : text.find_first_of(" \t\r\n>");
            // Nothing tells where this tag ends. What has been read so far is kept, this element
            // included.
            if (quoted && stop == text.npos) return elements;
            // `quoted` counts as 1 and steps over the opening quote: for "ab" in quotes `stop` is
            // 3, and two characters from 1 on are taken.
            found.attributes[name] = without_entities(trimmed(text.substr(quoted, stop - quoted)));
            text.remove_prefix(std::min(quoted ? stop + 1 : stop, text.size()));
        }
    }
}

// <entry> holds <ref>s to the same thing; <entryref> names a further playlist; <repeat> says how often.
std::vector<play_tree_entry> parse_asx(const std::string& text, const std::string& address) {
    std::vector<play_tree_entry> entries;
    size_t repeat_start = 0;
    int repeats = 0;
    bool in_entry = false;
    for (const element& found : elements_of(text)) {
        const auto href = found.attributes.find("href");
        const std::string place = href == found.attributes.end() ? "" : resolved(href->second, address);
        if (found.name == "entry") {
            // `in_entry` is only set together with a new entry, so the branches that rely on it
            // have a back() to fill. "<entry/>" adds none.
            in_entry = !found.closed;
            if (in_entry) entries.emplace_back();
            if (!place.empty() && in_entry) entries.back().places.push_back(place);
        } else if (found.name == "title" && in_entry) {
            entries.back().title = found.text;
        } else if (found.name == "/entry") {
            in_entry = false;
        } else if (found.name == "ref" && !place.empty()) {
            // Outside of an <entry>, each <ref> is a thing of its own.
            if (!in_entry) entries.emplace_back();
            entries.back().places.push_back(place);
        } else if (found.name == "entryref" && !place.empty()) {
            // The playlist becomes the last entry. With `in_entry` still set, a <title> that
            // follows would go to it.
            in_entry = false;
            entries.push_back({.places = {place}, .is_playlist = true});
        } else if (found.name == "repeat") {
            repeat_start = entries.size();
            // This 1 also stays when the count isn't a number or doesn't fit an int, as from_chars
            // leaves its target alone when it fails.
            repeats = 1;
            if (const auto count = found.attributes.find("count"); count != found.attributes.end())
                std::from_chars(count->second.data(), count->second.data() + count->second.size(), repeats);
        } else if (found.name == "/repeat") {
            // Taken before the copying, which makes the list longer. The entries are there once
            // already: count="2" around three of them adds six, nine in all. A pass only begins
            // below 10'000 entries but is then finished, so the list may end up somewhat longer
            // than that.
            const size_t repeat_end = entries.size();
            for (int i = 0; i < std::min(repeats, 100) && entries.size() < 10'000; i++)
                for (size_t at = repeat_start; at < repeat_end; at++) entries.push_back(entries[at]);
            // A further "</repeat>" without a start of its own then adds nothing.
            repeats = 0;
        }
    }
    return entries;
}

// <switch> holds alternatives.
std::vector<play_tree_entry> parse_smil(const std::string& text, const std::string& address) {
    std::vector<play_tree_entry> entries;
    // `fresh` is set until a <switch> has its first source. That one opens an entry, and the
    // others join its places: a switch with a and b, then c outside of it, gives {a, b} and {c}.
    bool in_switch = false, fresh = true;
    for (const element& found : elements_of(text)) {
        if (found.name == "switch" || found.name == "/switch") {
            in_switch = found.name == "switch";
            fresh = true;
        }
        if (found.name != "video" && found.name != "audio" && found.name != "media" && found.name != "ref") continue;
        const auto source = found.attributes.find("src");
        if (source == found.attributes.end() || source->second.empty()) continue;
        if (!in_switch || fresh) entries.emplace_back();
        fresh = false;
        entries.back().places.push_back(resolved(source->second, address));
    }
    return entries;
}

// Sorted as numbers, so 2 comes before 10, wherever the lines stand. If a number occurs twice, the
// later line counts.
std::map<int, std::string> numbered_values(const std::string& text, std::string_view key) {
    std::map<int, std::string> values;
    for (const std::string_view line : lines_of(text)) {
        if (!starts_ignoring_case(line, key)) continue;
        int number = 0;
        const char* end = line.data() + line.size();
        const auto [behind, error] = std::from_chars(line.data() + key.size(), end, number);
        const std::string_view rest = trimmed({behind, size_t(end - behind)});
        // "FileName=x" has no number behind the key and is passed over, as is a number too large
        // for an int.
        if (error != std::errc() || !rest.starts_with('=')) continue;
        values[number] = trimmed(rest.substr(1));
    }
    return values;
}

// "File1=..." of PLS lists and "Ref1=..." of reference lists, ordered by their numbers.
std::vector<play_tree_entry> parse_numbered(const std::string& text, const std::string& address, std::string_view key) {
    // Not const: titles[number] below adds an empty title for a place that has none.
    std::map<int, std::string> titles = numbered_values(text, "Title");
    std::vector<play_tree_entry> entries;
    for (const auto& [number, place] : numbered_values(text, key))
        if (!place.empty()) entries.push_back({.places = {resolved(place, address)}, .title = titles[number]});
    return entries;
}

// "#EXTINF:-1 group="a,b",Name"
std::string title_of(std::string_view line) {
    // Each quotation mark flips this, so the comma of "a,b" doesn't end the search. Without a
    // comma outside of quotes there is no title.
    bool quoted = false;
    for (size_t i = 0; i < line.size(); i++) {
        quoted ^= line[i] == '"';
        if (line[i] == ',' && !quoted) return std::string(trimmed(line.substr(i + 1)));
    }
    return {};
}

// M3U, and plain lists of addresses.
std::vector<play_tree_entry> parse_lines(const std::string& text, const std::string& address) {
    std::vector<play_tree_entry> entries;
    std::string title;
    for (const std::string_view line : lines_of(text)) {
        // Kept across other "#" lines until the next place takes it. The exchange below empties
        // it, or the places behind would inherit it.
        if (starts_ignoring_case(line, "#EXTINF:")) title = title_of(line);
        if (!line.starts_with('#'))
            entries.push_back({.places = {resolved(std::string(line), address)}, .title = std::exchange(title, {})});
    }
    return entries;
}

// In UTF-8, as far as the list says what it is written in.
std::string as_text(const std::string& bytes) {
    // The mark itself has to go, or the signs that are looked for at the start wouldn't be there.
    // Bytes without a mark stay in whatever charset they are; parse_playlist() guesses it later.
    if (bytes.starts_with("\xFF\xFE")) return convert_text(bytes.substr(2), "UTF-16LE", "UTF-8");
    if (bytes.starts_with("\xFE\xFF")) return convert_text(bytes.substr(2), "UTF-16BE", "UTF-8");
    return bytes.substr(bytes.starts_with("\xEF\xBB\xBF") ? 3 : 0);
}

// Each place as it stands, then what else the player that wrote this list may have meant.
std::vector<std::string> with_other_readings(const std::vector<std::string>& places, const std::string& charset) {
    std::vector<std::string> all;
    for (const std::string& place : places) {
        // "a%20b.mp3" is tried under that name first, then as "a b.mp3". Addresses stay encoded,
        // since decoding could change what they ask for.
        all.push_back(place);
        // Some write names as parts of an address, and old ones in a charset that is no longer that of the names.
        const std::string decoded = has_scheme(place) ? place : percent_decoded(place);
        if (decoded != place) all.push_back(decoded);
        // `charset` is empty if the list itself is UTF-8. Then the odd bytes came out of a
        // sequence like "%E9", and only the name is left to guess from.
        if (!is_utf8(decoded))
            all.push_back(charset.empty() ? to_utf8(decoded) : convert_text(decoded, charset, "UTF-8"));
    }
    return all;
}

// A list that lies on a server may only name what lies on servers.
void leave_out_local_places(std::vector<play_tree_entry>& entries, const std::string& list) {
    if (!has_scheme(list) || starts_ignoring_case(list, "file://")) return;
    // Other schemes read files, or can be made to.
    constexpr const char* of_servers[] = {"http://",  "https://", "ftp://",  "smb://",  "hls://",   "applehttp://",
                                          "rtsp://",  "rtp://",   "udp://",  "rtmp://", "rtmpe://", "rtmps://",
                                          "rtmpt://", "mms://",   "mmsh://", "mmst://"};
    const auto is_local = [&](std::string_view place) {
        if (starts_ignoring_case(place, "ffmpeg://")) place.remove_prefix(9);
        return std::ranges::none_of(of_servers, [&](auto* scheme) { return starts_ignoring_case(place, scheme); });
    };
    for (play_tree_entry& entry : entries) std::erase_if(entry.places, is_local);
    std::erase_if(entries, [](const play_tree_entry& entry) { return entry.places.empty(); });
}

bool is_text(std::string_view text) {
    return std::none_of(text.begin(), text.end(), [](unsigned char c) { return c < 32 && !strchr("\t\r\n\f", c); });
}

// What tells the form of a list, in lower case.
std::string head_of(const std::string& text) {
    // Enough to look past an XML declaration or a comment in front of the first tag.
    return lower_case(trimmed(text).substr(0, 1024));
}

bool may_be_large(const std::string& text) {
    const std::string head = head_of(text);
    const bool has_tags = head.find("<asx") != head.npos || head.find("<smil") != head.npos;
    // "\r\n" counts twice, so a list with such line ends reaches the limit of 2'097'152 at half as
    // many lines.
    const auto line_ends = std::ranges::count_if(text, [](char c) { return c == '\r' || c == '\n'; });
    return !has_tags && size_t(line_ends) <= most_line_ends;
}

std::string extension_of(const std::string& name) {
    std::string path = name;
    // In the name of a local file "?" and "#" are ordinary characters, so only addresses are cut
    // there.
    if (has_scheme(name)) path = name.substr(0, name.find_first_of("?#"));
    const size_t dot = path.rfind('.');
    return dot == path.npos || path.find('/', dot) != path.npos ? "" : lower_case(path.substr(dot + 1));
}

}  // namespace

bool looks_like_playlist(const std::string& name, const std::string& first_bytes) {
    const std::string text = as_text(first_bytes);
    // HLS lists begin with "#EXTM3U" too, but name the pieces or variants of one stream. They have
    // to be ruled out before the signs below are compared.
    if (!is_text(text) || text.find("#EXT-X-") != text.npos) return false;
    const std::string_view start = trimmed(text);
    for (const char* sign : {"<asx", "[playlist]", "[reference]", "#extm3u", "<smil"})
        if (starts_ignoring_case(start, sign)) return true;
    const std::string extension = extension_of(name);
    for (const char* known : {"asx", "wax", "wvx", "pls", "m3u", "m3u8", "smil", "ram"})
        if (extension == known) return true;
    return false;
}

std::vector<play_tree_entry> parse_playlist(const std::string& bytes, const std::string& address) {
    const std::string text = as_text(bytes);
    if (!is_text(text)) return {};
    // Tags may have a declaration in front of them, so they are looked for anywhere in the head.
    // Other text that begins with "<", such as a web page, gives no entries, where parse_lines()
    // would make one of every line.
    const std::string head = head_of(text);
    std::vector<play_tree_entry> entries;
    if (head.starts_with("[playlist]"))
        entries = parse_numbered(text, address, "File");
    else if (head.starts_with("[reference]"))
        entries = parse_numbered(text, address, "Ref");
    else if (head.find("<asx") != head.npos)
        entries = parse_asx(text, address);
    else if (head.find("<smil") != head.npos)
        entries = parse_smil(text, address);
    else if (!head.starts_with('<'))
        entries = parse_lines(text, address);
    // Such as an <entry> without a <ref>.
    std::erase_if(entries, [](const play_tree_entry& entry) { return entry.places.empty(); });
    leave_out_local_places(entries, address);
    // Empty stands for UTF-8, which with_other_readings() relies on.
    const std::string charset = is_utf8(text) ? "" : guessCharset(text).charset;  // the more text, the better the guess
    for (play_tree_entry& entry : entries) {
        entry.places = with_other_readings(entry.places, charset);
        if (!is_utf8(entry.title)) entry.title = convert_text(entry.title, charset, "UTF-8");
    }
    mp_msg(MSGT_PLAYTREE, MSGL_V, "Playlist %s: %zu entries.\n", masked_url(address).c_str(), entries.size());
    return entries;
}

Failure read_playlist(stream_t* stream, std::vector<play_tree_entry>& entries) {
    std::string bytes;
    char block[4096];
    // Up to one block more than the limit is read, which tells a list that is too long from one
    // that just fits.
    for (int read; bytes.size() <= largest_playlist && (read = stream_read(stream, block, sizeof block)) > 0;) {
        // True for the last time with the block that crosses the usual size, so the whole text is
        // checked once and not after every block.
        const bool was_usual = bytes.size() <= usual_playlist;
        bytes.append(block, size_t(read));
        if (was_usual && bytes.size() > usual_playlist && !is_text(as_text(bytes))) return {};  // it may never end
    }
    const bool is_usual = bytes.size() <= usual_playlist || !may_be_large(as_text(bytes));
    const size_t room = is_usual ? usual_playlist : largest_playlist;
    const bool is_cut = bytes.size() > room;
    if (is_cut) bytes.resize(room);
    entries = parse_playlist(bytes, stream->url);
    if (!is_cut) return {};
    if (!entries.empty()) entries.pop_back();  // it may be half of one
    return FailureCode::longPlaylist;
}

// Names that didn't come in the text of a list are resolved and sifted like those that did.
std::vector<play_tree_entry> referenced_entries(const std::vector<std::string>& names, const std::string& address) {
    std::vector<play_tree_entry> entries;
    for (const std::string& name : names)
        if (const std::string place = resolved(name, address); !place.empty()) entries.push_back({.places = {place}});
    leave_out_local_places(entries, address);
    return entries;
}

void leave_out_closed_places(std::vector<play_tree_entry>& entries, const std::vector<std::string>& folders,
                             const std::string& list) {
    const closed_places closed(folders, list);
    if (closed.empty()) return;
    const auto is_closed = [&](const std::string& place) {
        return starts_ignoring_case(place, "mf://") || closed.hold(place);  // a pattern may fit anything
    };
    for (play_tree_entry& entry : entries) std::erase_if(entry.places, is_closed);
    std::erase_if(entries, [](const play_tree_entry& entry) { return entry.places.empty(); });
}
