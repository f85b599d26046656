// Flash films are rarely written with an index of their key frames. FFmpeg then reads all of the film up to a place,
// which over a network takes minutes. Here a few looks find it: each tag tells its time, and its size on both ends.
#include <cmath>

#include "engine/base/byte_reader.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/lavf/lavf.h"
#include "engine/demux/seek_points.h"

namespace lavf {

namespace {

enum tag_type { SOUND = 8, PICTURE = 9, SCRIPT = 18 };

constexpr size_t TAG_HEADER = 11, TAG_BEGINNING = TAG_HEADER + 2;
constexpr int64_t LOOK = 32 << 10;
constexpr int64_t LARGEST_STEP = 4 << 20;  // bytes between neighbours in the index; else it lacks some
constexpr double SLACK = 0.5;              // seconds that a guessed place may be too early

struct flash_tag {
    int type = 0;
    int64_t size = 0;  // with its header; the same number follows
    double time = 0;
    bool is_key = false;
};

std::optional<flash_tag> parse_tag(byte_reader bytes) {
    flash_tag tag;
    tag.type = bytes.u8();
    tag.size = int64_t(bytes.be24() + TAG_HEADER);
    const uint32_t lower = bytes.be24(), upper = bytes.u8(), stream = bytes.be24();
    const int kind = bytes.u8(), part = bytes.u8();
    const bool is_known = tag.type == SOUND || tag.type == PICTURE || tag.type == SCRIPT;
    if (bytes.failed() || !is_known || stream) return {};
    tag.time = double(upper << 24 | lower) / 1000;
    const bool is_frame = (kind & 15) != 7 || part == 1;  // of H.264 there are also its headers and its end
    tag.is_key = tag.type == SOUND || (tag.type == PICTURE && kind >> 4 == 1 && is_frame);
    return tag;
}

std::optional<flash_tag> tag_at(AVIOContext* input, int64_t position) {
    uint8_t bytes[TAG_BEGINNING];
    if (avio_seek(input, position, SEEK_SET) < 0 || avio_read(input, bytes, sizeof bytes) != sizeof bytes) return {};
    return parse_tag(byte_reader(bytes));
}

class flash_film {
  public:
    flash_film(AVIOContext* input, tag_type leading) : input_(input), leading_(leading) {}

    // The last key frame up to `time`; there is one about every `step` seconds. Both ends are known key frames, or
    // where the film ends.
    std::optional<int64_t> key_frame_before(double time, double step, seek_point first, seek_point end) const {
        int64_t limit = end.pos;
        for (const int steps : {1, 4, 16}) {
            const int64_t from = place_before(time - steps * step, first, end).pos;
            if (const auto key = last_key_frame(from, limit, time)) return key;
            limit = from;
        }
        return {};
    }

  private:
    bool ends_at(int64_t position, int64_t size) const {
        return avio_seek(input_, position, SEEK_SET) >= 0 && avio_rb32(input_) == size;
    }

    std::optional<seek_point> find_tag(int64_t from, int64_t limit) const {
        std::vector<uint8_t> bytes(LOOK);
        while (from < limit && avio_seek(input_, from, SEEK_SET) >= 0) {
            const int size = avio_read(input_, bytes.data(), int(bytes.size()));
            for (int at = 0; at + int(TAG_BEGINNING) <= size; at++) {
                const auto tag = parse_tag(byte_reader({&bytes[size_t(at)], TAG_BEGINNING}));
                if (tag && tag->type != SCRIPT && ends_at(from + at + tag->size, tag->size))
                    return seek_point{tag->time, from + at};
            }
            if (size < int(bytes.size())) break;
            from += size - int(TAG_BEGINNING) + 1;
        }
        return {};
    }

    seek_point place_before(double time, seek_point first, seek_point end) const {
        bool is_near = time - first.time < SLACK;
        return bisect_by_time(first, end, time, [&](int64_t from, int64_t limit) -> std::optional<seek_point> {
            const auto found = is_near ? std::nullopt : find_tag(from, limit);
            is_near |= found && found->time <= time && time - found->time < SLACK;
            return found;
        });
    }

    std::optional<int64_t> last_key_frame(int64_t from, int64_t limit, double time) const {
        std::optional<int64_t> last;
        while (from < limit) {
            const auto tag = tag_at(input_, from);
            if (!tag || (tag->type == leading_ && tag->time > time)) break;
            if (tag->type == leading_ && tag->is_key) last = from;
            from += tag->size + 4;
        }
        return last;
    }

    AVIOContext* input_;
    tag_type leading_;
};

// Seconds from one key frame to the next, as far as the film is known. Neighbours in the index may be far apart.
double usual_step(AVStream* stream) {
    constexpr double SHORTEST = 1, LONGEST = 20, LIKELY = 5;
    double longest = 0;
    for (int i = 1; i < avformat_index_get_entries_count(stream); i++) {
        const int64_t ticks =
            avformat_index_get_entry(stream, i)->timestamp - avformat_index_get_entry(stream, i - 1)->timestamp;
        if (const double step = double(ticks) * av_q2d(stream->time_base); step < LONGEST)
            longest = std::max(longest, step);
    }
    return longest > SHORTEST ? longest : LIKELY;
}

}  // namespace

std::optional<int64_t> find_flash_key_frame(const lavf_priv& priv, int64_t time) {
    const auto& demuxer = *static_cast<const demuxer_t*>(priv.avfc->opaque);
    if (strcmp(priv.avif->name, "flv") || !is_whole_file(priv) || is_local_file(demuxer.stream)) return {};
    const bool has_picture = demuxer.video->id >= 0;
    const int index = has_picture ? demuxer.video->id : demuxer.audio->id;
    if (index < 0) return {};
    AVStream* const leading = priv.avfc->streams[index];
    const int64_t place = av_rescale_q(time, AV_TIME_BASE_Q, leading->time_base);
    const AVIndexEntry* const before = avformat_index_get_entry_from_timestamp(leading, place, AVSEEK_FLAG_BACKWARD);
    const AVIndexEntry* const behind = avformat_index_get_entry_from_timestamp(leading, place, 0);
    if (!before || (behind && behind->pos - before->pos < LARGEST_STEP)) return {};
    const auto point = [&](const AVIndexEntry& entry) {
        return seek_point{double(entry.timestamp) * av_q2d(leading->time_base), entry.pos};
    };
    const double length = has_duration(priv.avfc) ? double(priv.avfc->duration) / AV_TIME_BASE : INFINITY;
    const seek_point end{double(priv.start_time) / AV_TIME_BASE + length, avio_size(priv.avfc->pb)};
    return flash_film(priv.avfc->pb, has_picture ? PICTURE : SOUND)
        .key_frame_before(double(time) / AV_TIME_BASE, usual_step(leading), point(*before),
                          behind ? point(*behind) : end);
}

bool is_length_last_flash_time(const lavf_priv& priv) {
    AVIOContext* const input = priv.avfc->pb;
    const int64_t place = avio_tell(input), end = avio_size(input) - 4;
    avio_seek(input, end, SEEK_SET);
    const auto last = tag_at(input, end - avio_rb32(input));
    avio_seek(input, place, SEEK_SET);
    return last && std::llround(last->time * AV_TIME_BASE) == priv.avfc->duration;
}

}  // namespace lavf
