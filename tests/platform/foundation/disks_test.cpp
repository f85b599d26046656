#include "platform/foundation/disks.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>
#include <filesystem>
#include <fstream>

TEST(Disks, OneThatIsAwayGivesNoAnswer) {
    const QTemporaryDir temporary;
    const std::filesystem::path folder = temporary.path().toStdString();
    std::ofstream(folder / "film.mkv") << "film";
    std::filesystem::create_directory(folder / "series");
    const struct {
        const char *name, *target;
        bool answers;
    } cases[] = {
        {"film.mkv", nullptr, true},
        {"linked.mkv", "film.mkv", true},
        {"deleted.mkv", "series/film.mkv", true},
        {"on a stick.mkv", "/nowhere/film.mkv", false},
    };
    for (const auto& [name, target, answers] : cases) {
        if (target) std::filesystem::create_symlink(target, folder / name);
        EXPECT_EQ(Disks::answers(temporary.filePath(name)), answers) << name;
    }
}
