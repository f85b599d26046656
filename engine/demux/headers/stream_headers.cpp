// Stream headers: made by the readers, reported to the screen, picked by language, switched.
extern "C" {
#include <libavutil/display.h>
}

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engine/base/languages.h"
#include "engine/base/mp_msg.h"
#include "engine/base/player_bridge.h"
#include "engine/base/text.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/stheader.h"

namespace {

// Where a new header goes. Null after a message when it can't go there; `existing` gets what stands there already.
template <class Header, size_t Slots>
Header** free_slot(std::array<Header*, Slots>& table, int slot, const char* kind, Header** existing) {
    *existing = nullptr;
    if (slot >= 0 && slot < int(Slots)) {
        *existing = table[slot];
        return table[slot] ? nullptr : &table[slot];
    }
    mp_msg(MSGT_DEMUXER, MSGL_WARN, "Requested %s stream id overflow (%d > %d)\n", kind, slot, int(Slots));
    return nullptr;
}

void bind_when_selected(demux_stream_t* ds, sh_common_t* sh, int slot, int id) {
    if (id != ds->wanted || ds->id == -2) return;  // none: it comes from another file
    ds->id = slot;
    ds->sh = sh;
}

void keep_names(sh_common_t& sh, const char* lang, const char* title, const char* identify, int id) {
    if (title) sh.name = title;
    if (!lang || !*lang || !strcmp(lang, "und")) return;
    sh.lang = lang;
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_%s_%d_LANG=%s\n", identify, id, lang);
}

void tell_track(demuxer_t& demuxer, void (*tell)(int, const char*), int id, sh_common_t& sh) {
    sh.told_as = ++demuxer.tracks_told;
    const std::string name = name_on_screen(sh);
    tell(id, name.empty() ? nullptr : name.c_str());
}

template <class Header, size_t Slots>
void free_header(std::array<Header*, Slots>& table, int slot, demux_stream_t* ds, const char* kind) {
    if (slot < 0 || slot >= int(Slots) || !table[slot]) return;
    Header* sh = table[slot];
    mp_msg(MSGT_DEMUXER, MSGL_DBG2, "DEMUXER: freeing sh_%s at %p\n", kind, static_cast<void*>(sh));
    if (ds && ds->sh == sh) ds->sh = nullptr;
    table[slot] = nullptr;
    ds_clear_parser(sh);
    delete sh;
}

template <class Table, class Id>
int track_by_lang(const Table& headers, const std::string& langs, Id id) {
    for (const std::string& wanted : split(langs, ','))
        for (auto* sh : headers)
            if (sh && is_language(sh->lang, trimmed(wanted))) return sh->*id;
    return -1;
}

int stream_lang(demuxer_t* demuxer, int kind, int id, std::string& lang) {
    stream_lang_req request{kind, id, {}};
    if (stream_control(demuxer->stream, STREAM_CTRL_GET_LANG, &request) != 1) return -1;
    lang.assign(request.name, strnlen(request.name, sizeof request.name));
    return 0;
}

int switch_track(demuxer_t* demuxer, demux_stream_t* ds, int command, int id) {
    if (demux_control(demuxer, command, &id) == DEMUXER_CTRL_NOTIMPL) id = ds->id;
    return id;
}

template <class Table>
void rebind(demux_stream_t* ds, const Table& headers) {
    ds->sh = ds->id >= 0 && ds->id < int(headers.size()) ? headers[ds->id] : nullptr;
}

}  // namespace

sh_video_t* new_sh_video_vid(demuxer_t* demuxer, int slot, int vid) {
    sh_video_t* existing;
    sh_video_t** place = free_slot(demuxer->v_streams, slot, "video", &existing);
    if (existing) mp_msg(MSGT_DEMUXER, MSGL_WARN, "WARNING: Video stream header %d redefined.\n", slot);
    if (!place) return existing;
    mp_msg(MSGT_DEMUXER, MSGL_V, "==> Found video stream: %d\n", slot);
    auto* sh = *place = new sh_video_t;
    sh->ds = demuxer->video;
    sh->vid = vid;
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_VIDEO_ID=%d\n", vid);
    addVideoTrack(vid, nullptr);
    bind_when_selected(demuxer->video, sh, slot, vid);
    return sh;
}

sh_audio_t* new_sh_audio_aid(demuxer_t* demuxer, int slot, int aid, const char* lang, const char* title) {
    sh_audio_t* existing;
    sh_audio_t** place = free_slot(demuxer->a_streams, slot, "audio", &existing);
    if (existing) mp_msg(MSGT_DEMUXER, MSGL_WARN, "WARNING: Audio stream header %d redefined.\n", slot);
    if (!place) return existing;
    mp_msg(MSGT_DEMUXER, MSGL_V, "==> Found audio stream: %d\n", slot);
    auto* sh = *place = new sh_audio_t;
    sh->ds = demuxer->audio;
    sh->aid = aid;
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_AUDIO_ID=%d\n", aid);
    keep_names(*sh, lang, title, "AID", aid);
    tell_track(*demuxer, addAudioTrack, aid, *sh);
    bind_when_selected(demuxer->audio, sh, slot, aid);
    return sh;
}

