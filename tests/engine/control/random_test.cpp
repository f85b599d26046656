// Random options, configuration files, playlists and commands. Nothing that comes from outside may end the player.
// TOVARIN_FUZZ=SECONDS runs it for longer.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>

#include "engine/control/commands.h"
#include "engine/control/engine.h"
#include "engine/control/options.h"
#include "engine/control/play_tree.h"

namespace {

// All random choices of a round are drawn from one generator, so a seed gives the same draws again
// as long as the calls keep their order. One draw more or less shifts all those after it.
class chance {
  public:
    explicit chance(unsigned seed) : random_(seed) {}
    // Gives 0 to limit - 1. A limit of 0 counts as 1 and gives 0, as the remainder would otherwise
    // divide by zero.
    int below(size_t limit) { return int(random_() % std::max<size_t>(limit, 1)); }
    // The result refers into the list, which must outlive it and must not be empty, since index 0
    // is read even then.
    template <class List>
    const auto& one_of(const List& list) {
        return list[size_t(below(std::size(list)))];
    }
    // The text with some of its bytes changed, doubled or gone.
    std::string damaged(std::string text) {
        // Up to three changes, each made to what the one before left; with none the text comes
        // back as it was.
        for (int changes = below(4); changes > 0; changes--) {
            // The place may be the very end of the text, which insert, substr and erase accept,
            // while one byte further they would throw. The length may reach past the end, where
            // substr and erase simply stop. An empty text therefore works too.
            const size_t at = size_t(below(text.size() + 1)), length = size_t(below(20));
            if (const int kind = below(3); kind == 0)
                text.insert(at, 1, char(below(256)));
            else if (kind == 1)
                text.insert(at, text.substr(size_t(below(text.size() + 1)), length));
            else
                text.erase(at, length);
        }
        return text;
    }

