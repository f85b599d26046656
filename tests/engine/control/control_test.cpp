// Messages, options, commands and the abort flag: what every other room stands on.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "engine/audio/mixer.h"
#include "engine/base/globals.h"
#include "engine/base/load_record.h"
#include "engine/base/m_option.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/codecs/dec_video.h"
#include "engine/control/commands.h"
#include "engine/control/engine.h"
#include "engine/control/options.h"
#include "engine/control/overlays.h"
#include "engine/control/play_tree.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/small_containers/rawvideo.h"
#include "engine/stream/stream.h"
#include "engine/subtitles/eosd.h"
#include "engine/video/vf.h"

TEST(Options, SubOptionsFillTheirTable) {
    int flag = 0, number = 0;
    float real = 0;
    std::string text, part;
    const m_option_t table[] = {{"fast", &flag, &m_type_switch}, {"size", &number, &m_type_int, M_OPT_MIN},
                                {"name", &text, &m_type_string}, {"part", &part, &m_type_string},
                                {"gain", &real, &m_type_float},  {}};
    EXPECT_TRUE(m_option_set(table, ""));
    EXPECT_TRUE(m_option_set(table, "fast:size=12:name=\"a:b\":part=%3%c:d:gain=2.5"));
    EXPECT_EQ(flag, 1);
    EXPECT_EQ(number, 12);
    EXPECT_EQ(text, "a:b");
    EXPECT_EQ(part, "c:d");
    EXPECT_FLOAT_EQ(real, 2.5f);
    EXPECT_TRUE(m_option_set(table, "nofast"));
    EXPECT_EQ(flag, 0);
    for (const char* bad : {"unknown", "nosize", "size", "size=x", "size=-1", "size=99999999999", "name=\"open",
                            "name=%9%short", "name=\"a\"b"})
        EXPECT_FALSE(m_option_set(table, bad)) << bad;
}

struct picture_settings {
    int w = 720, h = 576, flat = 1;
    std::string mode = "auto";
};
extern const m_struct_t picture_description;
static const m_preset_t picture_sizes[] = {{"small", "w=352:h=288"}, {}};
static const m_presets_t picture_presets = {&picture_description, picture_sizes};
static const m_option_t picture_fields[] = {
    {"w", nullptr, &m_type_int, M_OPT_RANGE, 16, 4096, nullptr, offsetof(picture_settings, w)},
    {"h", nullptr, &m_type_int, M_OPT_MIN, 16, 0, nullptr, offsetof(picture_settings, h)},
    {"flat", nullptr, &m_type_flag, 0, 0, 1, nullptr, offsetof(picture_settings, flat)},
    {"mode", nullptr, &m_type_string, 0, 0, 0, nullptr, offsetof(picture_settings, mode)},
    {"size", nullptr, &m_type_preset, 0, 0, 0, &picture_presets},
    {}};
const m_struct_t picture_description = {"picture", m_struct_defaults<picture_settings>, picture_fields};

TEST(Options, RecordsAreFilledByName) {
    const std::shared_ptr<void> record = m_struct_alloc(picture_description);
    const auto& settings = *static_cast<picture_settings*>(record.get());
    EXPECT_EQ(settings.h, 576);
    EXPECT_TRUE(m_struct_set(picture_description, record.get(), "SIZE", "small"));
    EXPECT_TRUE(m_struct_set(picture_description, record.get(), "flat", "0"));
    EXPECT_TRUE(m_struct_set(picture_description, record.get(), "mode", "a=b:c"));
    EXPECT_EQ(settings.w, 352);
    EXPECT_EQ(settings.h, 288);
    EXPECT_EQ(settings.flat, 0);
    EXPECT_EQ(settings.mode, "a=b:c");
    for (auto [name, value] : {std::pair{"w", "15"}, {"w", "4097"}, {"w", "wide"}, {"size", "large"}, {"depth", "8"}})
        EXPECT_FALSE(m_struct_set(picture_description, record.get(), name, value)) << name;
    EXPECT_EQ(settings.w, 352);
}

TEST(Commands, TextLinesBecomeRecords) {
    const auto seek = mp_input_parse_cmd("pausing_keep seek -10.5 2");
    ASSERT_TRUE(seek);
    EXPECT_EQ(seek->id, MP_CMD_SEEK);
    EXPECT_EQ(seek->pausing, PAUSING_KEEP);
    EXPECT_EQ(seek->args, (std::vector<mp_cmd_arg_t>{-10.5f, 2}));
    const auto load = mp_input_parse_cmd("loadfile \"/a b/it's\\\"c\" 0");
    ASSERT_TRUE(load);
    EXPECT_EQ(std::get<std::string>(load->args[0]), "/a b/it's\"c");
    for (const char* bad : {"", "pausing_keep", "unheard_of", "seek", "seek soon", "switch_audio 1x"})
        EXPECT_FALSE(mp_input_parse_cmd(bad)) << bad;
}

