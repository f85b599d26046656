// Subtitle files in every format, whole and damaged.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "engine/base/text.h"
#include "engine/subtitles/markup.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/sub_reader.h"

namespace {

// "100-300 Hello/World", one for each entry; times as the file counts them.
std::string listing(const std::vector<subtitle_t>& entries) {
    std::string result;
    for (const subtitle_t& entry : entries) {
        // Zero and 2 count as the usual place and are left out, so a number in braces marks an
        // entry set elsewhere: the SAMI sample with \a6 is listed as "{8}Hello".
        std::string text = entry.alignment && entry.alignment != 2 ? "{" + std::to_string(entry.alignment) + "}" : "";
        // Separate lines of an entry are joined with a slash, while a \N inside one string stays.
        // The samples thus also pin down which readers split the text and which keep it whole.
        for (size_t i = 0; i < entry.text.size(); i++) text += (i ? "/" : "") + entry.text[i];
        result += std::to_string(entry.start) + '-' + std::to_string(entry.end) + ' ' + text + '\n';
    }
    return result;
}

// A refused file gives "refused", but a set without entries gives an empty string, so the two can
// be told apart.
std::string read(const std::string& text, double fps = 25) {
    const auto set = sub_read_file(text, fps);
    return set ? listing(set->subtitles) : "refused";
}

// The format is only a label for failure messages. The reader gets the text alone and has to
// recognise the format from it.
struct sample {
    const char *format, *text, *expected;
};

// Except for MicroDVD, which stays in frames, times come out in hundredths of a second: MPL2's
// [10] is 1 s and becomes 100, and JACOsub's @50 at 25 units a second becomes 200. An entry
// without an end lasts about six seconds if nothing cuts it short. In the first sample that is 143
// frames, so the 23.976 of its first line counts, not the 25 passed in.
const sample samples[] = {
    {"microdvd", "{1}{1}23.976\n{10}{20}Hello|World\n{y:i}no entry\n{100}{}{Y:b}{c:0000FF}Bold|red\n",
     "10-20 Hello\\NWorld\n100-243 {\\c&H0000FF&}{\\b1}Bold{\\c}\\Nred\n"},
    {"mpl2", "[10][25]/Hello|World\n[30][45]Bye\n", "100-250 {\\i1}Hello{\\i0}/World\n300-450 Bye\n"},
    {"subrip", "[INFORMATION]\n00:00:01.50,00:00:03.25\nHello[br]World|!\n", "150-325 Hello/World/!\n"},
    {"subviewer",
     "1\r\n00:00:01,500 --> 00:00:03,250\r\n<i>Hello</i>\r\n{\\an8}World\r\n\r\n2\r\n0:0:4.0 --> 0:0:5:0\r\n\r\n"
     "3\r\n00:00:06,000 --> 00:00:07,000\r\nEnd\r\n4\r\n00:00:08,000 --> 00:00:09,000\r\n\r\n1984",
     "150-325 {\\i1}Hello{\\i0}\\N\\{\\an8\\}World\n600-700 End\n800-900 1984\n"},
    {"subviewer, with empty lines inside",
     "1\n00:00:01,000 --> 00:00:02,000\nIn\n\n1984\n\n\nI was young.\n\n2 \n00:00:03 --> 00:00:04\nHello\n\n"
     "three\n00:00:05,000 --> 00:00:06,000\nBye\n\n4\n",
     "100-200 In\\N1984\\NI was young.\n300-400 Hello\n500-600 Bye\n"},
    {"subviewer, short times", "01:02,500 --> 01:04\nA\n\n1:0:0 --> 1:0:1.5\nB\n", "6250-6400 A\n360000-360100 B\n"},
    {"webvtt", "WEBVTT\n\n00:01.000 --> 00:02.000 align:start\nHello\n\nNOTE to myself\n", "100-200 Hello\n"},
    {"subviewer 2.0", "{HEAD\n}\n{T 00:00:01:50\nHello\nWorld\n}\n{T 00:00:05:00\nBye\n}\n",
     "150-499 Hello/World\n500-1100 Bye\n"},
    {"sami",
     "<SAMI>\n<!-- SlackTime: 1000 -->\n<BODY>\n<SYNC Start=0900><P Class=X>{\\a6}Hello<br/>big &#38;\n  world\n"
     "<SYNC Start=2000><P>&nbsp;<P>&nbsp\n<sync start=3000><p class=EN>Bye<sync start=3000><p class=FR>Salut</BODY>\n",
     "90-199 {8}Hello/big & world\n300-400 Bye/Salut\n"},
    {"jacosub",
     "#TIMERES 25\n@50 @100 D {a {nested} comment} He\\bllo~\\{you\\}\n@100 @150 jl one\\ntwo \\\n   three\n"
     "0:00:08.00 0:00:09.5 rdb left out\n",
     "200-400 Hello {you\\}\n400-600 {1}one/two three\n"},
    {"vplayer", "00:00:00:never\n00:00:01:Hello|World\n00:00:02:\n00:00:03 Bye\n",
     "100-199 Hello/World\n300-900 Bye\n"},
    {"rt",
     "<window type=\"generic\">\n<Time begin=\"1.5\" end=\"2.250\"/><clear/>Hello\n"
     "<time begin=\"1:03\"/><clear/>W&ouml;rld<br/>&#8217;<b>s</b>\n<Time begin=\"01:00:00.0\" "
     "end=\"1:00:01\"/><clear/>End\n",
     "150-225 Hello\n6300-6500 Wörld\\N’{\\b1}s{\\b0}\n360000-360100 End\n"},
    {"ssa",
     "Dialogue: Marked=0,0:00:01.00,0:00:02.50,Default,,0000,0000,0000,,Hello,world\n"
     "Dialogue: 0,0:00:03.00,0:00:04.00,Default,,0,0,0,,{\\i1}Oh, well\\Nthen\n",
     "100-250 Hello,world\n300-400 Oh, well/then\n"},
    {"pjs", "  10,  25,\"Hello\"\n\n30,45,\"World\"\n", "100-250 Hello\n300-450 World\n"},
    {"mpsub, times", "FORMAT=TIME\n\n1 2\n  Hello\nWorld\n\n0.5 1\nBye\n", "100-300 Hello/World\n350-450 Bye\n"},
    {"mpsub, frames", "FORMAT=25\n\n100 50\nHello\n", "100-150 Hello\n"},
    {"aqt", "-->> 100\nHello\nWorld\n-->> 200\n\n\n-->> 300\nBye\n\n", "100-199 Hello/World\n300-450 Bye\n"},
    {"subrip 0.9", "[00:00:01]\nHello|World\n[00:00:03]\n\n[00:00:05]\nBye\n", "100-299 Hello/World\n500-1100 Bye\n"},
};

}  // namespace

