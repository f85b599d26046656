// What the ways that use the system player have in common.
#pragma once

#include <memory>

#include "platform/media/movie_player.h"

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

// Whether the user wants its pictures decoded or turned in a way that only the engine knows.
bool needsEnginePictures(const PlayItem& item);
// Whether it is a file for the system player, and nothing is asked of it that only the engine does.
bool systemPlayerTakes(const PlayItem& item);