TEST(Commands, ReadyArgumentsStayAsTheyAre) {
    const std::string name = "a\n stop \"\t' \\ 0";
    auto load = mp_input_make_cmd("loadfile", {name});
    ASSERT_TRUE(load);
    for (int i = 0; i < 100; i++) ASSERT_TRUE(mp_input_queue_cmd(*load));
    EXPECT_FALSE(mp_input_queue_cmd(*load)) << "the ring has 100 slots";
    for (int i = 0; i < 100; i++) {
        const auto taken = mp_input_get_cmd({});
        ASSERT_TRUE(taken);
        EXPECT_EQ(std::get<std::string>(taken->args[0]), name);
    }
    EXPECT_FALSE(mp_input_get_cmd({}));
}

TEST(Waits, EndAtOnceWhenAborted) {
    const uint32_t start = microseconds_now();
    std::thread stopper([] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        abort_engine_waits();
    });
    EXPECT_FALSE(wait_unless_aborted(60'000));
    EXPECT_FALSE(wait_unless_aborted(60'000));
    EXPECT_LT(microseconds_now() - start, 30'000'000u);
    stopper.join();
    allow_engine_waits();
    EXPECT_TRUE(wait_unless_aborted(1));
}

TEST(Paths, AreJoinedAndMasked) {
    EXPECT_EQ(mp_path_join("/films/a.avi", "b.sub"), "/films/b.sub");
    EXPECT_EQ(mp_path_join("/films/a.avi", "/b.sub"), "/b.sub");
    EXPECT_EQ(mp_path_join("a.avi", "b.sub"), "./b.sub");
    EXPECT_EQ(masked_url("ftp://user:se@cret@host/a@b"), "ftp://***@host/a@b");
    EXPECT_EQ(masked_url("http://host/a@b"), "http://host/a@b");
    EXPECT_EQ(masked_url("/a@b"), "/a@b");
}

TEST(Playlists, AreReadInEveryForm) {
    const auto places = [](const std::string& text, const std::string& address) {
        std::vector<std::vector<std::string>> result;
        for (const play_tree_entry& entry : parse_playlist(text, address)) result.push_back(entry.places);
        return result;
    };
    using list = std::vector<std::vector<std::string>>;
    const struct {
        const char* text;
        const char* address;
        list wanted;
    } cases[] = {
        {"#EXTM3U\n#EXTINF:1,Name\nmy film.avi\r\n/abs/b.mp3\n\nhttp://h/c.ogg",
         "/films/list.m3u",
         {{"/films/my film.avi"}, {"/abs/b.mp3"}, {"http://h/c.ogg"}}},
        {"\xEF\xBB\xBFsub\\a.mp3\nfile:///a%20b.mp3", "/m/list.m3u8", {{"/m/sub/a.mp3"}, {"file:///a%20b.mp3"}}},
        {"caf\xE9.mp3\n", "/m/old.m3u", {{"/m/caf\xE9.mp3", "/m/caf\xC3\xA9.mp3"}}},
        {"my%20film.avi\n100%.avi", "/m/list.m3u", {{"/m/my%20film.avi", "/m/my film.avi"}, {"/m/100%.avi"}}},
        {"a.mp3\n//other/b.mp3\n/c%20d.mp3\n",
         "http://host/dir/list.m3u?x=/y",
         {{"http://host/dir/a.mp3"}, {"http://other/b.mp3"}, {"http://host/c%20d.mp3"}}},
        {"?.mp3\n??? - ?.mp3", "ftp://h/dir/l.m3u", {{"ftp://h/dir/?.mp3"}, {"ftp://h/dir/??? - ?.mp3"}}},
        {"file:///etc/passwd\nFILE://x\nmf:///*.png\nffmpeg://file:x\nsmb://host/d.mp3\ne.mp3",
         "ffmpeg://https://host/list",
         {{"smb://host/d.mp3"}, {"ffmpeg://https://host/e.mp3"}}},
        {"[playlist]\nFile2=b.mp3\nTitle1=One\nFile1=http://h/a.mp3\nNumberOfEntries=2\n",
         "l.pls",
         {{"http://h/a.mp3"}, {"b.mp3"}}},
        {"[Reference]\r\nRef1=http://h/a.asf?MSWMExt=.asf\r\nRef2=http://h/b.asf\r\n",
         "",
         {{"http://h/a.asf?MSWMExt=.asf"}, {"http://h/b.asf"}}},
        {"<ASX version=3><!-- <ref href='no'/> --><Entry><REF HREF=\"mms://h/a?x=1&amp;y=2\"/><ref href='b.wmv' >"
         "</entry><repeat count=1><entry><ref href=c.wmv></entry></repeat></ASX>",
         "http://h/l.asx",
         {{"mms://h/a?x=1&y=2", "http://h/b.wmv"}, {"http://h/c.wmv"}, {"http://h/c.wmv"}}},
        {"<smil><body><switch><video src=\"rtsp://h/hi.rm\"/><video src=\"rtsp://h/lo.rm\"/></switch>"
         "<audio src='z.ra'/></body></smil>",
         "/l.smil",
         {{"rtsp://h/hi.rm", "rtsp://h/lo.rm"}, {"./z.ra"}}},
        {"\x01\x02 no list", "x.m3u", {}},
        {"<html><a href='x'>", "x.m3u", {}},
    };
    for (const auto& row : cases) EXPECT_EQ(places(row.text, row.address), row.wanted) << row.text;
    for (const auto& [charset, mark] : {std::pair("UTF-16LE", "\xFF\xFE"), {"UTF-16BE", "\xFE\xFF"}}) {
        const std::string wide = mark + convert_text("#EXTM3U\nКино.avi\n", "UTF-8", charset);
        EXPECT_TRUE(looks_like_playlist("x", wide)) << charset;
        EXPECT_EQ(places(wide, "/m/l.m3u"), (list{{"/m/Кино.avi"}})) << charset;
    }

    const auto open = [](const char* list) {
        std::vector<play_tree_entry> entries = parse_playlist(
            "/m/closed/a\n/m/closed/sub/../b\nfile:///m/%63losed/c\nmf:///m/c*/*\n/m/closed-up\nhttp://h/m/closed/d",
            list);
        leave_out_closed_places(entries, {"/m/closed"}, list);
        return entries.size();
    };
    EXPECT_EQ(open("/m/list.m3u"), 2u);
    EXPECT_EQ(open("/m/closed/list.m3u"), 6u) << "whoever got there has the passcode";
    for (const char* text : {"#EXTM3U\n#EXTINF:-1 group=\"a,b\",Rain, live\nhttp://h/a\n",
                             "[playlist]\nFile1=http://h/a\nTitle1=Rain, live\n",
                             "<asx><entry><title>Rain, live</title><ref href='http://h/a'/></entry></asx>"}) {
        const std::vector<play_tree_entry> entries = parse_playlist(text, "l");
        ASSERT_EQ(entries.size(), 1u) << text;
        EXPECT_EQ(entries[0].title, "Rain, live") << text;
    }
    for (const char* old : {"#EXTINF:1,Caf\xE9\ncaf\xE9.mp3\n", "[playlist]\nFile1=caf\xE9.mp3\nTitle1=Caf\xE9\n"})
        EXPECT_EQ(parse_playlist(old, "l").at(0).title, "Café") << old;
    EXPECT_TRUE(looks_like_playlist("x", "  [PlayList]\n"));
    EXPECT_FALSE(looks_like_playlist("x.m3u8", "#EXTM3U\n#EXT-X-TARGETDURATION:10\n"));
    EXPECT_FALSE(looks_like_playlist("x.mp3", "ID3"));
}

TEST(Playlists, LackOnlyTheEndOfVeryLongOnes) {
    const auto repeated = [](std::string_view part, size_t size) {
        std::string text;
        while (text.size() < size) text += part;
        return text;
    };
    constexpr size_t usual = 4 << 20;
    const std::string station = "#EXTINF:-1 tvg-logo=\"http://h/logos/1.png\",Station\nhttp://h/live/station.ts\n";
    const std::string tagged = "<entry><title>" + std::string(1000, 'a') + "</title><ref href=\"http://h/a\"/></entry>";
    const struct {
        const char* what;
        std::string list;
        size_t entries;
        FailureCode missing;
    } cases[] = {
        {"stations", repeated(station, 2 * usual), 2 * usual / station.size() + 1, FailureCode::none},
        {"tags", "<asx>" + repeated(tagged, usual), usual / tagged.size() - 1, FailureCode::longPlaylist},
        {"tiny lines", "a\nb\n" + repeated("#\n", usual), 1, FailureCode::longPlaylist},
        {"sound", std::string(usual + 1, '\1'), 0, FailureCode::none},
    };
    for (const auto& [what, list, wanted, missing] : cases) {
        const stream_ptr stream(new_memory_stream(reinterpret_cast<const uint8_t*>(list.data()), int(list.size())));
        std::vector<play_tree_entry> entries;
        EXPECT_EQ(read_playlist(stream.get(), entries).code, missing) << what;
        EXPECT_EQ(entries.size(), wanted) << what;
    }
}

TEST(Options, CommandLineAndConfigurationFile) {
    const std::string home = testing::TempDir() + "/tovarin_home";
    std::filesystem::create_directories(home);
    setenv("TOVARIN_HOME", home.c_str(), 1);
    std::ofstream(home + "/config")
        << "# a comment\n\n volstep = 7 # percent\nnoidx=yes\nidx=no\nalang=\"de # at\"\nnonsense=1\ninclude=more\n";
    std::ofstream(home + "/more") << "framedrop=no\ninclude=" << home << "/config\n";
    std::vector<std::string> files;
    EXPECT_EQ(parse_command_line({"-aspect", "16:9", "a.avi", "-noextbased", "-vf", "scale=320:240,flip", "-msglevel",
                                  "demux=4:all=5", "--", "-b.avi"},
                                 files),
              command_line_result::play);
    EXPECT_EQ(files, (std::vector<std::string>{"a.avi", "-b.avi"}));
    EXPECT_EQ(volstep, 7);
    EXPECT_EQ(index_mode, 0);
    EXPECT_EQ(frame_dropping, 0);
    EXPECT_EQ(extension_parsing, 0);
    EXPECT_EQ(audio_lang, "de # at");
    EXPECT_NEAR(movie_aspect, 16.0 / 9, 1e-6);
    ASSERT_EQ(vf_settings.size(), 2u);
    EXPECT_EQ(vf_settings[0].args[1].second, "240");
    for (std::vector<std::string> wrong : {std::vector<std::string>{"-unheard-of"}, {"-volstep"}, {"-volstep", "200"}})
        EXPECT_EQ(parse_command_line(wrong, files), command_line_result::wrong) << wrong.back();
    for (const auto& [text, seconds] : {std::pair("90.5", 90.5), {"1:02", 62.0}, {"1:00:02.5", 3602.5}}) {
        EXPECT_EQ(parse_command_line({"-ss", text, "-rawvideo", "format=hm12"}, files), command_line_result::play);
        EXPECT_EQ(default_load.start, seconds);
    }
    default_load.start = 0;
    rawvideo_settings = {};
    vf_settings.clear();
    movie_aspect = -1;
    index_mode = -1;
    volstep = 3;
    audio_lang.clear();
    frame_dropping = extension_parsing = 1;
    unsetenv("TOVARIN_HOME");
}

TEST(Overlays, LieOverThePictureUntilRemoved) {
    const auto shown = []() -> const eosd_image_t* {
        eosd_image_list_t list;
        eosd_render_frame(0, &list);
        for (const eosd_source_t* source = list.first_source; source; source = source->next)
            if (source->images) return source->images;
        return nullptr;
    };
    EXPECT_FALSE(overlay_add(VESMIRA_MEDIA "/texts/chapters.txt", 1, 0, 0, 0));
    ASSERT_TRUE(overlay_add(VESMIRA_MEDIA "/h264.mp4", 1, 10, 20, 0xFF000080));
    ASSERT_TRUE(overlay_add(VESMIRA_MEDIA "/h264.mp4", 1, 30, 20, 0xFF000080));
    ASSERT_TRUE(shown());
    EXPECT_EQ(shown()->dst_x, 30);
    EXPECT_EQ(shown()->w, 854);
    EXPECT_EQ(shown()->next, nullptr) << "the same id replaces";
    overlay_remove(1);
    EXPECT_FALSE(shown());
}

TEST(Messages, GoWhereTheirLevelSays) {
    mp_msg_level_all = MSGL_STATUS;
    mp_msg_set_level(MSGT_DEMUX, MSGL_WARN);
    mp_msg_charset = "ISO-8859-1";
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    mp_msg(MSGT_CPLAYER, MSGL_INFO, "Caf%s\n", "\xC3\xA9\x1B");
    mp_msg(MSGT_CPLAYER, MSGL_STATUS, "\r0:01");
    mp_msg(MSGT_CPLAYER, MSGL_ERR, "%s", std::string(5000, 'x').c_str());
    mp_msg(MSGT_DEMUX, MSGL_INFO, "not wanted\n");
    mp_msg(MSGT_CPLAYER, MSGL_V, "not wanted\n");
    mp_msg_charset = "noconv";
    mp_msg_set_level(MSGT_DEMUX, -1);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Caf\xE9?\n\r0:01");
    const std::string errors = testing::internal::GetCapturedStderr();
    EXPECT_EQ(errors.size(), 3072u) << "a status line is ended before another line";
    EXPECT_EQ(errors.back(), '\n');
}
