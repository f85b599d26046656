#include "platform/foundation/disk_names.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>
#include <filesystem>
#include <fstream>

#include "platform/foundation/paths.h"
#include "platform/foundation/text_encoding.h"

TEST(DiskNames, EveryFileIsFoundByItsOwnText) {
    const QTemporaryDir temporary;
    const auto old = [](const char* name) { return *TextEncodings::encode(name, "windows-1251"); };
    const QByteArray folder = temporary.path().toUtf8() + '/' + old("Старое советское кино");
    std::filesystem::create_directory(folder.toStdString());
    const std::pair<QByteArray, QString> files[] = {
        {old("Ирония судьбы, или с лёгким паром.avi"), "Ирония судьбы, или с лёгким паром.avi"},
        {old("Москва слезам не верит.avi"), "Москва слезам не верит 2.avi"},
        {"Москва слезам не верит.avi", "Москва слезам не верит.avi"},
    };
    for (const auto& [name, text] : files) std::ofstream((folder + '/' + name).toStdString()) << name.toStdString();

    for (const auto& [name, text] : files) {
        const QString path = Paths::fromUrl("file://" + (folder + '/' + name).toPercentEncoding("/"));
        EXPECT_EQ(path.section('/', -1), text);
        EXPECT_EQ(DiskNames::open(path)->readAll(), name);
        EXPECT_TRUE(DiskNames::filesIn(path.section('/', 0, -2)).contains(text));
    }
    EXPECT_FALSE(DiskNames::open(DiskNames::pathAsText(folder) + "/Нет.avi")->isOpen());
    std::filesystem::remove_all(folder.toStdString());
}

TEST(DiskNames, AStickThatIsNotInIsNoMissingFile) {
    using DiskNames::Kind;
    const QTemporaryDir temporary;
    const QString folder = temporary.path();
    std::ofstream((folder + "/film").toStdString()) << "film";
    std::filesystem::create_symlink("/nowhere/stick", (folder + "/stick").toStdString());
    std::filesystem::create_symlink(folder.toStdString(), (folder + "/linked").toStdString());
    const struct {
        const char* name;
        DiskAnswer<Kind> kind;
        DiskAnswer<quint64> size;
    } cases[] = {
        {"/film", Kind::file, 4},
        {"/other", Kind::nothing, 0},
        {"/other/film", Kind::nothing, 0},
        {"/film/film", Kind::nothing, 0},
        {"/linked/film", Kind::file, 4},
        {"/linked/other", Kind::nothing, 0},
        {"/linked/other/film", Kind::nothing, 0},
        {"/stick", DiskAnswer<Kind>::notYet(), DiskAnswer<quint64>::notYet()},
        {"/stick/series/film", DiskAnswer<Kind>::notYet(), DiskAnswer<quint64>::notYet()},
    };
    for (const auto& [name, kind, size] : cases) {
        for (const Kind meanwhile : {Kind::file, Kind::nothing}) {
            EXPECT_EQ(DiskNames::kindOf(folder + name).untilKnown(meanwhile), kind.untilKnown(meanwhile)) << name;
            EXPECT_EQ(DiskNames::exists(folder + name).untilKnown(meanwhile == Kind::file),
                      kind.untilKnown(meanwhile) != Kind::nothing)
                << name;
        }
        EXPECT_EQ(DiskNames::sizeOf(folder + name).untilKnown(99), size.untilKnown(99)) << name;
    }
}
