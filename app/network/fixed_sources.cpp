#include "app/network/fixed_sources.h"

#include "app/library/device/zu_ipod_movie_music_controller.h"
#include "app/library/device/zu_photo_library_controller.h"
#include "app/library/local_view_controller.h"
#include "app/network/web/remote_view_controller.h"

namespace {

template <class Screen>
ViewController* make() {
    return new Screen;
}

}  // namespace

QList<FixedSource> localSources() {
    return {
        {"My Documents", "folder", make<LocalViewController>},
        {"iPod Library", "music", make<ZuiPodMovieMusicController>},
        {"Camera Videos", "camera", make<ZuPhotoLibraryController>},
    };
}

QList<FixedSource> remoteSources() {
    return {
        {"Open URL", "open-url", make<RemoteViewController>},
    };
}
