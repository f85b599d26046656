// Seeking, length and position of an opened container.
#include <algorithm>

#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"

namespace {

// Streams that know time (a navigated disc) seek by themselves. False when this one can't.
bool seek_stream(demuxer_t* demuxer, float x, int flags) {
    if (demuxer->desc->seeks_alone) return false;
    double target = 0;
    if (!(flags & SEEK_ABSOLUTE)) {
        if (demuxer->stream_pts == MP_NOPTS_VALUE) return false;
        target = demuxer->stream_pts;
    }
    if (flags & SEEK_FACTOR) {
        double length;
        if (stream_control(demuxer->stream, STREAM_CTRL_GET_TIME_LENGTH, &length) == -1) return false;
        target += x * length;
    } else {
        target += x;
    }
    return stream_control(demuxer->stream, STREAM_CTRL_SEEK_TO_TIME, &target) != -1;
}

void forget_what_was_read(demuxer_t* demuxer) {
    demux_flush(demuxer);
    demuxer->stream->eof = demuxer->video->eof = demuxer->audio->eof = demuxer->sub->eof = false;
}

void resync(demuxer_t* demuxer) {
    demux_control(demuxer, DEMUXER_CTRL_RESYNC, nullptr);
    for (const demux_stream_t* ds : {demuxer->video, demuxer->audio})
        if (ds->sh && ds->sh->resync) ds->sh->resync(*ds->sh);
}

uint64_t position_ms(const demuxer_t* demuxer) {
    double pts = 0;
    if (demuxer->video->sh)
        pts = demuxer->video->sh->pts;
    else if (demuxer->audio->sh)
        pts = demuxer->audio->sh->pts;
    return pts > 0 ? uint64_t(pts * 1000 + 0.5) : 0;
}

}  // namespace

int demux_seek(demuxer_t* demuxer, float x, float audio_delay, int flags) {
    if (!demuxer->seekable) {
        mp_msg(MSGT_SEEK, MSGL_WARN, "%s\n", demuxer->desc->why_unseekable);
        return 0;
    }
    forget_what_was_read(demuxer);
    if (!seek_stream(demuxer, x, flags) && demuxer->desc->seek) demuxer->desc->seek(*demuxer, x, audio_delay, flags);
    resync(demuxer);
    return 1;
}

int demux_control(demuxer_t* demuxer, int command, void* argument) {
    const int answer =
        demuxer->desc->control ? demuxer->desc->control(*demuxer, command, argument) : DEMUXER_CTRL_NOTIMPL;
    if (answer > 0) return answer;
    if (command == DEMUXER_CTRL_GET_START_TIME && demuxer->start_time != MP_NOPTS_VALUE)
        *static_cast<double*>(argument) = demuxer->start_time;
    else if (command == DEMUXER_CTRL_GET_TIME_LENGTH && demuxer->duration > 0)
        *static_cast<double*>(argument) = demuxer->duration;
    else
        return answer;
    return DEMUXER_CTRL_OK;
}

int64_t bytes_per_second(const sh_video_t* video, const sh_audio_t* audio) {
    if (video && video->i_bps <= 0) return 0;  // the sound is the smaller part
    return int64_t(video ? video->i_bps : 0) + (audio ? audio->i_bps : 0);
}

double demuxer_get_time_length(demuxer_t* demuxer) {
    double length;
    if (demux_control(demuxer, DEMUXER_CTRL_GET_TIME_LENGTH, &length) > 0) return length;
    const auto* video = static_cast<sh_video_t*>(demuxer->video->sh);
    const auto* audio = static_cast<sh_audio_t*>(demuxer->audio->sh);
    int64_t rate = bytes_per_second(video, audio);
    int64_t payload = demuxer->movi_end - demuxer->movi_start;
    return rate > 0 && payload > 0 ? double(payload) / double(rate) : 0;
}

int demuxer_get_percent_pos(demuxer_t* demuxer) {
    int percent = 0;
    if (demux_control(demuxer, DEMUXER_CTRL_GET_PERCENT_POS, &percent) <= 0) {
        int64_t one = (demuxer->movi_end - demuxer->movi_start) / 100;
        int64_t pos = demuxer->filepos > 0 ? demuxer->filepos : stream_tell(demuxer->stream);
        percent = one < 1 ? 0 : int(std::clamp<int64_t>((pos - demuxer->movi_start) / one, 0, 100));
    }
    return std::clamp(percent, 0, 100);
}

double demuxer_get_current_time(demuxer_t* demuxer) {
    if (demuxer->stream_pts != MP_NOPTS_VALUE) return demuxer->stream_pts;
    return demuxer->video->sh ? demuxer->video->sh->pts : 0;
}

int demuxer_get_current_chapter(demuxer_t* demuxer) {
    if (demuxer->chapters.empty()) {
        int chapter;
        return stream_control(demuxer->stream, STREAM_CTRL_GET_CURRENT_CHAPTER, &chapter) == -1 ? -1 : chapter;
    }
    uint64_t now = position_ms(demuxer);
    int current = -1;
    for (size_t i = 0; i < demuxer->chapters.size() && demuxer->chapters[i].start <= now; i++) current = int(i);
    return current;
}

int demuxer_seek_chapter(demuxer_t* demuxer, int chapter, int mode, float* seek_pts, int* num_chapters,
                         std::string* chapter_name) {
    if (!demuxer->chapters.empty()) {
        int count = int(demuxer->chapters.size());
        int target = mode == 1 ? chapter : demuxer_get_current_chapter(demuxer) + chapter;
        if (target >= count) return -1;
        target = std::max(target, 0);
        *seek_pts = float(double(demuxer->chapters[target].start) / 1000);
        if (num_chapters) *num_chapters = count;
        if (chapter_name) *chapter_name = demuxer->chapters[target].name;
        return target;
    }

    stream_t* stream = demuxer->stream;
    if (mode != 1) {
        int current;
        if (stream_control(stream, STREAM_CTRL_GET_CURRENT_CHAPTER, &current) == -1) return -1;
        chapter += current;
    }
    if (stream_control(stream, STREAM_CTRL_SEEK_TO_CHAPTER, &chapter) == -1) return -1;
    forget_what_was_read(demuxer);
    resync(demuxer);
    *seek_pts = -1;  // the stream is there already
    int count = 0;
    if (stream_control(stream, STREAM_CTRL_GET_NUM_CHAPTERS, &count) == -1) count = 0;
    if (num_chapters) *num_chapters = count;
    if (chapter_name) {
        char text[16] = "";
        if (num_chapters && count) snprintf(text, sizeof text, " of %3d", count);
        *chapter_name = text;
    }
    return chapter;
}

int demuxer_angles_count(demuxer_t* demuxer) {
    int count;
    return stream_control(demuxer->stream, STREAM_CTRL_GET_NUM_ANGLES, &count) == -1 ? -1 : count;
}

int demuxer_get_current_angle(demuxer_t* demuxer) {
    int angle;
    return stream_control(demuxer->stream, STREAM_CTRL_GET_ANGLE, &angle) == -1 ? -1 : angle;
}

int demuxer_set_angle(demuxer_t* demuxer, int angle) {
    int count = demuxer_angles_count(demuxer);
    if (count <= 0 || angle > count) return -1;
    if (stream_control(demuxer->stream, STREAM_CTRL_SET_ANGLE, &angle) == -1) return -1;
    forget_what_was_read(demuxer);
    resync(demuxer);
    return angle;
}
