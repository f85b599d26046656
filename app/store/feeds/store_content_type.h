#pragma once

// Names one list of the store.
enum class StoreContentType {
    musicSearch = 0x101,
    topSongs = 0x111,
    topAlbums = 0x121,
    topIMixes = 0x141,
    movieSearch = 0x201,
    topMovies = 0x211,
    topVideoRentals = 0x212,
    newReleases = 0x921,
    justAdded = 0x922,
    featuredAlbums = 0x924,
};

// These come as XML, all others as JSON.
inline bool isAlbumFeed(StoreContentType type) {
    return int(type) & 0x800;
}

inline bool isSearch(StoreContentType type) {
    return type == StoreContentType::musicSearch || type == StoreContentType::movieSearch;
}

inline bool isMovieChart(StoreContentType type) {
    return type == StoreContentType::topMovies || type == StoreContentType::topVideoRentals;
}
