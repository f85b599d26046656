#include "app/playback/remote_file.h"

#include "app/shell/network_activity.h"
#include "engine/base/cancel_token.h"
#include "engine/base/load_record.h"
#include "engine/stream/stream.h"
#include "platform/foundation/address.h"

QString remoteFileName(const QString& address) {
    return unescaped(address.section('/', -1).section('?', 0, 0)).replace('/', "abz%923");
}

RemoteFile fetchRemoteFile(const QString& address, const std::shared_ptr<cancel_token>& cancel,
                           const web_origin& origin) {
    constexpr int largest = 64 << 20;  // some subtitles are made of pictures
    const NetworkActivity activity;
    Failure error;  // most films have no subtitles: nobody needs to hear that
    load_record_t load;
    load.origin = origin;
    const stream_ptr stream(open_stream(address.toStdString(), nullptr, &error, cancel, load));
    QByteArray bytes;
    if (!stream || stream->end_pos > largest) return {{}, error};
    char block[65536];
    while (const int length = stream_read(stream.get(), block, sizeof block)) {
        bytes.append(block, length);
        if (bytes.size() > largest) return {};
    }
    if (stream->cancel->cancelled()) return {};
    const bool whole = stream->error.empty() && (stream->end_pos <= 0 || bytes.size() == stream->end_pos);
    return {whole ? bytes : QByteArray(), stream->error};
}

RemoteFile fetchRemoteFile(const QString& address, const std::stop_token& stop) {
    const auto cancel = std::make_shared<cancel_token>();
    const std::stop_callback end(stop, [&] { cancel->cancel(); });
    return fetchRemoteFile(address, cancel);
}
