// Subtitles that are drawn into the pictures: from their bytes to the screen.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

#include "engine/base/ffmpeg.h"
#include "engine/control/commands.h"
#include "engine/control/engine.h"
#include "engine/subtitles/captions.h"
#include "engine/subtitles/discovery.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/osd/font.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/subtitles/pictures/vobsub.h"
#include "engine/subtitles/teletext.h"
#include "tests/engine/subtitles/drawn/composers.h"
#include "tests/support/engine_bridge.h"
#include "tests/support/turned_clock.h"
extern "C" {
#include <libavutil/crc.h>
}

namespace {

// Gives a test its own folder and clears what the engine keeps in globals. The decoder vo_spudec,
// the captions and the OSD list outlive a single test, so TearDown drops them before the next test
// starts. Options that a test changes, such as sub_match_fuzziness or subtitle_look, aren't
// restored here; the test that sets them must do that itself.
class Drawn : public testing::Test {
  protected:
    void SetUp() override {
        // mkdtemp writes the folder's real name over the six X in place, so it needs a string of
        // its own that can be changed.
        std::string pattern = testing::TempDir() + "drawnXXXXXX";
        folder = std::string(mkdtemp(pattern.data())) + '/';
    }
    void TearDown() override {
        subcc_close();
        vo_spudec.reset();
        free_osd_list();
        std::filesystem::remove_all(folder);
    }
    std::string write(const std::string& name, const std::vector<uint8_t>& content) {
        std::ofstream(folder + name).write(reinterpret_cast<const char*>(content.data()), long(content.size()));
        return folder + name;
    }
    std::string folder;
};

// Command 3 picks the palette entries and command 4 the opacities, with four bits for each of the
// pixel values 3, 2, 1, 0. Here value 1 gets palette entry 1 and opacity 15, and the other values
// stay transparent.
const byte_composer white_box = bytes().add({3, 0x00, 0x10, 4, 0x00, 0xF0});

// An opaque box in the palette's colour 1, shown for a second.
byte_composer dvd_subtitle(area box, const byte_composer& colours = white_box) {
    const auto [x, y, w, h] = box;
    auto runs = bytes();
    // As half bytes: 5 is one pixel, 11 is four, 041 is sixteen and 0001 runs to the end of the
    // row, all of value 1. That makes 4 + 8 + 12 + 16 bits, five whole bytes, so a row needs no
    // padding. A box must be wider than 21 pixels for the last run to have something to fill.
    for (int row = 0; row < h; row++)
        runs.add({0x51, 0x10, 0x41, 0x00, 0x01});  // runs of each length of code: 1, 4, 16, the rest
    // Offsets count from the start of the packet, whose first four bytes are its size and the
    // place of the commands. The first sequence takes 18 bytes besides the colours: 4 for time and
    // link, 7 for the area, 5 for the offsets of the rows, 2 for start and end. Whoever adds a
    // command must raise the 18.
    const size_t show = 4 + runs.size(), hide = show + 18 + colours.size();
    auto packet = bytes().be16(hide + 6).be16(show).add(runs);
    // Start and last column share three bytes, twelve bits each: x = 100 and w = 200 give
    // 0x06412B.
    packet.be16(0).be16(hide).add(colours).u8(5).be(x << 12 | (x + w - 1), 3).be(y << 12 | (y + h), 3);
    // Both fields read their rows from offset 4, which works because the rows are alike. The
    // second sequence is due after 88 units of 1024 ticks, 90112 in all, and links to itself,
    // which ends the chain.
    return packet.u8(6).be16(4).be16(4).add({1, 0xFF}).be16(88).be16(hide).add({2, 0xFF});
}

// In two pieces, as long ones are.
byte_composer in_program_stream(const std::vector<uint8_t>& subtitle, int track, int64_t pts) {
    // The cut after nine bytes falls into the runs, so a reader has to join the pieces before it
    // can use the commands.
    const auto middle = subtitle.begin() + 9;
    auto stream = bytes().be32(0x1BA).add({0x44, 0, 4, 0, 4, 1, 1, 0x89, 0xC3, 0xF8});
    // The lengths count what follows them: nine bytes of header, time and track number, then the
    // nine of the subtitle. The time is spread over 3, 15 and 15 bits with a marker bit behind
    // each group. 0x21 fixes the upper three at zero, so pts must stay below 2^30. For 90000 the
    // groups are 0, 2 and 24464.
    stream.be32(0x1BD).be16(9 + 9).add({0x81, 0x80, 5, 0x21}).be16(pts >> 14 | 1).be16(pts << 1 | 1).u8(0x20 + track);
    // The second piece has no time of its own, so its header is four bytes long and the reader
    // must keep the time of the first.
    stream.add({subtitle.begin(), middle}).be32(0x1BD).be16(4 + subtitle.size() - 9).add({0x81, 0, 0}).u8(0x20 + track);
    return stream.add({middle, subtitle.end()});
}

const std::string white = "palette: 0, ffffff, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0\n";
const byte_composer sub_file = in_program_stream(dvd_subtitle({90, 384, 360, 96}), 1, 90000);
// With the delay the subtitle is due at 2 - 1.5 = 0.5 s, 45000 ticks, while the stream itself says
// 90000. This tells the tests which of the two times was used.
const byte_composer idx_file =
    bytes().text(white).text("id: de, index: 1\ndelay: -00:00:01:500\ntimestamp: 00:00:02:000, filepos: 000000000\n");

byte_composer rar_block(const byte_composer& header) {
    // A RAR header begins with the lower 16 bits of the CRC-32 of the rest of the header.
    return bytes().le16(~av_crc(av_crc_get_table(AV_CRC_32_IEEE_LE), ~0u, header.data(), header.size())).add(header);
}
byte_composer rar_member(const std::string& name, const byte_composer& content) {
    // This checksum covers the content and is kept whole, unlike that of the header.
    const uint32_t crc = ~av_crc(av_crc_get_table(AV_CRC_32_IEEE_LE), ~0u, content.data(), content.size());
    // The content is stored unpacked (method 0x30), which is why both sizes are the same. The
    // header's own length is 32 bytes plus the name, including the two of the checksum that
    // rar_block puts in front.
    auto header = bytes().u8(0x74).le16(0x8000).le16(32 + name.size()).le32(content.size()).le32(content.size());
    header.u8(3).le32(crc).le32(0).add({20, 0x30}).le16(name.size()).le32(0100644).text(name);
    return rar_block(header).add(content);
}

// Returns the place of the first piece of the layer, or zeros if nothing is drawn. Each call also
// checks that the piece lies within the frame, so tests that ignore the result still test
// something.
area drawn_area(int width, int height) {
    const osd_layer layer = vo_osd_layer(width, height);
    if (!layer) return {};
    const osd_planes& piece = layer->front();
    EXPECT_TRUE(piece.x >= 0 && piece.y >= 0 && piece.x + piece.w <= width && piece.y + piece.h <= height);
    return {piece.x, piece.y, piece.w, piece.h};
}

// The order matters: the decoder first gets the time, then the OSD is told that the subtitle may
// differ, and then the layer is asked for.
area shown_at(int64_t ticks, int width, int height) {
    spudec_heartbeat(*vo_spudec, ticks);
    vo_osd_changed(OSDTYPE_SPU);
    return drawn_area(width, height);
}

// Overwrites three bytes and in one case of four also cuts the end off, perhaps down to nothing.
// The content must not be empty, since its size is a divisor. It is a copy, so the caller's sample
// stays whole for the next round.
byte_composer damaged(byte_composer content, std::mt19937& random) {
    for (int i = 0; i < 3; i++) content[random() % content.size()] = uint8_t(random());
    if (random() % 4 == 0) content.resize(random() % content.size());
    return content;
}

}  // namespace

