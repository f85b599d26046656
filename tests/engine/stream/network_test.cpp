#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "engine/base/demuxer_type.h"
#include "engine/base/load_record.h"
#include "engine/control/engine.h"
#include "engine/demux/demuxer.h"
#include "engine/stream/backends.h"
#include "engine/stream/cache.h"
#include "engine/stream/stream.h"
#include "tests/engine/stream/support.h"
#include "tests/support/engine_bridge.h"
#include "tests/support/local_server.h"
#include "tests/support/turned_clock.h"

namespace {

using namespace std::chrono_literals;

const std::vector<uint8_t>& sample() {
    static const auto data = random_bytes(1'500'000);
    return data;
}

class Network : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        folder = new temporary_file(sample(), "a b%41.bin");
        http = new local_server("http", folder->folder());
        ASSERT_NE(http->port(), 0);
    }
    static void TearDownTestSuite() {
        delete http;
        delete folder;
    }
    static std::string address(const std::string& way, const std::string& login = "") {
        return http->url(way + "a b%2541.bin", login);
    }
    static std::string failure(const std::string& url) {
        Failure error;
        const stream_ptr stream(open_stream(url, nullptr, &error));
        return stream ? "It opened." : error.text();
    }
    static inline temporary_file* folder;
    static inline local_server* http;
    turned_clock clock;  // stands: here a server is silent only when that is meant
};

TEST_F(Network, DeliversFilesWhateverTheServerDoes) {
    for (const char* way : {"", "drop/", "redirect/", "moving/", "promised/", "hasty/", "part/"}) {
        const stream_ptr stream(open_stream(address(way)));
        ASSERT_TRUE(stream) << way;
        EXPECT_EQ(stream->end_pos, int64_t(sample().size()));
        EXPECT_TRUE(stream->flags & MP_STREAM_SEEK) << way;
        compare_random_reads(*stream, sample(), 1, 300);
        EXPECT_TRUE(stream_enable_cache(stream.get(), 600'000, 300'000, 0));
        compare_random_reads(*stream, sample(), 2, 300);
    }
    load_record_t linked;
    linked.origin.site = http->url("page.html?from=home");
    EXPECT_TRUE(stream_ptr(open_stream(address("guarded/"), nullptr, nullptr, nullptr, linked)));
    for (const std::string& url : {address("plain/"), address("starred/"), address("unranged/"),
                                   address("auth/", "anna:geheim"), "ffmpeg://" + address("")}) {
        const stream_ptr stream(open_stream(url));
        ASSERT_TRUE(stream) << url;
        std::vector<uint8_t> got(sample().size() + 1);
        EXPECT_EQ(stream_read(stream.get(), got.data(), int(got.size())), int(sample().size()));
        got.pop_back();
        EXPECT_EQ(got, sample());
    }
}

TEST_F(Network, ProbingCostsOneRequest) {
    const local_server fresh("http", folder->folder());
    const stream_ptr stream(open_stream(fresh.url("a%20b%2541.bin")));
    ASSERT_TRUE(stream);
    std::vector<uint8_t> got(1 << 20);
    for (int i = 0; i < 30; i++) {
        ASSERT_TRUE(stream_seek(stream.get(), 0));
        const int size = (i + 1) * 30'000;
        ASSERT_EQ(stream_read(stream.get(), got.data(), size), size);
        ASSERT_TRUE(std::equal(got.begin(), got.begin() + size, sample().begin()));
    }
    const stream_ptr log(open_stream(fresh.url("log")));
    ASSERT_TRUE(log);
    std::string text(1000, 0);
    text.resize(size_t(stream_read(log.get(), text.data(), 1000)));
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 2) << text;
    EXPECT_NE(text.find("(Quendar/iPad)\n"), text.npos) << text;
}

