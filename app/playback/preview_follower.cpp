#include "app/playback/preview_follower.h"

#include <cstdio>

#include "app/convert/background_conversion.h"
#include "app/data/file_settings_record.h"
#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "app/playback/play_session.h"
#include "app/playback/ways/play_item.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/property_list.h"

namespace {

void deletePreview(const QString& path) {
    const QString key = FileSettingsRecord::keyOf(path, DiskNames::sizeOf(path));
    if (std::remove(DiskNames::pathOnDisk(path).constData()) != 0) return;
    PropertyList::at(FileSettingsRecord::storePath()).remove(key);
    ResumeRecords::remove(path);
    removeFromRecentPlayedList(path);
}

}  // namespace

PreviewFollower::PreviewFollower(PlaySession& session) : QObject(&session), session_(session) {
    connect(&session, &PlaySession::loaded, this, &PreviewFollower::itemLoaded);
    connect(&BackgroundConversion::shared(), &BackgroundConversion::completed, this,
            &PreviewFollower::continueFromPreview);
}

void PreviewFollower::itemLoaded() {
    if (!session_.isPreviewMode() || std::exchange(converted_, session_.url()) == session_.url()) return;
    BackgroundConversion::shared().startConversion(session_.item().convertedFrom, session_.url());
}

void PreviewFollower::continueFromPreview(const QString& wholeFile) {
    const QString preview = session_.url();
    if (session_.isClosed() || !session_.isPreviewMode() || BackgroundConversion::wholeFileOf(preview) != wholeFile)
        return;
    const bool paused = session_.isPaused();
    session_.play({.playlist = {wholeFile}, .start = session_.position(), .conversionKind = ConversionKind::wholeFile});
    session_.setPaused(paused);
    if (SettingsStore::isOn("DeletePreviewFile")) deletePreview(preview);
}
