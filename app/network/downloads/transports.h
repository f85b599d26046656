#pragma once

#include <QMap>
#include <stop_token>

#include "app/network/downloads/download_file.h"
#include "app/network/downloads/download_record.h"

// Fetches a row's file, on a thread of its own: calls file.begin() when the server has agreed, then file.write() up to
// the end. It answers with a localized sentence on why the server failed it, else with nothing, and returns soon after
// a stop is requested. It never touches the list: the queue checks the length and sets the status.
using Transport = std::function<QString(const DownloadRecord& record, const QString& password, DownloadFile& file,
                                        std::stop_token stop)>;
using Transports = QMap<QString, Transport>;  // by download type

Transports allTransports();

// Whether a transport's answer says that the server didn't accept the row's user with this password.
bool isLoginRefusal(const QString& failure);
// Whether it says that the server has too many visitors.
bool isServerBusy(const QString& failure);
// Whether it says that the server can't do it now, but may later; all else is a refusal.
bool isServerAway(const QString& failure);