  private:
    std::mt19937 random_;
};

// These replace the % of a command or follow the = of an option. -99999999999 does not fit into 32
// bits and 0x7fffffff just does; 16:9, nan and the empty text try readers that expect a plain
// number.
const char* const numbers[] = {"0", "1", "-1", "2.5", "1e9", "-99999999999", "0x7fffffff", "50", "16:9", "nan", ""};
const char* const option_names[] = {"aid",      "vid",     "sid",         "alang",    "slang",  "fps",     "ss",
                                    "cache",    "vf",      "af",          "lavdopts", "speed",  "delay",   "autoq",
                                    "xy",       "aspect",  "x",           "channels", "af-adv", "demuxer", "subcp",
                                    "msglevel", "include", "vc",          "ac",       "flip",   "noidx",   "forceidx",
                                    "ass",      "softvol", "softvol-max", "lavfdopts"};
// Drawn independently of the names, so a value need not suit its option: fps=eng,ger is as likely
// as vf=scale=320:240,flip.
const char* const option_values[] = {"scale=320:240,flip",
                                     "scale=w=64:h=9",
                                     "volume=3,pan=2:1:0:0:1",
                                     "threads=3:er=4",
                                     "lavf",
                                     "+lavf",
                                     "mkv",
                                     "eng,ger",
                                     "force=3",
                                     "probesize=32",
                                     "all=9",
                                     "help",
                                     "expand=400:400,mirror",
                                     "channels=6",
                                     "resample=8000:0:0",
                                     "volnorm"};
// No line has more than one %, since play_round fills in only the first.
const char* const commands[] = {"pause",
                                "pausing_keep seek % 0",
                                "seek % 2",
                                "seek % 1",
                                "switch_audio %",
                                "switch_video %",
                                "sub_select %",
                                "af_add volnorm",
                                "af_del volnorm",
                                "af_add scaletempo",
                                "af_del scaletempo",
                                "stop",
                                "balance % 1",
                                "volume %",
                                "audio_delay % 1",
                                "sub_delay %",
                                "set_property speed %",
                                "sub_step %",
                                "set_property chapter %",
                                "set_property time_pos %",
                                "get_property length",
                                "sub_load /dev/null",
                                "overlay_add % 1 2 3 4",
                                "overlay_remove 1",
                                "frame %"};
// One of these, possibly damaged, is written to a file called list. The fourth refers to list
// itself, 99 times over, so a reader that followed such references without a limit would not come
// to an end.
const char* const playlists[] = {
    "#EXTM3U\nfilm.mkv\n", "[playlist]\nFile1=film.mkv\nFile2=x\n", "[Reference]\nRef1=a\n",
    "<asx><entry><ref href='film.mkv'/></entry><repeat count='99'><entryref href=\"list\"/></repeat></asx>",
    "<smil><switch><video src='a'/><audio src='b'/></switch></smil>"};

// The damage is done to the whole text, so it can hit the name or the = as well as the value.
std::string random_option(chance& chance) {
    const std::string value = chance.below(2) ? chance.one_of(numbers) : chance.one_of(option_values);
    return chance.damaged(std::string(chance.one_of(option_names)) + "=" + value);
}

void play_round(unsigned seed) {
    chance chance(seed);
    // The process number keeps rounds that run at the same time out of each other's directory.
    const std::string home = testing::TempDir() + "/tovarin" + std::to_string(getpid());
    std::filesystem::create_directories(home);
    setenv("TOVARIN_HOME", home.c_str(), 1);
    {
        // The block closes the file, and so writes it out, before the engine starts.
        std::ofstream config(home + "/config");
        for (int lines = chance.below(8); lines > 0; lines--) config << random_option(chance) << '\n';
        std::ofstream(home + "/list") << chance.damaged(chance.one_of(playlists));
    }
    std::vector<std::string> words = {"-quiet", "-idle"}, files;
    for (int options = chance.below(4); options > 0; options--) {
        const std::string option = random_option(chance);
        // The option goes in front of the fixed words: aid=1 becomes -aid and 1. If damage took
        // the =, find gives npos, and npos + 1 wraps round to 0, so both words hold the whole
        // text.
        words.insert(words.begin(), {"-" + option.substr(0, option.find('=')), option.substr(option.find('=') + 1)});
    }
    // With any other result the random options are dropped, so that the round still gets as far as
    // its commands.
    if (parse_command_line(words, files) != command_line_result::play) words = {"-quiet", "-idle"};
    start_engine(words);

    // Besides the playlist there is a directory to load, and the walk through the media adds its
    // subdirectories along with the files.
    std::vector<std::string> places = {home + "/list", home};
    for (const auto& entry : std::filesystem::recursive_directory_iterator(VESMIRA_MEDIA))
        places.push_back(entry.path());
    for (int i = 0; i < 60; i++) {
        std::string line = chance.one_of(commands);
        if (const size_t at = line.find('%'); at != line.npos) line.replace(at, 1, chance.one_of(numbers));
        // Three lines in four go in whole, the rest through damaged. A line that does not parse
        // leaves cmd empty and is not queued.
        auto cmd = mp_input_parse_cmd(chance.below(4) ? line : chance.damaged(line));
        // Rounds 0, 12, 24, 36 and 48 load something instead, two times in three as a file, so the
        // other commands have something to act on.
        if (i % 12 == 0) cmd = mp_input_make_cmd(chance.below(3) ? "loadfile" : "loadlist", {chance.one_of(places)});
        // A quit would end the engine by rights and leave the remaining commands without effect.
        if (cmd && cmd->id != MP_CMD_QUIT) mp_input_queue_cmd(*cmd);
        // Pauses of up to 30 ms let the commands arrive at different moments of loading and
        // playing. The engine's timing is not part of the seed, so a repeated round may still run
        // differently.
        usleep(unsigned(chance.below(30'000)));
    }
    // The directory is removed only after the engine has been told to stop, as it may still be
    // reading there.
    const bool ended = stop_engine(20'000);
    std::filesystem::remove_all(home);
    EXPECT_TRUE(ended);
}

}  // namespace

// One round, in a process of its own.
TEST(RandomInput, DISABLED_Round) {
    const char* seed = std::getenv("TOVARIN_SEED");
    play_round(seed ? unsigned(std::atoi(seed)) : 1);
}

TEST(RandomInput, NeverEndsThePlayer) {
    const char* longer = std::getenv("TOVARIN_FUZZ");
    // Without TOVARIN_FUZZ the end is now, and the loop makes just its three rounds, with seeds 1,
    // 2 and 3. With it, the seeds start from the clock and go on until the time is up, but for no
    // fewer than three rounds.
    const time_t end = time(nullptr) + (longer ? std::atoi(longer) : 0);
    const unsigned first = longer ? unsigned(time(nullptr)) : 1;
    for (unsigned seed = first; seed < first + 3 || time(nullptr) < end; seed++) {
        // A crash ends only the child. Running the program anew also gives each round fresh global
        // state, and the seed set in the child does not reach this process.
        const pid_t child = fork();
        if (!child) {
            setenv("TOVARIN_SEED", std::to_string(seed).c_str(), 1);
            execl("/proc/self/exe", "round", "--gtest_filter=*Round", "--gtest_also_run_disabled_tests", nullptr);
            // Reached only if execl fails. The nonzero status makes the round count as failed, and
            // _exit leaves out the exit handlers and buffers copied from the parent.
            _exit(4);
        }
        int status = 0;
        waitpid(child, &status, 0);
        // A signal fails the first half, a failed check in the round the second. The loop stops at
        // the first bad seed, and the message holds what is needed to run it again.
        ASSERT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0)
            << "TOVARIN_SEED=" << seed << " --gtest_filter=*Round --gtest_also_run_disabled_tests";
    }
}
