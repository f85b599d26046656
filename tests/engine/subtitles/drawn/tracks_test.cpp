// Each kind of track that is drawn, through each reader that carries it, up to the pictures on the screen.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>

#include "engine/base/globals.h"
#include "engine/base/text.h"
#include "engine/control/commands.h"
#include "engine/control/engine.h"
#include "tests/engine/subtitles/drawn/composers.h"
#include "tests/support/engine_bridge.h"
#include "tests/support/turned_clock.h"
extern "C" {
#include <libavformat/avformat.h>
}

namespace {

const std::string black = VESMIRA_MEDIA "/drawn/black.mkv";

// Every track shows something from 2 s to 5 s, and from 12 s to 15 s.
constexpr int starts[] = {2, 12}, length = 3;
// Coordinates and sizes are even because bright_area looks at every second pixel. One box lies
// above row 288 and one below, where has_subtitle divides the picture.
constexpr area upper = {100, 60, 200, 40}, lower = {400, 480, 120, 30};

// Two white boxes at once.
byte_composer blu_ray_subtitles() {
    byte_composer file;
    // Each segment repeats the time at 90,000 ticks a second; the second time field stays zero.
    const auto segment = [&](int second, int type, const byte_composer& body) {
        file.text("PG").be32(second * 90000).be32(0).u8(type).be16(body.size()).add(body);
    };
    // A composition for a frame of 720 x 576. With objects it starts afresh (0x80); without any it
    // clears the screen.
    const auto presentation = [](int objects) {
        return bytes().be16(720).be16(576).u8(0x10).be16(0).u8(objects ? 0x80 : 0).be16(0).u8(objects);
    };
    for (const int start : starts) {
        auto places = presentation(2);
        // Each object takes eight bytes: its number, window and flags in four, then column and
        // row. 0x10000 is therefore object 1 with zeros behind it.
        places.be32(0).be16(upper[0]).be16(upper[1]).be32(0x10000).be16(lower[0]).be16(lower[1]);
        segment(start, 0x16, places);
        // Palette entry 1: luma 235, neutral chroma, fully opaque.
        segment(start, 0x14, bytes().be16(0).add({1, 235, 128, 128, 255}));
        for (int id = 0; const auto& [x, y, w, h] : {upper, lower}) {
            auto runs = bytes().be16(w).be16(h);
            // A row is one long run of colour 1 and an end mark. For w = 200 the bytes are 00 C0C8
            // 01 0000; the two upper bits announce a length of 14 bits and a colour.
            for (int row = 0; row < h; row++) runs.u8(0).be16(0xC000 | w).u8(1).be16(0);
            // 0xC0 marks the object's first and last piece at once. The length includes the four
            // bytes of width and height, which `runs` already holds.
            segment(start, 0x15, bytes().be16(id++).be16(0xC0).be(runs.size(), 3).add(runs));
        }
        // The end segment completes the set; what came before it belongs to one change of the
        // screen.
        segment(start, 0x80, {});
        segment(start + length, 0x16, presentation(0));
        segment(start + length, 0x80, {});
    }
    return file;
}

// Both captions are loaded hidden a second early (9420, then "Hello" with parity bits), shown by
// 942f at 2 and 12 s, and erased by 942c at 5 and 15 s. The empty pair at 19 s stretches the track
// beyond the last erasure.
const std::string captions =
    "Scenarist_SCC V1.0\n\n00:00:01:00\t9420 9470 c8e5 ecec ef80\n\n00:00:02:00\t942f\n\n00:00:05:00\t942c\n\n"
    "00:00:11:00\t9420 9470 c8e5 ecec ef80\n\n00:00:12:00\t942f\n\n00:00:15:00\t942c\n\n00:00:19:00\t8080\n\n";

// No program writes teletext, but the library packs it.
void write_teletext(const std::string& path) {
    AVFormatContext* file = nullptr;
    ASSERT_GE(avformat_alloc_output_context2(&file, nullptr, "mpegts", nullptr), 0);
    AVCodecParameters& track = *avformat_new_stream(file, nullptr)->codecpar;
    track.codec_type = AVMEDIA_TYPE_SUBTITLE;
    track.codec_id = AV_CODEC_ID_DVB_TELETEXT;
    ASSERT_GE(avio_open(&file->pb, path.c_str(), AVIO_FLAG_WRITE), 0);
    ASSERT_GE(avformat_write_header(file, nullptr), 0);
    // A page goes out each second, also when there is nothing to show, because an empty page is
    // what takes the text away.
    for (int second = 0; second < 20; second++) {
        const bool shows =
            std::ranges::any_of(starts, [&](int start) { return second >= start && second < start + length; });
        auto data = bytes().u8(0x10);
        // Each unit is announced by its kind and its length, 2 + 42 = 44 bytes.
        for (const byte_composer& unit : teletext_units(shows ? "Hello" : "")) data.u8(3).u8(unit.size()).add(unit);
        // The packet only borrows the bytes of `data`, which must live until av_write_frame
        // returns. The times count in 90,000ths of a second, the clock of transport streams.
        AVPacket packet = {.pts = second * 90000, .dts = second * 90000, .data = data.data(), .size = int(data.size())};
        av_write_frame(file, &packet);
    }
    // The trailer still writes to the file, so closing and freeing come after it.
    av_write_trailer(file);
    avio_closep(&file->pb);
    avformat_free_context(file);
}

// The box around all that is bright, within these rows.
area bright_area(const shown_picture& picture, int top = 0, int bottom = 576) {
    // The box starts inside out, so the first bright pixel sets all four edges. If there is none,
    // x2 stays 0 and the result is the empty area.
    int x1 = picture.width, y1 = picture.height, x2 = 0, y2 = 0;
    for (int y = top; y < std::min(bottom, picture.height); y += 2) {
        for (int x = 0; x < picture.width; x += 2) {
            if (picture.planes[0][y * picture.strides[0] + x] < 100) continue;
            x1 = std::min(x1, x), y1 = std::min(y1, y), x2 = std::max(x2, x + 2), y2 = std::max(y2, y + 2);
        }
    }
    return x2 ? area{x1, y1, x2 - x1, y2 - y1} : area();
}

void send(const std::string& line) {
    // A line that can't be parsed throws here instead of being dropped silently.
    mp_input_queue_cmd(mp_input_parse_cmd(line).value());
}

// Waits for a picture of that second that `fits`.
bool screen_shows(double second, const std::function<bool(const shown_picture&)>& fits) {
    // Both must hold at once: the position alone may already be right while the last picture is
    // still the one from before the seek. After 30 s without a match the result is false.
    return wait_for_bridge(30'000, [&](const engine_bridge& bridge) {
        return !bridge.pictures.empty() && std::abs(engine_position - second) < 0.3 && fits(*bridge.pictures.back());
    });
}

