#pragma once

#include <QUrl>
#include <stop_token>

#include "app/network/downloads/download_file.h"
#include "app/network/downloads/download_record.h"

// What the queue needs to fetch a link into the web browser's download folder.
DownloadRequest downloadOfLink(const QUrl& link, const QUrl& page = {});

// The transport of HTTP downloads.
Failure fetchFromHttp(const DownloadRecord& record, const QString& password, DownloadFile& file, std::stop_token stop);
