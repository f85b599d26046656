// What the ways that use the system player have in common.
#pragma once

#include <memory>

#include "platform/media/movie_player.h"

class QString;
struct PlayItem;
struct shown_picture;

// Stops it at once; its own signal may have brought us here.
struct MoviePlayerCloser {
    void operator()(MoviePlayer* player) const {
        player->stop();
        player->deleteLater();
    }
};
using OwnedMoviePlayer = std::unique_ptr<MoviePlayer, MoviePlayerCloser>;

std::shared_ptr<const shown_picture> shownPicture(const MoviePicture& picture);

// Whether its pictures are to be decoded or turned in a way that only the engine knows, or are drawn on by subtitles.
bool needsEnginePictures(const PlayItem& item);
// Is this subtitle track of a file made of pictures? Those only appear where the engine draws them on the film's. It
// reads the file's headers.
bool isDrawnSubtitle(const QString& path, int number);
// Whether it is a file for the system player, and nothing is asked of it that only the engine does.
bool systemPlayerTakes(const PlayItem& item);