TEST_F(Drawn, BlendsEachLayoutOfPixels) {
    // The expected values follow from pixel * transparency / 256 + brightness: 100 * 128 / 256 +
    // 10 = 60. Transparency 0 leaves the pixel alone whatever the brightness, and 255 darkens 200
    // to 199. Chroma moves towards 128 instead, from 0 to 64. The fourth byte of rgb32 is kept,
    // and white in rgb16 becomes 0x7BEF, lower byte first.
    const struct {
        alpha_blender* blend;
        uint8_t brightness, transparency;
        std::array<uint8_t, 4> before, after;
    } cases[] = {
        {vo_draw_alpha_yv12, 9, 0, {200}, {200}},
        {vo_draw_alpha_yv12, 0, 255, {200}, {199}},
        {vo_draw_alpha_yuy2, 10, 128, {100, 0}, {60, 64}},
        {vo_draw_alpha_rgb32, 10, 128, {20, 40, 60, 80}, {20, 30, 40, 80}},
        {vo_draw_alpha_rgb16, 0, 128, {0xFF, 0xFF}, {0xEF, 0x7B}},
    };
    // A copy, because the blender writes into `before`. The bytes behind a short pixel are zero in
    // both arrays, so a write beyond the pixel is noticed too.
    for (auto test : cases) {
        test.blend(1, 1, &test.brightness, &test.transparency, 1, test.before.data(), 4);
        EXPECT_EQ(test.before, test.after);
    }
}

