/*
 * Opens the same film from the library's folder and from the pictures folder, each through its own
 * kind of address, with the whole application running. Both must load and show the file's name as
 * title, but only the library's film may leave a resume record, found by its path, and an entry in
 * the list of recent films, found by its address.
 */
#include <QDir>

#include "app/data/library_files.h"
#include "app/data/resume_records.h"
#include "app/player/playback_view_controller.h"
#include "platform/foundation/property_list.h"
#include "platform/media/library/media_address.h"
#include "tests/support/running_app.h"
#include "tests/support/touch.h"

namespace {

TEST(DeviceItemsTest, PlayFromTheirFilesAndOnlyTheLibrarysAreRemembered) {
    for (const bool fromCamera : {false, true}) {
        const MediaFile file{fromCamera ? MediaFolder::pictures : MediaFolder::movies, "A film.mkv"};
        const QString path = pathOf(file.folder) + '/' + file.place;
        ASSERT_TRUE(QDir().mkpath(pathOf(file.folder)) && QFile::copy(VESMIRA_MEDIA "/film.mkv", path));
        const QString address =
            fromCamera ? MediaAddress::ofCameraVideo(file) : MediaAddress::ofLibraryItem(file, true);
        PlaybackViewController::play({{address}});
        PlaybackViewController* player = RunningApp::delegate->playbackScreen();
        player->session().setPaused(true);
        ASSERT_TRUE(touch::waitFor([&] { return player->session().length() > 0; }, 60'000));
        EXPECT_EQ(player->session().title(), "A film.mkv");
        player->closeScreen();
        touch::settle();

        EXPECT_EQ(ResumeRecords::find(path).has_value(), !fromCamera);
        const QVariantMap recent{{"RecentPlayedName", address}, {"RecentPlayedUrl", address}};
        const auto isListed = [&] {
            return PropertyList::at(LibraryFiles::recentlyPlayedFile()).list().contains(recent);
        };
        // The library's entry may be written a little later, so it is awaited. For the camera's
        // film one look is enough, as waiting would use up the whole timeout.
        EXPECT_EQ(fromCamera ? isListed() : touch::waitFor(isListed), !fromCamera);
    }
}

}  // namespace
