// Where the store's lists are, for the country in use now. Empty where it has no such list.
#pragma once

#include <QString>

#include "app/store/feeds/store_content_type.h"

namespace store_address {

QString ofList(StoreContentType type);
QString ofGenreChart(StoreContentType type, const QString& genreID);
QString ofSearch(StoreContentType type, const QString& term);
QString withoutMedia(QString search);  // the same search among all kinds of things
QString ofGenres(const QString& superGenre);

}  // namespace store_address