TEST_F(Drawn, ShowsADvdSubtitleAtItsTimeAndPlace) {
    // Twenty hours at 90,000 ticks a second are 6.48 billion, more than 32 bits hold.
    const int64_t late = spu_ticks(20 * 3600);
    for (drawn_subtitle_scaling = 0; drawn_subtitle_scaling <= 4; drawn_subtitle_scaling++) {
        vo_spudec = spudec_new_scaled(std::nullopt, 0, 0, white);
        // The box would end at column 800 of a frame 720 wide, so 620 of its 700 columns are left.
        spudec_assemble(*vo_spudec, dvd_subtitle({100, 400, 700, 40}), late);
        EXPECT_EQ(shown_at(late - 1, 720, 576), area());
        // The first tick at which it is gone again: the start belongs to the time it is shown, the
        // end doesn't.
        EXPECT_EQ(shown_at(late + 88 * 1024, 720, 576), area());
        EXPECT_EQ(shown_at(late, 720, 576), area({100, 400, 620, 40}));
        // 1280 / 720 moves column 100 to 177, from where 1103 columns remain; 720 / 576 turns row
        // 400 into 500 and 40 rows into 50. The same must come out of each way of scaling.
        ASSERT_EQ(shown_at(late, 1280, 720), area({177, 500, 1103, 50}));
        const osd_planes piece = vo_osd_layer(1280, 720)->front();
        EXPECT_NEAR(piece.brightness[piece.at(500, 25)], 235, 4) << drawn_subtitle_scaling;
        EXPECT_NEAR(piece.transparency[piece.at(500, 25)], 2, 1) << drawn_subtitle_scaling;
    }
    drawn_subtitle_scaling = 3;
    // A box that reaches row 940 fits neither the usual frame nor 1280 x 720, so it is taken to be
    // made for 1920 x 1080. On 960 x 540 it is therefore halved.
    vo_spudec->larger_frames = {{1280, 720}, {1920, 1080}};
    spudec_assemble(*vo_spudec, dvd_subtitle({100, 900, 700, 40}), late);
    EXPECT_EQ(shown_at(late, 960, 540), area({50, 450, 350, 20}));
    // The width is unchanged, so the box keeps its size. Its row keeps its share of the free room:
    // 900 of 1080 - 40 rows become 657 of 800 - 40.
    EXPECT_EQ(shown_at(late, 1920, 800), area({100, 657, 700, 40}));  // the film has lost its black bars
    // dvd_subtitle starts with command 1, the ordinary start; a forced subtitle would use command
    // 0.
    vo_spudec->forced_subs_only = true;
    EXPECT_EQ(shown_at(late, 720, 576), area());
}

