// Everything that FFmpeg's protocols reach: HTTP, FTP, MMS, RTMP, UDP; and the addresses that its demuxers open by
// themselves: HLS, DASH, RTSP, RTP. "ffmpeg://" in front of an address changes nothing.

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "engine/base/cancel_token.h"
#include "engine/base/demuxer_type.h"
#include "engine/base/engine_time.h"
#include "engine/base/globals.h"
#include "engine/base/lavc.h"
#include "engine/base/text.h"
#include "engine/stream/address.h"
#include "engine/stream/backends.h"
#include "engine/stream/ffmpeg_io.h"
#include "engine/stream/web_address.h"
#include "platform/decoding/ffmpeg_versions.h"
#include "platform/failures/server_answers.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace {

struct network_priv {
    address_t address;
    std::string url;
    AVIOContext* io = nullptr;
    std::vector<uint8_t> peeked;  // read to learn what it is, not delivered yet
    std::vector<uint8_t> head;    // of what has no length
    bool at_end = false;          // sought there, and nobody has read since
    bool ended = false;
    bool has_flowed = false;      // anything, on this connection
    bool hangs_up_first = false;  // where a visitor gets one connection at a time
    bool wants_all = false;       // of servers that don't cope with ranges
    int64_t begin = 0;            // of this connection
    std::optional<engine_time::time_point> reading_since;
    ~network_priv() { avio_closep(&io); }
    bool is_http() const { return address.scheme.starts_with("http"); }
    // With a login FFmpeg has to begin at the beginning, or it isn't told how to show it.
    bool can_begin_anywhere() const { return is_http() && !address.has_user && !wants_all; }
};

// After a gap in the radio link, an old connection may take half a minute to go on. A new one does so at once. Where
// nothing has come yet, the server is slow.
bool is_stuck(const network_priv& priv) {
    constexpr auto longest_gap = std::chrono::seconds(4);
    return priv.reading_since && engine_now() - *priv.reading_since > longest_gap;
}

// Where FFmpeg doesn't get beyond a redirection, or to the login page of a public network, it takes the size of that
// answer for the file's, and from then on finds the end everywhere. Other servers tell the size of the part that they
// send, and are right about the rest.
bool has_lost_its_way(const stream_t& stream) {
    const auto& priv = stream.priv.get<network_priv>();
    const int64_t size = priv.io ? avio_size(priv.io) : 0;
    return priv.io && stream.end_pos > 0 && size < stream.end_pos && size != stream.end_pos - priv.begin;
}

int interrupted(void* opaque) {
    const auto& stream = *static_cast<stream_t*>(opaque);
    return stream.interrupted || stream.cancel->cancelled() || is_stuck(stream.priv.get<network_priv>());
}

// The disks of many servers sleep, and take 20 seconds to wake up. Later on, a new connection is the better choice.
void allow_for_waking_up(AVDictionary** options) {
    av_dict_set(options, "timeout", nullptr, 0);  // which would count for connecting, too
    av_dict_set(options, "rw_timeout", "45000000", 0);
}

Failure failure_of(int code, const address_t& address, stream_t& stream);

int connect(stream_t& stream, int64_t offset = 0) {
    auto& priv = stream.priv.get<network_priv>();
    avio_closep(&priv.io);
    priv.has_flowed = false;
    priv.begin = offset;
    const AVIOInterruptCB interrupt = {interrupted, &stream};
    return open_web_address(priv.url, stream, interrupt, [&](const std::string& url, AVDictionary** options) {
        av_dict_set(options, "protocol_whitelist", remote_protocols, 0);
        if (!stream.fill_buffer && !priv.url.starts_with("udp")) allow_for_waking_up(options);
        if (offset) av_dict_set_int(options, "offset", offset, 0);
        // Up to there it reads whatever size the server tells.
        if (offset && offset < stream.end_pos) av_dict_set_int(options, "end_offset", stream.end_pos, 0);
        if (priv.wants_all) av_dict_set(options, "seekable", "0", 0);
        av_dict_set(options, "reconnect_delay_max", "1", 0);  // the cache goes on trying, and notices sooner
        return avio_open2(&priv.io, url.c_str(), AVIO_FLAG_READ, &interrupt, options);
    });
}

// What FFmpeg calls an answer that begins elsewhere than was asked; newer releases call losses the same.
bool is_misplaced(int64_t result) {
    return result == AVERROR(EPERM) || (LIBAVFORMAT_VERSION_MAJOR > 61 && result == AVERROR(EIO));
}

