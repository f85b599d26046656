// Finding the protocol for an address.

#include "engine/base/cancel_token.h"
#include "engine/base/globals.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/stream/backends.h"
#include "engine/stream/source.h"

namespace {

const stream_info_t* const stream_list[] = {&stream_info_file, &stream_info_network, &stream_info_smb, &stream_info_mf,
                                            nullptr};

std::string protocol_of(const std::string& url) {
    const size_t end = url.find("://");
    if (end == std::string::npos) return "";
    for (char c : url.substr(0, end)) {
        if (!isalnum(uint8_t(c)) && !strchr("+-.", c)) return "";  // a file name that happens to hold "://"
    }
    return url.substr(0, end);
}

// The first backend in stream_list that names the protocol wins, whatever the case of its letters.
const stream_info_t* find_backend(const std::string& protocol) {
    for (const auto* const* row = stream_list; *row; row++) {
        for (const char* const* name = (*row)->protocols; *name; name++) {
            if (equals_ignoring_case(*name, protocol)) return *row;
        }
    }
    return nullptr;
}

}  // namespace

// Comes after the backend has opened, because position and source both begin at start_pos, which
// the backend may have set.
void start_stream(stream_t& stream) {
    stream.pos = stream.start_pos;
    stream.source = std::make_unique<stream_source>(stream, stream.start_pos);
}

stream_t* open_stream(const std::string& url, int* file_format, Failure* error, std::shared_ptr<cancel_token> cancel,
                      const load_record_t& load) {
    // Owned here until release() hands the stream to the caller, so every failure on the way frees
    // it.
    stream_ptr stream(new stream_t);
    stream->url = url;
    stream->origin = load.origin;
    stream->rtsp_over_tcp = load.rtsp_over_tcp;
    stream->mms_over_http = load.mms_over_http;
    // Replaces the engine's own token from the constructor; without one from the caller, the
    // stream gets a fresh one that nobody else holds yet.
    stream->cancel = cancel ? std::move(cancel) : std::make_shared<cancel_token>();
    int format = 0;
    const std::string protocol = protocol_of(url);
    stream->info = find_backend(protocol);
    bool opened = false;
    if (!stream->info) {
        stream->error = {FailureCode::unknownProtocol, protocol + "://"};
    } else {
        opened = stream->info->remote ? open_on_thread(*stream, format) : stream->info->open(*stream, format);
    }
    if (file_format) *file_format = opened ? format : 0;
    if (!opened) {
        // Whoever asks gets a reason in any case, even if the backend gave none. It is logged only
        // when the caller passed no place for it.
        if (stream->error.empty()) stream->error = FailureCode::cannotOpen;
        if (error)
            *error = stream->error;
        else
            mp_msg(MSGT_OPEN, MSGL_ERR, "Failed to open %s: %s\n", masked_url(url).c_str(),
                   stream->error.text().c_str());
        return nullptr;
    }
    start_stream(*stream);
    return stream.release();
}