TEST_F(Drawn, TakesColoursThatADvdSubtitleDoesntNameFromTheOneBefore) {
    const area box = {100, 400, 200, 40};
    // The order is part of the test, as each entry may rely on the one before it. The third names
    // only opacities, the fourth only palette entries, the fifth nothing. The last makes pixel
    // value 2 opaque instead of 1, which the box doesn't use.
    const std::pair<byte_composer, bool> subtitles[] = {
        {bytes(), false},  // there is none before
        {white_box, true}, {bytes().add({4, 0x00, 0xF0}), true},     {bytes().add({3, 0x00, 0x10}), true},
        {bytes(), true},   {bytes().add({1, 4, 0x0F, 0x00}), false},  // it names others, though it is started before
    };
    vo_spudec = spudec_new_scaled(std::nullopt, 0, 0, white);
    int64_t time = 0;
    for (const auto& [colours, is_seen] : subtitles) {
        // The subtitle before lasts 90112 ticks, 112 longer than this step, so it must give way to
        // the new one.
        spudec_assemble(*vo_spudec, dvd_subtitle(box, colours), time += 90000);
        ASSERT_EQ(shown_at(time, 720, 576), is_seen ? box : area()) << time / 90000;
        if (!is_seen) continue;
        const osd_planes piece = vo_osd_layer(720, 576)->front();
        EXPECT_GT(piece.brightness[piece.at(50, 20)], 200) << time / 90000;
    }
}

TEST_F(Drawn, OpensVobSubSetsAsTheyCome) {
    write("pair.idx", idx_file);
    write("pair.sub", sub_file);
    write("alone.sub", sub_file);
    // An archive of a signature, a main header of 13 bytes and two stored members. The members are
    // named unlike the archive, one ends in capitals and one lies in a folder, and their names
    // begin with characters that mean something on unrar's command line.
    write("packed.rar", bytes()
                            .text("Rar!\x1A\x07")
                            .u8(0)
                            .add(rar_block(bytes().u8(0x73).le16(0).le16(13).fill(6)))
                            .add(rar_member("@other.IDX", idx_file))
                            .add(rar_member("-x/other.sub", sub_file)));
    // Without its .idx a set opens only if the last argument allows it, as in the loop below.
    EXPECT_FALSE(vobsub_open(folder + "alone", "", false));
    // The sets with an .idx follow its time and delay; the one without has just the time in the
    // stream.
    for (const auto& [name, start] : {std::pair("pair", 45000), {"alone", 90000}, {"packed", 45000}}) {
        const auto set = vobsub_open(folder + name, "", true);
        ASSERT_TRUE(set) << name;
        // No set has French, and track 1 is chosen all the same.
        EXPECT_EQ(vobsub_set_from_lang(*set, "fr", 0), 1);
        // One tick too early gives nothing, the exact tick gives the subtitle joined from its two
        // pieces, and after that it has been handed out and doesn't come again.
        EXPECT_FALSE(vobsub_get_packet(*set, 1, start - 1)) << name;
        EXPECT_EQ(vobsub_get_packet(*set, 1, start).value().data, dvd_subtitle({90, 384, 360, 96})) << name;
        EXPECT_FALSE(vobsub_get_packet(*set, 1, start + 1)) << name;
    }
}

TEST_F(Drawn, ReadsTheColoursOfADvdOnlyFromWithinTheirSector) {
    const auto ifo = [&](uint32_t chain) {
        // The number at 0xCC says that the table starts in sector 1, at byte 2048. Twelve bytes
        // into the table stands the offset of the chain, counted from the table's start, and 0xA4
        // bytes into the chain lies the palette. With 16 the chain begins right behind that
        // offset, where the colour is written.
        auto file = bytes().text("DVDVIDEO-VTS").fill(0xCC - 12).be32(1).fill(2048 - 0xD0 + 12).be32(chain).fill(0xA4);
        return vobsub_parse_ifo(write("a.ifo", file.be32(0xEB8080).fill(2048)), false);
    };
    EXPECT_EQ(ifo(16).value().palette[0], 0xEB8080u);
    EXPECT_EQ(ifo(16).value().height, 480);
    // The palette ends 0xA4 + 64 = 0xE4 bytes into the chain, so this one reaches a single byte
    // past the sector.
    EXPECT_FALSE(ifo(2048 - 0xE3));
    // Adding 0xA4 to this offset gives 4 in 32 bits, which would seem to lie within the sector.
    EXPECT_FALSE(ifo(0xFFFFFF60));
}

