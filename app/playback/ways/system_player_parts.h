// What the ways that use the system player have in common.
#pragma once

#include <memory>
#include <utility>

#include "app/playback/ways/playback.h"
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

// The captions inside the pictures. Only an engine that has these pictures can draw them: it takes over when they are
// chosen.
class PictureCaptions {
  public:
    // True for the first picture that has some: now there is a track for them.
    bool appearIn(const MoviePicture& picture) { return picture.hasCaptions && !std::exchange(offered_, true); }
    // True when they are chosen. The way hands over soon, unless something else is chosen before.
    bool choose(Playback& way, TrackKind kind, int id);
    void addTo(PlayerTracks& tracks) const;

  private:
    bool offered_ = false, wanted_ = false;
};

std::shared_ptr<const shown_picture> shownPicture(const MoviePicture& picture);

// The place and the encoding of subtitles are only kept for files that have a record.
void rememberMovie(const PlayItem& item, const MovieInfo& info, bool playsSound);

// Whether it is a file for the system player, and nothing is asked of it that only the engine does.
bool systemPlayerTakes(const PlayItem& item);