TEST_F(Network, SaysWhatWentWrong) {
    const std::pair<std::string, const char*> cases[] = {
        {http->url("nothing"), "There is no such file on the server."},
        {http->url("error/403"), "The server doesn't allow this file to be read."},
        {http->url("error/500"), "The server has a problem of its own."},
        {http->url("page/film.mkv"), "The server sent a web page instead of the file."},
        {http->url("circle/film.mkv"), "The server's answer makes no sense."},
        {address("astray/"), "Addresses of this kind can't be played."},
        {address("auth/"), "The server asks for a user name and a password."},
        {address("auth/", "anna:falsch"), "The user name or the password is wrong."},
        {"http://127.0.0.1:1/", "The server refused the connection."},
        {"http://nobody.invalid/", "There is no server called \"nobody.invalid\"."},
        {"rtsp://nobody.invalid/", "There is no server called \"nobody.invalid\"."},
    };
    for (const auto& [url, expected] : cases) EXPECT_EQ(failure(url), expected) << url;
}

TEST_F(Network, MmsServersAreAskedByTheProtocolOfTheLoadRecord) {
    const local_server fresh("http", folder->folder());
    Failure error;
    const std::string place = "mms" + fresh.url("song.wma").substr(strlen("http"));
    EXPECT_EQ(open_stream(place, nullptr, &error, nullptr, {.mms_over_http = true}), nullptr);
    const stream_ptr log(open_stream(fresh.url("log")));
    ASSERT_TRUE(log);
    std::string text(1000, 0);
    text.resize(size_t(stream_read(log.get(), text.data(), 1000)));
    EXPECT_NE(text.find("song.wma"), text.npos) << text;
}

TEST_F(Network, ALoginIsShownAgainWhereItsServerLeadsToItself) {
    for (const char* way : {"on/auth/", "full/auth/"}) {
        const stream_ptr stream(open_stream(address(way, "anna:geheim")));
        ASSERT_TRUE(stream) << way;
        compare_random_reads(*stream, sample(), 5, 100);
    }
    EXPECT_EQ(failure(address("away/auth/", "anna:geheim")), "The user name or the password is wrong.");
}

// A server that says nothing more keeps quiet for a minute, our own patience ends after ten seconds.
TEST_F(Network, StoppingNeverWaitsForTheServer) {
    for (const char* way : {"silent/", "stall/"}) {
        std::chrono::steady_clock::time_point stopped;
        std::thread stopper([&] {
            std::this_thread::sleep_for(300ms);
            stopped = std::chrono::steady_clock::now();
            abort_engine_waits();
        });
        if (const stream_ptr stream{open_stream(address(way), nullptr, nullptr, engine_abort_token())}) {
            EXPECT_FALSE(stream_enable_cache(stream.get(), 4 << 20, 3 << 20, 0));
        }
        const auto gone = std::chrono::steady_clock::now();
        stopper.join();
        allow_engine_waits();
        EXPECT_GE(gone, stopped) << way;
        EXPECT_LT(gone - stopped, 5s) << way;
    }
}

TEST_F(Network, SomeServersTakeOneConnectionAtATime) {
    const stream_ptr stream(open_stream(address("alone/")));
    ASSERT_TRUE(stream);
    clock.run(5);
    compare_random_reads(*stream, sample(), 6, 100);
}

