// Turns the store's answers into records. One of the wrong shape gives an empty list; bytes that are no JSON or XML at
// all give nothing. Any thread.
#pragma once

#include <optional>

#include "app/store/feeds/store_item.h"

class StoreAnswerParser {
  public:
    static std::optional<StoreItems> parse(const QByteArray& answer, StoreContentType type);
    static std::optional<QList<StoreGenre>> parseGenres(const QByteArray& answer,
                                                        const QString& superGenre);  // by name
};