// Where a server gives only everything, what is near can be reached by reading.
constexpr int64_t near_enough = 32 << 20;

int64_t reconnect(stream_t& stream, int64_t position) {
    auto& priv = stream.priv.get<network_priv>();
    if (priv.wants_all && position > near_enough) return AVERROR(ENOSYS);
    int result = -1;
    if (priv.can_begin_anywhere()) result = connect(stream, position);
    if (result >= 0) priv.io->pos = position;
    const bool moves_on = result < 0 && is_misplaced(result);
    if (moves_on) result = connect(stream);
    if (result < 0) return result;
    if (has_lost_its_way(stream)) {
        avio_closep(&priv.io);
        return AVERROR_INVALIDDATA;
    }
    if (!moves_on) return position;
    const int64_t there = avio_seek(priv.io, position, SEEK_SET);
    const bool promised_ranges = priv.is_http() && !priv.wants_all && is_misplaced(there) && !interrupted(&stream);
    if (!promised_ranges) return there;
    priv.wants_all = true;
    return reconnect(stream, position);
}

// Who reads on at the end asks whether the file has grown.
bool has_grown(stream_t& stream) {
    auto& priv = stream.priv.get<network_priv>();
    const int64_t end = stream.end_pos;
    if (!stream.seek || connect(stream, end) < 0) return false;  // nothing is sent from there on
    stream.end_pos = std::max(end, avio_size(priv.io));
    return stream.end_pos > end && connect(stream) >= 0 && avio_seek(priv.io, end, SEEK_SET) == end;
}

int network_fill_buffer(stream_t& stream, uint8_t* buffer, int size) {
    auto& priv = stream.priv.get<network_priv>();
    if (!priv.peeked.empty()) {
        const size_t count = std::min(size_t(size), priv.peeked.size());
        std::copy_n(priv.peeked.begin(), count, buffer);
        priv.peeked.erase(priv.peeked.begin(), priv.peeked.begin() + ptrdiff_t(count));
        return int(count);
    }
    // Out there FFmpeg's FTP client waits for a word that some servers only say when the connection closes.
    if (!priv.ended && stream.seek && priv.io && avio_tell(priv.io) >= stream.end_pos) priv.at_end = true;
    if (std::exchange(priv.at_end, false)) {
        priv.ended = true;
        return 0;
    }
    if (priv.ended && !has_grown(stream)) return 0;
    priv.ended = false;
    if (!priv.io) {
        stream.error = FailureCode::connectionLost;  // or it would be taken for the end; a seek makes a new one
        return -1;
    }
    priv.io->eof_reached = priv.io->error = 0;  // an interrupted read may go on later
    if (stream.seek && priv.has_flowed) priv.reading_since = engine_now();
    int count = avio_read_partial(priv.io, buffer, size);
    if (count == AVERROR_EXIT && is_stuck(priv)) count = AVERROR(ETIMEDOUT);
    if (count == AVERROR_EOF && has_lost_its_way(stream)) count = AVERROR(ECONNRESET);
    priv.reading_since.reset();
    priv.has_flowed |= count > 0;
    priv.ended = count == AVERROR_EOF;
    if (priv.ended) return 0;
    if (count < 0 && count != AVERROR_EXIT) {
        stream.error = failure_of(count, priv.address, stream);
        if (stream.seek) avio_closep(&priv.io);  // for a new connection
    }
    return count;
}

bool network_seek(stream_t& stream, int64_t position) {
    auto& priv = stream.priv.get<network_priv>();
    priv.peeked.clear();
    priv.ended = false;
    // FFmpeg would give out there what has come from the place before.
    priv.at_end = stream.end_pos > 0 && position >= stream.end_pos;
    if (priv.at_end) return true;
    if (has_lost_its_way(stream)) avio_closep(&priv.io);
    int64_t result = -1;
    const bool is_connected = priv.io;
    const bool may_read_on = !priv.wants_all || !priv.io || position - avio_tell(priv.io) <= near_enough;
    if (priv.io && !priv.hangs_up_first && may_read_on) {
        priv.io->eof_reached = priv.io->error = 0;
        if (priv.has_flowed && priv.can_begin_anywhere()) priv.reading_since = engine_now();
        result = avio_seek(priv.io, position, SEEK_SET);
        priv.reading_since.reset();
        if (result >= 0 && has_lost_its_way(stream)) result = -1;
    }
    // An interrupted connection may be beyond repair. And FFmpeg keeps it until a new one is answered, for which some
    // servers have the visitor wait.
    if (result < 0 && !interrupted(&stream)) {
        result = reconnect(stream, position);
        priv.hangs_up_first |= is_connected && result >= 0 && priv.can_begin_anywhere();
    }
    if (result < 0 && result != AVERROR_EXIT) stream.error = failure_of(int(result), priv.address, stream);
    // FFmpeg would go on with the old one, and what is still under way there looks like a sign of life.
    if (result < 0) avio_closep(&priv.io);
    return result == position;
}

