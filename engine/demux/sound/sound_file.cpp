#include "engine/demux/sound/sound_file.h"

#include <algorithm>

#include "engine/demux/seek_points.h"

sh_audio_t& begin_sound_file(demuxer_t& demuxer, std::shared_ptr<sound_file> file, uint32_t format) {
    demuxer.priv.adopt(std::move(file));
    demuxer.seekable = is_seekable_file(demuxer.stream);
    if (demuxer.start_time == MP_NOPTS_VALUE) demuxer.start_time = 0;
    sh_audio_t& sh = *new_sh_audio_aid(&demuxer, 0, 0, nullptr);
    sh.format = format;
    demuxer.video->id = -2;
    if (demuxer.audio->id != -2) {
        demuxer.audio->id = 0;
        demuxer.audio->sh = &sh;
    }
    return sh;
}

int sound_file_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds) {
    return &ds == demuxer.audio && ds.sh && demuxer.priv.get<sound_file>().read_packet(demuxer);
}

void sound_file_seek(demuxer_t& demuxer, float x, float, int flags) {
    auto& file = demuxer.priv.get<sound_file>();
    file.seek(demuxer, seek_target(demuxer, x, flags, file.next_pts()), flags & SEEK_BACKWARD);
}

int sound_file_control(demuxer_t& demuxer, int command, void* argument) {
    switch (command) {
        case DEMUXER_CTRL_GET_PERCENT_POS: {
            if (demuxer.duration <= 0) return DEMUXER_CTRL_DONTKNOW;
            const double played = demuxer.priv.get<sound_file>().next_pts() - demuxer.start_time;
            *static_cast<int*>(argument) = int(std::clamp(played / demuxer.duration, 0.0, 1.0) * 100);
            return DEMUXER_CTRL_OK;
        }
        case DEMUXER_CTRL_SWITCH_AUDIO: {  // off and on again
            int& id = *static_cast<int*>(argument);
            const bool on = id == -1 ? demuxer.audio->id == -2 : id != -2;
            if (!on) ds_free_packs(demuxer.audio);
            demuxer.audio->id = id = on ? 0 : -2;
            return DEMUXER_CTRL_OK;
        }
        default:
            return DEMUXER_CTRL_NOTIMPL;
    }
}
