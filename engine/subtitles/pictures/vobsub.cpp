/*
 * Finds subtitles in a stream of MPEG packets and hands them out by time. vobsub_open() opens the
 * files of a set and fills its tracks from the index, or by a pass over the whole ".sub" if that
 * leaves them empty. vobsub_get_packet() picks the entry that is due, has read_entry() gather its
 * pieces from mpeg_run(), and gives out the queue in `unsent` one subtitle per call. `read_entry`
 * in the set points at the entry behind that queue, so the entries must be sorted and must not
 * move once packets are asked for.
 */
#include "engine/subtitles/pictures/vobsub.h"

#include <algorithm>

#include "engine/base/abort_flag.h"
#include "engine/base/languages.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/demux/headers/pes_header.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/whole_file.h"

namespace {

constexpr size_t largest_index = 10'000'000;
constexpr int64_t longest_entry = 1 << 20;  // bytes of the ".sub", with the packets of other tracks in between
constexpr int private_stream = 0xBD;

// A piece of a subtitle.
struct fragment {
    size_t track;
    int64_t position;
    std::optional<int64_t> pts;
    std::vector<uint8_t> data;
};

// Only reports: mpeg_run() decides for itself what to drop. The sizes are tested because a short
// packet lacks the bytes that are printed.
void report_faults(const pes_header& header, const std::vector<uint8_t>& packet, int64_t position) {
    if (header.fault == pes_fault::header_length && packet.size() > 8)
        mp_msg(MSGT_VOBSUB, MSGL_ERR, "Invalid header length: %d (total length: %d, idx: %d, dataidx: %d)\n", packet[8],
               header.packet_length, int(position + 6), int(position + 9 + packet[8]));
    else if (header.bad_markers && packet.size() > 13)
        mp_msg(MSGT_VOBSUB, MSGL_ERR, "vobsub PTS error: 0x%02x %02x%02x %02x%02x \n", packet[9], packet[10],
               packet[11], packet[12], packet[13]);
    else if (header.fault == pes_fault::none && size_t(header.size) >= packet.size())
        mp_msg(MSGT_VOBSUB, MSGL_ERR, "Bogus aid %d\n", -1);
}

// The next one that begins before `end`.
std::optional<fragment> mpeg_run(stream_t* sub, int64_t end) {
    // The last four bytes pass through `code`, and ~0u can't be taken for the start of a code. The
    // position less 3 is where a code would begin if the next byte were its last, so one that
    // straddles `end` is still found.
    for (uint32_t code = ~0u; stream_tell(sub) - 3 < end;) {
        const int byte = stream_read_char(sub);
        if (byte < 0) break;
        code = code << 8 | uint32_t(byte);
        if (code >> 8 != 1 || byte < 0xBB) continue;  // the header of a pack has nothing for us
        const int64_t position = stream_tell(sub) - 4;
        const uint16_t length = uint16_t(stream_read_word(sub));
        // The six bytes already read are put back in front of the body, because the offsets in the
        // header count from the start code.
        std::vector<uint8_t> packet = {0, 0, 1, uint8_t(byte), uint8_t(length >> 8), uint8_t(length)};
        packet.resize(6 + length);
        if (stream_read(sub, packet.data() + 6, length) != length) {
            mp_msg(MSGT_VOBSUB, MSGL_ERR, "VobSub: mpeg_run error\n");
            break;
        }
        code = ~0u;
        if (byte != private_stream) continue;
        const pes_header header = parse_pes_header(packet);
        report_faults(header, packet, position);
        const size_t start = size_t(header.size);
        // The byte behind the header names the track: 0x23 passes the mask and is track 3, while
        // 0x80 is something else. The five bits that are left keep the track below 32, which the
        // arrays indexed with it rely on.
        if (header.fault != pes_fault::none || start + 1 >= packet.size() || (packet[start] & 0xE0) != 0x20) continue;
        return fragment{packet[start] & 0x1Fu, position, header.pts, {packet.begin() + long(start) + 1, packet.end()}};
    }
    return std::nullopt;
}

// The first two bytes are the size, high byte first. One missing byte is tolerated: if they say
// 256, 255 bytes are enough.
bool is_whole(const std::vector<uint8_t>& subtitle) {
    return subtitle.size() >= 2 && subtitle.size() + 1 >= size_t(subtitle[0] << 8 | subtitle[1]);
}

void go_to(stream_t* sub, int64_t position) {
    stream_reset(sub);
    stream_seek(sub, position);
}

// For want of an index: each subtitle has the time of its first packet.
void index_by_packets(vobsub_t& set) {
    // Packets of several tracks may alternate, so each track collects its own unfinished subtitle.
    std::vector<uint8_t> begun[32];
    while (const std::optional<fragment> next = may_wait() ? mpeg_run(set.sub.get(), INT64_MAX) : std::nullopt) {
        std::vector<uint8_t>& subtitle = begun[next->track];
        std::vector<vobsub_entry>& entries = set.tracks[next->track].entries;
        if (subtitle.empty()) {
            // A subtitle can't begin without a time. Its pieces are passed over until one has a
            // time.
            if (!next->pts) continue;
            if (!entries.empty()) entries.back().next_position = next->position;
            entries.push_back({*next->pts, next->position});
        }
        subtitle.insert(subtitle.end(), next->data.begin(), next->data.end());
        if (is_whole(subtitle)) subtitle.clear();
    }
    // vobsub_get_packet() searches by halves and needs this order. The next positions were set
    // before, while the entries still stood in the order of the file.
    for (vobsub_track& track : set.tracks) std::ranges::stable_sort(track.entries, {}, &vobsub_entry::time);
}

// Mostly one subtitle. Any that the index has left out follow at the distance which their packets tell.
std::deque<vobsub_packet> read_entry(stream_t* sub, size_t track, const vobsub_entry& entry) {
    const int64_t furthest = entry.position + longest_entry;
    // A next position that isn't behind this one is no limit, as when an index goes from 4096 back
    // to 2048. Then only the greatest length counts.
    const int64_t end = entry.next_position > entry.position ? std::min(entry.next_position, furthest) : furthest;
    std::deque<vobsub_packet> packets;
    std::optional<int64_t> first_pts;
    go_to(sub, entry.position);
    while (const std::optional<fragment> next = mpeg_run(sub, end)) {
        if (next->track != track) continue;
        if (packets.empty()) {
            first_pts = next->pts;
            packets.push_back({entry.time});
        } else if (is_whole(packets.back().data)) {
            // Without both times the distance is unknown, so the rest is left alone.
            if (!first_pts || !next->pts) break;
            // With an entry at 900000 and packets stamped 180000 and 270000, the second subtitle
            // is due at 990000, one second later.
            packets.push_back({entry.time + *next->pts - *first_pts});
        }
        std::vector<uint8_t>& data = packets.back().data;
        data.insert(data.end(), next->data.begin(), next->data.end());
    }
    // The limit or the end of the file may have cut off the last one.
    if (!packets.empty() && !is_whole(packets.back().data)) packets.pop_back();
    return packets;
}

bool has_entries(const vobsub_track& track) {
    return !track.entries.empty();
}

}  // namespace

