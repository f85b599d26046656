/*
 * Maps the names of top-level genres to the store's numbers. A number serves twice:
 * store_address::ofGenres() asks with it, and StoreAnswerParser::parseGenres() finds the entry in
 * the answer by it.
 */
#include "app/store/feeds/store_genres.h"

namespace {

constexpr struct {
    const char* name;
    const char* id;
} genreNumbers[] = {
    {"Podcasts", "26"},         {"Music Videos", "31"}, {"TV Shows", "32"},
    {"Movies", "33"},           {"Music", "34"},        {"iPod Games", "35"},
    {"App Store", "36"},        {"Tones", "37"},        {"Books", "38"},
    {"Mac App Store", "39"},    {"Textbooks", "40"},    {"iTunes U", "40000000"},
    {"Audiobooks", "50000024"},
};

}  // namespace

QString StoreGenres::numberOfGenre(const QString& name) {
    for (const auto& genre : genreNumbers) {
        if (name == genre.name) return genre.id;
    }
    return {};
}

// A name other than "Movies", even an unknown one, gets the song chart.
StoreContentType StoreGenres::contentOfGenre(const QString& name) {
    return name == "Movies" ? StoreContentType::topMovies : StoreContentType::topSongs;
}
