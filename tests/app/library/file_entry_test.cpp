#include "app/library/file_entry.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include "app/data/passcodes.h"
#include "app/library/file_list_view_controller.h"

namespace {

// Folders end in "/".
std::string names(const QList<FileEntry>& files) {
    QStringList names;
    for (const FileEntry& file : files) names.append(file.name + (file.isFolder ? "/" : ""));
    return names.join(' ').toStdString();
}

TEST(FileEntryTest, Order) {
    const QList<FileEntry> files{
        {"/x10.avi", "x10.avi", 5, false, 3}, {"/b", "b", 0, true, 1},          {"/X9.mkv", "X9.mkv", 7, false, 2},
        {"/a.zip", "a.zip", 0, true, 5},      {"/c.avi", "c.avi", 1, false, 4},
    };
    const struct {
        SortColumn column;
        const char *up, *down;
    } cases[] = {
        {SortColumn::Name, "a.zip/ b/ c.avi X9.mkv x10.avi", "b/ a.zip/ x10.avi X9.mkv c.avi"},
        {SortColumn::Date, "b/ X9.mkv x10.avi c.avi a.zip/", "a.zip/ c.avi x10.avi X9.mkv b/"},
        {SortColumn::Size, "c.avi x10.avi X9.mkv a.zip/ b/", "X9.mkv x10.avi c.avi a.zip/ b/"},
        {SortColumn::Kind, "a.zip/ b/ c.avi x10.avi X9.mkv", "X9.mkv x10.avi c.avi b/ a.zip/"},
    };
    for (const auto& [column, up, down] : cases) {
        QList<FileEntry> sorted = files;
        sortFiles(sorted, column, true);
        EXPECT_EQ(names(sorted), up) << int(column);
        sortFiles(sorted, column, false);
        EXPECT_EQ(names(sorted), down) << int(column);
    }
}

TEST(FileEntryTest, ReadAndSearch) {
    const QTemporaryDir folder;
    const auto path = [&](const char* name) { return folder.filePath(name); };
    for (const char* name : {".hidden", "Locked/Sub", "Locked2", "Mp4Files/deep/.mp4cache"}) QDir().mkpath(path(name));
    for (const char* name : {"a.plist", "a.mp4.part-Frag1", "b.PLIST", "Locked/clip.avi", "Locked/Sub/clip2.avi",
                             "Locked2/clip.avi", "Mp4Files/deep/Clip.MP4", "Mp4Files/deep/.mp4cache/clip.avi"}) {
        QFile file(path(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    }
    QFile::link(folder.path(), path("Mp4Files/circle"));
    for (const char* name : {"Stick", "Film.avi"}) QFile::link("/nowhere", path(name));

    const auto sorted = [](QList<FileEntry> files) {
        sortFiles(files, SortColumn::Name, true);
        return names(files);
    };
    EXPECT_EQ(sorted(readFolder(folder.path())), "Locked/ Locked2/ Mp4Files/ Stick/ b.PLIST Film.avi");
    for (const FileEntry& entry : readFolder(folder.path())) {
        EXPECT_EQ(entry.isKnown, entry.name != "Stick" && entry.name != "Film.avi") << qPrintable(entry.name);
        EXPECT_TRUE(entry.isKnown || entry.size == 0) << "a link's own size is none";
    }
    EXPECT_TRUE(readFolder("/nowhere").isEmpty());

    Passcodes::set(PasscodeOf::folders, "1234");
    Passcodes::setLocked(path("Locked"), true);
    const auto search = [&](const char* text) { return sorted(searchFolder(folder.path(), text)); };
    EXPECT_EQ(search("clip"), "clip.avi Clip.MP4");
    EXPECT_EQ(search("locked"), "Locked/ Locked2/") << "the list's own rows are never left out";
    EXPECT_EQ(search("mp4"), "Mp4Files/ Clip.MP4");
    EXPECT_EQ(search("clip 4"), "");
    QDir().mkpath(path("The.Long_Goodnight-1973"));
    for (const char* text : {"long goodnight", "good 19", "long.good/19"})
        EXPECT_EQ(search(text), "The.Long_Goodnight-1973/") << text;
    EXPECT_EQ(search("long 1974"), "");
    QDir().mkpath(path("Cafe\u0301"));  // as some systems write it
    QDir().mkpath(path("Caf\u00e9s"));
    for (const char* text : {"CAF\u00c9", "cafe"}) EXPECT_EQ(search(text), "Cafe\u0301/ Caf\u00e9s/") << text;
    QDir().mkpath(path("Bj\u00f6rk"));
    for (const char* text : {"BJ\u00d6RK", "bjork"}) EXPECT_EQ(search(text), "Bj\u00f6rk/") << text;
    const std::pair<const char*, const char*> typed[] = {{"أحمد", "احمد"}, {"مدرسة", "مدرسه"},  {"كلي", "کلی"},
                                                         {"फ़िल्म", "फिल्म"}, {"ＮＨＫ", "nhk"},   {"صفحه ۱۲", "12"},
                                                         {"Łódź", "lodz"}, {"L’Œil", "l'oeil"}, {"Let´s", "let's"}};
    for (const auto& [name, text] : typed) {
        QDir().mkpath(path(name));
        EXPECT_EQ(search(text), std::string(name) + "/") << text;
    }
    Passcodes::set(PasscodeOf::folders, {});
}

TEST(FileEntryTest, SearchBehindLinks) {
    const QTemporaryDir library, stick;
    for (const char* name : {"Series/One.avi", "Locked/Secret One.avi"}) {
        for (const QTemporaryDir* folder : {&library, &stick}) {
            QDir().mkpath(QFileInfo(folder->filePath(name)).path());
            QFile file(folder->filePath(name));
            ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        }
    }
    QFile::link(stick.path(), library.filePath("Stick"));
    QFile::link(stick.filePath("Series"), library.filePath("Again"));
    QFile::link(library.filePath("Series"), library.filePath("Favourites"));
    QFile::link(library.path(), stick.filePath("Series/Up"));
    QFile::link(stick.path(), stick.filePath("Series/Circle"));
    Passcodes::set(PasscodeOf::folders, "1234");
    for (const char* name : {"Locked", "Stick/Locked"}) Passcodes::setLocked(library.filePath(name), true);

    const QStringList found = pathsOf(searchFolder(library.path(), "one"));
    EXPECT_EQ(found.size(), 2) << qPrintable(found.join('\n')) << "\neach film once, and nothing that is locked";
    EXPECT_TRUE(found.contains(library.filePath("Series/One.avi"))) << "not by way of a link to it";
    EXPECT_TRUE(searchFolder(library.path(), "secret").isEmpty());
    Passcodes::set(PasscodeOf::folders, {});
}

TEST(FileEntryTest, HowFarAFilmHasBeenSeen) {
    EXPECT_EQ(resumeText(3725, 7322), "01:02:05 / 02:02:02");
    EXPECT_EQ(resumeText(59, 0), "00:00:59 / --:--:--");
}

}  // namespace
