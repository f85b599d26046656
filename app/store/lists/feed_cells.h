// The rows of the store's lists.
#pragma once

#include "app/store/feeds/store_item.h"
#include "platform/ui/tables/table_cell.h"

class NetworkImageView;

// A picture beside three lines: title and price, artist, a detail and the genre.
class ArtworkCell : public TableCell {
  protected:
    struct Content {
        QString title, artist, genre, detail, price, picture;
    };

    ArtworkCell(QSize pictureSize, const Icon& placeholder);
    void setContent(const Content& content);
    void layoutContent(const QRect& content) override;

  private:
    NetworkImageView* picture_;
    Label *artistLabel_, *genreLabel_, *priceLabel_;
};

// Songs, albums, and the music that a search found.
class MusicCell : public ArtworkCell {
  public:
    static constexpr int rowHeight = 62;
    MusicCell();
    void setObject(const StoreItem& feed);
};

class FilmCell : public ArtworkCell {
  public:
    static constexpr int rowHeight = 96;
    FilmCell();
    void setObject(const StoreItem& feed);
};

class MixCell : public TableCell {
  public:
    static constexpr int rowHeight = 82;
    MixCell();
    void setObject(const StoreItem& feed);

  protected:
    void layoutContent(const QRect& content) override;

  private:
    Label *countLabel_, *priceLabel_;
};
