// Small files on servers, such as subtitles and photos.
#pragma once

#include <QString>
#include <memory>
#include <stop_token>
#include <string>

class cancel_token;

QString remoteFileName(const QString& address);  // as people read it

// The whole file, with the login that its address names. Empty when there is none, when it is larger than 64 MB or
// comes only in part, and when it is cancelled. `site` is that of the web that led there. It waits for the server:
// never on the main thread.
QByteArray fetchRemoteFile(const QString& address, const std::shared_ptr<cancel_token>& cancel,
                           const std::string& site = {});
QByteArray fetchRemoteFile(const QString& address, const std::stop_token& stop);