std::unique_ptr<vobsub_t> vobsub_open(const std::string& name, const std::string& ifo, bool force) {
    const auto open = [&](const char* extension, const char* capitals) {
        stream_ptr file = rar_open(name + extension);
        return file ? std::move(file) : rar_open(name + capitals);
    };
    stream_ptr index = open(".idx", ".IDX");
    if (!index && !force) return nullptr;
    // Reached only with `force`, as is the message below: without it, a missing index has already
    // ended the call.
    if (!index && !vobsub_index_file.empty()) index = rar_open(vobsub_index_file);
    if (!index) mp_msg(MSGT_VOBSUB, MSGL_ERR, "VobSub: Can't open IDX file\n");
    auto set = std::make_unique<vobsub_t>();
    set->sub = open(".sub", ".SUB");
    if (!set->sub) {
        if (force) mp_msg(MSGT_VOBSUB, MSGL_ERR, "VobSub: Can't open SUB file\n");
        return nullptr;
    }
    // A missing ".ifo" is an error only if the caller has named one. Otherwise it is merely noted,
    // and the set does without.
    set->ifo = vobsub_parse_ifo(ifo.empty() ? name + ".ifo" : ifo, force && !ifo.empty());
    if (index) vobsub_parse_index(*set, read_whole_stream(index.get(), largest_index));
    // Also helps when there is an index but no entry in it could be used.
    if (std::ranges::none_of(set->tracks, has_entries)) index_by_packets(*set);
    return std::ranges::any_of(set->tracks, has_entries) ? std::move(set) : nullptr;
}

int vobsub_set_from_lang(const vobsub_t& set, const std::string& languages, int preferred) {
    const int count = int(set.tracks.size());
    // The order of the wishes counts before that of the tracks: "de,fr" picks German in track 1
    // over French in track 0.
    for (const std::string& wanted : split(languages, ',')) {
        for (int i = 0; i < count; i++) {
            const vobsub_track& track = set.tracks[size_t(i)];
            if (!has_entries(track) || !is_language(track.language, trimmed(wanted))) continue;
            mp_msg(MSGT_VOBSUB, MSGL_INFO, "Selected VOBSUB language: %d language: %s\n", i, track.language.c_str());
            return i;
        }
    }
    if (preferred >= 0 && preferred < count && has_entries(set.tracks[size_t(preferred)])) return preferred;
    const auto first = std::ranges::find_if(set.tracks, has_entries);
    if (first != set.tracks.end()) return int(first - set.tracks.begin());
    mp_msg(MSGT_VOBSUB, MSGL_WARN, "No matching VOBSUB language found!\n");
    return -1;
}

std::optional<vobsub_packet> vobsub_get_packet(vobsub_t& set, int track, int64_t now) {
    // A track of -1 becomes a huge number here and is refused as well.
    if (size_t(track) >= set.tracks.size()) return std::nullopt;
    const std::vector<vobsub_entry>& entries = set.tracks[size_t(track)].entries;
    // Finds the first entry that is still to come, so the one before it is due. At exactly its
    // time an entry has begun.
    const auto next = std::ranges::upper_bound(entries, now, {}, &vobsub_entry::time);
    if (next == entries.begin()) return std::nullopt;
    // The address tells both entry and track. While it stays the same nothing is read again, so an
    // entry that has been given out leaves an empty queue and isn't repeated.
    if (set.read_entry != &next[-1]) {
        set.read_entry = &next[-1];
        set.unsent = read_entry(set.sub.get(), size_t(track), next[-1]);
    }
    // Further subtitles of the same entry wait here for their own times.
    if (set.unsent.empty() || set.unsent.front().time > now) return std::nullopt;
    vobsub_packet packet = std::move(set.unsent.front());
    set.unsent.pop_front();
    return packet;
}

void vobsub_seek(vobsub_t& set) {
    // No entry has this address, so the next call reads again and replaces whatever is left in
    // `unsent`.
    set.read_entry = nullptr;
}
