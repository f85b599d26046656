// Which subtitles are on: none, a track of the film, or a file beside it. Embedded tracks have the container's ids;
// those of a VobSub set, the captions in the video and text files come behind them.
#include <algorithm>
#include <filesystem>
#include <utility>

#include "engine/base/abort_flag.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/base/player_bridge.h"
#include "engine/base/text.h"
#include "engine/control/engine.h"
#include "engine/control/player.h"
#include "engine/demux/headers/user_data.h"
#include "engine/subtitles/ass_bridge.h"
#include "engine/subtitles/captions.h"
#include "engine/subtitles/discovery.h"
#include "engine/subtitles/drawn_subtitles.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/subtitles/pictures/vobsub.h"
#include "engine/subtitles/sub_reader.h"
#include "engine/subtitles/subtitles.h"

namespace {

// A VobSub track or file has its place in its list added to these, and change_subtitles tells the
// kinds apart by range. An id that the container really uses is looked up first and wins over the
// ranges.
constexpr int first_vobsub_id = 9000, first_file_id = 10'000;

// Answers -2 when no track has this id, the value that change_subtitles then stores in the
// stream's `id` for "no track".
int slot_of(const demuxer_t& demuxer, int sid) {
    for (int slot = 0; slot < MAX_S_STREAMS; slot++)
        if (demuxer.s_streams[slot] && demuxer.s_streams[slot]->sid == sid) return slot;
    return -2;
}

std::string name_of(const vobsub_track& track) {
    return track.language.empty() ? "VobSub" : track.language;
}

std::vector<listed_track> tracks_in_set() {
    std::vector<listed_track> tracks;
    // Empty tracks are left out but still counted, so an id minus 9000 remains the index: with the
    // second of three empty, the ids are 9000 and 9002.
    for (size_t i = 0; vo_vobsub && i < vo_vobsub->tracks.size(); i++)
        if (const vobsub_track& track = vo_vobsub->tracks[i]; !track.entries.empty())
            tracks.push_back({first_vobsub_id + int(i), name_of(track)});
    return tracks;
}

// The order here is the one in which next_id goes round, and change_subtitles accepts no id but -1
// that isn't listed.
std::vector<listed_track> all_tracks(const mp_context_t& player) {
    std::vector<listed_track> tracks;
    for (const sh_sub_t* sh : player.demuxer->s_streams)
        if (sh) tracks.push_back({sh->sid, name_on_screen(*sh)});
    std::ranges::move(tracks_in_set(), std::back_inserter(tracks));
    if (subcc_announced()) tracks.push_back({captions_track_id, "CC"});
    for (size_t i = 0; i < player.text_subtitles.size(); i++)
        tracks.push_back({first_file_id + int(i), mp_basename(player.text_subtitles[i]->path)});
    return tracks;
}

// Behind the last one come none, and then the first.
int next_id(const mp_context_t& player) {
    const std::vector<listed_track> tracks = all_tracks(player);
    const auto present = std::ranges::find(tracks, player.selected_subtitles, &listed_track::id);
    // With ids 3 and 9000 the round is -1, 3, 9000, -1. An id that is not in the list, as -1 is,
    // leads to the first track; an empty list gives -1.
    const auto next = present == tracks.end() ? tracks.begin() : present + 1;
    return next == tracks.end() ? -1 : next->id;
}

void use_captions(bool on) {
    // Channel 0 stands for off, so an option below 1 has to become channel 1 when captions are
    // wanted.
    subcc_select(on ? std::max(captions_channel, 1) : 0);
    set_osd_subtitle(nullptr);
}

bool add_vob_subtitle(const std::string& name, bool named) {
    vo_vobsub = vobsub_open(name, spudec_ifo, named);
    if (!vo_vobsub && named) mp_msg(MSGT_CPLAYER, MSGL_ERR, "Cannot load subtitles '%s'.\n", masked_url(name).c_str());
    for (const listed_track& track : tracks_in_set()) addSubTrack(track.id, track.name.c_str());
    return vo_vobsub != nullptr;
}

// Its id; -1 when it can't be read.
int add_text_subtitles(mp_context_t& player, const std::string& path, bool quiet) {
    // Without a picture there is no frame rate, and the loader gets 0.
    const double fps = player.sh_video ? double(player.sh_video->fps) : 0;
    std::shared_ptr<external_subtitle> loaded =
        load_subtitle_file(path, fps, player.load.sub_cp, engine_abort_token(), quiet);
    if (!loaded) return -1;
    // The same file again comes in another encoding.
    auto& files = player.text_subtitles;
    const auto old = std::find_if(files.begin(), files.end(), [&](const auto& file) { return file->path == path; });
    // For a new path `old` is the end, so this is the index that push_back is about to fill. With
    // two files loaded, a third gets 10002, while the second one again keeps 10001.
    const int id = first_file_id + int(old - files.begin());
    if (old == files.end())
        files.push_back(std::move(loaded));
    else
        *old = std::move(loaded);
    addTextSubTrack(id, mp_basename(path).c_str());
    return id;
}

// Of the container's own tracks: by language, then what it prefers. Whoever names a file of subtitles wants some.
int preferred_track(demuxer_t& demuxer) {
    // -1 means that nothing was found, and each step only runs when the one before it left that.
    int id = subtitle_languages.empty() ? -1 : demuxer_sub_track_by_lang(&demuxer, subtitle_languages);
    if (id == -1) id = demuxer_default_sub_track(&demuxer);
    const auto first = std::ranges::find_if(demuxer.s_streams, [](const sh_sub_t* sh) { return sh; });
    // Where the subtitles are read apart from the film, the first track is taken rather than none.
    return id == -1 && demuxer.sub->non_interleaved && first != demuxer.s_streams.end() ? (*first)->sid : id;
}

// Readers have their own ids, and another one may have been there when the choice was noted: then it counts tracks.
int named_track(const demuxer_t& demuxer, int id) {
    // An existing id wins over counting. With tracks 3 and 5, 3 stays 3 and 1 becomes 5; 7 fits
    // neither way and comes back unchanged, for change_subtitles to look up among the others.
    if (id < 0 || slot_of(demuxer, id) >= 0) return id;
    int count = 0;
    for (const sh_sub_t* sh : demuxer.s_streams)
        if (sh && count++ == id) return sh->sid;
    return id;
}

// Needs an open set. The option `vobsub_id` goes before the language index that the set itself
// names, and both only serve as the preference handed on with the languages.
int preferred_in_set() {
    const int preferred = vobsub_id >= 0 ? vobsub_id : vo_vobsub->langidx;
    return first_vobsub_id + vobsub_set_from_lang(*vo_vobsub, subtitle_languages, preferred);
}

// What lies beside the film comes first, then what the film prefers.
int usual_id(mp_context_t& player) {
    if (player.demuxer->sub->non_interleaved) return preferred_track(*player.demuxer);
    if (!player.text_subtitles.empty()) return first_file_id;
    if (vo_vobsub) return preferred_in_set();
    return preferred_track(*player.demuxer);
}

std::string sound_of(const mp_context_t& player) {
    return player.sh_audio ? name_on_screen(*player.sh_audio) : "";
}

int first_id(mp_context_t& player) {
    // A track asked for by option is settled here, without asking the callback.
    if (wanted_subtitles != -1) return named_track(*player.demuxer, wanted_subtitles);
    const auto& choose = player.load.choose_subtitles;
    if (!choose) return usual_id(player);
    std::vector<listed_track> tracks = all_tracks(player);
    // Only the container's tracks can belong to another program. Captions, VobSub tracks and files
    // have no slot and stay on offer.
    std::erase_if(tracks, [&](const listed_track& track) {
        const int slot = slot_of(*player.demuxer, track.id);
        return slot >= 0 && !is_in_playing_program(*player.demuxer, *player.demuxer->s_streams[slot]);
    });
    return choose(tracks, usual_id(player), sound_of(player));
}

// For somebody who wants one.
int first_id_in_set(const mp_context_t& player) {
    const int preferred = preferred_in_set();
    const auto& choose = player.load.choose_subtitles;
    const int id = choose ? choose(tracks_in_set(), preferred, sound_of(player)) : preferred;
    // A negative answer would mean none, which isn't accepted here: the set was loaded to be
    // shown.
    return id < 0 ? preferred : id;
}

void seek_to_pts(mp_context_t& player, double pts) {
    // Packets carry the container's time, but seeking counts from the film's start: 3602 in a film
    // that starts at 3600 becomes 2.
    const float position = float(std::max(pts - player.start_pts, 0.));
    demux_seek(player.demuxer, position, 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
}

// Takes in what begins up to then, as far as nobody notices the time that it takes.
void read_subtitles_until(mp_context_t& player, double pts) {
    constexpr uint32_t unnoticed = 30'000;  // microseconds
    constexpr int64_t little = 1 << 20;     // bytes that are read however busy the machine is
    constexpr int64_t any_packet = 1 << 10;
    demuxer_t& demuxer = *player.demuxer;
    const demux_stream_t* const film = demuxer.video->sh ? demuxer.video : demuxer.audio;
    // The last packet in this queue tells how far the reader has come. Sparse subtitles couldn't
    // tell that in an interleaved film, so its picture or sound does.
    const auto& pace = (demuxer.sub->non_interleaved ? demuxer.sub : film)->queue;
    const uint32_t start = microseconds_now();
    bool arrived = false;
    int64_t read = 0;
    // Goes on while either allowance is left: a slow source may exceed 30 ms until 1 MiB is read,
    // a fast one may read more than that within the 30 ms.
    while (!arrived && (read < little || microseconds_now() - start < unnoticed) &&
           demux_fill_buffer(&demuxer, demuxer.sub)) {
        arrived = !pace.empty() && pace.back()->pts >= pts;
        // The 1 KiB for each round makes it count even when no film packet came, so `little` lasts
        // for 1024 rounds at most. Both this and `arrived` need the queues as they are before they
        // are emptied below.
        read += any_packet + demuxer.video->bytes + demuxer.audio->bytes;
        ds_free_packs(demuxer.video);
        ds_free_packs(demuxer.audio);
    }
    // Only the subtitle packets were kept in the loop, and they are taken in here. The film's are
    // gone, so the reader must be placed anew before playing on.
    update_subtitles(pts, demuxer.sub, true);
}

// Takes -1 for none and -2 for the next one. An unknown id leaves everything as it was. The old
// track has to be settled before the stream is pointed at the new one, and the screen is refreshed
// once the new source is in place.
void change_subtitles(mp_context_t& player, int id) {
    if (id == -2) id = next_id(player);
    if (id == captions_track_id) subcc_announce();  // another player may have met them first
    if (id != -1 && !std::ranges::count(all_tracks(player), id, &listed_track::id)) {
        mp_msg(MSGT_CPLAYER, MSGL_WARN, "There are no subtitles %d.\n", id);
        return;
    }
    const int slot = id >= 0 ? slot_of(*player.demuxer, id) : -2;
    demux_stream_t& ds = *player.demuxer->sub;
    // Must come while `ds.sh` is still the old track, to which the queued packets belong.
    update_subtitles(player.screen.position(), &ds, true);
    // Those of a file of their own are read before they are due, and wouldn't come again.
    if (auto* const present = static_cast<sh_sub_t*>(ds.sh))
        for (const demux_packet_ptr& packet : ds.queue) keep_subtitle(*present, *packet);
    ds_free_packs(&ds);
    // `id` holds the slot, `wanted` the container's id. Subtitles from elsewhere leave the stream
    // without a track.
    ds.id = slot;
    ds.sh = slot >= 0 ? player.demuxer->s_streams[slot] : nullptr;
    ds.wanted = slot >= 0 ? id : -1;
    // 9002 selects track 2 of the set, unless the container has a track 9002 itself.
    const bool in_set = slot < 0 && id >= first_vobsub_id && id < captions_track_id;
    if (vo_vobsub) vo_vobsub->selected = in_set ? id - first_vobsub_id : -1;
    // Compares with the old selection too, so that leaving the captions turns them off; hence
    // `selected_subtitles` changes only afterwards.
    if (id == captions_track_id || player.selected_subtitles == captions_track_id)
        use_captions(id == captions_track_id);
    player.selected_subtitles = id;
    // At most one of file and track is given; for captions, VobSub and none both are null. The
    // check against all_tracks keeps the index within the list.
    use_subtitles(slot < 0 && id >= first_file_id ? player.text_subtitles[size_t(id - first_file_id)] : nullptr,
                  static_cast<sh_sub_t*>(ds.sh), player.start_pts);
    refresh_subtitles(player, true);
    engine_draws_subtitles = slot >= 0 && is_drawn(*player.demuxer->s_streams[slot]);
    subtitleTrackSelected(id);
}

void dump_selected_file(const mp_context_t& player) {
    if (!sub_dump_type || player.selected_subtitles < first_file_id) return;
    const auto& set = player.text_subtitles[size_t(player.selected_subtitles - first_file_id)]->set;
    if (set) dump_subtitles(sub_dump_type, *set, player.sh_video ? double(player.sh_video->fps) : 0);
}

}  // namespace

void choose_subtitles(mp_context_t& player) {
    // Any negative answer becomes -1 here, since change_subtitles would take -2 for "the next
    // one".
    const int id = std::max(first_id(player), -1);
    if (id != player.selected_subtitles) change_subtitles(player, id);
}

void select_subtitles(mp_context_t& player, int id) {
    // From now on choose_new_tracks leaves the subtitles alone when further tracks turn up.
    player.subtitles_are_chosen = true;
    change_subtitles(player, id);
}

bool load_subtitles_from(mp_context_t& player, const std::string& path, bool selects) {
    // Without a dot rfind gives npos, and the whole path is the name with an empty extension.
    const std::string set = path.substr(0, std::min(path.rfind('.'), path.size()));
    std::error_code error;
    // A .sub file can be text as well; only an .idx beside it makes it a VobSub. When the look at
    // the disk fails, it counts as text.
    if (equals_ignoring_case(path.substr(set.size()), ".sub") && std::filesystem::exists(set + ".idx", error)) {
        if (vo_vobsub && !selects) return true;  // there is room for one set, which may be the one that is shown
        if (!add_vob_subtitle(set, true)) return false;
        if (selects) select_subtitles(player, first_id_in_set(player));
        return true;
    }
    const int id = add_text_subtitles(player, path, false);
    if (id >= 0 && selects) select_subtitles(player, id);
    return id >= 0;
}

void open_subtitles(mp_context_t& player) {
    player.initialized |= INITIALIZED_SUBTITLES;
    player.selected_subtitles = -1;
    subtitle_look = default_subtitle_look;
    take_dvd_captions = subcc_process_data;
    offer_attached_fonts(player.demuxer->attachments);
    if (player.sh_video) load_vob_subtitle(player.filename, player.load.vobsub_name, add_vob_subtitle);
    int named_file = -1;
    load_subtitles(player.filename, player.load.sub_cp, [&](const std::string& path, bool found) {
        const int id = add_text_subtitles(player, path, found);
        // A file that can't be read gives -1, so the next named one gets its chance.
        if (!found && named_file < 0) named_file = id;
    });
    for (const std::string& file : player.load.subtitle_files) load_subtitles_from(player, file, false);
    // A named file counts as the user's choice; otherwise the usual order decides, and may be
    // asked again for tracks that appear later.
    if (named_file >= 0)
        select_subtitles(player, named_file);
    else
        choose_subtitles(player);
    dump_selected_file(player);
}

void read_subtitles_before(mp_context_t& player, double position) {
    constexpr double short_time = 5, long_time = 60;  // seconds
    demuxer_t& demuxer = *player.demuxer;
    const auto* stream = static_cast<const sh_sub_t*>(demuxer.sub->sh);
    if (!demuxer.seekable) return;
    forget_drawn_subtitles(demuxer);
    if (!stream || !(stream->track || is_drawn(*stream)) || player.stream->info->remote) return;
    // Only a negative delay moves this. At position 100 with a start of 10 and a delay of -2,
    // `due` is 108 and `recent` 103, and an earlier beginning counts when it lies between 48 and
    // 103.
    const double due = position + player.start_pts + std::min(double(player.load.sub_delay), 0.),
                 recent = due - short_time;
    seek_to_pts(player, recent);
    // What began earlier is only shown still when nothing has followed it.
    double latest = due;
    if (demux_control(&demuxer, DEMUXER_CTRL_GET_SUBTITLE_START, &latest) == DEMUXER_CTRL_OK && latest < recent &&
        latest > due - long_time) {
        seek_to_pts(player, latest);
        // The extra second carries the reader past the packet that begins at `latest`; then it
        // returns to the recent ones.
        read_subtitles_until(player, latest + 1);
        seek_to_pts(player, recent);
    }
    read_subtitles_until(player, position + player.start_pts);
}

void refresh_subtitles(mp_context_t& player, bool reset) {
    update_subtitles(player.screen.position(), player.demuxer->sub, reset);
    player.screen.refresh_subtitles([&](const shown_picture& picture) { return osd_layer_for(player, picture); });
}

void close_subtitles(mp_context_t& player) {
    use_subtitles(nullptr, nullptr, 0);
    offer_attached_fonts({});
    player.text_subtitles.clear();
    close_drawn_subtitles();
    vo_init_osd();
}
