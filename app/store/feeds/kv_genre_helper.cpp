/*
 * Maps the store's English genre names to their IDs and to the kind of chart to show for them.
 */
#include "app/store/feeds/kv_genre_helper.h"

namespace {

constexpr struct {
    const char* name;
    const char* id;
} KVGenreMap[] = {
    {"Podcasts", "26"},         {"Music Videos", "31"}, {"TV Shows", "32"},
    {"Movies", "33"},           {"Music", "34"},        {"iPod Games", "35"},
    {"App Store", "36"},        {"Tones", "37"},        {"Books", "38"},
    {"Mac App Store", "39"},    {"Textbooks", "40"},    {"iTunes U", "40000000"},
    {"Audiobooks", "50000024"},
};

}  // namespace

// Compares exactly, so a localized name finds nothing and gives an empty text.
QString KVGenreHelper::getGenreIDFromName(const QString& name) {
    for (const auto& genre : KVGenreMap) {
        if (name == genre.name) return genre.id;
    }
    return {};
}

// Whatever isn't exactly "Movies", even an unknown or empty name, counts as songs.
StoreContentType KVGenreHelper::getContentTypeFromGenre(const QString& name) {
    return name == "Movies" ? StoreContentType::topMovies : StoreContentType::topSongs;
}
