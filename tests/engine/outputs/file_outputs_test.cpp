// What the outputs write to files, as the ffmpeg program reads it back.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <fstream>

#include "engine/base/pes_writer.h"
#include "engine/control/engine.h"
#include "engine/control/player.h"

namespace {

const std::string film = VESMIRA_MEDIA "/outputs/film.mkv", colours = VESMIRA_MEDIA "/outputs/colours.nut",
                  surround = VESMIRA_MEDIA "/outputs/surround.wav", odd = VESMIRA_MEDIA "/outputs/odd.avi";

std::string contents(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::string by_ffmpeg(const std::string& arguments) {
    EXPECT_EQ(system(("ffmpeg -nostdin -v error -y " + arguments + " result").c_str()), 0) << arguments;
    return contents("result");
}

class FileOutputs : public testing::Test {
  protected:
    void SetUp() override {
        std::filesystem::create_directories(folder_);
        std::filesystem::current_path(folder_);
    }
    void TearDown() override {
        std::filesystem::current_path(testing::TempDir());
        std::filesystem::remove_all(folder_);
    }

    // In a process of its own, since options and counters last as long as that. Why it failed; empty when it played.
    static std::string play(const std::string& options, const std::string& file) {
        std::istringstream words("-quiet " + options);
        std::vector<std::string> arguments{std::istream_iterator<std::string>(words), {}};
        arguments.push_back(file);
        std::ofstream("verdict") << "it never ended";
        if (fork() == 0) {
            file_listener = [](const mp_context_t& player) { std::ofstream("verdict") << player.error.text(); };
            tovarin_main(arguments);
            _exit(0);
        }
        int status = 0;
        wait(&status);
        EXPECT_EQ(status, 0) << options;
        return contents("verdict");
    }

    const std::string folder_ = testing::TempDir() + "outputs-" + std::to_string(getpid());
};

}  // namespace

TEST_F(FileOutputs, HoldThePicturesAndSamplesOfTheFilm) {
    const std::string yuv = " -an -vsync 0 -pix_fmt yuv420p -f rawvideo", rgb = " -pix_fmt rgb24 -f rawvideo",
                      pcm = " -vn -f s16le";
    const struct {
        std::string options, source, read_back, form;
    } cases[] = {
        {"-vo yuv4mpeg:file=a.y4m -ao pcm:file=a.wav", film, "-i a.y4m", yuv},
        {"-vo yuv4mpeg:file=a.y4m -ao pcm:file=a.wav -delay 0.3", film, "-i a.wav", pcm},
        {"-vo yuv4mpeg:file=a.y4m", odd, "-i a.y4m", " -pix_fmt yuvj420p -f rawvideo"},
        {"-vo png:z=1:outdir=shots:prefix=x", colours, "-i shots/x%08d.png", rgb},
        {"-vo tga", colours, "-i %08d.tga", rgb},
        {"-vo pnm:outdir=raw", colours, "-i raw/%08d.ppm", rgb},
        {"-vo pnm:ascii:subdirs=d:maxfiles=5", colours, "-pattern_type glob -i 'd0000000[123]/*.ppm'", rgb},
        {"-vo pnm:pgmyuv -nosound", film, "-i %08d.pgmyuv", yuv},
        {"-ass -vo mpegpes -vc mpegpes -ao mpegpes", film, "-f mpeg -i grab.mpg", yuv},
        {"-vo mpegpes -vc mpegpes -ao mpegpes", film, "-f mpeg -i grab.mpg", pcm},
        {"-ao pcm -channels 6", surround, "-i audiodump.wav", pcm},
        {"-ao pcm:nowaveheader -novideo", film, "-f s16le -ar 48000 -ac 2 -i audiodump.pcm", pcm},
    };
    std::ofstream("grab.mpg") << contents(surround);  // its tail mustn't stay
    for (const auto& [options, source, read_back, form] : cases) {
        ASSERT_EQ(play(options, source), "") << options;
        const std::string wanted = by_ffmpeg("-i " + source + form), written = by_ffmpeg(read_back + form);
        EXPECT_TRUE(written == wanted) << options << ": " << written.size() << " bytes of " << wanted.size();
    }
    EXPECT_LT(contents("grab.mpg").size(), contents(surround).size());
}

TEST_F(FileOutputs, DumpsHoldTheSubtitlesThatAreOn) {
    for (const std::string name : {"first", "second"})
        std::ofstream(name + ".srt") << "1\n00:00:00,100 --> 00:00:00,300\n" << name << "\n";
    ASSERT_EQ(play("-sub first.srt,second.srt -dumpsrtsub", film), "");
    EXPECT_NE(contents("dumpsub.srt").find("first"), std::string::npos);
}

TEST_F(FileOutputs, PicturesAreCodedAsWellAsAskedFor) {
    const auto size_with = [](const std::string& filter) {
        EXPECT_EQ(play("-ass -vo mpegpes -nosound -vf " + filter, colours), "");
        return contents("grab.mpg").size();
    };
    EXPECT_GT(size_with("lavc=2"), size_with("lavc=31"));
}

TEST_F(FileOutputs, DigestsAreThoseOfThePictures) {
    ASSERT_EQ(play("-vo md5sum -nosound", film), "");
    const std::string wanted = by_ffmpeg("-i " + film + " -an -f framemd5");
    std::istringstream lines(contents("md5sums"));
    int count = 0;
    for (std::string digest, name; lines >> digest >> name; count++) {
        EXPECT_NE(wanted.find(digest), wanted.npos) << name;
        EXPECT_EQ(std::stoi(name.substr(5)), count);
    }
    EXPECT_EQ(count, 12);
}

TEST_F(FileOutputs, ShowWhatTheNamedDecoderMakesOfThePictures) {
    const auto digests = [](const std::string& options) {
        std::filesystem::remove("md5sums");
        EXPECT_EQ(play("-vo md5sum -ao pcm " + options, film), "") << options;
        return contents("md5sums");
    };
    const std::string plain = digests(""), with_arrows = digests("-lavdopts vismv=7");
    EXPECT_TRUE(with_arrows.size() == plain.size() && with_arrows != plain);
    EXPECT_EQ(digests("-vc null"), "");
    EXPECT_EQ(digests("-vc +cvidxa,"), plain) << "a plug-in is never loaded: the next row decodes";
}

TEST_F(FileOutputs, Ac3KeepsEachChannelInItsPlace) {
    const auto levels = [](const std::string& input) {
        const std::string bytes = by_ffmpeg(input + " -f f32le");
        const auto* samples = reinterpret_cast<const float*>(bytes.data());
        std::vector<long> tenths(6);
        for (size_t i = 6 * 2000; i < bytes.size() / 4; i++)
            tenths[i % 6] = std::max(tenths[i % 6], std::lround(10 * samples[i]));
        return tenths;
    };
    const std::vector<long> wanted = {5, 0, 1, 0, 0, 3};
    ASSERT_EQ(play("-ao pcm:nowaveheader:file=a.ac3 -channels 6 -af lavcac3enc=0:384", surround), "");
    EXPECT_EQ(levels("-i a.ac3"), wanted);
    ASSERT_EQ(play("-ao pcm:nowaveheader:file=bursts -channels 6 -af lavcac3enc=1:384", surround), "");
    EXPECT_TRUE(contents("bursts") == by_ffmpeg("-i a.ac3 -c copy -spdif_flags be -f spdif"));
}

TEST_F(FileOutputs, CodedSoundStaysAsItIsForAReceiver) {
    const std::pair<std::string, std::string> cases[] = {{"ac3", "-afm spdif"},
                                                         {"ac3", "-afm spdif -speed 2"},
                                                         {"ac3", "-ac hwac3"},
                                                         {"dca", "-afm spdif"}};  // in the room of eight channels
    for (const auto& [codec, options] : cases) {
        by_ffmpeg("-i " + surround + " -ac 2 -strict -2 -f matroska -c:a " + codec);
        std::filesystem::rename("result", "coded.mkv");
        const std::string bursts = by_ffmpeg("-i coded.mkv -c copy -f spdif -dtshd_rate 768000");
        ASSERT_EQ(play("-ao pcm " + options, "coded.mkv"), "");
        EXPECT_TRUE(contents("audiodump.wav").ends_with(bursts)) << codec << options;
    }
}

TEST_F(FileOutputs, SoundGoesOnWithoutTheFiltersThatItCannotHave) {
    std::string joined;
    for (const std::string codec : {"ac3 -ac 6", "mp2 -ac 2"})
        joined += by_ffmpeg("-i " + surround + " -f mpegts -c:a " + codec);
    std::ofstream("joined.ts") << joined;
    ASSERT_EQ(play("-ao pcm:nowaveheader -channels 6 -af channels=6:2:0:4:4:0", "joined.ts"), "");
    EXPECT_GT(contents("audiodump.pcm").size(), 1.9 * 0.48 * 48000 * 6 * sizeof(float));
}

TEST_F(FileOutputs, SoundComesAlsoWhereTheClockOfAFilmStandsLate) {
    by_ffmpeg("-i " + film + " -f mpegts -c:a mp2 -output_ts_offset 12000");
    ASSERT_EQ(play("-ao pcm", "result"), "");
    EXPECT_GT(contents("audiodump.wav").size(), 0.4 * 48000 * 4);

    std::filesystem::rename("result", "late.ts");
    ASSERT_EQ(play("-ao mpegpes:file=sound.pes", "late.ts"), "");
    const std::string packets = by_ffmpeg("-copyts -f mpeg -i sound.pes -f framecrc");
    EXPECT_EQ(packets.substr(packets.find("\n0,") + 3).substr(0, 11), "  576066719") << "at 48 kHz, of the first one";
}

TEST_F(FileOutputs, WhatCannotBeWrittenFailsTheFileAndSaysWhy) {
    const std::string full = "Writing failed: /dev/full: No space left on device.";
    const std::pair<const char*, std::string> cases[] = {
        {"-vo yuv4mpeg:file=/dev/full", full},
        {"-vo md5sum:outfile=/dev/full", full},
        {"-vo mpegpes:/dev/full -vc mpegpes", full},
        {"-ao pcm:file=/dev/full", full},
        {"-ao pcm:nowaveheader:file=/dev/full", full},
        {"-ao mpegpes:file=/dev/full", full},
        {"-vo png:outdir=verdict", "Writing failed: verdict: Not a directory."},
        {"-vo pnm:outdir=no/where -nosound", "Writing failed: no/where: No such file or directory."},
        {"-ao pcm:file=no/where,pcm", ""},
    };
    for (const auto& [options, reason] : cases) EXPECT_EQ(play(options, film), reason) << options;
}

TEST(PesWriter, CutsPayloadsAndStampsTheFirstPacket) {
    static std::vector<std::string> pieces;
    const pes_sink keep = [](const uint8_t* data, int len) {
        pieces.emplace_back(data, data + len);
        return len;
    };
    const std::vector<uint8_t> payload(5000);
    EXPECT_EQ(send_mpeg_pes_packet(payload.data(), 5000, 0x1E0, 90000, 1, keep), 922);
    ASSERT_EQ(pieces.size(), 6u);
    EXPECT_EQ(pieces[0], std::string("\0\0\1\xE0\x07\xFA\x21\x00\x05\xBF\x21", 11));
    EXPECT_EQ(pieces[4], std::string("\0\0\1\xE0\x03\x9B\x0F", 7));
    pieces.clear();
    EXPECT_EQ(send_mpeg_lpcm_packet(payload.data(), 4098, 0, 1, 0, keep), 40);
    EXPECT_EQ(pieces.at(1).size(), 2024u);
}
