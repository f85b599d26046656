#pragma once

#include <QString>

#include "app/store/feeds/store_content_type.h"

// The store's top-level genres, by their English names.
class StoreGenres {
  public:
    static QString numberOfGenre(const QString& name);            // empty for an unknown one
    static StoreContentType contentOfGenre(const QString& name);  // the chart that its sub-genres have
};