// RTMP and MMS servers jump to a time by themselves. FFmpeg hands the number on to them, and they count milliseconds.
int network_control(stream_t& stream, int command, void* argument) {
    if (command != STREAM_CTRL_SEEK_TO_TIME) return -1;
    auto& priv = stream.priv.get<network_priv>();
    priv.io->eof_reached = priv.io->error = 0;
    return avio_seek_time(priv.io, 0, std::llround(*static_cast<double*>(argument) * 1000), 0) >= 0;
}

int unsized_fill_buffer(stream_t& stream, uint8_t* buffer, int size) {
    constexpr size_t telling = 16 << 10;  // some broadcasts begin with the same headers
    const int count = network_fill_buffer(stream, buffer, size);
    auto& head = stream.priv.get<network_priv>().head;
    if (count > 0) head.insert(head.end(), buffer, buffer + std::min(size_t(count), telling - head.size()));
    return count;
}

// The connection below the protocol, to learn what FFmpeg doesn't tell. Null when there is none.
AVIOContext* connect_below(const std::string& transport, int usual_port, const address_t& address, stream_t& stream,
                           bool must_be_trusted = false, int mode = AVIO_FLAG_READ) {
    AVDictionary* options = nullptr;
    if (must_be_trusted) add_network_options(address.scheme + "://", &options);
    av_dict_set(&options, "rw_timeout", "5000000", 0);
    const int port = address.port < 0 ? usual_port : address.port;
    const std::string url = transport + "://" + address.host + ":" + std::to_string(port);
    const AVIOInterruptCB interrupt = {interrupted, &stream};
    AVIOContext* io = nullptr;
    avio_open2(&io, url.c_str(), mode, &interrupt, &options);
    av_dict_free(&options);
    return io;
}

bool takes_connections(const address_t& address, bool must_be_trusted, stream_t& stream) {
    AVIOContext* io = address.scheme == "https" ? connect_below("tls", 443, address, stream, must_be_trusted)
                                                : connect_below("tcp", 80, address, stream);
    const bool connected = io;
    avio_closep(&io);
    return connected;
}

// An answer of an FTP server: its last line has a blank behind the number.
std::string read_reply(AVIOContext* io) {
    std::string reply;
    const auto is_whole = [&] {
        const size_t line = reply.rfind('\n', reply.size() - 2) + 1;
        return reply.ends_with('\n') && reply.size() > line + 3 && reply[line + 3] == ' ';
    };
    while (!is_whole() && reply.size() < 8192) {
        uint8_t bytes[1024];
        const int count = avio_read_partial(io, bytes, sizeof bytes);
        if (count <= 0) break;
        reply.append(bytes, bytes + count);
    }
    return reply;
}

// FFmpeg calls it a wrong login also when a server says nothing, takes only a few visitors at a time, or wants the
// login to be encrypted.
Failure why_ftp_refused(const address_t& address, stream_t& stream) {
    AVIOContext* io = connect_below("tcp", 21, address, stream, false, AVIO_FLAG_READ_WRITE);
    if (!io) return FailureCode::serverUnreachable;
    const auto ask = [io](const char* command, const std::string& text) {
        avio_printf(io, "%s %s\r\n", command, text.substr(0, text.find_first_of("\r\n")).c_str());
        avio_flush(io);
        return read_reply(io);
    };
    std::string reply = read_reply(io);
    if (reply[0] == '2') reply = ask("USER", address.has_user ? address.user : "anonymous");
    if (reply[0] == '3') reply = ask("PASS", address.password);
    avio_closep(&io);
    if (reply.empty()) return FailureCode::serverSilent;
    if (reply[0] == '2') return FailureCode::serverBusy;  // a moment ago
    const FailureCode why = whyFtpRefuses(reply);
    return why == FailureCode::wrongLogin ? network_failure(AVERROR(EACCES), address) : Failure(why);
}