TEST_F(Drawn, SurvivesDamagedSetsAndFonts) {
    // A fixed seed, so that a failing round can be repeated.
    std::mt19937 random(1);
    // A header of 32 bytes, one palette entry of three bytes, and 8 x 2 pixels.
    const auto strip = bytes().text("mhwanh").be16(4).be16(8).be16(2).be16(1).fill(18 + 3).fill(16, 255);
    const auto description =
        bytes().text("[info]\nspacewidth 3\n[files]\nalpha a.raw\nbitmap 'a.raw'\n[characters]\n_ 0 3\n0x41 2 7 ; A\n");
    write("a.raw", strip);
    const auto font = read_font_desc(write("font.desc", description), 0.75f);
    ASSERT_TRUE(font);
    // The description gives A the columns 2 to 7, both included. B isn't described and gets the
    // glyph of `_`, columns 0 to 3.
    EXPECT_EQ(font->glyph('A').width, 6);
    EXPECT_EQ(font->glyph('B').width, 4);

    // Even rounds damage the description, odd ones the strip and the .idx, so that one of the
    // font's files is whole and its reader gets further. The .sub is damaged in each round.
    // Failing to open is fine; what does open must be usable.
    for (int round = 0; round < 150; round++) {
        write("a.raw", round % 2 ? damaged(strip, random) : strip);
        if (const auto broken =
                read_font_desc(write("font.desc", round % 2 ? description : damaged(description, random)), 1))
            broken->glyph('A');
        write("a.idx", round % 2 ? damaged(idx_file, random) : idx_file);
        // The box sits in the lower right corner and reaches past column 720, where a wrong size
        // soon leads out of the frame.
        write("a.sub", damaged(in_program_stream(dvd_subtitle({700, 570, 30, 4}), 1, 0), random));
        const auto set = vobsub_open(folder + "a", "", true);
        if (!set) continue;
        vo_spudec = spudec_new_scaled(std::nullopt, 0, 0, set->extradata);
        // 50000 is past the 45000 at which the undamaged .idx has its subtitle due.
        if (const auto packet = vobsub_get_packet(*set, 1, 50000)) spudec_assemble(*vo_spudec, packet->data, 0);
        shown_at(1, 2 + int(random() % 99), 2 + int(random() % 99));
    }
}

TEST_F(Drawn, DecodesCaptions) {
    const std::string pop_on = "\x14\x20", end = "\x14\x2F", roll_up = "\x14\x25", row = "\x14\x2D", erase = "\x14\x2C";
    const std::string white = "\x11\x20", italics = "\x11\x2E", note = "\x11\x37", paint_on = "\x14\x29",
                      back = "\x14\x21";
    // A caption loaded with pop_on stays hidden until `end`. Codes may be sent twice, and a second
    // `end` that counted would hide the text again. A style code takes up a cell, hence the space
    // in "ab cd". Rolling up keeps two rows, so the third line pushes out the first. `paint_on`
    // writes straight to the screen and leaves the hidden "ab" where it is.
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {pop_on + "ni~o", {}},
        {pop_on + "ni~o" + end + end, {"niño"}},
        {pop_on + "ab" + end + erase, {}},
        {pop_on + "ab\x1C\x20xy" + end, {"ab"}},  // another channel in between
        {pop_on + italics + "ab" + white + "cd" + note + end, {"ab cd♪"}},
        {roll_up + "aa" + row + "bb" + row + "cc", {"bb", "cc"}},
        {pop_on + "ab" + paint_on + "aa" + row + "be" + back + "cc", {"aa", "bcc"}},
        {roll_up + "aa" + pop_on + "bb" + end + pop_on + "cc", {"bb"}},
    };
    subcc_select(1);
    for (const auto& [pairs, lines] : cases) {
        subcc_reset();
        // The text goes out in pairs, so each case needs an even number of bytes. The three bytes
        // behind a pair belong to the other field, and their z must not show up in a caption.
        for (size_t i = 0; i < pairs.size(); i += 2)
            subcc_process_data(bytes().u8(0xFF).text(pairs.substr(i, 2)).add({0xFE, 'z', 'z'}));
        EXPECT_EQ(vo_sub ? vo_sub->text : std::vector<std::string>(), lines) << pairs;
    }
    subcc_close();
}

