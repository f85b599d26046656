#include "app/data/folder_locks.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include "app/data/library_files.h"
#include "app/data/passcodes.h"

// On the disk, one locked folder is a link to another place there.
TEST(FolderLocksTest, KnowWhatLiesOnADiskThatIsAwayAndComesBack) {
    const QTemporaryDir place;
    const QString disk = place.filePath("nas"), root = LibraryFiles::libraryFolder();
    QDir().mkpath(root);
    const std::pair<QString, QString> links[] = {
        {disk, "/NAS"}, {disk + "/Private", "/Short"}, {disk + "/volume", "/Volume"}};
    for (const auto& [target, link] : links) ASSERT_TRUE(QFile::link(target, root + link));
    Passcodes::set(PasscodeOf::folders, "1234");
    for (const char* folder : {"/NAS/Private", "/NAS/Linked"}) Passcodes::setLocked(root + folder, true);

    for (const char* film : {"/NAS/Private/a.mkv", "/Short/a.mkv"})
        EXPECT_TRUE(FolderLocks::guard(root + film)) << film;
    for (const char* film : {"/a.mkv", "/NAS/a.mkv"}) EXPECT_FALSE(FolderLocks::guard(root + film)) << film;

    for (const char* folder : {"/Private", "/volume/linked"}) QDir().mkpath(disk + folder);
    ASSERT_TRUE(QFile::link("volume/linked", disk + "/Linked"));
    EXPECT_TRUE(FolderLocks::guard(root + "/Volume/linked"));
    EXPECT_TRUE(FolderLocks::guard(root + "/Short"));
    EXPECT_FALSE(FolderLocks::guard(root + "/Volume"));
    Passcodes::set(PasscodeOf::folders, {});
}
