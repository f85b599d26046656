#pragma once

#include <QMap>
#include <stop_token>

#include "app/network/downloads/download_file.h"
#include "app/network/downloads/download_record.h"

// Fetches a row's file, on a thread of its own: calls file.begin() when the server has agreed, then file.write() up to
// the end. It answers why the server failed it, if it did, and returns soon after a stop is requested. It never touches
// the list: the queue checks the length and sets the status.
using Transport = std::function<Failure(const DownloadRecord& record, const QString& password, DownloadFile& file,
                                        std::stop_token stop)>;
using Transports = QMap<QString, Transport>;  // by download type

Transports allTransports();
