#include "app/playback/ways/system_player_parts.h"

#include <QTimer>
#include <algorithm>

#include "app/data/file_kinds.h"
#include "app/data/file_settings_record.h"
#include "app/data/settings_store.h"
#include "app/playback/ways/engine_needs.h"
#include "app/playback/ways/play_item.h"
#include "engine/base/player_bridge.h"
#include "engine/subtitles/captions.h"
#include "platform/foundation/background.h"

static_assert(PlayerTracks::captions == captions_track_id);

bool PictureCaptions::choose(Playback& way, TrackKind kind, int id) {
    wanted_ = kind == TrackKind::subtitles && id == PlayerTracks::captions;
    if (!wanted_) return false;
    QTimer::singleShot(0, &way, [this, &way] {
        if (wanted_) emit way.handsOver(Way::engine);
    });
    return true;
}

void PictureCaptions::addTo(PlayerTracks& tracks) const {
    if (offered_) tracks.addSubTrack(PlayerTracks::captions, "CC");
    if (wanted_) tracks.select(TrackKind::subtitles, PlayerTracks::captions);
}

std::shared_ptr<const shown_picture> shownPicture(const MoviePicture& picture) {
    auto shown = std::make_shared<shown_picture>();
    std::ranges::copy(picture.planes, shown->planes);
    std::ranges::copy(picture.strides, shown->strides);
    shown->bits = picture.bits;
    shown->width = picture.width;
    shown->height = picture.height;
    shown->chroma_x_shift = picture.chromaShiftX;
    shown->chroma_y_shift = picture.chromaShiftY;
    shown->aspect = picture.aspect;
    shown->full_range = picture.fullRange;
    shown->matrix = picture.matrix == MoviePicture::bt709    ? shown_picture::bt709
                    : picture.matrix == MoviePicture::bt2020 ? shown_picture::bt2020
                                                             : shown_picture::bt601;
    shown->curve = picture.curve == MoviePicture::pq    ? shown_picture::pq
                   : picture.curve == MoviePicture::hlg ? shown_picture::hlg
                                                        : shown_picture::ordinary;
    shown->pts = picture.time;
    shown->memory = picture.memory;
    return shown;
}

void rememberMovie(const PlayItem& item, const MovieInfo& info, bool playsSound) {
    const QString key = QString::fromStdString(item.configuration.load.settings_key);
    if (key.isEmpty()) return;
    runInBackground([key, info, playsSound] {
        const auto codecOf = [&](MovieTrack::Kind kind) {
            return info.enabled(kind) ? QString::fromStdString(info.enabled(kind)->codec).toUpper() : "0";
        };
        FileSettingsRecord::remember(key, codecOf(MovieTrack::video), playsSound ? codecOf(MovieTrack::audio) : "",
                                     {info.width, info.height});
    });
}

bool systemPlayerTakes(const PlayItem& item) {
    const bool isConverted = item.conversionKind != ConversionKind::none;
    // Songs have no pictures to decode, and follow each other without a gap here.
    const bool mayTake = isConverted || FileKinds::isMusicName(item.url) || SettingsStore::isOn("HardwareDecoding");
    const bool isWanted = item.inMoviePlayer || (item.local && mayTake);
    return isWanted && (FileKinds::isForSystemPlayer(item.url) || FileKinds::isFurtherSong(item.url)) &&
           engineNeedOf(item) == EngineNeed::none;
}
