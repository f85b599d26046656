#include <algorithm>

#include "engine/base/text.h"
#include "engine/demux/lavf/lavf.h"
#include "engine/stream/address.h"
#include "engine/stream/ffmpeg_io.h"

namespace lavf {

namespace {

constexpr size_t LARGEST_LIST = 4 << 20;
constexpr double SLACK = 0.5;  // lists round the lengths of their pieces

// A list that has been replaced can't tell FFmpeg any more where redirections have led, and what it names lies.
std::string with_whole_addresses(const std::string& list, const std::string& place) {
    constexpr std::string_view mark = "URI=\"";
    std::string result;
    for (std::string line : split(list, '\n')) {
        const bool is_tag = line.starts_with('#');
        const size_t found = is_tag ? line.find(mark) : 0, begin = is_tag ? found + mark.size() : 0;
        const std::string address = found == line.npos ? "" : line.substr(begin, line.find('"', begin) - begin);
        if (!trimmed(address).empty() && !has_scheme(address) && !address.starts_with("data:"))
            line.replace(begin, address.size(), address_beside(place, address));
        result += line + '\n';
    }
    return result;
}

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
    text += text_of(input, LARGEST_LIST - text.size());
    const std::string place = option_of(input, "location");
    return hls_list_from(place.empty() ? text : with_whole_addresses(text, place), begin);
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
