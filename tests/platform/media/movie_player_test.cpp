#include "platform/media/movie_player.h"

#define SDL_MAIN_HANDLED
#include <SDL.h>
#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>
#include <QThreadPool>
#include <QtEndian>
#include <atomic>
#include <cmath>
#include <thread>

#include "platform/media/video_decoder.h"
#include "tests/support/local_server.h"
#include "tests/support/touch.h"

namespace {

constexpr int patience = 60'000;
const std::string media = VESMIRA_MEDIA "/";

struct Watched {
    explicit Watched(const MovieRequest& request) : player(request) {
        QObject::connect(&player, &MoviePlayer::pictureDue,
                         [this](const MoviePicture& one) { pictures.push_back(one); });
        QObject::connect(&player, &MoviePlayer::ended, [this] { ended = true; });
        QObject::connect(&player, &MoviePlayer::failed, [this] { failed = true; });
    }
    bool showsOne() {
        return touch::waitFor([&] { return failed || !pictures.empty(); }, patience) && !failed;
    }
    bool playsToTheEnd() {
        player.setPaused(false);
        return touch::waitFor([&] { return ended || failed; }, patience) && !failed;
    }

    MoviePlayer player;
    std::vector<MoviePicture> pictures;
    bool ended = false, failed = false;
};

// Not by QProcess, whose way of forking the thread sanitizer doesn't survive.
QByteArray ffmpeg(const QStringList& arguments) {
    FILE* program = popen(qPrintable("ffmpeg -nostdin -v error '" + arguments.join("' '") + '\''), "r");
    if (!program) return {};
    QByteArray output;
    char block[4096];
    while (const size_t size = fread(block, 1, sizeof block, program)) output.append(block, qsizetype(size));
    pclose(program);
    return output;
}

TEST(MoviePlayerTest, ShowsThePictureThatFfmpegHasThere) {
    const struct {
        const char* name;
        double position;
        MoviePicture::Curve curve = MoviePicture::ordinary;
    } cases[] = {
        {"convert/tracks.mp4", 0},
        {"convert/tracks.mp4", 15.82},
        {"hevc.mp4", 0.4},
        {"portrait.mp4", 0},
        {"cut.mp4", 0},
        {"convert/ten_bits.mp4", 0.08},
        {"upright_pq.mp4", 0, MoviePicture::pq},
    };
    for (const auto& [name, position, curve] : cases) {
        SCOPED_TRACE(name);
        Watched movie({.address = media + name, .position = position + 0.01});
        ASSERT_TRUE(movie.showsOne());
        const MoviePicture& picture = movie.pictures.front();
        const int bytes = curve == MoviePicture::ordinary ? 1 : 2;
        EXPECT_EQ(picture.curve, curve);
        EXPECT_EQ(picture.bits, bytes == 2 ? 10 : 8);
        const QByteArray expected = ffmpeg({"-ss", QString::number(std::max(position - 0.01, 0.0)), "-i",
                                            QString::fromStdString(media + name), "-frames:v", "1", "-vsync", "0",
                                            "-pix_fmt", bytes == 2 ? "yuv420p10" : "yuv420p", "-f", "rawvideo", "-"});
        ASSERT_EQ(expected.size(), picture.width * picture.height * 3 / 2 * bytes);
        int wrongRows = 0;
        for (int y = 0; y < picture.height; ++y)
            wrongRows += memcmp(picture.planes[0] + y * picture.strides[0], expected.data() + y * picture.width * bytes,
                                size_t(picture.width * bytes)) != 0;
        EXPECT_EQ(wrongRows, 0);
        EXPECT_NEAR(picture.aspect, double(picture.width) / picture.height, 0.01);
    }
}

// Upright stripes, which only combs make uneven.
TEST(MoviePlayerTest, InterlacedFilmsLoseTheirCombs) {
    const QTemporaryDir folder;
    const QString film = folder.filePath("stripes.mp4");
    ffmpeg({"-f", "lavfi", "-i",
            "nullsrc=s=160x96:r=50:d=0.4,geq=lum=if(lt(mod(X+5*N\\,80)\\,40)\\,200\\,50):cb=128:cr=128,"
            "interlace=lowpass=0",
            "-c:v", "mpeg2video", "-q:v", "1", "-flags", "+ildct+ilme", film});
    Watched movie({.address = film.toStdString(), .position = 0.2});
    ASSERT_TRUE(movie.showsOne());
    const MoviePicture& picture = movie.pictures.front();
    int uneven = 0;
    for (int y = 1; y < picture.height; ++y)
        for (int x = 0; x < picture.width; ++x) {
            const uint8_t* const sample = picture.planes[0] + y * picture.strides[0] + x;
            uneven += std::abs(*sample - sample[-picture.strides[0]]) > 40;
        }
    EXPECT_EQ(uneven, 0);
}

TEST(MoviePlayerTest, KnowsTheColoursOfFilmsThatDontTellThem) {
    const QTemporaryDir folder;
    for (const auto& [size, matrix] : {std::pair("1280x536", MoviePicture::bt709), {"720x576", MoviePicture::bt601}}) {
        const QString path = folder.filePath(QString("%1.mp4").arg(size));
        ffmpeg({"-f", "lavfi", "-i", QString("color=red:d=0.1:s=%1").arg(size), "-c:v", "libx264", path});
        Watched movie({.address = path.toStdString()});
        ASSERT_TRUE(movie.showsOne());
        EXPECT_EQ(movie.pictures.front().matrix, matrix);
    }
}

// The brightness of these films tells the time.
TEST(MoviePlayerTest, SeeksExactlyHoweverFarAwayPicturesAndKeyFramesAre) {
    for (const char* name : {"places/slides.mp4", "places/one_key.mp4"}) {
        for (const double place : {31, 67, 111, 124, 155, 199}) {
            SCOPED_TRACE(name + std::to_string(place));
            Watched movie({.address = media + name});
            ASSERT_TRUE(movie.showsOne());
            movie.player.seek(place);
            const double standing = std::string_view(name) == "places/slides.mp4" ? std::floor(place / 20) * 20 : place;
            EXPECT_TRUE(touch::waitFor([&] { return std::abs(movie.pictures.back().planes[0][0] - 16 - standing) < 3; },
                                       patience));
            EXPECT_EQ(movie.player.position(), place);
        }
    }
}

TEST(MoviePlayerTest, HttpsServersMustProveWhoTheyAre) {
    const QTemporaryDir folder;
    ASSERT_TRUE(QFile::copy((media + "cut.mp4").c_str(), folder.filePath("film.mp4")));
    const local_server https("https", folder.path().toStdString());
    EXPECT_FALSE(Watched({.address = https.url("film.mp4")}).showsOne());
    qputenv("SSL_CERT_FILE", QFile::encodeName(folder.filePath("certificate.pem")));
    EXPECT_TRUE(Watched({.address = https.url("film.mp4")}).showsOne());
    qunsetenv("SSL_CERT_FILE");
}

template <int milliseconds>
libav::Decoder takesItsTime(const AVStream& stream) {
    libav::Decoder decoder = libav::decoderFor(stream, avcodec_find_decoder(stream.codecpar->codec_id));
    decoder->get_buffer2 = [](AVCodecContext* context, AVFrame* frame, int flags) {
        std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
        return avcodec_default_get_buffer2(context, frame, flags);
    };
    return libav::opened(std::move(decoder));
}

TEST(MoviePlayerTest, ALongWayFromAKeyFrameBeginsOnTheScreen) {
    static const std::vector<DecoderChoice> slow{{takesItsTime<20>}};
    Watched movie({.address = media + "places/one_key.mp4", .decoders = &slow});
    ASSERT_TRUE(movie.showsOne());
    movie.pictures.clear();
    movie.player.seek(4);
    ASSERT_TRUE(touch::waitFor([&] { return movie.pictures.size() == 2; }, patience));
    EXPECT_LT(movie.pictures[0].time, 3.5);
    EXPECT_NEAR(movie.pictures[1].time, 4, 0.01);
}

TEST(MoviePlayerTest, NoTrackWaitsForEverForTheOther) {
    for (const char* name : {"convert/slides.mp4", "convert/short_sound.mp4"}) {
        SCOPED_TRACE(name);
        Watched movie({.address = media + name});
        ASSERT_TRUE(movie.showsOne());
        movie.player.setPaused(false);
        ASSERT_TRUE(touch::waitFor([&] { return movie.player.position() > 1; }, patience));
        movie.player.seek(39.5);
        EXPECT_TRUE(movie.playsToTheEnd());
    }
}

TEST(MoviePlayerTest, AFilmEndsWhereItsEditListDoes) {
    const QTemporaryDir folder;
    const QString slides = folder.filePath("slides.mp4");  // at 0, 0.2, 3.4 and 3.6 s, of which the last is read second
    ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=64x64:r=5:d=0.8,setpts=(N*0.2+gte(N\\,2)*3)/TB", "-fps_mode", "vfr",
            "-c:v", "libx264", "-bf", "2", "-x264-params", "b-adapt=0", slides});
    for (const QString& name : {QString((media + "cut.mp4").c_str()), slides}) {
        QFile film(folder.filePath("film.mp4"));
        film.remove();
        ASSERT_TRUE(QFile::copy(name, film.fileName()) && film.open(QIODevice::ReadWrite));
        ASSERT_TRUE(film.seek(film.readAll().indexOf("elst") + 12));
        film.write("\0\0\x03\xE8", 4);  // 1000 ms
        film.close();
        Watched movie({.address = film.fileName().toStdString()});
        EXPECT_TRUE(movie.playsToTheEnd());
        EXPECT_NEAR(movie.player.position(), 1, 0.3) << name.toStdString();
    }
}

