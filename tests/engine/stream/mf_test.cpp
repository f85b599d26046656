#include "engine/stream/mf.h"

#include <gtest/gtest.h>

#include <fstream>

#include "tests/engine/stream/support.h"

namespace {

TEST(Mf, FindsTheFilesOfASequence) {
    const temporary_file first({1}, "a00.png");
    const std::string folder = first.folder() + "/";
    for (const char* name : {"a01.png", "a03.png", "a09.png", "b%x.png"}) std::ofstream(folder + name) << name;
    std::filesystem::create_directory(folder + "a99");
    std::ofstream(folder + "list") << folder + "a03.png  \n" << folder << "nothing\n" << folder + "a01.png";

    const std::pair<std::string, std::string> cases[] = {
        {"@" + folder + "list", "a03.png a01.png"},
        {folder + "a01.png," + folder + "nothing", "a01.png"},
        {folder + "a%02d.png", "a00.png a01.png a03.png"},  // the fifth gap ends the search
        {folder + "a", "a00.png a01.png a03.png a09.png"},  // folders don't count
        {folder + "b%x", "b%x.png"},                        // no number, so a name like any other
        {folder + "%n%n%s", "none"},
        {"@" + folder + "nothing", "none"},
    };
    for (const auto& [text, expected] : cases) {
        const auto mf = open_mf(text);
        std::string found;
        for (const auto& name : mf ? mf->names : std::vector<std::string>{folder + "none"}) {
            found += (found.empty() ? "" : " ") + name.substr(folder.size());
        }
        EXPECT_EQ(found, expected) << text;
    }
}

}  // namespace
