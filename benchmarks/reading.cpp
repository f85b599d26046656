// Opens files, reads all their packets and seeks in them, with our reader and with FFmpeg alone, by turns. Prints the
// best time of each; of the processor, so that what else runs matters little.
//
//   bench_reading [-demuxer NAME] FILE...
//
// With a name, that reader runs against our own FFmpeg reader, as the player would use the two.
#include <cstdio>
#include <ctime>
#include <functional>

#include "engine/base/lavc.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"

namespace {

constexpr int ROUNDS = 5;

struct timing {
    double open = 1e9, read = 1e9, seek = 1e9;  // milliseconds
    long packets = 0;
    std::string reader = "FFmpeg";
};

double milliseconds(const std::function<void()>& work) {
    clock_t begin = clock();
    work();
    return double(clock() - begin) * 1000 / CLOCKS_PER_SEC;
}

constexpr double PLACES[] = {0.5, 0.1, 0.9, 0.25, 0.99};

void time_ours(const char* path, const std::string& reader, timing& best) {
    best.reader = "failed";
    stream_ptr stream(open_stream(path));
    if (!stream) return;
    default_load.demuxer_name = reader;
    demuxer_t* demuxer = nullptr;
    best.open = std::min(best.open, milliseconds([&] { demuxer = demux_open(stream.get(), 0, -1, -1, -1, path); }));
    if (!demuxer) return;
    best.reader = demuxer->desc->name;
    uint8_t* start;
    double length = demuxer_get_time_length(demuxer);
    double seeks = milliseconds([&] {
        for (double place : PLACES) {
            demux_seek(demuxer, float(place * length), 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
            ds_get_packet(demuxer->video->sh ? demuxer->video : demuxer->audio, &start);
        }
    });
    best.seek = std::min(best.seek, seeks / std::size(PLACES));
    demux_seek(demuxer, 0, 0, SEEK_ABSOLUTE);
    demuxer->video->eof = !demuxer->video->sh;  // asking for what isn't there would queue the whole file
    demuxer->audio->eof = !demuxer->audio->sh;
    best.packets = 0;
    best.read = std::min(best.read, milliseconds([&] {
                             // As a player does it: whichever is behind.
                             demux_stream_t *video = demuxer->video, *audio = demuxer->audio;
                             while (!video->eof || !audio->eof) {
                                 demux_stream_t* ds =
                                     audio->eof || (!video->eof && video->pts <= audio->pts) ? video : audio;
                                 if (ds_get_packet(ds, &start) >= 0) best.packets++;
                             }
                         }));
    free_demuxer(demuxer);
}

void time_ffmpeg(const char* path, timing& best) {
    AVFormatContext* context = nullptr;
    double open = milliseconds([&] {
        if (avformat_open_input(&context, path, nullptr, nullptr) >= 0) avformat_find_stream_info(context, nullptr);
    });
    if (!context) return;
    best.open = std::min(best.open, open);
    AVPacket* packet = av_packet_alloc();
    int video = av_find_best_stream(context, AVMEDIA_TYPE_VIDEO, -1, -1, nullptr, 0);
    double seeks = milliseconds([&] {
        for (double place : PLACES) {
            av_seek_frame(context, -1, int64_t(place * double(context->duration)), AVSEEK_FLAG_BACKWARD);
            while (av_read_frame(context, packet) >= 0) {
                bool found = video < 0 || packet->stream_index == video;
                av_packet_unref(packet);
                if (found) break;
            }
        }
    });
    best.seek = std::min(best.seek, seeks / std::size(PLACES));
    av_seek_frame(context, -1, 0, AVSEEK_FLAG_BACKWARD);
    best.packets = 0;
    best.read = std::min(best.read, milliseconds([&] {
                             while (av_read_frame(context, packet) >= 0) {
                                 best.packets++;
                                 av_packet_unref(packet);
                             }
                         }));
    av_packet_free(&packet);
    avformat_close_input(&context);
}

}  // namespace

int main(int argc, char** argv) {
    init_avformat();
    const bool named = argc > 2 && std::string(argv[1]) == "-demuxer";
    mp_msg_level_all = MSGL_FATAL;
    for (int i = named ? 3 : 1; i < argc; i++) {
        timing ours, ffmpeg;
        for (int round = 0; round < ROUNDS; round++) {
            time_ours(argv[i], named ? argv[2] : "", ours);
            if (named)
                time_ours(argv[i], "lavf", ffmpeg);
            else
                time_ffmpeg(argv[i], ffmpeg);
        }
        fprintf(stderr, "%s\n", argv[i]);
        for (const timing& time : {ours, ffmpeg})
            fprintf(stderr, "  %-9s open %7.2f ms  read %8.1f ms (%ld packets)  seek %6.2f ms\n", time.reader.c_str(),
                    time.open, time.read, time.packets, time.seek);
        fprintf(stderr, "  ratio          %7.2f          %6.2f                    %6.2f\n", ours.open / ffmpeg.open,
                ours.read / ffmpeg.read, ours.seek / ffmpeg.seek);
    }
}