libav::Decoder breaksAfterTwentyPictures(const AVStream& stream) {
    static std::atomic<int> pictures;
    pictures = 0;
    libav::Decoder decoder = libav::decoderFor(stream, avcodec_find_decoder(stream.codecpar->codec_id));
    decoder->get_buffer2 = [](AVCodecContext* context, AVFrame* frame, int flags) {
        return pictures++ >= 20 ? AVERROR(EIO) : avcodec_default_get_buffer2(context, frame, flags);
    };
    return libav::opened(std::move(decoder));
}

TEST(MoviePlayerTest, ADecoderThatFailsFallsToTheNext) {
    static const std::vector<DecoderChoice> broken{{[](const AVStream&) { return libav::Decoder(); }},
                                                   {breaksAfterTwentyPictures}};
    static const std::vector<DecoderChoice> all{broken[0], broken[1], machineDecoders().back()};
    Watched saved({.address = media + "convert/tracks.mp4", .position = 38, .decoders = &all});
    EXPECT_TRUE(saved.playsToTheEnd());
    EXPECT_NEAR(saved.pictures.back().time, 39.98, 0.05);
    Watched lost({.address = media + "convert/tracks.mp4", .position = 38, .decoders = &broken});
    EXPECT_FALSE(lost.playsToTheEnd());
    EXPECT_TRUE(lost.failed);
}

