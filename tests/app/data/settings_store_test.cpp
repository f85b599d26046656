#include "app/data/settings_store.h"

#include <gtest/gtest.h>

#include <QFile>

#include "app/data/library_files.h"
#include "platform/foundation/property_list.h"

namespace {

TEST(SettingsStoreTest, IsMadeAndCompletedAtLaunch) {
    const QString path = LibraryFiles::settingsFile();
    QFile::remove(path);
    EXPECT_EQ(SettingsStore::text("SeekInterval"), "10 SEC") << "a default needs no file";
    SettingsStore::complete();
    PropertyList& file = SettingsStore::file();
    EXPECT_EQ(file.value("SeekInterval"), "10 SEC");
    EXPECT_EQ(file.value("PhotoSlideTime").typeId(), QMetaType::LongLong);
    EXPECT_EQ(file.value("DownloadPath"), "/");
    EXPECT_FALSE(file.contains("AutoDiscover"));
    EXPECT_TRUE(SettingsStore::isOn("AutoDiscover"));

    // An older store keeps what it has, and gets what every store needs.
    file.setMap({{"CacheSizeKey", "50"}, {"FolderPasswordKey", "secret"}});
    SettingsStore::complete();
    EXPECT_EQ(SettingsStore::text("CacheSizeKey"), "50");
    EXPECT_EQ(SettingsStore::text("FolderPasswordKey"), "secret");
    EXPECT_EQ(file.value("SimpleUI"), "0");
    EXPECT_FALSE(file.contains("DownloadPath"));

    QFile damaged(path);
    ASSERT_TRUE(damaged.open(QIODevice::WriteOnly));
    damaged.write("<plist><di");
    damaged.close();
    SettingsStore::complete();
    EXPECT_TRUE(SettingsStore::setOn("SimpleUI", true)) << "settings are kept again";
    EXPECT_TRUE(QFile::exists(path + ".damaged"));
}

}  // namespace
