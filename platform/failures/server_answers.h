// What servers mean by an answer that isn't the file.
#pragma once
#include <string_view>

#include "platform/failures/failure.h"

// Whether this is the start of a web page: public networks answer with their login whatever one asks for. Subtitles and
// playlists may begin with a tag too, also those that their server calls a page.
bool isWebPage(std::string_view start, bool isCalledOne);

// An FTP server's reply to somebody whom it doesn't let in. Some refuse a login that works elsewhere, or a minute
// later.
FailureCode whyFtpRefuses(std::string_view reply);