sh_sub_t* new_sh_sub_sid(demuxer_t* demuxer, int slot, int sid, const char* lang, const char* title) {
    sh_sub_t* existing;
    sh_sub_t** place = free_slot(demuxer->s_streams, slot, "sub", &existing);
    if (existing) mp_msg(MSGT_DEMUXER, MSGL_WARN, "Sub stream %i redefined\n", slot);
    if (!place) return existing;
    auto* sh = *place = new sh_sub_t;
    sh->ds = demuxer->sub;
    sh->sid = sid;
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_SUBTITLE_ID=%d\n", sid);
    keep_names(*sh, lang, title, "SID", sid);
    tell_track(*demuxer, addSubTrack, sid, *sh);
    bind_when_selected(demuxer->sub, sh, slot, sid);
    return sh;
}

std::string name_on_screen(const sh_common_t& sh) {
    return sh.name.empty() ? sh.lang : sh.lang.empty() ? sh.name : sh.name + " [" + sh.lang + ']';
}

void set_orientation(sh_video_t& sh, const int32_t matrix[9]) {
    const double counterclockwise = av_display_rotation_get(matrix);
    if (std::isnan(counterclockwise)) return;
    sh.rotation = int(std::lround(-counterclockwise / 90) * 90 + 360) % 360;
    sh.mirrored = double(matrix[0]) * matrix[4] < double(matrix[1]) * matrix[3];
}

bool is_in_playing_program(const demuxer_t& demuxer, const sh_common_t& sh) {
    const sh_common_t* playing = demuxer.video->sh ? demuxer.video->sh : demuxer.audio->sh;
    if (!playing || playing->programs.empty() || sh.programs.empty()) return true;
    return std::ranges::any_of(sh.programs, [&](int program) { return playing->programs.contains(program); });
}

void free_sh_audio(demuxer_t* demuxer, int slot) {
    free_header(demuxer->a_streams, slot, demuxer->audio, "audio");
}
void free_sh_video(demuxer_t* demuxer, int slot) {
    free_header(demuxer->v_streams, slot, demuxer->video, "video");
}
void free_sh_sub(demuxer_t* demuxer, int slot) {
    free_header(demuxer->s_streams, slot, demuxer->sub, "sub");
}

const char* sh_sub_type2str(int letter) {
    switch (letter) {
        case 'a':
            return "ass";
        case 'b':
            return "dvb";
        case 'd':
            return "dvb-teletext";
        case 'm':
            return "movtext";
        case 'p':
            return "hdmv pgs";
        case 't':
            return "text";
        case 'v':
            return "vobsub";
        case 'x':
            return "xsub";
        default:
            return "unknown";
    }
}

int demuxer_default_audio_track(demuxer_t* demuxer) {
    const sh_audio_t* first = nullptr;
    for (const sh_audio_t* sh : demuxer->a_streams) {
        if (sh && sh->default_track) return sh->aid;
        if (!first) first = sh;
    }
    return first ? first->aid : -1;
}

int demuxer_default_sub_track(demuxer_t* demuxer) {
    for (const sh_sub_t* sh : demuxer->s_streams)
        if (sh && sh->default_track) return sh->sid;
    return -1;
}

int demuxer_audio_track_by_lang(demuxer_t* demuxer, const std::string& langs) {
    return track_by_lang(demuxer->a_streams, langs, &sh_audio_t::aid);
}
int demuxer_sub_track_by_lang(demuxer_t* demuxer, const std::string& langs) {
    return track_by_lang(demuxer->s_streams, langs, &sh_sub_t::sid);
}

int demuxer_audio_lang(demuxer_t* demuxer, int slot, std::string& lang) {
    if (slot < 0 || slot >= MAX_A_STREAMS || !demuxer->a_streams[slot]) return -1;
    const sh_audio_t& sh = *demuxer->a_streams[slot];
    if (sh.lang.empty()) return stream_lang(demuxer, 0, sh.aid, lang);
    lang = sh.lang;
    return 0;
}

int demuxer_sub_lang(demuxer_t* demuxer, int slot, std::string& lang) {
    if (slot < 0 || slot >= MAX_S_STREAMS) return -1;
    const sh_sub_t* sh = demuxer->s_streams[slot];
    if (!sh || sh->lang.empty()) return stream_lang(demuxer, 1, sh ? sh->sid : slot, lang);
    lang = sh->lang;
    return 0;
}

int demuxer_switch_audio(demuxer_t* demuxer, int id) {
    id = switch_track(demuxer, demuxer->audio, DEMUXER_CTRL_SWITCH_AUDIO, id);
    rebind(demuxer->audio, demuxer->a_streams);
    return id;
}

int demuxer_switch_video(demuxer_t* demuxer, int id) {
    id = switch_track(demuxer, demuxer->video, DEMUXER_CTRL_SWITCH_VIDEO, id);
    rebind(demuxer->video, demuxer->v_streams);
    return id;
}
