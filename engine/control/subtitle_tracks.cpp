// Which subtitles are on: none, a track of the film, or a file beside it. Embedded tracks have the container's ids;
// files come behind them.
#include <algorithm>

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "engine/base/player_bridge.h"
#include "engine/control/player.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/subtitles.h"

namespace {

constexpr int first_file_id = 10'000;

int slot_of(const demuxer_t& demuxer, int sid) {
    for (int slot = 0; slot < MAX_S_STREAMS; slot++)
        if (demuxer.s_streams[slot] && demuxer.s_streams[slot]->sid == sid) return slot;
    return -2;
}

int next_id(const mp_context_t& player) {
    std::vector<int> ids = {-1};
    for (const sh_sub_t* sh : player.demuxer->s_streams)
        if (sh) ids.push_back(sh->sid);
    for (size_t i = 0; i < player.text_subtitles.size(); i++) ids.push_back(first_file_id + int(i));
    const auto present = std::find(ids.begin(), ids.end(), player.selected_subtitles);
    return present == ids.end() || present + 1 == ids.end() ? -1 : present[1];
}

}  // namespace

void select_subtitles(mp_context_t& player, int id) {
    if (id == -2) id = next_id(player);
    const size_t file = size_t(id) - first_file_id;
    const int slot = id >= 0 && id < first_file_id ? slot_of(*player.demuxer, id) : -2;
    if (id != -1 && slot < 0 && (id < first_file_id || file >= player.text_subtitles.size())) {
        mp_msg(MSGT_CPLAYER, MSGL_WARN, "There are no subtitles %d.\n", id);
        return;
    }
    demux_stream_t& ds = *player.demuxer->sub;
    update_subtitles(player.screen.position(), &ds, false);
    ds_free_packs(&ds);
    ds.id = slot;
    ds.sh = slot >= 0 ? player.demuxer->s_streams[slot] : nullptr;
    dvdsub_id = slot >= 0 ? id : -1;
    player.selected_subtitles = id;
    use_subtitles(id >= first_file_id ? player.text_subtitles[file] : nullptr, static_cast<sh_sub_t*>(ds.sh),
                  player.start_pts);
    refresh_subtitles(player, true);
    getSelectedSub(id);
}

bool load_subtitles_from(mp_context_t& player, const std::string& path) {
    const double fps = player.sh_video ? double(player.sh_video->fps) : 0;
    std::shared_ptr<external_subtitle> loaded = load_subtitle_file(path, fps, sub_cp, engine_abort_token());
    if (!loaded) return false;
    // The same file again comes in another encoding.
    auto& files = player.text_subtitles;
    const auto old = std::find_if(files.begin(), files.end(), [&](const auto& file) { return file->path == path; });
    const int id = first_file_id + int(old - files.begin());
    if (old == files.end())
        files.push_back(std::move(loaded));
    else
        std::swap(*old, loaded);  // the old one must live until nothing points to it any more
    addTextSubTrack(id, mp_basename(path).c_str());
    select_subtitles(player, id);
    return true;
}

void open_subtitles(mp_context_t& player) {
    player.initialized |= INITIALIZED_SUBTITLES;
    player.selected_subtitles = -1;
    int id = dvdsub_id;
    if (id == -1 && !dvdsub_lang.empty()) id = demuxer_sub_track_by_lang(player.demuxer, dvdsub_lang);
    if (id == -1) id = demuxer_default_sub_track(player.demuxer);
    if (id >= 0) select_subtitles(player, id);
    if (!sub_name.empty()) load_subtitles_from(player, sub_name);
}

void read_subtitles_before(mp_context_t& player, double position) {
    constexpr double long_subtitle = 5;     // seconds
    constexpr uint32_t unnoticed = 30'000;  // microseconds
    demuxer_t& demuxer = *player.demuxer;
    const auto* stream = static_cast<const sh_sub_t*>(demuxer.sub->sh);
    if (!stream || !stream->track || !demuxer.video->sh || player.stream->info->remote || !demuxer.seekable) return;
    const uint32_t start = GetTimer();
    demux_seek(&demuxer, float(std::max(position - long_subtitle, 0.)), 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
    bool arrived = false;
    while (!arrived && GetTimer() - start < unnoticed && demux_fill_buffer(&demuxer, demuxer.sub)) {
        const auto& pictures = demuxer.video->queue;
        arrived = !pictures.empty() && pictures.back()->pts >= position + player.start_pts;
        ds_free_packs(demuxer.video);
        ds_free_packs(demuxer.audio);
    }
    update_subtitles(position + player.start_pts, demuxer.sub, false);
}

void refresh_subtitles(mp_context_t& player, bool reset) {
    update_subtitles(player.screen.position(), player.demuxer->sub, reset);
    player.screen.refresh_subtitles();
}

void close_subtitles(mp_context_t& player) {
    use_subtitles(nullptr, nullptr, 0);
    player.text_subtitles.clear();
}
