/*
 * Turns store items of several kinds into table rows. Each setObject finds out the item's real
 * type with dynamic_cast, picks and formats the texts, and hands them to the labels. Layout runs
 * again after the texts are set, because the width of a price or genre decides how much room its
 * neighbour gets. Songs, albums and films share the picture layout of ArtworkCell; mixes have a
 * layout of their own without a picture.
 */
#include "app/store/lists/feed_cells.h"

#include <QLocale>

#include "app/store/lists/network_image_view.h"
#include "platform/foundation/localization.h"

namespace {

constexpr int gap = 12;
constexpr char noPrice[] = "--:--";

// What isn't for sale has a negative price.
QString priceText(const QString& price, const char* none = noPrice) {
    // "2.99" is shown as it came; "-1.00" and an empty text both become the placeholder.
    return price.isEmpty() || price.startsWith('-') ? none : price;
}

QString priceText(const SearchResult& found) {
    // Search results carry a number instead of a text, and here zero counts as having no price
    // too.
    if (found.trackPrice <= 0) return noPrice;
    // The shortest form that reads back as the same number: 9.99 stays "9.99", and 10.0 becomes
    // "10".
    const QString amount = QString::number(found.trackPrice, 'f', QLocale::FloatingPointShortest);
    return QString("%1 %2 %3").arg(localized("BUY"), amount, found.currency);
}

QString songsText(const QString& count) {
    // Only a missing count hides the text; a count of 0 still gives "0 songs".
    return count.isEmpty() ? QString() : localized("%1 songs").arg(count);
}

// An entry without a title shows no name, even if im_name is filled.
QString nameOf(const ChartItem& entry) {
    return entry.title.isEmpty() ? QString() : entry.im_name;
}

Label* addLabel(TableCell* cell, TextStyle style, ColorRole color) {
    auto* label = new Label({}, style, cell->content());
    label->setColor(color);
    label->setElide(Qt::ElideRight);
    return label;
}

// The right one takes what it needs, up to half of the line.
void placePair(Label* left, Label* right, const QRect& line) {
    const int width = right->text().isEmpty() ? 0 : std::min(right->sizeHint().width(), line.width() / 2);
    left->setGeometry(line.adjusted(0, 0, width ? -width - gap : 0, 0));
    right->setGeometry(line.adjusted(line.width() - width, 0, 0, 0));
}

}  // namespace

ArtworkCell::ArtworkCell(QSize pictureSize, const Icon& placeholder)
    : picture_(new NetworkImageView(pictureSize, placeholder, content())),
      artistLabel_(addLabel(this, TextStyle::Detail, ColorRole::Secondary)),
      genreLabel_(addLabel(this, TextStyle::Caption, ColorRole::Secondary)),
      priceLabel_(addLabel(this, TextStyle::Detail, ColorRole::Accent)) {
    textLabel()->setElide(Qt::ElideRight);
    detailLabel()->setElide(Qt::ElideRight);
    detailLabel()->setTextStyle(TextStyle::Caption);
}

void ArtworkCell::setContent(const Content& shown) {
    setText(shown.title);
    setDetail(shown.detail);
    artistLabel_->setText(shown.artist);
    genreLabel_->setText(shown.genre);
    priceLabel_->setText(shown.price);
    picture_->setAddress(shown.picture);
    // The cell's size may not have changed, but the new texts split the lines differently.
    layoutContent(content()->rect());
}

void ArtworkCell::layoutContent(const QRect& content) {
    constexpr int titleHeight = 20, lineHeight = 16;
    picture_->move(0, (content.height() - picture_->height()) / 2);
    const int left = picture_->width() + gap, width = content.width() - left;
    // Content 62 high has no room to spare: the three lines take 20 + 16 + 16 = 52 and start at 5.
    // Taller content gets a gap between the lines, and top accounts for both gaps.
    const int spacing = content.height() > MusicCell::rowHeight ? measure::unit : 0;
    const int top = (content.height() - titleHeight - 2 * (lineHeight + spacing)) / 2;
    const QRect second(left, top + titleHeight + spacing, width, lineHeight);
    textLabel()->setGeometry(left, top, width, titleHeight);
    placePair(artistLabel_, priceLabel_, second);
    placePair(detailLabel(), genreLabel_, second.translated(0, lineHeight + spacing));
}

