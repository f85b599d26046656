/*
 * Plays a media file packet by packet and collects the pictures that reach the video output, so
 * that tests can hold them against those of the ffmpeg program. The constructor builds the chain
 * from stream to decoder and may stop half way, so callers test the object before they use it. A
 * step that yields a picture moves whatever the engine bridge kept into shown; the free functions
 * then turn both sides into bytes and measure how far apart they are.
 */
#include "tests/engine/codecs/film.h"

#include <cmath>
#include <cstdio>
#include <utility>

#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_video.h"
#include "engine/control/engine.h"
#include "engine/video/vf.h"
#include "engine/video/video_out.h"
#include "tests/support/engine_bridge.h"

namespace {

std::string full_path(const std::string& path) {
    return path.starts_with('/') ? path : std::string(VESMIRA_MEDIA "/") + path;
}

}  // namespace

film::film(const std::string& path) {
    if (video_codecs.empty()) parse_codec_cfg(nullptr);
    allow_engine_waits();
    stream_ = open_stream(full_path(path));
    if (!stream_) return;
    demuxer_ = demux_open(stream_, 0, -1, -1, -2, path);
    if (!demuxer_ || !demuxer_->video->sh) return;
    sh = static_cast<sh_video_t*>(demuxer_->video->sh);
    if (!video_read_properties(sh)) return;
    output_configurations = 0;
    const vo_functions_t* const vo = init_best_video_out({});
    sh->vfilter = append_filters(vf_open_output(*vo));
    // Without a decoder the object counts as not opened and the destructor skips uninit_video, so
    // the filters have to go here.
    if (!init_best_video_codec(sh, video_codec_list, video_driver_families))
        vf_uninit_filter_chain(std::exchange(sh->vfilter, nullptr));
}

film::~film() {
    // From the inside out: sh came from the demuxer, and the demuxer reads from the stream.
    if (*this) uninit_video(sh);
    if (demuxer_) free_demuxer(demuxer_);
    if (stream_) free_stream(stream_);
}

bool film::step() {
    uint8_t* data = nullptr;
    float frame_time = 0;
    int length = ended_ ? -1 : video_read_frame(sh, &frame_time, &data, 0);
    // At the end the decoder gets empty input, which drains the pictures it still holds back; the
    // film is over once such a call gives none.
    if (length < 0) ended_ = true, data = nullptr, length = 0;
    mp_image_t* const mpi = decode_video(sh, data, length, 0, ended_ ? MP_NOPTS_VALUE : sh->ds->pts, nullptr);
    if (!mpi) return !ended_;
    fields = mpi->fields;
    // Set before filtering, because the pictures are collected from the bridge right after the
    // page flip.
    with_bridge([](engine_bridge& bridge) { bridge.keep_pictures = true; });
    if (filter_video(sh, mpi, sh->pts) > 0) sh->vfilter->control(*sh->vfilter, VFCTRL_FLIP_PAGE, nullptr);
    with_bridge([&](engine_bridge& bridge) {
        shown.insert(shown.end(), bridge.pictures.begin(), bridge.pictures.end());
        bridge.pictures.clear();
    });
    return true;
}

const shown_pictures& film::all() {
    while (step()) {
    }
    return shown;
}

void film::seek(double seconds) {
    demux_seek(demuxer_, float(seconds), 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
}

std::string raw_planes(const shown_picture& picture) {
    std::string raw;
    for (int i = 0; i < 3; i++) {
        // Only the visible bytes of a row are copied, while the stride, which may be negative,
        // leads to the next.
        const size_t width = size_t(picture.row_bytes(i));
        for (int y = 0; y < picture.plane_height(i); y++)
            raw.append(reinterpret_cast<const char*>(picture.planes[i]) + int64_t(y) * picture.strides[i], width);
    }
    return raw;
}

std::vector<std::string> reference_pictures(const std::string& path, const shown_picture& like,
                                            const std::string& options) {
    const std::string command = "ffmpeg -nostdin -v error -i '" + full_path(path) + "' -map 0:v:0 -vsync passthrough " +
                                options + " -f rawvideo -";
    std::vector<std::string> pictures;
    FILE* const pipe = popen(command.c_str(), "r");
    // The shown picture sets the size of a read, so options must give the same format; an
    // incomplete last picture is dropped.
    std::string picture(raw_planes(like).size(), 0);
    while (pipe && fread(picture.data(), 1, picture.size(), pipe) == picture.size()) pictures.push_back(picture);
    if (pipe) pclose(pipe);
    return pictures;
}

double psnr(const std::string& a, const std::string& b) {
    if (a.size() != b.size()) return 0;
    double sum = 0;
    for (size_t i = 0; i < a.size(); i++) {
        const int difference = uint8_t(a[i]) - uint8_t(b[i]);
        sum += difference * difference;
    }
    // Equal strings give 99. One byte of four that is off by 1 gives 10 * log10(65025 * 4), about
    // 54.
    return sum == 0 ? 99 : 10 * std::log10(255.0 * 255.0 * double(a.size()) / sum);
}
