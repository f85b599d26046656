#include "app/data/library_paths.h"

#include <gtest/gtest.h>

#include <QDir>

#include "app/data/library_files.h"

namespace {

TEST(LibraryPathsTest, AnyNameBecomesOneThatAFileCanHave) {
    const std::pair<QString, QString> cases[] = {
        {"Ёж \"1\" <50%>.mkv", "Ёж \"1\" <50%>.mkv"},
        {"../../.Settings.plist", "Settings.plist"},
        {"C:\\Users\\me\\film.avi", "film.avi"},
        {"/share/Series/", "Series"},
        {QString("\n.") + QChar(0) + ".a\r\x7f\u0085b", "ab"},
        {"", "download"},
        {"a/..", "download"},
        {". \t", "download"},
        {QString(200, u'ж') + ".mkv", QString(121, u'ж') + ".mkv"},
        {QString("🎬").repeated(200), QString("🎬").repeated(61)},
    };
    for (const auto& [name, safe] : cases) EXPECT_EQ(LibraryPaths::safeName(name).toStdString(), safe.toStdString());
}

TEST(LibraryPathsTest, NothingHiddenAndNothingOutside) {
    const QString root = LibraryFiles::libraryFolder();
    for (const char* folder : {"/a/b", "/.hidden", "2"}) ASSERT_TRUE(QDir().mkpath(root + folder));
    const std::pair<const char*, const char*> links[] = {
        {"/a/b", "/inside"},    {"2", "/outside"},       {"/a", "2/back"},
        {"/.hidden", "/shown"}, {"2/none", "/dangling"}, {"/circle", "/circle"},
    };
    for (const auto& [target, link] : links) ASSERT_TRUE(QFile::link(root + target, root + link));

    const char* const refused = nullptr;
    const struct {
        const char* folder;
        QString relative;
        const char* path;
    } cases[] = {
        {"", "/", ""},
        {"/a/", "/b//new/film..avi", "/a/b/new/film..avi"},
        {"", "inside/film.avi", "/inside/film.avi"},
        {"", "Info.plist", "/Info.plist"},  // goes with the folder that a computer sends
        {"", ".Settings.plist", refused},
        {"/a", "b/../../../film.avi", refused},
        {"/a", "film\r\n.avi", refused},
        {"/a", QString("film") + QChar(0) + ".avi", refused},
        {"/.hidden", "film.avi", refused},
        {"/..", "film.avi", refused},
        {"2", "film.avi", refused},
        {"/outside", "film.avi", refused},
        {"", "outside/back", refused},
        {"", "shown/film.avi", refused},
        {"", "dangling", refused},
        {"", "circle", refused},
        {"", QString("é/").repeated(20'000), refused},
    };
    for (const auto& [folder, relative, path] : cases) {
        EXPECT_EQ(LibraryPaths::confine(root + folder, relative).toStdString(), path ? root.toStdString() + path : "")
            << folder << " and " << relative.toStdString();
    }
}

}  // namespace
