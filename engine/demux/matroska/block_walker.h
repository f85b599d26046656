// The blocks of a Matroska file in their order, from a cluster on. It steps over what stands between clusters, and
// after damage goes on at the next one. Times are in the file's ticks.
#pragma once
#include <functional>

#include "engine/demux/matroska/ebml.h"

namespace mkv {

enum class lacing { none, xiph, fixed, ebml };

struct mkv_block {
    uint64_t track = 0;
    int64_t time = 0;
    uint64_t duration = 0;  // 0 when not told
    int64_t padding = 0;    // nanoseconds of sound that aren't played: at its end, or at its start when negative
    bool key = true, refers_forward = false;
    lacing laces = lacing::none;
    int64_t pos = 0, cluster_pos = 0;
    demux_packet_ptr data;  // sizes of the laces, and the frames; null when not wanted
};

class block_walker {
  public:
    using track_filter = std::function<bool(uint64_t track)>;

    explicit block_walker(stream_t* stream) : stream_(stream) {}
    // Goes to the first cluster that begins at `from` or later, and before `limit`. False when there is none.
    bool find_cluster(int64_t from, int64_t limit = NO_END);
    std::optional<mkv_block> next(const track_filter& wants_data = nullptr);  // nothing at the end

    int64_t cluster_pos() const { return cluster_.start; }
    int64_t cluster_time() const { return cluster_time_; }

  private:
    bool enter_cluster(int64_t start);
    bool read_block_element(const ebml_element& element, const track_filter& wants_data, mkv_block& block);
    bool read_group(const ebml_element& group, const track_filter& wants_data, mkv_block& block);

    stream_t* stream_;
    ebml_element cluster_{};
    int64_t cluster_time_ = 0;
};

// The time of the latest block, for files that state no length. Moves the stream, whose end must be known.
std::optional<int64_t> last_block_time(stream_t* stream);

// A film that keeps the late times of its recording may state when it ends for its length. Moves the stream likewise.
bool states_end_as_length(stream_t* stream, int64_t start, int64_t length);

}  // namespace mkv
