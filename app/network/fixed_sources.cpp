/*
 * Lists the built-in sources as rows of title, icon and factory, so that a row can create its
 * screen without its user knowing the class.
 */
#include "app/network/fixed_sources.h"

#include "app/library/device/camera_videos_view_controller.h"
#include "app/library/device/device_library_view_controller.h"
#include "app/library/library_folder_view_controller.h"
#include "app/network/web/open_address_view_controller.h"

namespace {

// Each instance has the same plain signature, so its address fits FixedSource::make.
template <class Screen>
ViewController* make() {
    return new Screen;
}

}  // namespace

QList<FixedSource> localSources() {
    return {
        {"My Documents", "folder", make<LibraryFolderViewController>},
        {"iPod Library", "music", make<DeviceLibraryViewController>},
        {"Camera Videos", "camera", make<CameraVideosViewController>},
    };
}

QList<FixedSource> remoteSources() {
    return {
        {"Open URL", "open-url", make<OpenAddressViewController>},
    };
}
