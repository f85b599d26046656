#include "platform/media/filter_graph.h"

#include "platform/foundation/late_library.h"

extern "C" {
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

#define FILTERS(function) LATE_FUNCTION(library(), function)

namespace {

const LateLibrary& library() {
    static const LateLibrary library("libavfilter.so." AV_STRINGIFY(LIBAVFILTER_VERSION_MAJOR));
    return library;
}

std::string channelMask(const AVChannelLayout& layout) {
    char text[24];
    std::snprintf(text, sizeof text, "0x%llx", static_cast<unsigned long long>(layout.u.mask));
    return text;
}

// The filter that takes such frames in.
std::string sourceFor(const AVFrame& frame) {
    using std::to_string;
    if (frame.width) {
        return "buffer@in=time_base=1/1:video_size=" + to_string(frame.width) + 'x' + to_string(frame.height) +
               ":pix_fmt=" + to_string(frame.format);
    }
    const AVChannelLayout& layout = frame.ch_layout;
    return "abuffer@in=sample_rate=" + to_string(frame.sample_rate) + ":sample_fmt=" + to_string(frame.format) +
           (layout.order == AV_CHANNEL_ORDER_NATIVE ? ":channel_layout=" + channelMask(layout)
                                                    : ":channels=" + to_string(layout.nb_channels));
}

}  // namespace

bool FilterGraph::build(const AVFrame& like, const std::string& filters) {
    graph_.reset(library() ? FILTERS(avfilter_graph_alloc)() : nullptr);
    if (!graph_) return false;
    graph_->nb_threads = 1;
    format_ = sourceFor(like);
    const std::string sink = like.width ? "buffersink@out" : "abuffersink@out";
    const std::string row = format_ + ',' + filters + ',' + sink;
    if (FILTERS(avfilter_graph_parse_ptr)(graph_.get(), row.c_str(), nullptr, nullptr, nullptr) < 0 ||
        FILTERS(avfilter_graph_config)(graph_.get(), nullptr) < 0) {
        clear();
        return false;
    }
    source_ = FILTERS(avfilter_graph_get_filter)(graph_.get(), like.width ? "buffer@in" : "abuffer@in");
    sink_ = FILTERS(avfilter_graph_get_filter)(graph_.get(), sink.c_str());
    return true;
}

void FilterGraph::release(AVFilterGraph** graph) {
    FILTERS(avfilter_graph_free)(graph);
}

bool FilterGraph::fits(const AVFrame& frame) const {
    return graph_ && format_ == sourceFor(frame);
}

void FilterGraph::put(AVFrame* frame) {
    if (graph_ && FILTERS(av_buffersrc_add_frame)(source_, frame) < 0) clear();
}

libav::Frame FilterGraph::take() {
    libav::Frame frame(av_frame_alloc());
    return graph_ && frame && FILTERS(av_buffersink_get_frame)(sink_, frame.get()) >= 0 ? std::move(frame)
                                                                                        : libav::Frame();
}
