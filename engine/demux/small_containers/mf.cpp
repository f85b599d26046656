// Picture files as the frames of a film.
#include "engine/stream/mf.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "engine/base/byte_reader.h"
#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/seek_points.h"
#include "engine/demux/small_containers/simple_tracks.h"

namespace {

// Keys are compared without regard to case, whether they come from the option or from a file name.
// The format has room for four characters and the closing zero.
constexpr struct {
    const char* extension;
    char format[5];
} type2format[] = {
    {"bmp", "bmp "},  {"dpx", "dpx "},  {"j2c", "MJ2C"},    {"j2k", "MJ2C"}, {"jp2", "MJ2C"}, {"jpc", "MJ2C"},
    {"jpeg", "IJPG"}, {"jpg", "IJPG"},  {"jps", "IJPG"},    {"jls", "IJPG"}, {"thm", "IJPG"}, {"db", "IJPG"},
    {"pcx", "pcx "},  {"png", "MPNG"},  {"pns", "MPNG"},    {"ptx", "ptx "}, {"tga", "MTGA"}, {"tif", "tiff"},
    {"tiff", "tiff"}, {"sgi", "SGI1"},  {"sun", "sun "},    {"ras", "sun "}, {"ra", "sun "},  {"im1", "sun "},
    {"im8", "sun "},  {"im24", "sun "}, {"sunras", "sun "},
};

std::string type_by_name(const std::string& name) {
    // The last dot counts: "shot.001.PNG" gives "PNG". A name without a dot, or with one at its
    // end, gives an empty type, and the opening fails.
    const size_t dot = name.rfind('.');
    const std::string type = dot == name.npos ? "" : name.substr(dot + 1);
    if (type.empty())
        mp_msg(MSGT_DEMUX, MSGL_INFO, "[demux_mf] file type was not set! (try -mf type=xxx)\n");
    else
        mp_msg(MSGT_DEMUX, MSGL_INFO, "[demux_mf] file type was not set! trying 'type=%s'...\n", type.c_str());
    return type;
}

demuxer_t* demux_open_mf(demuxer_t& demuxer) {
    const std::string url = demuxer.stream->url;
    const std::shared_ptr<mf_t> mf = url.starts_with("mf://") ? open_mf(url.substr(5)) : nullptr;
    if (!mf || mf->names.empty()) return nullptr;
    // A type that was set wins over the name. Otherwise the first file decides for the whole list,
    // so files of mixed formats are all announced as that one.
    const std::string type = mf_type.empty() ? type_by_name(mf->names.front()) : mf_type;
    if (type.empty()) return nullptr;
    for (const auto& row : type2format) {
        if (!equals_ignoring_case(row.extension, type)) continue;
        sh_video_t& sh = add_only_video(demuxer, fourcc(row.format), mf_w, mf_h, mf_fps);
        add_bitmap_header(sh, 1, 24);
        demuxer.start_time = 0;
        demuxer.filepos = demuxer.movi_start = 0;
        // Positions in this demuxer are numbers of pictures, not bytes. movi_end is the last valid
        // index, 9 for ten pictures, and the reading and seeking below depend on that.
        demuxer.movi_end = int64_t(mf->names.size()) - 1;
        demuxer.duration = double(mf->names.size()) / sh.fps;
        demuxer.seekable = true;
        // Reading, seeking and the percentage fetch this same object from priv, so curr_frame is
        // their shared position.
        demuxer.priv.adopt(mf);
        return &demuxer;
    }
    mp_msg(MSGT_DEMUX, MSGL_INFO, "[demux_mf] unknown input file type.\n");
    return nullptr;
}

int demux_mf_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    auto& mf = demuxer.priv.get<mf_t>();
    if (mf.curr_frame > demuxer.movi_end) return 0;
    const std::string& name = mf.names[size_t(mf.curr_frame)];
    std::error_code error;
    const auto size = std::filesystem::file_size(name, error);
    // A file that is missing, empty or shorter than its size said ends the film: 0 is returned and
    // curr_frame stays where it is.
    auto packet = error || !size ? nullptr : new_demux_packet(int64_t(size));
    if (!packet || !std::ifstream(name, std::ios::binary).read(reinterpret_cast<char*>(packet->buffer), packet->len))
        return 0;
    packet->pts = mf.curr_frame / double(demuxer.v_streams[0]->fps);
    // filepos keeps the picture just sent, while curr_frame moves on to the next one. A relative
    // seek counts from filepos.
    packet->pos = demuxer.filepos = mf.curr_frame++;
    // Each picture is a file of its own and needs no other to be decoded, so a seek can land on
    // any of them.
    packet->flags = DP_FLAG_KEY;
    ds_add_packet(demuxer.video, std::move(packet));
    return 1;
}

void demux_seek_mf(demuxer_t& demuxer, float x, float, int flags) {
    auto& mf = demuxer.priv.get<mf_t>();
    const double fps = demuxer.v_streams[0]->fps;
    // The target is worked out in seconds and turned back into a picture number. The thousandth of
    // a picture guards against rounding, where 3 / fps * fps could come out just below 3 and be
    // cut to 2.
    const double frame = seek_target(demuxer, x, flags, double(demuxer.filepos) / fps) * fps + 0.001;
    // Clamping to the last index keeps curr_frame valid for a target before the start or past the
    // end.
    demuxer.filepos = mf.curr_frame = int(std::clamp(frame, 0.0, double(demuxer.movi_end)));
}

int demux_control_mf(demuxer_t& demuxer, int command, void* argument) {
    if (command != DEMUXER_CTRL_GET_PERCENT_POS) return control_timed_packets(demuxer, command, argument);
    // A single picture has a movi_end of 0, by which the percentage can't be divided. With eleven
    // pictures movi_end is 10, and curr_frame 5 gives 50.
    if (!demuxer.movi_end) return DEMUXER_CTRL_DONTKNOW;
    *static_cast<int*>(argument) = int(int64_t(demuxer.priv.get<mf_t>().curr_frame) * 100 / demuxer.movi_end);
    return DEMUXER_CTRL_OK;
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_mf = {
    .info = "mf demuxer",
    .name = "mf",
    .shortdesc = "MF",
    .author = "",
    .comment = "multiframe?, pictures demuxer",
    .type = DEMUXER_TYPE_MF,
    .safe_check = 0,
    .fill_buffer = demux_mf_fill_buffer,
    .open = demux_open_mf,
    .seek = demux_seek_mf,
    .control = demux_control_mf,
};
