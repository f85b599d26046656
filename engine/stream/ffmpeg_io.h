// How FFmpeg reaches the network for us: every address that it opens gets the same manners.
#pragma once
#include <string>

#include "engine/stream/address.h"
#include "engine/stream/stream.h"

struct AVDictionary;
struct AVFormatContext;
struct AVPacket;

// What a remote file may lead to: other servers, never the files of this device.
inline constexpr const char* remote_protocols =
    "http,https,httpproxy,tcp,tls,udp,udplite,rtp,srtp,crypto,data,ftp,mmsh,mmst,rtmp,rtmpe,rtmps,rtmpt,rtmpte,rtmpts,"
    "ffrtmphttp,ffrtmpcrypt";

// For a demuxer that opens stream.avformat_url by itself. Binds the context's waits to stream.cancel and adds options
// for avformat_open_input(): User-Agent, time limits, checked TLS peers, and the protocols that may be used from there.
void prepare_avformat_input(stream_t& stream, AVFormatContext& context, AVDictionary** options);
// av_read_frame(). Left alone, such a demuxer waits for each piece of a film in turn; here it gives up for good, with
// stream.error set, when the server has been silent for too long.
bool read_avformat_packet(stream_t& stream, AVFormatContext& context, AVPacket& packet);

bool host_exists(const std::string& host);

// The same for a single connection, such as one that a playlist leads to.
void add_network_options(const std::string& url, AVDictionary** options);

// What went wrong, for an FFmpeg error code. May look the server's name up, which takes time.
failure_t network_failure(int code, const address_t& address);
