#include "app/data/library_files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

namespace {

TEST(LibraryFilesTest, KeysFollowTheLibrary) {
    const QString root = LibraryFiles::libraryFolder();
    EXPECT_TRUE(root.endsWith("/Documents"));
    EXPECT_EQ(LibraryFiles::recordKey(root + "/Series/../Series//One.mkv"), "/Series/One.mkv");
    EXPECT_EQ(LibraryFiles::recordKey("file://" + root + "/A%20b.mkv"), "/A b.mkv");
    EXPECT_EQ(LibraryFiles::recordKey("/media/Documents/a.mkv"), "file:///media/Documents/a.mkv");
    EXPECT_EQ(LibraryFiles::recordKey(root + "2/a.mkv"), "file://" + root + "2/a.mkv");
    EXPECT_EQ(LibraryFiles::recordKey("smb://nas/Documents/a.mkv"), "smb://nas/Documents/a.mkv");

    QTemporaryDir elsewhere;
    const QString link = elsewhere.filePath("link");
    ASSERT_TRUE(QFile::link(root, link));
    QDir(root).mkdir("Series");
    EXPECT_EQ(LibraryFiles::recordKey(link + "/Series"), "/Series");
}

TEST(LibraryFilesTest, TellsSizesAsPeopleReadThem) {
    EXPECT_EQ(LibraryFiles::fileSizeText(1), "1 byte");
    EXPECT_EQ(LibraryFiles::fileSizeText(999), "999 bytes");
    EXPECT_EQ(LibraryFiles::fileSizeText(38'400), "38 KB");
    EXPECT_EQ(LibraryFiles::fileSizeText(812'440'000), "812.4 MB");
    EXPECT_EQ(LibraryFiles::fileSizeText(4'370'000'000), "4.37 GB");
}

}  // namespace