bool is_black(const shown_picture& picture) {
    return bright_area(picture) == area();
}

struct track_case {
    const char *name, *reader;
    const char *source, *packing;  // what ffmpeg makes it of, and how
    int boxes;                     // how many of the two it shows; 0: letters near the lower edge
    // The least luma in the corner of the upper box. A track without a palette can't promise
    // white, so its case sets a lower limit.
    int least_luma = 225;
};

// PrintToStringParamName takes the names of the tests from this, so a name must be unique and made
// of letters and digits.
void PrintTo(const track_case& track, std::ostream* out) {
    *out << track.name;
}

// Lets ffmpeg pack the black film and one subtitle source into `film`, in the way the case asks
// for, and judges the pictures that the engine makes of it. As the film is black, anything bright
// comes from the subtitles.
class DrawnTrack : public testing::TestWithParam<track_case> {
  protected:
    void SetUp() override {
        std::string pattern = testing::TempDir() + "trackXXXXXX";
        folder = std::string(mkdtemp(pattern.data())) + '/';
        const track_case& track = GetParam();
        const byte_composer boxes = blu_ray_subtitles();
        std::ofstream(folder + "boxes.sup") << std::string(boxes.begin(), boxes.end());
        std::ofstream(folder + "captions.scc") << captions;
        write_teletext(folder + "teletext.ts");
        const bool is_broadcast = std::string_view(track.source) == "teletext.ts";
        // A copied track isn't decoded, so mending its durations would have no use. For a track
        // that is encoded anew, a subtitle gets its end from the one that follows.
        const bool is_copied = std::string_view(track.packing).starts_with("copy");
        // Options before -i belong to the input behind them, so the order of the pieces counts.
        // `packing` begins with the value of -c:s, and a later -c:v in it overrides the general
        // copy. The output has no extension, which is why each packing names its format.
        const std::string command = "ffmpeg -nostdin -v fatal -i " + black + (is_copied ? "" : " -fix_sub_duration") +
                                    (is_broadcast ? "" : " -copyts") + " -i " + folder + track.source +
                                    " -map 0 -map 1 -c copy -c:s " + track.packing + ' ' + folder + "film";
        ASSERT_EQ(std::system(command.c_str()), 0) << command;
    }
    void TearDown() override {
        // The engine has to stop first: it still reads from the folder and reports to the bridge.
        EXPECT_TRUE(stop_engine(30'000));
        reset_bridge();
        std::filesystem::remove_all(folder);
    }

    static bool has_subtitle(const shown_picture& picture) {
        const area above = bright_area(picture, 0, 288), below = bright_area(picture, 288, 576);
        const int boxes = GetParam().boxes;
        // Letters depend on the font, so only their rough place counts: nothing in the upper half,
        // and below row 420 something wider than 40 pixels.
        if (!boxes) return above == area() && below[1] > 420 && below[2] > 40;
        const int luma = picture.planes[0][upper[1] * picture.strides[0] + upper[0]];
        // Boxes must match to the pixel. With one box, the lower half has to be empty.
        return luma >= GetParam().least_luma && above == upper && below == (boxes == 2 ? lower : area());
    }

    std::string folder;
    turned_clock clock;  // stands: on the way to a place, slow players show another picture
};

}  // namespace

TEST_P(DrawnTrack, ShowsAfterSeeksAndWhilePlaying) {
    int id = -1;
    with_bridge([&](engine_bridge& bridge) {
        bridge.keep_pictures = true;
        // A subtitle is due at 14 s, so the black picture expected below shows that -nosub is
        // obeyed.
        bridge.when_loaded = [] { send("pausing seek 14 2"); };
    });
    // Splitting at spaces lets a reader such as "avi -ni" bring an option along, but the folder's
    // path must not contain a space.
    start_engine(
        split("-quiet -ass -nosub -speed 4 -demuxer " + std::string(GetParam().reader) + ' ' + folder + "film", ' '));
    ASSERT_TRUE(screen_shows(14, is_black));
    // Track numbers differ between readers, so the id is taken from what the engine has reported.
    with_bridge([&](engine_bridge& bridge) {
        for (const auto& track : bridge.tracks)
            if (track.kind == 's') id = track.id;
    });
    ASSERT_GE(id, 0);
    send("pausing sub_select " + std::to_string(id));
    // Into the first subtitle, into the gap, into the second, and back to before the first, where
    // nothing of a later one may remain.
    for (const auto& [second, shows] : {std::pair(4, true), {6, false}, {14, true}, {1, false}}) {
        send("pausing seek " + std::to_string(second) + " 2");
        ASSERT_TRUE(screen_shows(second, shows ? has_subtitle : is_black)) << second;
    }
    // The picture on the screen is the one at 1 s, so its time less 1 is where the film begins;
    // some formats don't start at zero. The list is emptied so that pictures from the seeks don't
    // count below.
    const double origin =
        with_bridge([](engine_bridge& bridge) { return std::exchange(bridge.pictures, {}).back()->pts - 1; });
    // The clock runs before the pause is lifted, since playback can't go on while it stands.
    clock.run(1);
    send("pause");
    ASSERT_TRUE(wait_for_bridge(30'000, [&](const engine_bridge& bridge) { return bridge.last_pts > origin + 6; }));
    for (const auto& picture : with_bridge([](engine_bridge& bridge) { return bridge.pictures; })) {
        const double late = picture->pts - origin - starts[0];
        // Pictures within 0.3 s of a change may go either way. Between 2.3 and 4.7 s of the film
        // the subtitle must be there; before 1.7 s and from 5.3 to 11 s the picture must be black,
        // which ends well before the next one at 12 s.
        if (late > 0.3 && late < length - 0.3) {
            EXPECT_TRUE(has_subtitle(*picture)) << late;
        } else if (late < -0.3 || (late > length + 0.3 && late < 9)) {
            EXPECT_TRUE(is_black(*picture)) << late;
        }
    }
}

const track_case tracks[] = {
    {"BluRayInMatroska", "mkv", "boxes.sup", "copy -f matroska", 2},
    {"BluRayInTransportStream", "mpegts", "boxes.sup", "copy -f mpegts -mpegts_m2ts_mode 1 -c:v mpeg2video -c:a ac3",
     2},
    {"DvbInMatroska", "mkv", "boxes.sup", "dvbsub -f matroska", 2},
    {"DvbInTransportStream", "mpegts", "boxes.sup", "dvbsub -f mpegts -c:v mpeg2video", 2},
    {"DvbThroughFfmpeg", "lavf", "boxes.sup", "dvbsub -f mpegts -c:v mpeg2video", 2},
    {"DvdInMatroska", "mkv", "boxes.sup", "dvdsub -f matroska", 2},
    {"DvdInMp4", "mov", "boxes.sup", "dvdsub -f mp4", 2},
    {"DvdInProgramStream", "mpegps", "boxes.sup", "dvdsub -f vob -c:v mpeg2video", 2, 128},  // has no palette
    {"DivxInAvi", "avi", "boxes.sup", "xsub -f avi", 1},
    {"DivxInAviReadApart", "avi -ni", "boxes.sup", "xsub -f avi", 1},
    {"DivxThroughFfmpeg", "lavf", "boxes.sup", "xsub -f avi", 1},
    {"CaptionsInMov", "mov", "captions.scc", "copy -f mov", 0},
    {"CaptionsThroughFfmpeg", "lavf", "captions.scc", "copy -f mov", 0},
    {"TeletextInTransportStream", "mpegts", "teletext.ts", "copy -f mpegts -c:v mpeg2video", 0},
    {"TeletextThroughFfmpeg", "lavf", "teletext.ts", "copy -f mpegts -c:v mpeg2video", 0},
};
INSTANTIATE_TEST_SUITE_P(, DrawnTrack, testing::ValuesIn(tracks), testing::PrintToStringParamName());

// FFmpeg's reader counts tracks, this one has their ids.
class NumberedTrack : public DrawnTrack {};
TEST_P(NumberedTrack, IsFoundByAnotherReader) {
    with_bridge([&](engine_bridge& bridge) {
        bridge.keep_pictures = true;
        bridge.when_loaded = [] { send("pausing seek 4 2"); };
    });
    start_engine(split("-quiet -ass -sid 0 -demuxer mpegts " + folder + "film", ' '));
    EXPECT_TRUE(screen_shows(4, has_subtitle));
    // -sid has set a global that would otherwise choose the track in later tests.
    wanted_subtitles = -1;
}
// Takes the fourth case by its place in the table, DVB in a transport stream; mind this when
// adding or moving cases.
INSTANTIATE_TEST_SUITE_P(, NumberedTrack, testing::Values(tracks[3]), testing::PrintToStringParamName());

TEST(DrawnDisplay, ShowsTextAndBarByTheScreenAndByTheExpandFilter) {
    for (const char* filter : {"expand", "expand=osd=1"}) {
        with_bridge([&](engine_bridge& bridge) {
            bridge.keep_pictures = true;
            // The long durations keep text and bar up until the seek brings a new picture to draw
            // them on.
            bridge.when_loaded = [] {
                send("pausing osd_show_text Hello 1000000");
                send("pausing osd_show_progression 1000000");
                send("pausing seek 10 2");
            };
        });
        start_engine({"-quiet", "-vf", filter, black});
        EXPECT_TRUE(screen_shows(10, [](const shown_picture& picture) {
            // The text is sought in the top 100 rows and the bar, which is much wider, around the
            // middle.
            return bright_area(picture, 0, 100)[2] > 40 && bright_area(picture, 200, 400)[2] > 400;
        })) << filter;
        // A duration of 0 takes them away at once, and after the next seek the picture has to be
        // black again.
        send("pausing osd_show_text Hello 0");
        send("pausing osd_show_progression 0");
        send("pausing seek 12 2");
        EXPECT_TRUE(screen_shows(12, is_black)) << filter;
        EXPECT_TRUE(stop_engine(30'000));
        reset_bridge();
    }
}
