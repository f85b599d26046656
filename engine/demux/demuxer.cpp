// Birth and end of an opened container.
#include "engine/demux/demuxer.h"

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"

namespace {

// Null for a type that isn't listed: the container then has no `desc`, and free_demuxer() is ready
// for that.
const demuxer_desc_t* desc_of_type(int type) {
    for (auto row = demuxer_list; *row; row++)
        if ((*row)->type == type) return *row;
    mp_msg(MSGT_DEMUXER, MSGL_ERR, "BUG! Invalid demuxer type in new_demuxer(), big troubles ahead.\n");
    return nullptr;
}

demux_stream_t* new_queue(demuxer_t* demuxer, int id) {
    auto* ds = new demux_stream_t;
    ds->id = ds->wanted = id;
    ds->demuxer = demuxer;
    return ds;
}

}  // namespace

// Makes no queues: they stay null unless new_demuxer() adds them, and deleting null ones does no
// harm. `stream` must not be null, as its bounds are read here.
demuxer_t* alloc_demuxer(stream_t* stream, int type, const std::string& filename) {
    auto* demuxer = new demuxer_t;
    demuxer->stream = stream;
    demuxer->movi_start = stream->start_pos;
    demuxer->movi_end = demuxer->measured_size = stream->end_pos;
    demuxer->filename = filename;
    demuxer->type = type;
    // Type 0 is left without a reader, and without the error message that a search would log.
    if (type) demuxer->desc = desc_of_type(type);
    return demuxer;
}

// The ids come in the order audio, video, subtitles; as all are plain ints, a swap would compile
// unnoticed.
demuxer_t* new_demuxer(stream_t* stream, int type, int a_id, int v_id, int s_id, const std::string& filename) {
    demuxer_t* demuxer = alloc_demuxer(stream, type, filename);
    demuxer->audio = new_queue(demuxer, a_id);
    demuxer->video = new_queue(demuxer, v_id);
    demuxer->sub = new_queue(demuxer, s_id);
    stream_seek(stream, stream->start_pos);  // where that fails, the stream is at its end
    return demuxer;
}

// `desc` must be set unless the reader is forced, as its name is logged. A forced reader leaves
// `declined` untouched.
bool demux_decline(demuxer_t& demuxer, const char* why) {
    if (demuxer.forced) return false;
    mp_msg(MSGT_DEMUXER, MSGL_V, "%s leaves this file to libavformat: %s\n", demuxer.desc->name, why);
    demuxer.declined = true;
    return true;
}

void free_demuxer(demuxer_t* demuxer) {
    mp_msg(MSGT_DEMUXER, MSGL_DBG2, "DEMUXER: freeing %s demuxer at %p\n",
           demuxer->desc ? demuxer->desc->shortdesc : "unknown", static_cast<void*>(demuxer));
    // The reader closes first, while the headers and queues that it may still refer to exist.
    if (demuxer->desc && demuxer->desc->close) demuxer->desc->close(*demuxer);
    // Headers and queues of a compound belong to its parts.
    if (demuxer->type != DEMUXER_TYPE_DEMUXERS) {
        for (int slot = 0; slot < MAX_A_STREAMS; slot++) free_sh_audio(demuxer, slot);
        for (int slot = 0; slot < MAX_V_STREAMS; slot++) free_sh_video(demuxer, slot);
        for (int slot = 0; slot < MAX_S_STREAMS; slot++) free_sh_sub(demuxer, slot);
        delete demuxer->audio;
        delete demuxer->video;
        delete demuxer->sub;
    }
    delete demuxer;
}
