// The store's answers on the disk, by their addresses. Any thread but the main one.
#pragma once

#include <QDateTime>
#include <QUrl>
#include <optional>

struct CachedResponse {
    QByteArray body;
    QByteArray entityTag;
    QDateTime time;  // when the store gave or confirmed it

    bool isFresh() const;  // younger than a day
};

namespace response_cache {

std::optional<CachedResponse> find(const QUrl& url);
void keep(const QUrl& url, const CachedResponse& response);  // if there is room; it counts as given now

}  // namespace response_cache