TEST(SubtitleFormats, AreRead) {
    // A failed expectation doesn't end the loop, so one broken format doesn't hide the others.
    for (const sample& one : samples) EXPECT_EQ(read(one.text), one.expected) << one.format;
}

TEST(SubtitleFormats, ReadDamagedFilesAsFarAsTheyMakeSense) {
    EXPECT_EQ(read(""), "refused");
    EXPECT_EQ(read("Dear all,\nthis is no subtitle.\n"), "refused");
    // The first line alone is a good PJS entry, as in the samples; the senseless one after it
    // makes the whole file refused.
    EXPECT_EQ(read("10,25,\"Hello\"\nwhat?\n"), "refused");
    EXPECT_EQ(read("@50 @100 Hello\n"), "refused") << "a directive without text";
    // A resolution of zero can't be divided by. The result is that of 30 units a second: 30
    // becomes 1 s, 60 becomes 2 s.
    EXPECT_EQ(read("#TIMERES 0\n@30 @60 D Hello\n"), "100-200 Hello\n");

    // The fixed seed repeats the same damage from run to run, so that a failure can be found
    // again. The results below are not compared: the reader only has to come back without crashing
    // or hanging.
    std::minstd_rand random(1);
    for (const sample& one : samples) {
        const std::string whole = one.text;
        // Each cut ends the text at another byte, also in the middle of a number, a tag or a line
        // end.
        for (size_t length = 0; length < whole.size(); length++) read(whole.substr(0, length));
        for (int i = 0; i < 300; i++) {
            std::string damaged = whole;
            // The cast keeps the low byte, so zeros, line ends and halves of UTF-8 characters turn
            // up too.
            for (int k = 0; k < 3; k++) damaged[random() % damaged.size()] = char(random());
            // The nines make a number of at least 12 digits, too large for 32 bits, and of up to
            // 21, too large even for 64. Where it lands in a time or a frame number, the reader
            // has to cope with the overflow.
            damaged.insert(random() % damaged.size(), std::to_string(random()) + "99999999999");
            read(damaged);
        }
        std::string long_line = whole;
        // The middle is chosen so that the beginning, by which a format can be recognised, is
        // still whole.
        long_line.insert(whole.size() / 2, 200'000, 'x');
        read(long_line);
    }
}

// Nobody would wait for it if the time grew with the square of their length.
TEST(SubtitleFormats, ReadEndlessLinesAtOnce) {
    // One start leads to SubRip, where [br] divides lines, the other to SAMI, where &nbsp; has to
    // be decoded. Neither text has a line end after its start, so some 2.7 million repeats form
    // one line.
    for (const std::string start : {"00:00:01.00,00:00:03.00\n", "<SAMI><SYNC Start=1000>"}) {
        std::string text = start;
        while (text.size() < 30'000'000) text += "a[br]&nbsp;";
        EXPECT_NE(read(text), "refused");
    }
}

TEST(SubtitleTimes, AreMadeToFit) {
    // Takes starts and ends in hundredths of a second and has them read as a SubRip file: 1040 is
    // written as 0:0:10,400.
    const auto srt = [](const std::vector<std::array<int, 2>>& times) {
        std::string text, letter = "A";
        for (const auto& [start, end] : times) {
            char line[64];
            snprintf(line, sizeof line, "0:0:%d,%03d --> 0:0:%d,%03d\n", start / 100, start % 100 * 10, end / 100,
                     end % 100 * 10);
            text += line + letter + "\n\n";
            // Letters follow the order in the file, so the listing shows which entry was moved or
            // cut.
            letter[0]++;
        }
        return read(text);
    };
    // The overlap from 1040 to 1050 is halved at 1045, where B begins; A ends one hundredth
    // earlier.
    EXPECT_EQ(srt({{1000, 1050}, {1040, 1100}}), "1000-1044 A\n1045-1100 B\n") << "a short overlap is shared";
    // Entries are sorted by their start, whatever their order in the file.
    EXPECT_EQ(srt({{500, 600}, {300, 400}}), "300-400 B\n500-600 A\n");
    // B lies wholly within A. A ends where B begins and doesn't come back after it.
    EXPECT_EQ(srt({{100, 400}, {200, 300}}), "100-199 A\n200-300 B\n");
    EXPECT_EQ(srt({{100, 400}, {100, 300}}), "100-400 A\n100-300 B\n") << "seen together";
    EXPECT_EQ(srt({{100, 1500}, {1500, 1600}}), "100-1499 A\n1500-1600 B\n") << "a long one";
    // An end before its start counts as missing, so the entry gets six seconds, from 100 to 700.
    EXPECT_EQ(srt({{100, 50}, {1500, 1600}}), "100-700 A\n1500-1600 B\n") << "without an end";

    sub_fps = 25;
    // The subtitles' own rate is divided by the film's: 25 / 50 halves the times, and 10 s becomes
    // 5 s.
    EXPECT_EQ(read("[100][200]A\n", 50), "500-1000 A\n");
    // Without a rate for the film there is nothing to divide by, and the times stay as they are.
    EXPECT_EQ(read("[100][200]A\n", 0), "1000-2000 A\n");
    // This is a global that later reads would pick up as well.
    sub_fps = 0;

    // Overlapping dialogue is cut wherever the set of visible lines changes: A alone, both, B
    // alone. The line with a single space holds the place of the missing one, so that the other
    // doesn't jump.
    EXPECT_EQ(read("Dialogue: 0,0:00:00.00,0:00:01.00,D,,0,0,0,,A\nDialogue: 0,0:00:00.50,0:00:01.50,D,,0,0,0,,B\n"),
              "0-49 A/ \n50-100 A/B\n101-150  /B\n")
        << "each keeps its line of the screen";
    std::string many;
    for (int i = 0; i < 14; i++) many += "Dialogue: 0,0:00:00.00,0:00:01.00,D,,0,0,0,,A\n";
    const auto set = sub_read_file(many, 25);
    ASSERT_TRUE(set);
    EXPECT_EQ(set->subtitles.size(), 14u) << "more than a screen holds: left as they are";
}

// Each kind of dump is read again and saved in the next one. On the way the ends move to the frame before.
TEST(SubtitleDumps, SayTheSameInEveryFormat) {
    const std::filesystem::path before = std::filesystem::current_path();
    // The dumps go under fixed names into the current directory. That belongs to the whole
    // process, hence the way back at the end.
    std::filesystem::current_path(testing::TempDir());
    const auto saved = [](const std::string& text, int type, const char* file) {
        const auto set = sub_read_file(text, 50);
        // The message travels on as the text of the next step, so the final comparison shows what
        // could not be read.
        if (!set) return "not read: " + text;
        dump_subtitles(type, *set, 50);
        std::ifstream in(file);
        const std::string result(std::istreambuf_iterator<char>(in), {});
        // A file left behind could pass for the result of a later dump that wrote nothing.
        std::filesystem::remove(file);
        return result;
    };
    std::string text =
        "1\n00:00:01,000 --> 00:00:03,000\n<i>Hello</i>\nWorld\n\n2\n01:00:05,000 --> 01:00:07,500\nBye\n";
    for (const auto& [type, file] :
         {std::pair(8, "dumpsub.jss"), {9, "dumpsub.smi"}, {7, "dumpsub.sub"}, {4, "dump.mpsub"}, {6, "dumpsub.srt"}})
        text = saved(text, type, file);
    // One frame at 50 a second is 0.02 s, so 3.000 becomes 2.980. It is lost once over the five
    // steps, not at each. The italics don't survive the way either.
    EXPECT_EQ(text, "1\n00:00:01,000 --> 00:00:02,980\nHello\nWorld\n\n2\n01:00:05,000 --> 01:00:07,480\nBye\n\n");

    text = "Dialogue: 0,0:00:00.00,0:00:02.00,D,,0,0,0,,A\nDialogue: 0,0:00:01.00,0:00:03.00,D,,0,0,0,,B\n";
    EXPECT_EQ(saved(text, 6, "dumpsub.srt"),
              "1\n00:00:00,000 --> 00:00:00,990\nA\n\n2\n00:00:01,000 --> 00:00:02,000\nA\nB\n\n"
              "3\n00:00:02,010 --> 00:00:03,000\nB\n\n")
        << "the place of a line that isn't there would end the entry";
    std::filesystem::current_path(before);
}

TEST(SubtitleMarkup, BecomesOverrideTags) {
    // ASS writes colours as blue, green, red, so FF0000 turns into 0000FF. Closing a font brings
    // back the value of the one around it, as {\fnA} does, and a </font> too many vanishes.
    // References that name no character, like 0 or the surrogate D800, stay as text, and so does a
    // tag with an unknown colour.
    const std::pair<const char*, const char*> subrip[] = {
        {"<i>Hi</i>\n{", "{\\i1}Hi{\\i0}\\N\\{"},
        {"<I>we&#039;re</I><BR />Fra&#xE4;ulein &Eacute;&hellip;", "{\\i1}we're{\\i0}\\NFraäulein É…"},
        {"&quot;R&B&quot; &#146;n&#x92; &amp;lt; &#0; &#xD800; &#99999999999; &what; &",
         "\"R&B\" ’n’ &lt; &#0; &#xD800; &#99999999999; &what; &"},
        {"<font color=\"#FF0000\">x</font>", "{\\c&H0000FF&}x{\\c}"},
        {"<font color=\"Red\" size=\"20\">x</font>", "{\\c&H0000FF&}{\\fs20}x{\\fs}{\\c}"},
        {"<font face=\"A\"><font face=\"B\">x</font>y</font></font>", "{\\fnA}{\\fnB}x{\\fnA}y{\\fn}"},
        {"<font color=\"mauve\">x", "<font color=\"mauve\">x"},
        {"<font size=\"20", "<font size=\"20"},
    };
    for (const auto& [text, expected] : subrip) EXPECT_EQ(subassconvert_subrip(text), expected);
    std::string nested;
    for (int i = 0; i < 16; i++) nested += "<font size=\"9\">";
    // The sixteenth tag is one too deep and stays as text, while the fifteenth is still converted.
    EXPECT_TRUE(subassconvert_subrip(nested).ends_with("{\\fs9}<font size=\"9\">"));
    // The characters take 1, 2 and 3 bytes. A limit of five would cut the last one apart, so it is
    // dropped whole.
    EXPECT_EQ(subassconvert_subrip("aä€", 5), "aä") << "no half characters";

    // A small y holds for its own line and is closed before the break; a capital Y goes on into
    // the lines below.
    const std::pair<const char*, const char*> microdvd[] = {
        {"{y:i}A|B", "{\\i1}A{\\i0}\\NB"},
        {"{Y:i}A|B", "{\\i1}A\\NB"},
        {"{c:$0000FF}A", "{c:$0000FF}A"},
        {"{P:0}{f:Arial}{s:12}{y:us}Top", "{\\fnArial}{\\fs12}{\\u1}{\\s1}{\\an8}Top"},
        {"{P:1}{o:3,4}Bottom", "{\\pos(3,4)}Bottom"},
    };
    for (const auto& [text, expected] : microdvd) EXPECT_EQ(subassconvert_microdvd(text), expected);

    // The entities must stay encoded here, because the SubRip conversion that follows decodes
    // them. Decoding twice would turn written-out text into markup.
    EXPECT_EQ(webvtt_to_subrip("<v Ann><i.loud>Tom &amp; <00:01.000>Jerry</i></v> &lt;3"),
              "<i>Tom &amp; Jerry</i> &lt;3");
    // What is written out as text is no markup.
    const std::string tags = "&lt;i&gt;b&lt;/i&gt; &#92;N &#123;x&#125;";
    std::string decoded = tags;
    decode_entities(decoded);
    // Whichever way the text takes, the decoded backslash and braces have to be escaped; otherwise
    // \N would break the line and {x} would disappear as a tag.
    for (const std::string& text : {decoded, subassconvert_subrip(tags), subassconvert_subrip(webvtt_to_subrip(tags))})
        EXPECT_EQ(ass_plain_text(text), "<i>b</i> \\N {x}");
    EXPECT_EQ(ass_plain_text(subassconvert_plain("{sighs} C:\\new\\{x}\nfilms")), "{sighs} C:\\new\\{x}\nfilms");
}

TEST(SubtitleMarkup, IsNotShown) {
    // An open brace without its end hides the rest, a stray closing one is dropped, and so is what
    // is drawn between \p1 and \p0. "<3" is no tag and stays.
    const std::pair<const char*, const char*> texts[] = {
        {"{\\an8}Hello\\NWorld", "Hello\nWorld"},
        {"a\\nb\\hc\\", "a\nb c\\"},
        {"x}y", "xy"},
        {"a{b", "a"},
        {"\\{\\an8\\}Text \\{aside\\}", "Text {aside}"},
        {"{\\p1}m 0 0 l 100 0{\\p0}Sign{\\pos(3,4)}post", "Signpost"},
        {"<FONT color=#fff>I <3 you</font>", "I <3 you"},
        {"<center><00:01.200>Hel<00:00:01.500>lo</center> <3>", "Hello <3>"},
        {"A\\N \\NB\tC\\N", "A\nB C"},
    };
    for (const auto& [text, expected] : texts) {
        EXPECT_EQ(ass_plain_text(text), expected);
        subtitle_t entry;
        sub_add_text(entry, text, 0, true);
        // Adding text to an entry has to agree with the plain text, line by line.
        EXPECT_EQ(entry.text, split(expected, '\n'));
    }
    // Openings that are never closed: searching for the end anew from each of them would take time
    // growing with the square of the length.
    for (const std::string start : {"<i", "\\{\\"}) {
        std::string endless;
        while (endless.size() < 400'000) endless += start;
        EXPECT_GT(ass_plain_text(endless).size(), 100'000u) << "within a moment";
    }
}

TEST(SubtitleEncodings, AreRecognised) {
    const std::string text = "[10][25]Žluťoučký kůň\n[30][45]příliš žluťoučký kůň úpěl ďábelské ódy\n";
    const auto in = [&](const char* charset) { return convert_text(text, "UTF-8", charset); };
    // Beside each file stands the encoding the user asked for. A byte order mark or text that is
    // plainly Unicode outweighs it; the last two files, in 8-bit encodings, depend on it.
    const std::pair<std::string, const char*> files[] = {
        {text, ""},
        {"\xEF\xBB\xBF" + text, "CP1250"},
        {in("UTF-16LE"), ""},
        {in("UTF-16BE"), "CP1250"},
        {"\xFF\xFE" + in("UTF-16LE"), "UTF-8"},
        {in("UTF-32"), "CP1250"},
        {in("CP1250"), "CP1250"},
        {in("ISO-8859-2"), "ISO-8859-2"},
    };
    for (const auto& [bytes, encoding] : files) EXPECT_EQ(subtitle_file_text(bytes, "film.txt", encoding), text);
    EXPECT_EQ(subtitle_file_text(text, "film.UTF-8", "CP1250"), text) << "the name says so";
    std::string damaged;
    for (int i = 0; i < 20; i++) damaged += text;
    // This replaces the first byte of the first letter and leaves its second one alone, which is
    // not valid UTF-8. A single slip must not make the whole file pass for CP1250.
    damaged[damaged.find("\xC5")] = 'x';
    EXPECT_EQ(subtitle_file_text(damaged, "film.txt", "CP1250"), damaged) << "in one letter";
    const std::string russian = "Съешь же ещё этих мягких французских булок, да выпей чаю.\n";
    EXPECT_EQ(subtitle_file_text(convert_text(russian, "UTF-8", "CP1251"), "film.srt", ""), russian) << "guessed";
    // The length is given because the text holds zero bytes. D83D is the first half of a surrogate
    // pair and b follows instead of the second, so only that half becomes a question mark.
    const std::string half_a_pair("\xFF\xFE\x61\0\x3D\xD8\x62\0\x63\0", 10);
    EXPECT_EQ(subtitle_file_text(half_a_pair, "film.srt", ""), "a?bc");
    // In CP1258 a tone mark may follow its letter, so a converter can hold the last letter back
    // until it is told that nothing more comes.
    EXPECT_EQ(subtitle_file_text("xin ch\xE0o", "film.srt", "CP1258"), "xin chào") << "with its last letter";
}
