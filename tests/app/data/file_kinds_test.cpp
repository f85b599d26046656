#include "app/data/file_kinds.h"

#include <gtest/gtest.h>

namespace {

TEST(FileKindsTest, TellsFilesByTheirNames) {
    const struct {
        const char* name;
        // film, music, text, picture, archive, system player, its films, convertible, plays with its folder
        const char* kinds;
    } cases[] = {
        {"A.MKV", "f......cl"},           {"a.mp4", "f....sq.l"},  {"http://host/a.mp4?session=1", "f....sq.l"},
        {"a.flac", ".m......l"},          {"a.aif", ".m...s..l"},  {"ipod-library://item/item.mp3?id=123", ".m...s..l"},
        {"a.srt", "..t......"},           {"a.jpeg", "...p....."}, {"a.7z", "....a...."},
        {"film.mp4/readme", "........l"}, {"mkv", "........l"},    {"a.NFO", "........."},
        {"a.pdf", "........."},           {"a.m3u", "........."},  {"IMG_1.AAE", "........."},
        {"a.ts.meta", "........."},       {"info", "........."},   {"a.accurip", "........."},
    };
    for (const auto& [name, kinds] : cases) {
        const std::string found{FileKinds::isFilmName(name) ? 'f' : '.',
                                FileKinds::isMusicName(name) ? 'm' : '.',
                                FileKinds::isSubtitleName(name) ? 't' : '.',
                                FileKinds::isPictureName(name) ? 'p' : '.',
                                FileKinds::isArchiveName(name) ? 'a' : '.',
                                FileKinds::isForSystemPlayer(name) ? 's' : '.',
                                FileKinds::isFilmForSystemPlayer(name) ? 'q' : '.',
                                FileKinds::canBeConverted(name) ? 'c' : '.',
                                FileKinds::playsWithItsFolder(name) ? 'l' : '.'};
        EXPECT_EQ(found, kinds) << name;
    }
    EXPECT_TRUE(FileKinds::isDeviceLibraryAddress("ipod-library://item/item.mp3?id=123"));
    EXPECT_FALSE(FileKinds::isDeviceLibraryAddress("/item.mp3"));
}

}  // namespace
