// The top-level elements that describe a file: where the others are, its length, index, chapters, tags, attachments.
#include <algorithm>
#include <cinttypes>
#include <cmath>

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/matroska/hard_for_ffmpeg.h"
#include "engine/demux/matroska/matroska.h"
#include "engine/stream/cache.h"

int dvd_last_chapter = 0;

namespace mkv {

namespace {

// The list of entries grows while it is followed, so this bounds how much a chain of seek heads
// can ask for.
constexpr size_t MOST_SEEK_ENTRIES = 64;
constexpr double COUNTS_AS_ZERO = 0.1;  // seconds before it: what sound decoders need to warm up
constexpr double COUNTS_AS_LATE = 1;    // seconds behind it

// The lines before and behind what is said about one element.
struct announcement {
    explicit announcement(const char* name) : name(name) {
        mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] /---- [ parsing %s ] ---------\n", name);
    }
    // Being a destructor, it prints the closing line also where a reader returns early.
    ~announcement() { mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] \\---- [ parsing %s ] ---------\n", name); }
    // Not a copy: the text must outlive the object, as literals do.
    const char* name;
};

// 3'723'004 becomes 01:02:03.004. Hours go on past 24.
std::string clock_text(uint64_t ms) {
    char text[40];
    snprintf(text, sizeof text, "%02d:%02d:%02d.%03d", int(ms / 3'600'000), int(ms / 60'000 % 60), int(ms / 1000 % 60),
             int(ms % 1000));
    return text;
}

// Reads each element once, although it can be reached twice: by going through the file in order
// and by an entry of a seek head. It lives only as long as read_segment runs, and what it finds
// goes to the demuxer and the private data.
struct segment_reader {
    demuxer_t& demuxer;
    mkv_priv_t& priv;
    stream_t* stream = demuxer.stream;
    // What a seek head promises: the kind of element and its absolute position.
    struct seek_entry {
        uint64_t id;
        int64_t pos;
    };
    std::vector<seek_entry> elsewhere = {};
    // Start positions of elements already read, comparable with those of seek entries.
    std::set<int64_t> parsed = {};

    // An unreadable number counts as 0 and unreadable text as empty, so callers can't tell these
    // from values stored as such.
    uint64_t number(const ebml_element& element) { return ebml_read_uint(stream, element).value_or(0); }
    std::string text(const ebml_element& element) { return ebml_read_utf8(stream, element).value_or(""); }

    void read_info(const ebml_element& info);
    void demux_mkv_read_seekhead(const ebml_element& head);
    void read_chapter(const ebml_element& atom);
    void demux_mkv_read_chapters(const ebml_element& chapters);
    void read_attachment(const ebml_element& file);
    void read_tag(const ebml_element& tag);
    void read(const ebml_element& element);
    void follow_seek_entries();
    void place_chapters();
};

void segment_reader::read_info(const ebml_element& info) {
    mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |+ segment information...\n");
    // Kept as ticks until all children are read, for the scale may come behind the duration.
    double ticks = 0;
    for (ebml_children children(stream, info); const auto child = children.next();) {
        if (child->id == ID_TIMECODE_SCALE) {
            // Zero or more than 32 bits can't be a sensible scale; the default of a millisecond
            // then stays. With it, 5'400'000 ticks are 5400 seconds.
            if (const uint64_t scale = number(*child); scale && scale <= UINT32_MAX) priv.timecode_scale = scale;
            mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] | + timecode scale: %" PRIu64 "\n", priv.timecode_scale);
        } else if (child->id == ID_DURATION) {
            ticks = ebml_read_float(stream, *child).value_or(0);
            mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] | + duration: %.3fs\n", priv.seconds(ticks));
        } else if (child->id == ID_TITLE) {
            if (const std::string title = text(*child); !title.empty()) demux_info_add(&demuxer, "title", title);
        }
    }
    constexpr double LONGEST = 1e9;
    // The comparisons also turn away what is infinite or not a number. Zero means unknown and
    // makes read_segment look for the last block.
    priv.duration = ticks > 0 && priv.seconds(ticks) < LONGEST ? priv.seconds(ticks) : 0;
}