Failure failure_of(int code, const address_t& address, stream_t& stream) {
    const bool ftp_refuses = code == AVERROR(EACCES) && address.scheme == "ftp";
    return ftp_refuses ? why_ftp_refused(address, stream) : network_failure(code, address);
}

Failure explained(int code, const address_t& address, stream_t& stream) {
    if (!address.scheme.starts_with("http")) return failure_of(code, address, stream);
    if (code == AVERROR(EINVAL)) return FailureCode::unplayableAddress;  // perhaps only the one that it led to
    if (code == AVERROR(EIO)) {
        // Then it leads in a circle, or to a server that isn't there.
        if (takes_connections(address, true, stream)) return FailureCode::senselessAnswer;
        if (address.scheme == "https" && takes_connections(address, false, stream))
            return {FailureCode::serverUntrusted, address.host};
    }
    return network_failure(code, address);
}

// Characters that can't stand in a request are encoded; what is encoded already stays.
std::string request_path(const std::string& path) {
    std::string result;
    for (const char c : path.substr(0, path.find('#'))) {
        result +=
            c <= ' ' || c == 127 || strchr("\"<>\\^`{|}", c) ? percent_encoded(std::string(1, c)) : std::string(1, c);
    }
    return result;
}

enum content { media, http_live, playlist, web_page };

// Some addresses lead to a list of others, and public networks answer with their login. Their first bytes tell.
content look_inside(network_priv& priv) {
    auto read_more = [&](size_t wanted) {
        uint8_t bytes[4096];
        while (priv.peeked.size() < wanted) {
            const int count = avio_read_partial(priv.io, bytes, sizeof bytes);
            if (count <= 0) return;
            priv.peeked.insert(priv.peeked.end(), bytes, bytes + count);
        }
    };
    auto text = [&] { return std::string(priv.peeked.begin(), priv.peeked.end()); };
    read_more(8);
    std::string start = text().substr(0, 8);
    if (start.starts_with("\xEF\xBB\xBF")) start.erase(0, 3);
    const bool m3u = start.starts_with("#EXT"), xml = start.starts_with("<");
    const bool is_blank = start.starts_with('\n') || start.starts_with('\r') || start.starts_with(' ');
    if (!m3u && !xml && !is_blank && !starts_ignoring_case(start, "[pla") && !starts_ignoring_case(start, "[Ref"))
        return media;
    read_more(8192);
    start = text();
    if (m3u) return start.find("#EXT-X-") != start.npos ? http_live : playlist;
    if (isWebPage(start, says_web_page(priv.io))) return web_page;
    if (is_blank) return media;
    if (start.find("<MPD") != start.npos) return http_live;
    return !xml || starts_ignoring_case(start, "<asx") ? playlist : media;
}

// The address as FFmpeg's protocols know it; the scheme "hls" is HTTP and means a list of pieces.
address_t address_for_ffmpeg(std::string url, bool mms_over_http) {
    if (starts_ignoring_case(url, "ffmpeg://")) url.erase(0, 9);
    address_t address = address_t::parse(url);
    for (const char* transport : {"?tcp", "?udp"}) {  // said by settings nowadays
        if (address.path.ends_with(transport) && address.scheme.starts_with("rt")) {
            address.path.resize(address.path.size() - 4);
        }
    }
    if (address.scheme == "applehttp") address.scheme = "hls";
    if (address.scheme == "mms") address.scheme = mms_over_http ? "mmsh" : "mmst";
    if (address.scheme == "ftp") address.path = percent_decoded(address.path);
    if (address.scheme.starts_with("http") || address.scheme == "hls" || address.scheme == "mmsh") {
        address.path = request_path(address.path);
    }
    return address;
}

// Its demuxer opens the address by itself.
bool leave_to_ffmpeg(stream_t& stream, const std::string& url, int& file_format) {
    stream.priv.reset();
    stream.avformat_url = url;
    file_format = DEMUXER_TYPE_LAVF;
    return true;
}

