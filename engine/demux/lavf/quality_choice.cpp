// Of a film that its server offers in several qualities, only one is ever fetched: the best that link and screen allow,
// or what the user wants.
#include <algorithm>
#include <chrono>

#include "engine/base/engine_time.h"
#include "engine/base/mp_msg.h"
#include "engine/base/player_bridge.h"
#include "engine/demux/lavf/lavf.h"
#include "engine/stream/address.h"
#include "engine/stream/cache.h"
#include "engine/stream/ffmpeg_io.h"
#include "engine/stream/web_address.h"

namespace lavf {

namespace {

using namespace std::chrono_literals;

constexpr size_t largest_list = 4 << 20, block_size = 32 << 10;

struct fetched {
    std::string bytes, url;        // where redirections have led
    engine_time::duration took{};  // from the first of them on
};

fetched fetch(const lavf_priv& priv, stream_t& stream, const std::string& url, engine_time::duration most = 10s) {
    AVIOContext* io = nullptr;
    fetched result;
    if (open_web_file(&io, url, stream, priv.avfc->interrupt_callback) < 0) return result;
    result.url = option_of(io, "location");
    const auto start = engine_now();
    std::string block(block_size, 0);
    while (result.bytes.size() < largest_list && result.took < most) {
        const int got = avio_read_partial(io, reinterpret_cast<unsigned char*>(block.data()), int(block.size()));
        if (got <= 0) break;
        result.bytes.append(block, 0, size_t(got));
        result.took = engine_now() - start;
    }
    avio_closep(&io);
    return result;
}

// The address that an HLS list names first, or last.
std::string named_address(const std::string& list, const std::string& url) {
    for (size_t start = 0; start < list.size();) {
        const size_t end = std::min(list.find_first_of("\r\n", start), list.size());
        const std::string line = list.substr(start, end - start);
        if (!line.empty() && line[0] != '#') return line.find("://") == line.npos ? address_beside(url, line) : line;
        start = end + 1;
    }
    return {};
}

// Bytes a second. When nothing has come over this link yet, the beginning of the film tells.
int64_t measure_link(const lavf_priv& priv, stream_t& stream, const film_quality& best) {
    if (const int64_t known = stream_cache::link_speed) return known;
    if (is_dash(best.list)) return 0;
    const std::string pieces = named_address(best.list, stream.avformat_url);
    if (pieces.empty()) return 0;
    const fetched list = fetch(priv, stream, pieces);
    const std::string piece = named_address(list.bytes, list.url);
    if (piece.empty()) return 0;
    const fetched begin = fetch(priv, stream, piece, 300ms);
    return int64_t(double(begin.bytes.size()) / std::max(std::chrono::duration<double>(begin.took).count(), 0.001));
}

}  // namespace

AVIOContext* input_of(const std::string& text) {
    auto* buffer = static_cast<uint8_t*>(av_memdup(text.data(), text.size()));
    AVIOContext* io = avio_alloc_context(buffer, int(text.size()), 0, nullptr, nullptr, nullptr, nullptr);
    if (!io) return av_free(buffer), nullptr;
    io->buf_end = buffer + text.size();  // filled already
    io->pos = int64_t(text.size());
    return io;
}

void choose_quality(stream_t& stream, lavf_priv& priv) {
    if (priv.qualities.empty()) {
        if (!stream.avformat_url.starts_with("http")) return;
        const fetched list = fetch(priv, stream, stream.avformat_url);
        priv.qualities = read_qualities(list.bytes);
        if (priv.qualities.empty()) {
            if (is_dash(list.bytes))
                priv.courier = std::make_unique<dash_courier>(stream, *priv.input, list.url, list.bytes);
            return;
        }
        stream.avformat_url = list.url;  // what it names lies there
        const int pixels = std::max(view_size(0), view_size(1));
        priv.quality = best_quality(priv.qualities, pixels, 0);
        if (priv.quality + 1 < priv.qualities.size())
            priv.quality =
                best_quality(priv.qualities, pixels, measure_link(priv, stream, priv.qualities[priv.quality]));
    }
    const film_quality& quality = priv.qualities[priv.quality];
    mp_msg(MSGT_DEMUX, MSGL_INFO, "Of %zu qualities, %s plays.\n", priv.qualities.size(), quality.name.c_str());
    if (is_dash(quality.list))
        priv.courier = std::make_unique<dash_courier>(stream, *priv.input, stream.avformat_url, quality.list);
    else
        priv.avfc->pb = priv.list = input_of(quality.list);
}

void name_qualities(const lavf_priv& priv) {
    for (size_t i = 0; i < priv.qualities.size(); i++) addVideoTrack(int(i), priv.qualities[i].name.c_str());
}

bool open_again(demuxer_t& demuxer, lavf_priv& priv, size_t quality) {
    hold(priv);
    auto other = std::make_unique<lavf_priv>();
    other->avif = priv.avif;
    other->qualities = priv.qualities;
    other->quality = quality;
    bool fits = open_input(demuxer, *other) && other->avfc->nb_streams >= priv.nb_streams_last;
    for (unsigned i = 0; fits && i < priv.nb_streams_last; i++)
        fits = other->avfc->streams[i]->codecpar->codec_type == priv.streams[i].kind;
    if (fits) {
        std::swap(priv.avfc, other->avfc);
        std::swap(priv.packet, other->packet);
        std::swap(priv.pb, other->pb);
        std::swap(priv.list, other->list);
        std::swap(priv.courier, other->courier);
        std::swap(priv.input, other->input);
        priv.quality = quality;
        priv.packet_waits = true;
    } else {
        priv.refusal.clear();
    }
    other.reset();
    if (priv.input) priv.input->attend();
    return fits;
}

bool change_quality(demuxer_t& demuxer, lavf_priv& priv, size_t quality) {
    const int index = demuxer.video->id;
    const auto free = std::find(demuxer.v_streams.rbegin(), demuxer.v_streams.rend(), nullptr);
    if (index < 0 || free == demuxer.v_streams.rend() || !demuxer.v_streams[size_t(index)]) return false;
    if (!open_again(demuxer, priv, quality)) return false;
    *free = std::exchange(demuxer.v_streams[size_t(index)], nullptr);  // decoders still look at it
    map_video_again(demuxer, priv, index);
    name_qualities(priv);
    return true;
}

}  // namespace lavf
