// How far picture and sound are apart by each way to play, in the whole application: bench_ways_sync [WAY...]
//
// No clock of ours is believed. The film clicks once a second, this program is the sound device, and the moments at
// which it plays the clicks are compared with those at which the screen gets its pictures. Needs ffmpeg and a display.
#define SDL_MAIN_HANDLED
#include <SDL.h>

#include <QApplication>
#include <QProcess>
#include <QTemporaryDir>
#include <QTimer>
#include <algorithm>
#include <chrono>
#include <clocale>
#include <cmath>
#include <cstdio>
#include <map>
#include <mutex>
#include <thread>

#include "app/data/settings_store.h"
#include "app/launch/application.h"
#include "app/player/playback_view_controller.h"
#include "engine/base/player_bridge.h"

namespace {

constexpr double goal = 40;  // milliseconds

double now() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void wait(double seconds) {
    QEventLoop loop;
    QTimer::singleShot(int(seconds * 1000), &loop, &QEventLoop::quit);
    loop.exec();
}

std::mutex mutex;
std::vector<double> clicks;  // when each was heard

std::map<SDL_AudioDeviceID, std::jthread> devices;  // opened and closed by one thread at a time
SDL_AudioSpec lastFormat;

// Like a sound card, it asks for a block while the one before it plays.
void playBlocks(std::stop_token closed, SDL_AudioSpec format) {
    std::vector<int16_t> block(size_t(format.samples) * format.channels);
    const double began = now();
    double lastLoud = 0;
    for (int64_t frames = format.samples; !closed.stop_requested(); frames += format.samples) {
        format.callback(format.userdata, reinterpret_cast<uint8_t*>(block.data()), int(block.size() * 2));
        const double start = began + double(frames) / format.freq;
        for (size_t i = 0; i < format.samples; ++i) {
            const double heard = start + double(i) / format.freq;
            if (std::abs(block[i * format.channels]) < 3000 || heard - std::exchange(lastLoud, heard) < 0.1) continue;
            const std::lock_guard lock(mutex);
            clicks.push_back(heard);
        }
        std::this_thread::sleep_for(std::chrono::duration<double>(start - now()));
    }
}

bool makeFilms(const QString& folder) {
    const auto ffmpeg = [](const QString& arguments) {
        return QProcess::execute("ffmpeg", QProcess::splitCommand("-nostdin -v error " + arguments)) == 0;
    };
    const QString source = folder + "/source.mov";
    return ffmpeg(
               "-f lavfi -i testsrc2=1280x720:25 -f lavfi -i aevalsrc='lt(mod(t,1),0.02)*sin(6283*t)/2':s=48000 "
               "-t 60 -ac 2 -c:v libx264 -preset ultrafast -bf 2 -g 50 -c:a pcm_s16le " +
               source) &&
           ffmpeg(QString("-i %1 -c:v copy -c:a aac %2/aac.mp4 -c:v copy -c:a ac3 %2/ac3.mp4 "
                          "-c:v copy -c:a ac3 %2/ac3.mkv")
                      .arg(source, folder));
}

// By how many milliseconds each picture of the next seconds is ahead of its sound. The first stands still until the
// sound begins, and doesn't count.
std::vector<double> watch(PlaySession& session, double seconds) {
    std::vector<std::pair<double, double>> pictures;
    const QObject watcher;
    QObject::connect(&session, &PlaySession::pictureReady, &watcher,
                     [&](const auto& picture) { pictures.emplace_back(now(), picture->pts); });
    const double began = now();
    wait(seconds);
    const std::lock_guard lock(mutex);
    std::vector<double> errors;
    for (size_t i = 1; i < pictures.size(); ++i) {
        const auto [shown, position] = pictures[i];
        const auto click = std::ranges::lower_bound(clicks, std::max(shown - 0.5, began + 0.2));
        if (click != clicks.end()) errors.push_back(std::remainder(position - (shown - *click), 1) * 1000);
    }
    return errors;
}

void report(const char* when, std::vector<double> errors) {
    if (errors.empty()) return void(std::printf("  %-14s nothing was seen and heard\n", when));
    std::ranges::sort(errors);
    std::printf("  %-14s %4zu pictures, ahead by %6.1f ms (%6.1f to %6.1f), %zd beyond %.0f\n", when, errors.size(),
                errors[errors.size() / 2], errors.front(), errors.back(),
                std::ranges::count_if(errors, [](double error) { return std::abs(error) > goal; }), goal);
}

void playAndReport(const PlayRequest& request, Way way) {
    PlaySession& session = PlaybackViewController::play(request)->session();
    report("from the start", watch(session, 16));  // in hybrid playback, over three joints
    for (const double place : {41.3, 20.6}) {
        session.absoluteSeek(place);
        report("after a seek", watch(session, 4));
    }
    session.setPaused(true);
    wait(1);
    session.setPaused(false);
    report("after a pause", watch(session, 4));
    if (session.way() != way) std::puts("  but it was played another way");
    session.close();
    wait(1);
}

}  // namespace

// These take the place of SDL's.
const char* SDL_GetCurrentAudioDriver() {
    return "benchmark";
}
SDL_AudioDeviceID SDL_OpenAudioDevice(const char*, int, const SDL_AudioSpec* format, SDL_AudioSpec*, int) {
    static SDL_AudioDeviceID last = 0;
    lastFormat = *format;
    return ++last;
}
void SDL_PauseAudioDevice(SDL_AudioDeviceID device, int) {
    devices[device] = std::jthread(playBlocks, lastFormat);
}
SDL_AudioStatus SDL_GetAudioDeviceStatus(SDL_AudioDeviceID) {
    return SDL_AUDIO_PLAYING;
}
void SDL_CloseAudioDevice(SDL_AudioDeviceID device) {
    devices.erase(device);
}

int main(int argc, char** argv) {
    QTemporaryDir home;
    qputenv("VESMIRA_HOME", home.path().toUtf8());
    qputenv("SDL_AUDIODRIVER", "dummy");
    QApplication application(argc, argv);
    std::setlocale(LC_NUMERIC, "C");
    if (!makeFilms(home.path())) return 1;
    SettingsStore::setOn("AutoDiscover", false);
    Application delegate;
    delegate.launch();

    const std::tuple<const char*, Way, const char*> ways[] = {{"engine", Way::engine, "ac3.mkv"},
                                                              {"system", Way::system, "aac.mp4"},
                                                              {"mixed", Way::mixed, "ac3.mp4"},
                                                              {"hybrid", Way::hybrid, "ac3.mkv"}};
    for (const auto& [name, way, file] : ways) {
        if (argc > 1 && !application.arguments().contains(name)) continue;
        std::puts(name);
        playAndReport({.playlist = {home.filePath(file)},
                       .start = 0,
                       .conversionKind = way == Way::hybrid ? ConversionKind::hybrid : ConversionKind::none,
                       .sliceLength = 1'500'000},
                      way);
    }
    home.remove();
    std::fflush(stdout);
    std::_Exit(0);
}
