// How FFmpeg reaches the network for us: every address that it opens gets the same manners.
#pragma once
#include <string>

#include "engine/stream/address.h"
#include "engine/stream/stream.h"

struct AVDictionary;
struct AVIOContext;
struct AVIOInterruptCB;

// What a remote file may lead to: other servers, never the files of this device.
inline constexpr const char* remote_protocols =
    "http,https,httpproxy,tcp,tls,udp,udplite,rtp,srtp,crypto,data,ftp,mmsh,mmst,rtmp,rtmpe,rtmps,rtmpt,rtmpte,rtmpts,"
    "ffrtmphttp,ffrtmpcrypt";

bool host_exists(const std::string& host);

// Options for opening an address: User-Agent, the site that led there, time limits, checked TLS peers.
void add_network_options(const std::string& url, AVDictionary** options, const std::string& site = {});

std::string option_of(AVIOContext* io, const char* name);               // as "location", where redirections have led
bool says_web_page(AVIOContext* io);                                    // by the type that the server names
std::string text_of(AVIOContext* io, size_t most = std::string::npos);  // from here on, and little more than that
bool rest(const AVIOInterruptCB& interrupt);  // a second, before a server is asked again; false when it needn't be

// What went wrong, for an FFmpeg error code. May look the server's name up, which takes time.
Failure network_failure(int code, const address_t& address);