TEST_F(Network, AStreamHeedsOnlyItsOwnToken) {
    abort_engine_waits();
    const auto cancel = std::make_shared<cancel_token>();
    const stream_ptr stream(open_stream(address("stall/"), nullptr, nullptr, cancel));
    ASSERT_TRUE(stream);
    std::vector<uint8_t> got(750'000);
    EXPECT_EQ(stream_read(stream.get(), got.data(), 750'000), 750'000);
    allow_engine_waits();
    const std::jthread canceller([&] {
        std::this_thread::sleep_for(100ms);
        cancel->cancel();
    });
    EXPECT_EQ(stream_read(stream.get(), got.data(), 1), 0);
    EXPECT_TRUE(stream->error.empty());
}

TEST_F(Network, ANewConnectionGoesOnWhereTheOldOneIsStuck) {
    const stream_ptr stream(open_stream(address("stall/")));
    ASSERT_TRUE(stream);
    std::vector<uint8_t> got(sample().size());
    ASSERT_EQ(stream_read(stream.get(), got.data(), 1), 1);
    ASSERT_TRUE(stream_enable_cache(stream.get(), 4 << 20, 750'000 - stream->pos, 0));
    reset_bridge();
    clock.run(6);
    EXPECT_TRUE(wait_for_bridge(60'000, [](const engine_bridge& bridge) { return bridge.connections > 0; }));
    clock.run(0);  // a busy machine may need long for the new one
    ASSERT_TRUE(stream_seek(stream.get(), 0));
    ASSERT_EQ(stream_read(stream.get(), got.data(), int(got.size())), int(got.size()));
    EXPECT_TRUE(std::ranges::equal(got, sample()));
}

TEST_F(Network, WhatCameBeforeAStallIsReadAndThenItFails) {
    const stream_ptr stream(open_stream(address("half/")));
    ASSERT_TRUE(stream);
    std::vector<uint8_t> got(sample().size());
    ASSERT_EQ(stream_read(stream.get(), got.data(), 1), 1);
    ASSERT_TRUE(stream_enable_cache(stream.get(), 4 << 20, 750'000 - stream->pos, 0));
    clock.run(20);
    ASSERT_TRUE(stream_seek(stream.get(), 0));
    EXPECT_EQ(stream_read(stream.get(), got.data(), int(got.size())), 750'000);
    EXPECT_EQ(stream->error.code, FailureCode::serverSilent);
    EXPECT_TRUE(stream_is_ready(stream.get(), 1));  // or the player would never come to see the failure

    clock.run(2);
    const auto lost = engine_now();
    ASSERT_TRUE(stream_seek(stream.get(), 1'400'000));
    EXPECT_EQ(stream_read_char(stream.get()), -256);
    EXPECT_LT(engine_now() - lost, stream_cache::longest_silence) << "its patience is over";
}

// Like somebody who seeks to and fro, and a reader that looks at the headers again.
TEST_F(Network, ASilentServerIsWaitedForOnceHoweverManyPlacesAreTried) {
    const stream_ptr stream(open_stream(address("half/")));
    ASSERT_TRUE(stream);
    ASSERT_TRUE(stream_enable_cache(stream.get(), 300'000, 0, 0));
    std::vector<uint8_t> got(750'000);
    ASSERT_EQ(stream_read(stream.get(), got.data(), 750'000), 750'000);
    clock.run(20);
    ASSERT_TRUE(stream_seek(stream.get(), 1'400'000));
    EXPECT_EQ(stream_read_char(stream.get()), -256);
    clock.run(1);
    const auto lost = engine_now();
    for (const int place : {100, 1'300'000, 200, 1'200'000}) {
        ASSERT_TRUE(stream_seek(stream.get(), place));
        stream_read_char(stream.get());
        EXPECT_EQ(stream->error.code, FailureCode::serverSilent) << place;
    }
    for (int i = 0; i < 2; i++) {
        ASSERT_TRUE(stream_seek(stream.get(), 700'000));
        EXPECT_EQ(stream_read(stream.get(), got.data(), 60'000 - i * 20'000), 50'000 - i * 10'000)
            << "it is still there";
    }
    ASSERT_TRUE(stream_seek(stream.get(), 1'300'000));
    EXPECT_EQ(stream_read_char(stream.get()), -256);
    EXPECT_EQ(stream->error.code, FailureCode::serverSilent) << "or the film would seem to be over";
    EXPECT_LT(engine_now() - lost, stream_cache::longest_silence);
}

// Like a reader that wants the index at the file's end before it goes where the user wants to be.
TEST_F(Network, WhatIsStillUnderWayIsNoSignOfLife) {
    for (const bool waits : {true, false}) {
        const local_server fresh("http", folder->folder());
        const stream_ptr stream(open_stream(fresh.url("a%20b%2541.bin")));
        ASSERT_TRUE(stream);
        ASSERT_TRUE(stream_enable_cache(stream.get(), 300'000, 200'000, 0));
        fresh.freeze();
        clock.run(20);
        const auto asked = engine_now();
        for (const int place : {1'400'000, 1000, 1'000'000}) {
            ASSERT_TRUE(stream_seek(stream.get(), place));
            if (place == 1000)
                EXPECT_EQ(stream_read_char(stream.get()), sample()[1000]);
            else if (waits || place == 1'000'000)
                EXPECT_EQ(stream_read_char(stream.get()), -256);
            else
                clock.turn(20s);
            std::this_thread::sleep_for(100ms);  // for whoever reads ahead
        }
        EXPECT_EQ(stream->error.code, FailureCode::serverSilent);
        EXPECT_LT(engine_now() - asked, stream_cache::longest_silence * 3 / 2);
        fresh.thaw();
        clock.run(0);
        clock.turn(10s);
        ASSERT_TRUE(stream_seek(stream.get(), 1'000'000));
        EXPECT_EQ(stream_read_char(stream.get()), sample()[1'000'000]) << "after a while it may be back";
    }
}

// Whatever it says: who has sent the beginning of a film has the rest, too.
TEST_F(Network, AFilmGoesOnWhenItsServerHasHadTrouble) {
    for (const char* trouble : {"403", "404", "429", "page", "nameless"}) {
        const std::string url = address(std::string("trouble/") + trouble + "/");
        const stream_ptr stream(open_stream(url));
        ASSERT_TRUE(stream) << trouble;
        ASSERT_TRUE(stream_enable_cache(stream.get(), 300'000, 0, 0));
        std::vector<uint8_t> got(sample().size());
        EXPECT_EQ(stream_read(stream.get(), got.data(), int(got.size())), int(got.size())) << trouble;
        EXPECT_TRUE(got == sample()) << trouble;
    }
}

TEST_F(Network, ALoginPageIsNotTakenForTheFilm) {
    const local_server fresh("http", folder->folder());
    stream_t stream;
    stream.url = fresh.url("trouble/nameless/a%20b%2541.bin");
    int format;
    ASSERT_TRUE(stream_info_network.open(stream, format));
    std::vector<uint8_t> got(100'000);
    while (stream.fill_buffer(stream, got.data(), int(got.size())) > 0) continue;
    int pages = 0, count = 0;
    for (; count <= 0; pages++) {
        stream.error.clear();
        if (stream.seek(stream, 100)) count = stream.fill_buffer(stream, got.data(), 100);
        ASSERT_LT(pages, 10);
    }
    EXPECT_GT(pages, 1);
    EXPECT_TRUE(std::equal(got.begin(), got.begin() + count, sample().begin() + 100));
}

TEST_F(Network, ALostServerIsNotAskedWithoutAPause) {
    clock.run(1);
    const local_server fresh("http", folder->folder());
    const stream_ptr stream(open_stream(fresh.url("once/a%20b%2541.bin")));
    ASSERT_TRUE(stream);
    ASSERT_TRUE(stream_enable_cache(stream.get(), 4 << 20, 100'000, 0));
    std::this_thread::sleep_for(2s);
    const stream_ptr log(open_stream(fresh.url("log")));
    ASSERT_TRUE(log);
    std::string text(100'000, 0);
    text.resize(size_t(stream_read(log.get(), text.data(), int(text.size()))));
    const auto requests = std::ranges::count(text, '\n');
    EXPECT_GE(requests, 3);
    EXPECT_LT(requests, 50);
}

TEST_F(Network, AGlanceLeavesAStalledServerAlone) {
    const stream_ptr stream(open_stream(address("stall/")));
    ASSERT_TRUE(stream);
    ASSERT_TRUE(stream_enable_cache(stream.get(), 4 << 20, 750'000, 0));
    clock.turn(2s);  // it has stalled, and isn't given up yet
    {
        const stream_glance glance(*stream);
        stream_seek(stream.get(), 1'400'000);
        EXPECT_EQ(stream_read_char(stream.get()), -256);
        EXPECT_TRUE(glance.went_unanswered());
    }
    ASSERT_TRUE(stream_seek(stream.get(), 0));
    std::vector<uint8_t> got(750'000);
    EXPECT_EQ(stream_read(stream.get(), got.data(), 750'000), 750'000);
    EXPECT_TRUE(std::equal(got.begin(), got.end(), sample().begin()));
}

TEST_F(Network, SeekingAwayFromAStalledPlace) {
    const stream_ptr stream(open_stream(address("stall/")));
    ASSERT_TRUE(stream);
    ASSERT_TRUE(stream_enable_cache(stream.get(), 300'000, 0, 0));
    std::vector<uint8_t> got(740'000);  // each answer ends after 750,000 bytes, without closing the connection
    ASSERT_EQ(stream_read(stream.get(), got.data(), 740'000), 740'000);
    std::this_thread::sleep_for(100ms);
    for (const int place : {1'400'000, 100}) {
        ASSERT_TRUE(stream_seek(stream.get(), place));
        ASSERT_EQ(stream_read(stream.get(), got.data(), 40'000), 40'000);
        EXPECT_TRUE(std::equal(got.begin(), got.begin() + 40'000, sample().begin() + place));
    }
}

TEST_F(Network, ListsAreNotMedia) {
    auto write = [](const char* name, const char* text) { std::ofstream(folder->folder() + "/" + name) << text; };
    write("live", "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXTINF:3,\none.ts\n");
    write("dash", "<?xml version=\"1.0\"?>\n<MPD></MPD>");
    write("radio", "#EXTM3U\n#EXTINF:-1,Radio\nhttp://127.0.0.1/\n");
    int format = 0;
    for (const char* name : {"live", "dash"}) {
        const stream_ptr stream(open_stream(http->url(name), &format));
        ASSERT_TRUE(stream);
        EXPECT_EQ(stream->avformat_url, http->url(name));
        EXPECT_EQ(format, DEMUXER_TYPE_LAVF);
        EXPECT_TRUE(stream_enable_cache(stream.get(), 1 << 20, 1 << 19, 0));
        EXPECT_EQ(stream_read_char(stream.get()), -256);
        EXPECT_TRUE(stream_is_ready(stream.get(), 1 << 20));  // the player would wait for ever
    }
    const stream_ptr radio(open_stream(http->url("radio"), &format));
    ASSERT_TRUE(radio);
    EXPECT_EQ(radio->type, STREAMTYPE_PLAYLIST);
    EXPECT_EQ(stream_read_char(radio.get()), '#');
}

// The connection closes behind its last byte, perhaps before anybody has looked.
TEST_F(Network, AShortFileWithoutALengthOpens) {
    std::ofstream(folder->folder() + "/short") << "#EXTM3U\n1.mkv\n";
    for (int i = 0; i < 30; i++) ASSERT_EQ(failure(http->url("unsized/short")), "It opened.") << i;
}

TEST_F(Network, HttpsServersMustProveWhoTheyAre) {
    const local_server https("https", folder->folder());
    const std::string url = https.url("a b%2541.bin");
    EXPECT_EQ(failure(url), "The server can't prove that it is \"localhost\".");
    setenv("SSL_CERT_FILE", (folder->folder() + "/certificate.pem").c_str(), 1);
    EXPECT_EQ(failure(url), "It opened.");
    EXPECT_EQ(failure(https.url("circle/film.mkv")), "The server's answer makes no sense.");
    unsetenv("SSL_CERT_FILE");
}

TEST_F(Network, SitesSeeTheCookiesOfTheWebBrowser) {
    constexpr const char* stranger = "The server sent a web page instead of the file.";
    with_bridge([](engine_bridge& bridge) { bridge.cookies = {"theme=dark", "member=anna"}; });
    EXPECT_EQ(failure(address("member/")), stranger);
    default_load.origin.cookies = http->url("page.html");
    for (const char* way : {"member/", "on/member/", "on/on/member/"}) EXPECT_EQ(failure(address(way)), "It opened.");
    // Where a redirection leads, others may be known.
    with_bridge([](engine_bridge& bridge) { bridge.cookies_for = "/on/"; });
    EXPECT_EQ(failure(address("on/member/")), stranger);
    with_bridge([](engine_bridge& bridge) { bridge.cookies = {"theme=dark"}; });
    EXPECT_EQ(failure(address("on/redirect/member/")), "It opened.") << "that one sets it";
    EXPECT_EQ(failure(http->url("circle/on/film.mkv")), "The server's answer makes no sense.");
    default_load.origin = {};
    reset_bridge();
}

TEST(FilmCookies, GoBackToTheirServersAndDomains) {
    film_cookies cookies;
    cookies.take(address_t::parse("https://a.films.org/list"),
                 "own=1; path=/\nall=2; Domain=.films.org; Secure\nwrong=3; domain=shop.org\nlogin=4; path=/; known\n");
    const std::pair<const char*, std::vector<const char*>> cases[] = {
        {"https://a.films.org:99/1.ts", {"own=1", "all=2"}},
        {"http://a.films.org/1.ts", {"own=1"}},
        {"https://b.films.org/1.ts", {"all=2"}},
        {"https://notfilms.org/1.ts", {}},
        {"https://shop.org/1.ts", {}},
    };
    for (const auto& [url, wanted] : cases) {
        const address_t address = address_t::parse(url);
        std::string lines;
        for (const char* text : wanted) lines += film_cookies::line(text, address);
        EXPECT_EQ(cookies.shown_to(address), lines) << url;
    }
}

TEST(Address, ReferencesAreMeantBesideTheirDocument) {
    const std::pair<const char*, const char*> cases[] = {
        {"1.ts", "http://films.org/on/1.ts"},
        {"/1.ts", "http://films.org/1.ts"},
        {"//shop.org/1.ts", "http://shop.org/1.ts"},
        {"?1.ts", "http://films.org/on/list?1.ts"},
    };
    for (const auto& [reference, meant] : cases)
        EXPECT_EQ(address_beside("http://films.org/on/list?key=/1", reference), meant);
}

TEST_F(Network, Ftp) {
    const local_server ftp("ftp", folder->folder());
    for (const char* login : {"", "anna:geheim", "anonymous", "guest", "polite:geheim"}) {
        const stream_ptr stream(open_stream(ftp.url("a%20b%2541.bin", login)));
        ASSERT_TRUE(stream);
        compare_random_reads(*stream, sample(), 3, 100);
    }
    EXPECT_EQ(failure(ftp.url("a%20b%2541.bin", "anna:falsch")), "The user name or the password is wrong.");
    EXPECT_EQ(failure(ftp.url("nothing")), "There is no such file on the server.");
    EXPECT_EQ(failure(ftp.url("a%0D%0ADELE%20x")), "There is no such file on the server.");
    const local_server full("full", folder->folder());
    EXPECT_EQ(failure("ftp://127.0.0.1:" + std::to_string(full.port()) + "/a"), "The server is busy.");
    const local_server crowded("crowded", folder->folder());
    EXPECT_EQ(failure("ftp://anna:geheim@127.0.0.1:" + std::to_string(crowded.port()) + "/a"), "The server is busy.");
    const local_server encrypted("encrypted", folder->folder());
    EXPECT_TRUE(failure("ftp://127.0.0.1:" + std::to_string(encrypted.port()) + "/a")
                    .starts_with("This server takes only encrypted connections"));
}

TEST_F(Network, SmbWithTheCredentialsOfItsServer) {
    if (geteuid() != 0) GTEST_SKIP() << "smbd starts for root only";
    const local_server smb("smb", folder->folder());
    const stream_ptr stream(open_stream(smb.url("open/a b%41.bin")));
    ASSERT_TRUE(stream);
    compare_random_reads(*stream, sample(), 4, 300);

    const std::string closed = smb.url("closed/a b%41.bin");
    EXPECT_EQ(failure(closed), "The server asks for a user name and a password.");
    EXPECT_EQ(failure(smb.url("closed/a%20b%2541.bin", "root:falsch")),
              "The user name or the password is wrong, or this user isn't allowed here.");
    EXPECT_EQ(failure(smb.url("open/nothing")), "There is no such file on the server.");
    auto store = [](const char* user, const char* password) {
        with_bridge([&](engine_bridge& bridge) {
            bridge.user = user;
            bridge.password = password;
        });
    };
    store("root", "geheim");
    EXPECT_EQ(failure(closed), "It opened.");
    EXPECT_EQ(failure(smb.url("closed/a b%41.bin", "root")), "It opened.");
    EXPECT_NE(failure(smb.url("closed/a b%41.bin", "anna")), "It opened.");
    store("", "");
}

TEST_F(Network, AnSmbConnectionThatIsLostIsMadeAgain) {
    if (geteuid() != 0) GTEST_SKIP() << "smbd starts for root only";
    const local_server smb("smb", folder->folder());
    const stream_ptr stream(open_stream(smb.url("open/a b%41.bin")));
    ASSERT_TRUE(stream);
    std::vector<uint8_t> got(sample().size());
    ASSERT_EQ(stream_read(stream.get(), got.data(), 100'000), 100'000);
    smb.drop_smb_connection();
    const int rest = int(got.size()) - 100'000;
    EXPECT_EQ(stream_read(stream.get(), got.data() + 100'000, rest), rest);
    EXPECT_TRUE(got == sample());
    EXPECT_TRUE(stream->error.empty());
}

// Like a reader that needs the index at the end first.
TEST_F(Network, ALookElsewhereLosesNothing) {
    const local_server fresh("http", folder->folder());
    const stream_ptr stream(open_stream(fresh.url("a%20b%2541.bin")));
    ASSERT_TRUE(stream);
    ASSERT_TRUE(stream_enable_cache(stream.get(), 1'000'000, 600'000, 0));
    std::vector<uint8_t> got(900'000);
    for (const auto& [place, size] : {std::pair(1'400'000, 1000), {10, 900'000}}) {
        ASSERT_TRUE(stream_seek(stream.get(), place));
        ASSERT_EQ(stream_read(stream.get(), got.data(), size), size);
        EXPECT_TRUE(std::equal(got.begin(), got.begin() + size, sample().begin() + place));
    }
    const stream_ptr log(open_stream(fresh.url("log")));
    ASSERT_TRUE(log);
    std::string text(1000, 0);
    text.resize(size_t(stream_read(log.get(), text.data(), 1000)));
    const size_t last = text.rfind("bytes=", text.rfind("/log"));
    ASSERT_NE(last, text.npos) << text;
    EXPECT_GE(atoi(text.c_str() + last + 6), 600'000) << text;
}

TEST_F(Network, FilesThatGrowAreReadToTheirNewEnd) {
    const std::string path = folder->folder() + "/growing";
    for (const std::string& place : {path, http->url("growing")}) {
        std::ofstream file(path);
        file << std::string(10'000, 'a') << std::flush;
        const stream_ptr stream(open_stream(place));
        ASSERT_TRUE(stream);
        ASSERT_TRUE(stream_enable_cache(stream.get(), 300'000, 20'000, 0));  // more than there is: waits for the end
        file << std::string(500'000, 'b') << std::flush;
        clock.turn(600ms);  // for a while nobody doubts the end
        std::string got(510'000, 0);
        EXPECT_EQ(stream_read(stream.get(), got.data(), 510'000), 510'000) << place;
        EXPECT_EQ(stream->end_pos, 510'000) << place;
        EXPECT_TRUE(stream_seek(stream.get(), 0));
        EXPECT_EQ(stream_read(stream.get(), got.data(), 1), 1);
        EXPECT_EQ(stream->end_pos, 510'000) << place;
    }
}

// As happens when a reader changes its mind before anything has come.
TEST_F(Network, NothingIsReadAtTheEndAfterAPlaceThatWasLeftAtOnce) {
    stream_t stream;
    stream.url = address("");
    int format;
    ASSERT_TRUE(stream_info_network.open(stream, format));
    const auto size = int64_t(sample().size());
    std::vector<uint8_t> got(1000);
    for (const int64_t place : {int64_t(700'000), size}) ASSERT_TRUE(stream.seek(stream, place));
    EXPECT_EQ(stream.fill_buffer(stream, got.data(), 1000), 0);
    ASSERT_TRUE(stream.seek(stream, 5000));
    ASSERT_GT(stream.fill_buffer(stream, got.data(), 1000), 0);
    EXPECT_EQ(got[0], sample()[5000]);
}

// Its beginning is needed once more when the rest has gone by.
TEST_F(Network, ServersWithoutRangesCanBeReadAgainUntilTheFileIsUnderstood) {
    constexpr int size = 5 << 20;  // more than stays in memory
    const std::vector<uint8_t> bytes = random_bytes(size);
    std::ofstream(folder->folder() + "/large").write(reinterpret_cast<const char*>(bytes.data()), size);
    const stream_ptr stream(open_stream(http->url("plain/large")));
    ASSERT_TRUE(stream);
    std::vector<uint8_t> got(size);
    for (const int place : {0, 40}) {
        ASSERT_TRUE(stream_seek(stream.get(), place));
        ASSERT_EQ(stream_read(stream.get(), got.data(), size), size - place);
        EXPECT_TRUE(std::equal(bytes.begin() + place, bytes.end(), got.begin()));
    }
}

}  // namespace
