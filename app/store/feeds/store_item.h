// The rows of the store's lists. Fields bear the names that the store gives them, and are empty where it says nothing.
#pragma once

#include <QMap>
#include <QString>
#include <memory>

#include "app/store/feeds/store_content_type.h"

struct StoreItem {
    virtual ~StoreItem() = default;

    StoreContentType feedType{};
    QString URL;  // what a tap opens

    void completeLinks() { URL = makeAffiliateLink(storeLink()); }
    static QString makeAffiliateLink(const QString& link);  // in the form for the country in use now

  private:
    virtual QString storeLink() const = 0;
};

using StoreItems = QList<std::shared_ptr<const StoreItem>>;
using PicturesByHeight = QMap<QString, QString>;  // "60": an address

// What the entries of all charts have.
struct ChartItem : StoreItem {
    QString im_name, title, summary, im_artist, im_price, category_id, link_href, id_link;
    PicturesByHeight im_image;

  private:
    QString storeLink() const override { return id_link; }
};

struct StoreMusic : ChartItem {
    QString im_collection, im_price_currency, preview_href, im_id, im_artist_href, category, category_link;
    QString releaseDate_Label, averageUserRating;
    int im_price_amount = 0;
    int im_itemCount = 0;
};

struct StoreFilm : ChartItem {
    QString im_rentalPrice, link_preview, category_label, im_releaseDate_label;
    unsigned link_preview_duration = 0;
};

struct FeedAlbum : StoreItem {
    QString category, album_name, album_link, album_price, artist, album_count;
    PicturesByHeight coverImageDic;

  private:
    QString storeLink() const override { return album_link; }
};

struct SearchResult : StoreItem {
    QString kind, artistId, collectionId, artistName, trackName, collectionName;
    QString trackViewUrl, artistViewUrl, collectionViewUrl, previewUrl, artworkUrl60, artworkUrl100;
    QString collectionPrice, releaseDate, trackCount, country, currency, primaryGenreName, longDescription;
    double trackPrice = 0;

  private:
    QString storeLink() const override { return trackViewUrl; }
};

struct StoreGenre {
    QString genreID;  // digits only
    QString genreName, rssURL_TopSongs, rssURL_TopAlbums;
};