TEST_F(Drawn, ShowsThePageOfTeletextSubtitles) {
    tt_stream_props props;
    // The pointer carries the settings in and the decoder out.
    void* decoder = &props;
    ASSERT_EQ(teletext_control(nullptr, TV_VBI_CONTROL_START, &decoder), VBI_CONTROL_TRUE);
    for (byte_composer& unit : teletext_units("Hello"))
        teletext_control(decoder, TV_VBI_CONTROL_DECODE_DVB, unit.data());
    update_teletext(decoder);
    ASSERT_TRUE(vo_osd_teletext_page);
    // Two spaces and two control codes stand before the text, so H is in column 4.
    EXPECT_EQ(vo_osd_teletext_page[20 * TT_COLUMNS + 4].unicode, uint32_t('H'));
    const auto [x, y, w, h] = drawn_area(720, 576);
    // One of 25 rows in a frame of 576 lines is about 23 lines high, so the limits tell this one
    // row from a whole page.
    EXPECT_TRUE(y > 400 && w > 50 && w < 200 && h < 30) << x << ' ' << y << ' ' << w << ' ' << h;
    teletext_control(decoder, TV_VBI_CONTROL_STOP, nullptr);
    // The page must not stay on the screen once its decoder is gone.
    EXPECT_EQ(drawn_area(720, 576), area());
}

TEST_F(Drawn, LaysOutTextAndBarWithinAnyFrame) {
    subtitle_t entry;
    sub_add_text(entry, "one <i>two</i> three four five six seven eight nine ten eleven twelve thirteen", 1, true);
    set_osd_subtitle(&entry);
    const area wrapped = drawn_area(640, 360);
    EXPECT_EQ(wrapped[1] + wrapped[3], 360);
    // Centred: the margin on the left twice plus the width make up the frame, give or take a pixel
    // of rounding.
    EXPECT_NEAR(2 * wrapped[0] + wrapped[2], 640, 1);
    EXPECT_LT(wrapped[2], 560) << "the lines aren't balanced";
    // As many lines as an entry may have, with ink in the last alone. At eight times the size, the
    // blank ones would fill the frame if they took up room.
    subtitle_t page = {.text = std::vector<std::string>(SUB_MAX_TEXT, " ")};
    page.text.back() = "(";
    subtitle_look.text_font_scale_factor = 8;
    // The scale changes the font, which has to be loaded anew to take it up.
    force_load_font = 1;
    set_osd_subtitle(&page);
    EXPECT_TRUE(std::ranges::count(vo_osd_layer(640, 360)->front().brightness, 255))
        << "empty lines have pushed it out";
    // The look is a global that TearDown doesn't restore.
    subtitle_look = default_subtitle_look;
    set_osd_subtitle(nullptr);

    // Counts the fully bright pixels of the first piece. No subtitle may be set at this point,
    // since its letters would be counted too.
    const auto light_of_bar = [](double fraction) {
        osd_show_bar(OSD_VOLUME, fraction, 1'000'000);
        const osd_layer layer = vo_osd_layer(640, 360);
        return layer ? std::ranges::count(layer->front().brightness, 255) : 0;
    };
    EXPECT_GT(light_of_bar(0.9), 2 * light_of_bar(0.1));
    set_osd_subtitle(&entry);
    // A letter of two bytes and then a byte that can't occur in UTF-8.
    osd_show_text("é\xFF", 1'000'000);
    // Nothing is expected of the look at these sizes; drawn_area checks that the piece stays
    // within the frame.
    for (const int size : {1, 2, 7, 30, 4000}) {
        force_load_font = 1;
        drawn_area(size, size);
    }
}

