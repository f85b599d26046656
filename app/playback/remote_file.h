// Small files on servers, such as subtitles and photos.
#pragma once

#include <QString>
#include <memory>
#include <stop_token>

#include "engine/base/web_origin.h"
#include "platform/failures/failure.h"

class cancel_token;

QString remoteFileName(const QString& address);  // as people read it

struct RemoteFile {
    QByteArray bytes;  // none when there is no such file, when it is larger than 64 MB or comes only in part
    Failure failure;   // why, if the server is to blame
};

// The whole file, with the login that its address names. Nothing when it is cancelled. `origin` is that of the
// film. It waits for the server: never on the main thread.
RemoteFile fetchRemoteFile(const QString& address, const std::shared_ptr<cancel_token>& cancel,
                           const web_origin& origin = {});
RemoteFile fetchRemoteFile(const QString& address, const std::stop_token& stop);