// SDL keeps the driver with which an earlier test has started it.
void changeSoundDriver(const char* driver) {
    QThreadPool::globalInstance()->waitForDone();  // the device has closed
    qputenv("SDL_AUDIODRIVER", driver);
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

// What reaches the device, without the silence around it. Where a busy machine was late there is silence in it too,
// into which the last sample fades: both are left out. Silence in which the sound breaks off was played as it is.
std::vector<int16_t> leftChannelIn(const QString& recording) {
    QFile file(recording);
    const QByteArray bytes = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    std::vector<int16_t> left;
    const auto fades = [&] {
        return left.size() > 1 && left.back() * left.end()[-2] > 0 && std::abs(left.back()) <= std::abs(left.end()[-2]);
    };
    int silence = 0;
    const auto dropFade = [&] {  // false before silence that was played
        const size_t before = left.size();
        while (silence > 44 && fades()) left.pop_back();
        return silence <= 44 || before == 0 || before - left.size() > 20;
    };
    for (qsizetype i = 0; i + 4 <= bytes.size(); i += 4) {
        const auto sample = qFromLittleEndian<int16_t>(bytes.data() + i);
        if (sample == 0) {
            silence++;
            continue;
        }
        if (!dropFade()) left.insert(left.end(), silence, 0);
        silence = 0;
        left.push_back(sample);
    }
    dropFade();
    return left;
}

// Where devices play from now on.
QString recordingIn(const QTemporaryDir& folder) {
    const QString path = folder.filePath("sound");
    changeSoundDriver("disk");
    qputenv("SDL_DISKAUDIOFILE", path.toUtf8());
    return path;
}

TEST(MoviePlayerTest, PicturesGoByWhatIsHeard) {
    const QTemporaryDir folder;
    const QString recording = recordingIn(folder);
    for (const double delay : {1.0, -1.0}) {
        SCOPED_TRACE(delay);
        QThreadPool::globalInstance()->waitForDone();  // the last device has closed
        Watched movie({.address = media + "convert/tracks.mp4"});
        movie.player.setSoundDelay(delay);
        movie.player.setPaused(false);
        ASSERT_TRUE(touch::waitFor([&] { return movie.player.position() > 3; }));
        movie.player.setPaused(true);
        touch::settle(1000);  // more than the device has waiting
        const double heard = double(leftChannelIn(recording).size()) / 44100;
        EXPECT_NEAR(heard, movie.player.position() - std::max(delay, 0.0), 0.15);
    }
}

TEST(MoviePlayerTest, PicturesThatComeFarTooLateHoldUpNoSound) {
    static const std::vector<DecoderChoice> slow{{takesItsTime<500>}};
    const QTemporaryDir folder;
    const QString recording = recordingIn(folder);
    {
        Watched movie({.address = media + "convert/tracks.mp4", .decoders = &slow});
        movie.player.setSpeed(4);
        movie.player.setPaused(false);
        EXPECT_TRUE(touch::waitFor([&] { return movie.player.position() > 20; }, patience));
        EXPECT_GT(movie.pictures.back().time, 9) << "they go on from a later key frame";
    }
    QThreadPool::globalInstance()->waitForDone();  // the device has closed
    EXPECT_GT(double(leftChannelIn(recording).size()) / 44100, 3);
}

TEST(MoviePlayerTest, SoundKeepsItsPitchAndLoudnessAndLosesItsPadding) {
    for (const double speed : {1.0, 2.0, 0.4}) {
        SCOPED_TRACE(speed);
        const QTemporaryDir folder;
        const QString recording = recordingIn(folder);
        {
            Watched movie({.address = media + "convert/tone.mp3"});
            movie.player.setSpeed(speed);
            EXPECT_TRUE(movie.playsToTheEnd());
        }
        QThreadPool::globalInstance()->waitForDone();  // the device has closed
        const std::vector<int16_t> sound = leftChannelIn(recording);
        ASSERT_FALSE(sound.empty());
        const double seconds = double(sound.size()) / 44100;
        EXPECT_NEAR(seconds * speed, 1, speed == 1 ? 0.02 : 0.08);
        int rises = 0;
        double power = 0;
        for (size_t i = 1; i < sound.size(); ++i) {
            rises += sound[i - 1] < 0 && sound[i] > 0;
            power += double(sound[i]) * sound[i] / double(sound.size());
        }
        EXPECT_NEAR(rises / seconds, 1000, 40);
        EXPECT_NEAR(std::sqrt(2 * power), 4000, 300);
    }
}

// A device that is opened for a song begins the recording anew.
TEST(MoviePlayerTest, SongsOfAllKindsFollowEachOtherOnOneDevice) {
    const QTemporaryDir folder;
    const QString recording = recordingIn(folder);
    std::vector<std::unique_ptr<Watched>> songs;
    for (const auto& [name, rate] : {std::pair("a.wav", 8000),
                                     {"b.flac", 96000},
                                     {"c.mp3", 48000},
                                     {"d.m4a", 44100},
                                     {"e.wma", 44100},
                                     {"f.ogg", 44100}}) {
        const QString path = folder.filePath(name);
        ffmpeg({"-f", "lavfi", "-i", QString("anoisesrc=r=%1:d=1:a=0.3:seed=1").arg(rate), path});
        const int deviceRate = songs.empty() ? 0 : songs.front()->player.soundRate();
        songs.push_back(
            std::make_unique<Watched>(MovieRequest{.address = path.toStdString(), .soundRate = deviceRate}));
        ASSERT_TRUE(touch::waitFor([&] { return songs.back()->player.isReady(); }, patience)) << name;
        if (songs.size() > 1) songs.end()[-2]->player.setNext(&songs.back()->player);
    }
    songs.front()->player.setPaused(false);
    EXPECT_TRUE(touch::waitFor([&] { return songs.back()->ended; }, patience));
    const size_t count = songs.size();
    songs.clear();
    QThreadPool::globalInstance()->waitForDone();  // the device has closed
    constexpr int lost = 44100 % 2048;             // by FFmpeg's encoder for WMA
    EXPECT_NEAR(double(leftChannelIn(recording).size() + lost) / 44100, double(count), 0.003);
}

}  // namespace
