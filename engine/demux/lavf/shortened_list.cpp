#include <algorithm>

#include "engine/demux/lavf/lavf.h"
#include "engine/stream/ffmpeg_io.h"

namespace lavf {

namespace {

constexpr size_t LARGEST_LIST = 4 << 20;
constexpr double SLACK = 0.5;  // lists round the lengths of their pieces

}  // namespace

// They have real codec tags.
bool is_hls_of_mp4(const AVFormatContext& avfc) {
    return !strcmp(avfc.iformat->name, "hls") && std::any_of(avfc.streams, avfc.streams + avfc.nb_streams,
                                                             [](auto* st) { return st->codecpar->codec_tag > 0xFFFF; });
}

std::optional<std::string> shortened_list(AVIOContext* input, double begin) {
    constexpr std::string_view mark = "#EXTM3U";
    std::string text(mark.size(), 0);
    const int got = avio_read(input, reinterpret_cast<uint8_t*>(text.data()), int(text.size()));
    if (got != int(mark.size()) || text != mark) {
        avio_seek(input, 0, SEEK_SET);  // within its buffer
        return {};
    }
    return hls_list_from(text + text_of(input, LARGEST_LIST - text.size()), begin);
}

void open_again_at(demuxer_t& demuxer, lavf_priv& priv, int64_t time) {
    hold(priv);
    const int64_t length = priv.avfc->duration;
    priv.list_begin = std::max(double(time - priv.start_time) / AV_TIME_BASE - SLACK, 0.0);
    if (open_again(demuxer, priv, priv.quality)) {
        priv.avfc->duration = length;
        map_new_streams(demuxer, priv);
        read_ahead(demuxer, priv);
    }
    priv.list_begin = 0;
}

}  // namespace lavf