void segment_reader::demux_mkv_read_seekhead(const ebml_element& head) {
    const announcement lines("seek head");
    for (ebml_children children(stream, head); const auto child = children.next();) {
        if (child->id != ID_SEEK) continue;
        // An offset that isn't stated stays at the highest number and so fails the test for being
        // in the file.
        uint64_t id = 0, offset = UINT64_MAX;
        for (ebml_children fields(stream, *child); const auto field = fields.next();) {
            if (field->id == ID_SEEK_ID) id = number(*field);
            if (field->id == ID_SEEK_POSITION) offset = number(*field);
        }
        // Offsets count from the start of the segment's contents: 1000 in a segment from 48 on is
        // position 1048. They are compared before the addition, which therefore can't overflow.
        const bool in_file = offset < uint64_t(std::max<int64_t>(stream->end_pos - priv.segment_start, 0));
        // Clusters are left out, as the block walker finds them by itself.
        if (id && id != ID_CLUSTER && in_file && elsewhere.size() < MOST_SEEK_ENTRIES)
            elsewhere.push_back({id, priv.segment_start + int64_t(offset)});
    }
}

void segment_reader::read_chapter(const ebml_element& atom) {
    uint64_t start = 0, end = 0;
    // Stays when there is no display. With several of them, the last name wins.
    std::string name = "(unnamed)";
    for (ebml_children children(stream, atom); const auto child = children.next();) {
        // Chapter times are in nanoseconds whatever the timecode scale is, and are kept in
        // milliseconds.
        if (child->id == ID_CHAPTER_TIME_START) start = number(*child) / 1'000'000;
        if (child->id == ID_CHAPTER_TIME_END) end = number(*child) / 1'000'000;
        if (child->id != ID_CHAPTER_DISPLAY) continue;
        for (ebml_children fields(stream, *child); const auto field = fields.next();)
            if (field->id == ID_CHAP_STRING) name = text(*field);
    }
    const int index = demuxer_add_chapter(&demuxer, name, start, end);
    if (mp_msg_test(MSGT_DEMUX, MSGL_V))
        mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] Chapter %u from %s to %s, %s\n", index, clock_text(start).c_str(),
               clock_text(end).c_str(), name.c_str());
}

void segment_reader::demux_mkv_read_chapters(const ebml_element& chapters) {
    // The first chapters found are the ones that count; another element of this kind would only
    // add them again.
    if (!demuxer.chapters.empty()) return;
    const announcement lines("chapters");
    // Chapters of all editions end up in one list. Those nested in other chapters are not entered.
    for (ebml_children editions(stream, chapters); const auto edition = editions.next();) {
        if (edition->id != ID_EDITION_ENTRY) continue;
        for (ebml_children atoms(stream, *edition); const auto atom = atoms.next();)
            if (atom->id == ID_CHAPTER_ATOM) read_chapter(*atom);
    }
}

void segment_reader::read_attachment(const ebml_element& file) {
    mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] | + an attachment...\n");
    demux_attachment_t attachment;
    for (ebml_children children(stream, file); const auto child = children.next();) {
        if (child->id == ID_FILE_MIME_TYPE) {
            attachment.type = text(*child);
            mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |  + FileMimeType: %s\n", attachment.type.c_str());
        } else if (child->id == ID_FILE_NAME) {
            attachment.name = text(*child);
            mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |  + FileName: %s\n", attachment.name.c_str());
        } else if (child->id == ID_FILE_DATA) {
            // Without its data an attachment is of no use, so it is dropped together with its name
            // and type.
            auto data = read_block(stream, child->size());
            if (!data) return;
            attachment.data = std::move(*data);
            mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |  + FileData, length %zu\n", attachment.data.size());
        }
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] Attachment: %s, %s, %zu bytes\n", attachment.name.c_str(),
           attachment.type.c_str(), attachment.data.size());
    demuxer.attachments.push_back(std::move(attachment));  // fonts can be large: no copy
}

