// How FFmpeg opens addresses of the web for us. It shows the cookies that it has been given to each server that it is
// sent on to, and to those whose names only end alike. A login it forgets on the way, even if that leads to the same
// server. So with a login, or cookies of the web browser's, it isn't sent on: we go to the next address by ourselves,
// with what that may see.
#pragma once
#include <functional>
#include <string>

#include "engine/stream/stream.h"

struct AVDictionary;
struct AVIOContext;
struct AVIOInterruptCB;

// `open` takes what it wants of the options, and answers an error code of FFmpeg. It is called for each address.
int open_web_address(std::string url, stream_t& stream, const AVIOInterruptCB& interrupt,
                     const std::function<int(const std::string& url, AVDictionary** options)>& open);

// For reading from `begin` to before `end`, or to its own. Nothing that it leads to is on this device.
int open_web_file(AVIOContext** io, const std::string& url, stream_t& stream, const AVIOInterruptCB& interrupt,
                  int64_t begin = 0, int64_t end = 0);