MusicCell::MusicCell() : ArtworkCell({48, 48}, "music") {}

// An item of none of these types leaves the cell as it was.
void MusicCell::setObject(const StoreItem& feed) {
    // Screens with more than one pixel per point get the larger picture where the feed offers two
    // sizes.
    const bool sharp = devicePixelRatioF() > 1;
    if (const auto* music = dynamic_cast<const StoreMusic*>(&feed)) {
        // Songs and albums can arrive as the same class, so the feed's type decides whether the
        // detail is a song count or the collection's name.
        const bool isAlbum = feed.feedType == StoreContentType::topAlbums;
        setContent({nameOf(*music), music->im_artist, music->category,
                    isAlbum ? songsText(QString::number(music->im_itemCount)) : music->im_collection,
                    priceText(music->im_price), music->im_image.value(sharp ? "170" : "60")});
    } else if (const auto* album = dynamic_cast<const FeedAlbum*>(&feed)) {
        setContent({album->album_name, album->artist, album->category, songsText(album->album_count),
                    priceText(album->album_price), album->coverImageDic.value(sharp ? "100" : "60")});
    } else if (const auto* found = dynamic_cast<const SearchResult*>(&feed)) {
        setContent({found->trackName, found->artistName, found->primaryGenreName, found->collectionName,
                    priceText(*found), found->artworkUrl100});
    }
}

FilmCell::FilmCell() : ArtworkCell({54, 80}, "video") {}

void FilmCell::setObject(const StoreItem& feed) {
    if (const auto* movie = dynamic_cast<const StoreFilm*>(&feed)) {
        // The word stays when there is no price, so a rental without one reads "RENT --:--".
        const QString price = feed.feedType == StoreContentType::topVideoRentals
                                  ? localized("RENT") + ' ' + priceText(movie->im_rentalPrice)
                                  : localized("BUY") + ' ' + priceText(movie->im_price);
        setContent({nameOf(*movie), movie->im_artist, movie->category_label, movie->im_releaseDate_label, price,
                    movie->im_image.value("170")});
    } else if (const auto* found = dynamic_cast<const SearchResult*>(&feed)) {
        // Ten characters are enough for the date in a text such as "2010-03-02T08:00:00Z".
        setContent({found->trackName, found->artistName, found->primaryGenreName, found->releaseDate.left(10),
                    priceText(*found), found->artworkUrl100});
    }
}

MixCell::MixCell()
    : countLabel_(addLabel(this, TextStyle::Caption, ColorRole::Secondary)),
      priceLabel_(addLabel(this, TextStyle::Detail, ColorRole::Accent)) {
    detailLabel()->setLines(2);
    detailLabel()->setElide(Qt::ElideRight);
    detailLabel()->setAlignment(Qt::AlignLeft | Qt::AlignTop);
}

void MixCell::setObject(const StoreItem& feed) {
    const auto* mix = dynamic_cast<const StoreMusic*>(&feed);
    if (!mix) return;
    setText(mix->title);
    // Line breaks and runs of spaces become single spaces, so that the two lines of the label
    // aren't spent on blanks.
    setDetail(mix->summary.simplified());
    countLabel_->setText(songsText(QString::number(mix->im_itemCount)));
    priceLabel_->setText(priceText(mix->im_price, "--.--"));
    layoutContent(content()->rect());
}

// Title from 6 to 26, summary from 27 to 61, last line from 61 to 77: this fits the row height of
// 82, which must grow if these numbers do.
void MixCell::layoutContent(const QRect& content) {
    textLabel()->setGeometry(0, 6, content.width(), 20);
    detailLabel()->setGeometry(0, 27, content.width(), 34);
    placePair(countLabel_, priceLabel_, {0, 61, content.width(), 16});
}