// Only what is said of the whole file.
void segment_reader::read_tag(const ebml_element& tag) {
    for (ebml_children children(stream, tag); const auto child = children.next();) {
        // One loop serves both, since the fields of targets and of simple tags have different ids.
        if (child->id != ID_TARGETS && child->id != ID_SIMPLE_TAG) continue;
        std::string name, value;
        for (ebml_children fields(stream, *child); const auto field = fields.next();) {
            const uint32_t id = field->id;
            // A number other than zero ties the tag to one track, chapter or attachment, and the
            // rest of it is given up. Zero stands for all of them.
            if ((id == ID_TAG_TRACK_UID || id == ID_TAG_CHAPTER_UID || id == ID_TAG_ATTACHMENT_UID) && number(*field))
                return;
            if (id == ID_TAG_NAME) name = text(*field);
            if (id == ID_TAG_STRING) value = text(*field);
        }
        if (!name.empty() && !value.empty()) demux_info_add(&demuxer, name, value);
    }
}

void segment_reader::read(const ebml_element& element) {
    // False from the insertion means that this element was read before, by whichever way it was
    // reached.
    if (!parsed.insert(element.start).second) return;
    if (element.id == ID_INFO) read_info(element);
    if (element.id == ID_TRACKS) demux_mkv_read_tracks(stream, priv, element);
    if (element.id == ID_SEEK_HEAD) demux_mkv_read_seekhead(element);
    if (element.id == ID_CHAPTERS) demux_mkv_read_chapters(element);
    // Only the position is noted. An index can be large, and its times need the first timecode,
    // which isn't known until a cluster is found.
    if (element.id == ID_CUES) priv.unread_cues.insert(element.start);
    if (element.id == ID_TAGS)
        for (ebml_children children(stream, element); const auto child = children.next();)
            if (child->id == ID_TAG) read_tag(*child);
    if (element.id == ID_ATTACHMENTS) {
        const announcement lines("attachments");
        for (ebml_children children(stream, element); const auto child = children.next();)
            if (child->id == ID_ATTACHED_FILE) read_attachment(*child);
    }
}

void segment_reader::follow_seek_entries() {
    // Counts by index, since reading a seek head appends to the list and may move it in memory.
    for (size_t i = 0; i < elsewhere.size(); i++) {  // a further seek head adds to them
        // A copy for the same reason: a reference would dangle once the list has moved.
        const seek_entry entry = elsewhere[i];
        // Cues are noted without a visit to their place, which saves a seek while opening. Others
        // are read only if the element found there is of the promised kind, as entries can be out
        // of date.
        if (entry.id == ID_CUES)
            priv.unread_cues.insert(entry.pos);
        else if (!parsed.contains(entry.pos) && stream_seek(stream, entry.pos))
            if (const auto element = ebml_read_element(stream); element && element->id == entry.id) read(*element);
    }
}

// Chapters count from the zero of the file, but playback from the first cluster. With a first
// timecode of 5 seconds, a chapter at 65000 ms moves to 60000; what lies before the beginning is
// put at 0.
void segment_reader::place_chapters() {
    auto& chapters = demuxer.chapters;
    const double shift = std::round(priv.seconds(double(priv.first_timecode)) * 1000);
    for (demux_chapter_t& chapter : chapters)
        for (uint64_t* time : {&chapter.start, &chapter.end})
            *time = uint64_t(std::clamp(double(*time) - shift, 0.0, 1e18));
    // A negative number becomes huge by the cast and is turned away with those beyond the last
    // chapter.
    const auto last = size_t(dvd_last_chapter);
    if (!last || last > chapters.size()) return;
    const uint64_t end = chapters[last - 1].end;
    // A chapter without an end lasts until the next begins: if that is at 600000 ms, playback
    // stops at 600 seconds. When the last one has no end either, 0 remains, which means no stop.
    priv.stop_time = double(end || last == chapters.size() ? end : chapters[last].start) / 1000;
}

}  // namespace

