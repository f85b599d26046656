// What a playlist names, and FFmpeg opens by itself. It passes over each piece that it doesn't get. While a server is
// away or refuses everything, that would be all of them, and the film would seem to be over in a moment.
#include "engine/base/load_record.h"
#include "engine/demux/lavf/lavf.h"
#include "engine/stream/closed_places.h"
#include "engine/stream/ffmpeg_io.h"
#include "engine/stream/web_address.h"
#include "platform/failures/server_answers.h"

namespace lavf {

namespace {

// What FFmpeg makes of an address that it decrypts, or of a file's name.
std::string without_protocol(std::string_view url) {
    for (const std::string_view protocol : {"crypto:", "crypto+", "file:"})
        if (url.starts_with(protocol)) url.remove_prefix(protocol.size());
    return std::string(url);
}

// Public networks answer with their login, whatever one asks for.
bool is_login(AVIOContext* io) {
    if (!says_web_page(io)) return false;
    uint8_t start[1000];
    const int size = avio_read_partial(io, start, sizeof start);
    avio_seek(io, 0, SEEK_SET);  // within its buffer
    return size > 0 && isWebPage({reinterpret_cast<char*>(start), size_t(size)}, true);
}

int open_address(AVFormatContext* avfc, AVIOContext** io, const std::string& url, const AVDictionary* given) {
    const auto& demuxer = *static_cast<demuxer_t*>(avfc->opaque);
    const lavf_priv& priv = priv_of(demuxer);
    const bool plays = priv.input && priv.input->reads_ahead();
    const auto open = [&](const std::string& address, AVDictionary** options) {
        AVDictionary* all = nullptr;
        av_dict_copy(&all, given, 0);
        for (const char* of_list : {"cookies", "referer"}) av_dict_set(&all, of_list, nullptr, 0);
        av_dict_copy(&all, *options, 0);
        if (plays) av_dict_set(&all, "reconnect_on_network_error", "1", 0);
        const int result = priv.open_default(avfc, io, address.c_str(), AVIO_FLAG_READ, &all);
        av_dict_free(&all);
        return result;
    };
    const int result = open_web_address(url, *demuxer.stream, avfc->interrupt_callback, open);
    if (result >= 0)
        demuxer.stream->cookies.take(address_t::parse(option_of(*io, "location")), option_of(*io, "cookies"));
    if (result < 0 || !plays || !is_login(*io)) return result;
    avio_closep(io);
    return AVERROR_INVALIDDATA;
}

bool can_open(AVFormatContext* avfc, const std::string& url) {
    AVIOContext* io = nullptr;
    const bool opened = open_address(avfc, &io, url, nullptr) >= 0;
    avio_closep(&io);
    return opened;
}

// What a server refuses while it still gives what it has given before isn't there. Of a live film the pieces vanish
// soon, and at last its list.
int open_when_well(AVFormatContext* avfc, AVIOContext** io, const std::string& url, const AVDictionary* options) {
    lavf_priv& priv = priv_of(*static_cast<demuxer_t*>(avfc->opaque));
    const bool is_live = !has_duration(avfc), may_rest = avfc == priv.avfc && priv.input->reads_ahead();
    for (int pauses = 0;; pauses++) {
        const int result = open_address(avfc, io, url, options);
        if (result >= 0) return result;
        const Failure refusal = network_failure(result, address_t::parse(url));
        if (!refusal.mayPass(!is_live)) return result;
        if (is_live ? pauses == LIVE_PAUSES : can_open(avfc, priv.given)) return open_address(avfc, io, url, options);
        if (may_rest && rest(avfc->interrupt_callback)) continue;
        if (!is_live) priv.refusal = refusal;
        return result;
    }
}

}  // namespace

int open_further(AVFormatContext* avfc, AVIOContext** io, const char* url, int, AVDictionary** options) {
    const auto& demuxer = *static_cast<demuxer_t*>(avfc->opaque);
    const std::string place = without_protocol(url);
    if (closed_places(demuxer.load->closed_folders, demuxer.stream->url).hold(place)) return AVERROR(EACCES);
    lavf_priv& priv = priv_of(demuxer);
    const bool has_given = priv.input && !priv.given.empty();
    const int result = (has_given ? open_when_well : open_address)(avfc, io, url, options ? *options : nullptr);
    if (result < 0) return result;
    priv.refusal.clear();
    priv.given = place;
    if (const auto list = priv.list_begin > 0 ? shortened_list(*io, priv.list_begin) : std::nullopt) {
        avio_closep(io);
        *io = input_of(*list);
    }
    return *io ? result : AVERROR(ENOMEM);
}

}  // namespace lavf
