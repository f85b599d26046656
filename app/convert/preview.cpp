#include "app/convert/preview.h"

#include <cstdio>

#include "app/data/file_settings_record.h"
#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/property_list.h"

Preview::~Preview() {
    runInBackground([path = path_] {
        if (!SettingsStore::isOn("DeletePreviewFile")) return;
        const QString key = FileSettingsRecord::keyOf(path, DiskNames::sizeOf(path));
        if (std::remove(DiskNames::pathOnDisk(path).constData()) != 0) return;
        PropertyList::at(FileSettingsRecord::storePath()).remove(key);
        ResumeRecords::remove(path);
        removeFromRecentPlayedList(path);
    });
}
