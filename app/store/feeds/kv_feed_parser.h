// Turns the store's answers into records. One of the wrong shape gives an empty list; bytes that are no JSON or XML at
// all give nothing. Any thread.
#pragma once

#include <optional>

#include "app/store/feeds/kv_feed.h"

class KVFeedParser {
  public:
    static std::optional<KVFeeds> parse(const QByteArray& answer, StoreContentType type);
    static std::optional<QList<KVFeedGenre>> parseGenres(const QByteArray& answer,
                                                         const QString& superGenre);  // by name
};
