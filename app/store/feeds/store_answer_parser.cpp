/*
 * Reads album feeds through readRssItems() and everything else as JSON, and picks a parser struct
 * by the content type. recordsOf() runs that parser over the entries, then marks each record with
 * its type and completes its link. Missing or misshapen JSON gives undefined values, and these
 * become empty texts or zeros, so the parsers do without checks of their own. Links are made for
 * the country in use while parsing; a later change of country leaves them as they are.
 */
#include "app/store/feeds/store_answer_parser.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLocale>
#include <QRegularExpression>

#include "app/store/feeds/rss_reader.h"
#include "app/store/feeds/store_genres.h"

namespace {

// Identifiers and prices come as texts or as numbers.
QString text(const QJsonValue& value) {
    // The format 'f' keeps identifiers free of exponents: 1234567 gives "1234567" and 9.99 gives
    // "9.99". Values of other kinds, such as null, give an empty text.
    return value.isDouble() ? QString::number(value.toDouble(), 'f', QLocale::FloatingPointShortest) : value.toString();
}

QString label(const QJsonValue& value) {
    return text(value["label"]);
}

QString attribute(const QJsonValue& value, const char* name) {
    return text(value["attributes"][name]);
}

// Cuts off the fraction without rounding: "9.99" gives 9. An empty or unreadable text gives 0.
int wholeNumber(const QString& number) {
    return number.section('.', 0, 0).toInt();
}

// The store leaves out the brackets around a list of one.
QJsonArray listOf(const QJsonValue& value) {
    return value.isObject() ? QJsonArray{value} : value.toArray();
}

// The keys are texts and sort as such, "170" before "60". Of two pictures with the same height the
// later stays.
PicturesByHeight picturesOf(const QJsonValue& entry) {
    PicturesByHeight pictures;
    for (const QJsonValue picture : listOf(entry["im:image"])) pictures[attribute(picture, "height")] = label(picture);
    return pictures;
}

void readChartEntry(ChartItem& record, const QJsonValue& entry) {
    record.im_name = label(entry["im:name"]);
    record.title = label(entry["title"]);
    record.im_artist = label(entry["im:artist"]);
    record.im_price = label(entry["im:price"]);
    record.category_id = attribute(entry["category"], "im:id");
    // listOf() lets this work for a lone link as well as for several; without any, at(0) is
    // undefined and the address empty.
    record.link_href = attribute(listOf(entry["link"]).at(0), "href");
    record.id_link = label(entry["id"]);
}

struct MusicParser {
    static StoreMusic getFeedFromItem(const QJsonValue& entry, StoreContentType type) {
        StoreMusic music;
        readChartEntry(music, entry);
        music.im_collection = label(entry["im:collection"]["im:name"]);
        music.im_price_amount = wholeNumber(attribute(entry["im:price"], "amount"));
        music.im_price_currency = attribute(entry["im:price"], "currency");
        // The second link is the preview. A lone link without brackets has no index 1, and then
        // this stays empty.
        music.preview_href = attribute(entry["link"][1], "href");
        music.im_id = attribute(entry["id"], "im:id");
        music.im_artist_href = attribute(entry["im:artist"], "href");
        music.category = attribute(entry["category"], "term");
        music.category_link = attribute(entry["category"], "scheme");
        if (type != StoreContentType::topSongs) music.im_itemCount = wholeNumber(label(entry["im:itemCount"]));
        // An iMix gets its name as the title, over the one from readChartEntry(), and its pictures
        // and release date stay empty.
        if (type == StoreContentType::topIMixes) {
            music.title = music.im_name;
            music.summary = label(entry["summary"]);
            music.averageUserRating = label(entry["im:averageUserRating"]);
        } else {
            music.im_image = picturesOf(entry);
            music.releaseDate_Label = attribute(entry["im:releaseDate"], "label");
        }
        return music;
    }
};

struct FilmParser {
    static StoreFilm getFeedFromItem(const QJsonValue& entry, StoreContentType) {
        StoreFilm movie;
        readChartEntry(movie, entry);
        movie.im_image = picturesOf(entry);
        movie.summary = label(entry["summary"]);
        movie.im_rentalPrice = label(entry["im:rentalPrice"]);
        movie.link_preview = attribute(entry["link"][1], "href");
        movie.link_preview_duration = wholeNumber(label(entry["link"][1]["im:duration"]));
        movie.category_label = attribute(entry["category"], "label");
        movie.im_releaseDate_label = attribute(entry["im:releaseDate"], "label");
        return movie;
    }
};

// Ties each key of a search result to the text field that takes it. A new text field needs its
// member in SearchResult and a row here; trackPrice is a number and so is read apart.
constexpr std::pair<const char*, QString SearchResult::*> searchFields[] = {
    {"kind", &SearchResult::kind},
    {"artistId", &SearchResult::artistId},
    {"collectionId", &SearchResult::collectionId},
    {"artistName", &SearchResult::artistName},
    {"trackName", &SearchResult::trackName},
    {"collectionName", &SearchResult::collectionName},
    {"trackViewUrl", &SearchResult::trackViewUrl},
    {"artistViewUrl", &SearchResult::artistViewUrl},
    {"collectionViewUrl", &SearchResult::collectionViewUrl},
    {"previewUrl", &SearchResult::previewUrl},
    {"artworkUrl60", &SearchResult::artworkUrl60},
    {"artworkUrl100", &SearchResult::artworkUrl100},
    {"collectionPrice", &SearchResult::collectionPrice},
    {"releaseDate", &SearchResult::releaseDate},
    {"trackCount", &SearchResult::trackCount},
    {"country", &SearchResult::country},
    {"currency", &SearchResult::currency},
    {"primaryGenreName", &SearchResult::primaryGenreName},
    {"longDescription", &SearchResult::longDescription},
};

struct SearchParser {
    static SearchResult getFeedFromItem(const QJsonValue& result, StoreContentType) {
        SearchResult found;
        for (const auto& [key, field] : searchFields) found.*field = text(result[key]);
        // Going through text() accepts both 9.99 and "9.99"; a missing price gives 0.
        found.trackPrice = text(result["trackPrice"]).toDouble();
        return found;
    }
};

// The number stands only in the album's description, which is HTML; of two such numbers neither can be trusted.
QString songCountIn(const QString& description) {
    auto matches =
        QRegularExpression("\t([0-9]+)</font>", QRegularExpression::CaseInsensitiveOption).globalMatch(description);
    // A tab, 12 and the closing font tag give "12". The next hasNext() looks for a second match,
    // which makes the result empty.
    const QString count = matches.hasNext() ? matches.next().captured(1) : QString();
    return matches.hasNext() ? QString() : count;
}

struct AlbumParser {
    static FeedAlbum getFeedFromItem(const RssItem& item, StoreContentType) {
        FeedAlbum album;
        for (const RssElement& element : item) {
            const QString content = element.text.trimmed();
            if (element.name == "category") album.category = content;
            if (element.name == "itms:album") album.album_name = content;
            if (element.name == "itms:albumLink") album.album_link = content;
            if (element.name == "itms:albumPrice") album.album_price = content;
            if (element.name == "itms:artist") album.artist = content;
            // Covers may repeat, one for each height; of the other elements the last one counts.
            if (element.name == "itms:coverArt") album.coverImageDic[element.height] = content;
            // The text goes in untrimmed, because the pattern needs the tab before the number.
            if (element.name == "content:encoded") album.album_count = songCountIn(element.text);
        }
        return album;
    }
};

// Parser is a struct with a static getFeedFromItem(). The records keep their concrete type behind
// the StoreItem pointers, and StoreListModel casts back to SearchResult on the strength of that.
template <class Parser, class Entries>
StoreItems recordsOf(const Entries& entries, StoreContentType type) {
    constexpr qsizetype mostRecords = 1000;  // 100 are asked for; a wild answer mustn't fill the memory
    StoreItems feeds;
    for (qsizetype index = 0; index < std::min(entries.size(), mostRecords); ++index) {
        auto record = Parser::getFeedFromItem(entries.at(index), type);
        record.feedType = type;
        // Must follow the parser, since it takes the link from the filled fields.
        record.completeLinks();
        feeds.append(std::make_shared<decltype(record)>(std::move(record)));
    }
    return feeds;
}

}  // namespace