TEST_F(Drawn, FindsSubtitleFilesTheBestFirst) {
    for (const char* name :
         {"Film.mkv", "film.SRT", "Film.eng.srt", "Intro Film.ass", "film.sub", "film.idx", "other.srt"})
        write(name, {});
    std::vector<std::string> found;
    sub_match_fuzziness = 1;
    load_subtitles(folder + "Film.mkv", "", [&](const std::string& path, bool) { found.push_back(mp_basename(path)); });
    sub_match_fuzziness = 0;
    // Case doesn't matter for a match. film.sub, which has a film.idx beside it, and other.srt are
    // left out.
    EXPECT_EQ(found, std::vector<std::string>({"film.SRT", "Intro Film.ass", "Film.eng.srt"}));
}

TEST_F(Drawn, ReachesTheScreenAfterASeekAndInAPause) {
    const turned_clock clock;  // stands: a slow player gives up on its way to a place
    char later[50];            // one that names no colours
    // The size of the first stream is where the second begins, written in hexadecimal as .idx
    // files do. The delay from above still holds, so this subtitle is due at 4 - 1.5 = 2.5 s.
    snprintf(later, sizeof later, "timestamp: 00:00:04:000, filepos: %09zx\n", sub_file.size());
    write("a.idx", byte_composer(idx_file).text(later));
    write("a.sub", byte_composer(sub_file).add(in_program_stream(dvd_subtitle({90, 384, 360, 96}, {}), 1, 90000)));
    const auto send = [](const char* line) { mp_input_queue_cmd(mp_input_parse_cmd(line).value()); };
    // Looks at part of one row that lies inside the scaled box. Without a box it is enough that
    // some pixel there is dark.
    const auto shows = [](double pts, bool box) {
        return wait_for_bridge(30'000, [&](const engine_bridge& bridge) {
            if (bridge.pictures.empty() || std::abs(bridge.last_pts - pts) > 0.1) return false;
            const shown_picture& picture = *bridge.pictures.back();
            const uint8_t* const row = picture.planes[0] + 135 * picture.strides[0];
            return std::all_of(row + 45, row + 190, [](int luma) { return luma > 225; }) == box;
        });
    };
    // The bridge must be prepared before the engine starts, or the loading could be over before
    // anyone listens.
    with_bridge([&](engine_bridge& bridge) {
        bridge.keep_pictures = true;
        bridge.when_loaded = [&] { send("pausing seek 1 2"); };
    });
    start_engine({"-quiet", "-ass", "-vobsub", folder + "a", VESMIRA_MEDIA "/film.mkv"});
    EXPECT_TRUE(shows(1, true));
    // The player stays paused, so the picture on the screen has to be drawn again without a new
    // one from the film.
    send("pausing sub_select -1");
    EXPECT_TRUE(shows(1, false));
    send("pausing sub_select 9001");
    EXPECT_TRUE(shows(1, true));
    write("b.idx", idx_file);
    send(("pausing sub_load " + write("b.sub", sub_file) + " 1").c_str());  // another set, which nobody has asked for
    send("pausing seek 2 2");
    // The first subtitle runs from 0.5 to about 1.5 s and the second starts at 2.5 s, so nothing
    // is due here.
    EXPECT_TRUE(shows(2, false));
    // The seek skips the first subtitle, whose colours the second needs, so they have to be found
    // although it wasn't played.
    send("pausing seek 2.6 2");
    EXPECT_TRUE(shows(2.6, true));
    EXPECT_TRUE(stop_engine(30'000));
    reset_bridge();
}
