// Reads a subtitle file of 20,000 entries, ours and FFmpeg's way, and looks one up as often as pictures do.
extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <chrono>
#include <cstdio>
#include <fstream>
#include <functional>

#include "engine/subtitles/subtitles.h"
#include "engine/subtitles/track.h"

namespace {

constexpr int entries = 20'000;

double milliseconds(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

void write_film(const std::string& path) {
    std::ofstream file(path);
    const auto time = [](int ms) {
        char text[32];
        std::snprintf(text, sizeof text, "%02d:%02d:%02d,%03d", ms / 3600000, ms / 60000 % 60, ms / 1000 % 60,
                      ms % 1000);
        return std::string(text);
    };
    for (int i = 0; i < entries; i++)
        file << i + 1 << '\n'
             << time(i * 500) << " --> " << time(i * 500 + 450)
             << "\n<i>When the ice came,</i>\nthe light stayed on.\n\n";
}

int read_with_ffmpeg(const std::string& path) {
    AVFormatContext* context = nullptr;
    if (avformat_open_input(&context, path.c_str(), nullptr, nullptr) < 0) return 0;
    AVCodecContext* decoder = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_SUBRIP));
    avcodec_open2(decoder, nullptr, nullptr);
    AVPacket* packet = av_packet_alloc();
    int count = 0;
    while (av_read_frame(context, packet) >= 0) {
        AVSubtitle subtitle;
        int got = 0;
        avcodec_decode_subtitle2(decoder, &subtitle, &got, packet);
        if (got) avsubtitle_free(&subtitle);
        count += got;
        av_packet_unref(packet);
    }
    av_packet_free(&packet);
    avcodec_free_context(&decoder);
    avformat_close_input(&context);
    return count;
}

}  // namespace

int main() {
    const std::string path = "/tmp/bench_subtitles.srt";
    write_film(path);
    std::shared_ptr<external_subtitle> file;
    int count = 0;
    for (int round = 0; round < 3; round++) {
        const double ours = milliseconds([&] { file = load_subtitle_file(path, 25, "UTF-8"); });
        const double theirs = milliseconds([&] { count = read_with_ffmpeg(path); });
        std::printf("read %d entries: %.1f ms, FFmpeg %d in %.1f ms\n", file->track->count(), ours, count, theirs);
    }
    int64_t next = 0;
    const double looks = milliseconds([&] {
        for (int i = 0; i < entries; i++) file->track->visible(i * 500, next);
    });
    std::printf("one look: %.2f microseconds\n", looks * 1000 / entries);
    std::remove(path.c_str());
}