bool network_open(stream_t& stream, int& file_format) {
    init_avformat();
    address_t address = address_for_ffmpeg(stream.url, stream.mms_over_http);
    if (address.scheme == "ftp" && address.path.find_first_of(std::string("\r\n\0", 3)) != address.path.npos) {
        stream.error = FailureCode::notOnServer;  // names can't hold these, commands can
        return false;
    }
    const bool in_pieces = address.scheme == "hls";
    if (in_pieces) address.scheme = "http";
    address.complete_credentials();
    if (address.scheme == "ftp" && address.has_user && address.password.empty()) {
        // Servers ask for a password even if they take any, and FFmpeg gives up when it has none to send.
        address.has_password = true;
        if (address.user == "anonymous") address.password = "guest@";
    }
    if (in_pieces || address.scheme == "rtsp" || address.scheme == "rtp") {
        // Looking the name up may take long and can't be stopped, so it happens here and not in the demuxer.
        if (!address.host.empty() && !getenv("http_proxy") && !host_exists(address.host)) {
            stream.error = network_failure(AVERROR(EIO), address);
            return false;
        }
        return leave_to_ffmpeg(stream, address.text(), file_format);
    }

    auto& priv = stream.priv.make<network_priv>();
    priv.address = address;
    priv.url = address.text();
    int result = connect(stream);
    // Perhaps only the visitor before was still there.
    if (result == AVERROR_HTTP_OTHER_4XX || result == tooManyRequests) result = connect(stream);
    // FFmpeg asks for a range even when it wants all. Some servers refuse that; others don't tell the whole length
    // then, which it takes for 0.
    const bool is_refused = result == AVERROR_HTTP_OTHER_4XX, seems_empty = result >= 0 && avio_size(priv.io) == 0;
    priv.wants_all = priv.is_http() && (is_refused || seems_empty);
    if (priv.wants_all) result = connect(stream);
    if (result < 0) {
        stream.error = explained(result, address, stream);
        return false;
    }
    switch (address.scheme.starts_with("http") ? look_inside(priv) : media) {
        case http_live:
            return leave_to_ffmpeg(stream, address.text(), file_format);
        case web_page:
            stream.error = FailureCode::webPage;
            return false;
        case playlist:
            stream.type = STREAMTYPE_PLAYLIST;
            break;
        case media:
            stream.type = STREAMTYPE_STREAM;
    }
    stream.fill_buffer = network_fill_buffer;
    stream.end_pos = std::max<int64_t>(avio_size(priv.io), 0);
    if (address.scheme == "ftp" && !stream.end_pos) {  // FFmpeg takes a missing file for one of unknown size
        uint8_t byte;
        const int count = avio_read_partial(priv.io, &byte, 1);
        if (count < 0 && count != AVERROR_EOF) {
            stream.error = network_failure(AVERROR(ENOENT), address);
            return false;
        }
        if (count > 0) priv.peeked.assign(1, byte);
    }
    if (priv.io->seekable & AVIO_SEEKABLE_NORMAL && stream.end_pos) {
        stream.flags = MP_STREAM_SEEK;
        stream.seek = network_seek;
    }
    if (priv.io->seekable & AVIO_SEEKABLE_TIME) stream.control = network_control;
    if (!stream.end_pos && address.scheme.starts_with("http")) stream.fill_buffer = unsized_fill_buffer;
    stream.keeps_head = true;
    return true;
}

const char* const protocols[] = {"ffmpeg", "http",  "https", "ftp",       "mms",    "mmsh",   "mmst",
                                 "rtmp",   "rtmpe", "rtmps", "rtmpt",     "rtmpte", "rtmpts", "udp",
                                 "rtp",    "rtsp",  "hls",   "applehttp", nullptr};

}  // namespace

bool begins_anew(stream_t& backend) {
    if (backend.fill_buffer != unsized_fill_buffer) return false;
    auto& priv = backend.priv.get<network_priv>();
    const bool hung_up = priv.io && priv.io->error == AVERROR(EIO);
    if (!hung_up || priv.head.empty() || !option_of(priv.io, "icy_metadata_headers").empty()) return false;
    std::vector<uint8_t> head(priv.head.size());
    priv.reading_since = engine_now();  // somebody waits
    const bool came = connect(backend) >= 0 && avio_read(priv.io, head.data(), int(head.size())) == int(head.size());
    priv.reading_since.reset();
    avio_closep(&priv.io);
    return came && head == priv.head;
}

const stream_info_t stream_info_network = {
    .info = "Network", .name = "network", .protocols = protocols, .remote = true, .open = network_open};