void read_segment(demuxer_t& demuxer, mkv_priv_t& priv) {
    stream_t* stream = demuxer.stream;
    segment_reader reader{demuxer, priv};
    // Where the search for clusters will begin: behind the last element that was passed over
    // completely.
    int64_t next = priv.segment_start = stream_tell(stream);
    while (may_wait()) {
        const auto element = ebml_read_element(stream);
        // An element without a known end can't be passed over, so the search for a cluster has to
        // take over from there.
        if (!element || element->id == ID_CLUSTER || element->end == NO_END) break;
        reader.read(*element);
        if (!ebml_read_skip(stream, *element)) break;
        next = element->end;
    }
    if (priv.blocks.find_cluster(next)) {
        mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] |+ found cluster, headers are parsed completely :)\n");
        priv.first_cluster = priv.blocks.cluster_pos();
        // For now the time of the cluster; an earlier block below may replace it.
        priv.first_timecode = priv.blocks.cluster_time();
    }
    // The rest needs jumps to other places, which a stream that only runs forward can't do.
    if (is_seekable_file(stream)) {
        // Noted because the look at the first block and the visits elsewhere move the stream.
        // Going back below makes playback begin with that same block.
        const int64_t first_block = stream_tell(stream);
        const auto earliest = priv.blocks.next();
        // A little below zero is normal for sound. When it is more, that block becomes the
        // beginning and the length grows by as much: 100 seconds with a block at -0.5 become
        // 100.5.
        if (earliest && priv.seconds(double(earliest->time)) < -COUNTS_AS_ZERO) {
            priv.first_timecode = earliest->time;
            if (priv.duration) priv.duration -= priv.seconds(double(earliest->time));
        }
        reader.follow_seek_entries();
        // Asked only after the seek entries were followed, as the segment information may have
        // been behind the clusters.
        if (!priv.duration) {  // a recording
            const stream_glance glance(*stream);
            // Without a stated length the time of the last block has to serve, counted from the
            // first timecode.
            priv.duration = priv.time_of(last_block_time(stream).value_or(0));
            demuxer.ends_with_file = true;
        } else {
            demuxer.measured_size = 0;
            const double start = priv.seconds(double(priv.first_timecode));
            // Back to ticks, the unit in which blocks have their times.
            const auto length = int64_t(priv.duration / priv.seconds(1));
            const stream_glance glance(*stream);
            // Where the stated length is really the time of the end, the time before the start has
            // to go: a part that runs from 3600 to 5400 seconds lasts 1800.
            if (start > COUNTS_AS_LATE && states_end_as_length(stream, priv.first_timecode, length))
                priv.duration -= start;
        }
        stream_seek(stream, first_block);
    }
    // Last of all, since it needs the final first timecode and the chapters from behind the
    // clusters.
    reader.place_chapters();
}

// Starts from the beginning wherever the stream was, and leaves it at the contents of the segment.
// Nothing comes back if head or segment is missing.
std::optional<ebml_element> find_segment(stream_t* stream) {
    uint64_t version = 0;
    stream_seek(stream, stream->start_pos);
    if (!ebml_read_header(stream, version)) return {};
    const auto segment = ebml_read_element(stream);
    return segment && segment->id == ID_SEGMENT ? segment : std::nullopt;
}

bool begins_before_zero(stream_t* stream) {
    mkv_priv_t priv(stream);
    const auto segment = find_segment(stream);
    if (!segment) return false;
    for (ebml_children children(stream, *segment); const auto child = children.next();) {
        if (child->id != ID_CLUSTER) continue;
        // The walker is put on this cluster by its position, because going through the children
        // doesn't tell it where it is.
        const auto first = priv.blocks.find_cluster(child->start) ? priv.blocks.next() : std::nullopt;
        // The first block of the first cluster decides; later ones are not looked at.
        return first && priv.seconds(double(first->time)) < -COUNTS_AS_ZERO;
    }
    return false;
}

