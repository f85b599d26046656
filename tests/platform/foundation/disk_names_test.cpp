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