std::optional<StoreItems> StoreAnswerParser::parse(const QByteArray& answer, StoreContentType type) {
    if (isAlbumFeed(type)) {
        const auto items = readRssItems(answer);
        if (!items) return std::nullopt;
        return items->size() > 1 ? recordsOf<AlbumParser>(*items, type) : StoreItems();  // one item is no list
    }
    const QJsonDocument root = QJsonDocument::fromJson(answer);
    if (root.isNull()) return std::nullopt;
    if (isSearch(type)) return recordsOf<SearchParser>(root["results"].toArray(), type);
    const QJsonArray entries = listOf(root["feed"]["entry"]);
    return isMovieChart(type) ? recordsOf<FilmParser>(entries, type) : recordsOf<MusicParser>(entries, type);
}

// The answer is an object keyed by the top genre's number, so "Music" is looked up under "34". The
// sub-genres in it are keyed by their own numbers, which become genreID.
std::optional<QList<StoreGenre>> StoreAnswerParser::parseGenres(const QByteArray& answer, const QString& superGenre) {
    const QJsonDocument root = QJsonDocument::fromJson(answer);
    if (root.isNull()) return std::nullopt;
    const QJsonObject subGenres = root[StoreGenres::numberOfGenre(superGenre)]["subgenres"].toObject();
    // Anchored, so that the whole key must be digits: "21" passes, "21/x" doesn't.
    const QRegularExpression digits(QRegularExpression::anchoredPattern("[0-9]+"));
    QList<StoreGenre> genres;
    for (const QString& id : subGenres.keys()) {
        if (!digits.match(id).hasMatch()) continue;  // it goes into the path of the next request
        const QJsonValue genre = subGenres[id];
        genres.append(
            {id, text(genre["name"]), text(genre["rssUrls"]["topSongs"]), text(genre["rssUrls"]["topAlbums"])});
    }
    // The keys come sorted as texts, and a stable sort leaves genres of equal name in that order.
    std::ranges::stable_sort(genres, [](const StoreGenre& a, const StoreGenre& b) {
        return a.genreName.compare(b.genreName, Qt::CaseInsensitive) < 0;
    });
    return genres;
}
