#include "app/convert/preview.h"

#include <QSet>
#include <cstdio>

#include "app/data/file_settings_record.h"
#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "app/data/ui_state.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/property_list.h"

namespace {

constexpr char lastPreviewKey[] = "LastPreviewKey";

QSet<Preview*>& livingPreviews = *new QSet<Preview*>;

void removeWithRecords(const QString& path) {
    runInBackground([path] {
        if (uiState().value(lastPreviewKey) == path) uiState().remove(lastPreviewKey);
        if (!SettingsStore::isOn("DeletePreviewFile")) return;
        const QString key = FileSettingsRecord::keyOf(path, DiskNames::sizeOf(path).untilKnown(0));
        if (std::remove(DiskNames::pathOnDisk(path).constData()) != 0) return;
        PropertyList::at(FileSettingsRecord::storePath()).remove(key);
        ResumeRecords::remove(path);
        removeFromRecentPlayedList(path);
    });
}

}  // namespace

Preview::Preview(const QString& path, bool holdsAll) : path_(path), holdsAll_(holdsAll) {
    livingPreviews.insert(this);
    uiState().setValue(lastPreviewKey, path);
}

Preview::~Preview() {
    livingPreviews.remove(this);
    removeWithRecords(path_);
}

void Preview::removeLeftover() {
    const QString path = uiState().value(lastPreviewKey).toString();
    if (!path.isEmpty()) removeWithRecords(path);
}

void Preview::followFolders(const std::function<QString(const QString& path)>& now) {
    for (Preview* preview : std::as_const(livingPreviews)) {
        const QString before = preview->path_;
        const qsizetype folderEnd = before.lastIndexOf(u'/');
        preview->path_ = now(before.left(folderEnd)) + before.mid(folderEnd);
        if (uiState().value(lastPreviewKey) == before) uiState().setValue(lastPreviewKey, preview->path_);
    }
}