std::optional<int64_t> attachments(stream_t* stream) {
    const auto segment = find_segment(stream);
    if (!segment) return {};
    for (ebml_children children(stream, *segment); const auto child = children.next();) {
        if (child->id == ID_ATTACHMENTS) return child->start;
        // Attachments behind the first cluster don't stand in the way of the film, so the search
        // ends here.
        if (child->id == ID_CLUSTER) break;
    }
    return {};
}

bool states_no_length(stream_t* stream) {
    const auto segment = find_segment(stream);
    if (!segment) return false;
    for (ebml_children children(stream, *segment); const auto child = children.next();) {
        // Pictures before any segment information: a length has not been stated up to here, and
        // looking further could mean reading the whole film.
        if (child->id == ID_CLUSTER) return true;
        if (child->id != ID_INFO) continue;
        // A length that is zero, negative or unreadable counts as none.
        for (ebml_children facts(stream, *child); const auto fact = facts.next();)
            if (fact->id == ID_DURATION) return ebml_read_float(stream, *fact).value_or(0) <= 0;
        // The information is there but has no duration in it.
        return true;
    }
    // Neither information nor a cluster was found, so there is nothing to tell about.
    return false;
}

// To be called only when the first timecode is known, because the times are stored relative to it.
// read_waiting_cues therefore does so at the first seek.
void demux_mkv_read_cues(stream_t* stream, mkv_priv_t& priv, const ebml_element& cues) {
    mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] /---- [ parsing cues ] -----------\n");
    const bool tells = mp_msg_test(MSGT_DEMUX, MSGL_DBG2);
    // Gathered for one point at a time, since its time may stand behind its positions. Declared
    // out here, the list keeps its memory from point to point.
    std::vector<std::pair<uint64_t, uint64_t>> places;  // track and offset
    for (ebml_children points(stream, cues); const auto point = points.next();) {
        if (point->id != ID_CUE_POINT) continue;
        std::optional<uint64_t> time;
        places.clear();
        for (ebml_children children(stream, *point); const auto child = children.next();) {
            if (child->id == ID_CUE_TIME) time = ebml_read_uint(stream, *child);
            if (child->id != ID_CUE_TRACK_POSITIONS) continue;
            std::optional<uint64_t> track, offset;
            for (ebml_children fields(stream, *child); const auto field = fields.next();) {
                if (field->id == ID_CUE_TRACK) track = ebml_read_uint(stream, *field);
                if (field->id == ID_CUE_CLUSTER_POSITION) offset = ebml_read_uint(stream, *field);
            }
            // A position needs both fields. Offsets beyond the file are dropped here, which also
            // makes the later cast to a signed number harmless.
            if (track && offset && *offset < uint64_t(stream->end_pos)) places.emplace_back(*track, *offset);
        }
        for (const auto& [number, offset] : places) {
            mkv_track_entry_t* track = priv.track(number);
            // A point without a time, or for a track that the file doesn't list, is passed over.
            if (!time || !track) continue;
            const int64_t pos = priv.segment_start + int64_t(offset);
            // Each track has its own index, so one point can add to several of them. Times before
            // the first timecode become 0.
            track->cues.add({priv.time_of(int64_t(*time)), pos});
            if (tells)
                mp_msg(MSGT_DEMUX, MSGL_DBG2,
                       "[mkv] |+ found cue point for track %" PRIu64 ": timecode %" PRIu64 ", filepos: %" PRId64 "\n",
                       number, *time, pos);
        }
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] \\---- [ parsing cues ] -----------\n");
}

}  // namespace mkv

bool mkv_begins_before_zero(stream_t* stream) {
    return mkv::begins_before_zero(stream);
}

bool mkv_states_no_length(stream_t* stream) {
    return mkv::states_no_length(stream);
}

std::optional<int64_t> mkv_attachments(stream_t* stream) {
    return mkv::attachments(stream);
}
