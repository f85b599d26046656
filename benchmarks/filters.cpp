// Times video filters on 1080p pictures in memory, beside FFmpeg's if a second text is given. Prints the milliseconds
// for each picture that goes in, by the clock and of all processors together: the best of three rounds.
//
//   bench_filters [-threads N] [-pictures N] [-format NAME] FILTERS [FFMPEG_FILTERS]
//   bench_filters -threads 2 yadif=0 yadif=0
#include <chrono>
#include <cstdio>
#include <ctime>
#include <functional>

#include "engine/base/ffmpeg.h"
#include "engine/control/option_table.h"
#include "engine/video/bands.h"
#include "engine/video/vf.h"
#include "engine/video/video_out.h"

extern "C" {
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

namespace {

constexpr int width = 1920, height = 1080, rounds = 3;
int pictures = 30;
uint32_t format = IMGFMT_YV12;

void require(bool done, const char* what) {
    if (done) return;
    fprintf(stderr, "%s\n", what);
    exit(1);
}

// Filters of FFmpeg, from the first of the text to a sink.
struct ffmpeg_graph {
    // The text must leave no open ends, since no inputs or outputs are passed for them. The sink
    // gets a name of its own so that take() can find it. The number of threads is set before
    // parsing, because the filters are created there.
    explicit ffmpeg_graph(const std::string& text) {
        graph->nb_threads = filter_threads;
        require(avfilter_graph_parse_ptr(graph, (text + ",buffersink@out").c_str(), nullptr, nullptr, nullptr) >= 0 &&
                    avfilter_graph_config(graph, nullptr) >= 0,
                "FFmpeg refuses its filters.");
    }
    ~ffmpeg_graph() { avfilter_graph_free(&graph); }
    bool take(AVFrame* frame) {
        // Lets go of the last picture before the frame is filled again. False means that the graph
        // has no picture to give at the moment, or none any more.
        av_frame_unref(frame);
        return av_buffersink_get_frame(avfilter_graph_get_filter(graph, "buffersink@out"), frame) >= 0;
    }

    AVFilterGraph* graph = avfilter_graph_alloc();
};

std::string pixel_format() {
    return std::to_string(imgfmt2pixfmt(format));
}

// Fifty pictures a second are woven into 25 interlaced ones, and the noise changes with time, so
// neighbouring pictures differ everywhere. Ten of them are enough, as the timing goes round them
// in a circle.
std::vector<AVFrame*> noisy_interlaced_film() {
    ffmpeg_graph source("testsrc2=size=1920x1080:rate=50,noise=alls=12:allf=t,interlace,format=" + pixel_format());
    std::vector<AVFrame*> film(10);
    for (AVFrame*& frame : film) require(source.take(frame = av_frame_alloc()), "There are no pictures.");
    return film;
}

// Picture numbers run on through the rounds, 30 to 59 in the second one by default, so that time
// stamps made from them never go back. clock() adds up the processor time of all threads and can
// therefore exceed the elapsed time. The best of each is kept by itself, and the two may come from
// different rounds.
void measure(const std::string& name, const std::function<void(int number)>& filter) {
    double best_time = 1e9, best_processor = 1e9;
    for (int round = 0; round < rounds; round++) {
        const auto start = std::chrono::steady_clock::now();
        const clock_t processor = clock();
        for (int i = 0; i < pictures; i++) filter(round * pictures + i);
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        best_time = std::min(best_time, time.count() / pictures);
        best_processor = std::min(best_processor, double(clock() - processor) * 1000 / CLOCKS_PER_SEC / pictures);
    }
    printf("%-40s %8.2f ms %8.2f ms of processors\n", name.c_str(), best_time, best_processor);
}

// An output that takes each format and shows nothing, so that the time measured is that of the
// filters.
int take_everything(uint32_t request, void*) {
    if (request == VOCTRL_QUERY_FORMAT) return VFCAP_CSP_SUPPORTED | VFCAP_CSP_SUPPORTED_BY_HW | VFCAP_ACCEPT_STRIDE;
    return request == VOCTRL_DRAW_IMAGE ? VO_TRUE : VO_NOTIMPL;
}
constexpr vo_functions_t nowhere = {
    .config = [](uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, const char*, uint32_t) { return 0; },
    .control = take_everything,
    .draw_osd = [] {},
    .flip_page = [] {}};

void time_ours(const std::string& text, const std::vector<AVFrame*>& film) {
    m_type_filters.parse({}, "vf", text, &vf_settings);
    vf_instance_t* const head = append_filters(vf_open_output(nowhere, {.correct_pts = true}));
    head->w = width, head->h = height;
    require(head->next && head->query_format(*head, format), "The filter doesn't open, or wants another -format.");
    require(vf_config_wrapper(*head, width, height, width, height, 0, format), "The filters refuse these pictures.");
    constexpr int blocks_across = (width + 15) / 16;
    // One value for each block of 16 by 16, rounded up at the edges: 120 across and 68 down, as
    // 1080 / 16 is 67.5. The pictures only point to this table, so it has to outlive the
    // measuring.
    const std::vector<int8_t> quantisers(blocks_across * ((height + 15) / 16), 10);
    measure(text, [&](int number) {
        const AVFrame* const frame = film[size_t(number) % film.size()];
        // The picture lends the film's own memory instead of copying it, which would be timed as
        // well. It is marked as to be preserved because the same frames come round again.
        mp_image_t& mpi = *vf_get_image(head, format, MP_IMGTYPE_EXPORT, MP_IMGFLAG_PRESERVE, width, height);
        std::copy_n(frame->data, 4, mpi.planes);
        std::copy_n(frame->linesize, 4, mpi.stride);
        // The deleter does nothing, since the frame belongs to the film.
        mpi.memory = std::shared_ptr<const void>(frame, [](const void*) {});
        mpi.fields = MP_IMGFIELD_ORDERED | MP_IMGFIELD_TOP_FIRST | MP_IMGFIELD_INTERLACED;
        mpi.qscale = quantisers.data();
        mpi.qstride = blocks_across;
        // One picture in can give none, one or several out. Taking all that are queued before the
        // next goes in counts their cost too.
        vf_put_image(*head, mpi, number / 25.0);
        while (vf_output_queued_frame(*head) > 0) continue;
    });
    vf_uninit_filter_chain(head);
}

void time_ffmpeg(const std::string& text, const std::vector<AVFrame*>& film) {
    // With a time base of 1/25 the picture's number is its time stamp, which matches number / 25.0
    // in time_ours.
    ffmpeg_graph filters("buffer=video_size=1920x1080:pix_fmt=" + pixel_format() + ":time_base=1/25:frame_rate=25," +
                         text);
    AVFrame* result = av_frame_alloc();
    measure("FFmpeg: " + text, [&](int number) {
        AVFrame* const frame = film[size_t(number) % film.size()];
        frame->pts = number;
        // The source is the first filter in the text and so the first of the graph. Writing makes
        // a new reference, and the film keeps its frame for the next time round.
        require(av_buffersrc_write_frame(filters.graph->filters[0], frame) >= 0, "FFmpeg refuses a picture.");
        while (filters.take(result)) continue;
    });
    av_frame_free(&result);
}

}  // namespace

int main(int count, char** arguments) {
    filter_threads = 1;
    std::vector<std::string> texts;
    for (int i = 1; i < count; i++) {
        const std::string word = arguments[i];
        // An option counts only if a value follows. As the last word it is taken for a filter
        // text.
        if (word == "-threads" && i + 1 < count)
            filter_threads = atoi(arguments[++i]);
        else if (word == "-pictures" && i + 1 < count)
            pictures = atoi(arguments[++i]);
        else if (word == "-format" && i + 1 < count)
            format = imgfmt_by_name(arguments[++i]);
        else
            texts.push_back(word);
    }
    // atoi gives 0 for what isn't a number, so such a count of pictures ends here too.
    require(!texts.empty() && format && pictures > 0,
            "bench_filters [-threads N] [-pictures N] [-format NAME] FILTERS [FFMPEG_FILTERS]");
    // Made after the options are read, because the film is in the chosen format.
    const std::vector<AVFrame*> film = noisy_interlaced_film();
    time_ours(texts[0], film);
    if (texts.size() > 1) time_ffmpeg(texts[1], film);
}
