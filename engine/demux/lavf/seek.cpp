// Seeking: lands where a decoder can begin.
#include <algorithm>

#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/lavf/lavf.h"

namespace lavf {

namespace {

// Times come as floats, which are up to this far off in a long film.
constexpr int64_t ROUNDING = 4000;

// Sound decoders need some packets before theirs is right.
constexpr int64_t PREROLL = AV_TIME_BASE / 5;

// A guessed place may be this much too early.
constexpr int64_t SLACK = AV_TIME_BASE / 2;

// Sound usually comes at most so much later than its pictures.
constexpr int64_t INTERLEAVING = AV_TIME_BASE;

// Without sound for so long there is none, rather than elsewhere.
constexpr int64_t LONGEST_PAUSE = 5 * AV_TIME_BASE;

// Packets that may gather in a queue on the way from a key frame to the wanted time.
constexpr int MOST_GATHERED = 2000;

// While a seek looks for a place in a file that somebody still writes, it would follow it as it grows, and hear nobody
// meanwhile.
struct seek_limit {
    lavf_priv& priv;
    seek_limit(const demuxer_t& demuxer, lavf_priv& priv) : priv(priv) {
        if (!is_local_file(demuxer.stream)) return;
        stream_t* stream = demuxer.stream;
        const int64_t position = stream_tell(stream);
        stream_seek(stream, stream->end_pos + 1);  // looks at the size again
        stream_reset(stream);
        stream_seek(stream, position);
        priv.search_end = stream->end_pos;
    }
    ~seek_limit() { priv.search_end = 0; }
};

void forget_packet(lavf_priv& priv) {
    av_packet_unref(priv.packet);
    priv.packet_waits = false;
}

// Reads up to the first picture, if that may have the palette of all.
void look_for_palette(demuxer_t& demuxer, lavf_priv& priv) {
    const auto* sh = static_cast<const sh_video_t*>(demuxer.video->sh);
    if (!sh || demuxer.video->pack_no || !sh->bih->biBitCount || sh->bih->biBitCount > 8) return;
    while (read_packet(demuxer, priv) && priv.packet->stream_index != demuxer.video->id) forget_packet(priv);
}

// Where only the sound of a film is played, the pictures. Null elsewhere.
AVStream* unread_pictures(const lavf_priv& priv) {
    AVStream* pictures = nullptr;
    for (AVStream* stream : std::span(priv.avfc->streams, priv.avfc->nb_streams)) {
        if (stream->codecpar->codec_type != AVMEDIA_TYPE_VIDEO || stream->disposition & AV_DISPOSITION_ATTACHED_PIC)
            continue;
        if (stream->discard < AVDISCARD_ALL) return nullptr;
        if (!pictures) pictures = stream;
    }
    return pictures;
}

bool is_matroska(const lavf_priv& priv) {
    return !strcmp(priv.avif->name, "matroska,webm");
}

// Sound can begin with any of its blocks. But some writers mark none of Opus as a key frame, and FFmpeg's reader of
// Matroska would look for one up to the end of the song.
int flags_for(const lavf_priv& priv, int index) {
    const bool is_sound = index >= 0 && priv.avfc->streams[index]->codecpar->codec_type == AVMEDIA_TYPE_AUDIO;
    return is_sound && is_matroska(priv) ? AVSEEK_FLAG_ANY : 0;
}

bool seek_to(const lavf_priv& priv, int64_t time, int direction) {
    if (priv.input) priv.input->forget();
    if (const auto place = find_flash_key_frame(priv, time))
        return av_seek_frame(priv.avfc, -1, *place, AVSEEK_FLAG_BYTE) >= 0;
    direction |= flags_for(priv, av_find_default_stream_index(priv.avfc));
    const auto seek = [&](int flags) {
        return priv.input ? priv.input->seek(time, flags) : av_seek_frame(priv.avfc, -1, time, flags) >= 0;
    };
    return seek(direction) || seek(direction ^ AVSEEK_FLAG_BACKWARD);
}

// Decoding begins before the first picture is shown, so "not before the start" would miss it; and where FFmpeg has to
// search for a time, it misses the first frames.
bool seek_to_start(const lavf_priv& priv) {
    bool searches = is_one_of(searched_formats, priv.avif->name);
    return (searches && av_seek_frame(priv.avfc, -1, 0, AVSEEK_FLAG_BYTE) >= 0) ||
           seek_to(priv, priv.start_time - AV_TIME_BASE, AVSEEK_FLAG_BACKWARD);
}

int64_t time_of(const lavf_priv& priv, const AVPacket& packet) {
    const int64_t time = packet.pts == AV_NOPTS_VALUE ? packet.dts : packet.pts;
    if (time == AV_NOPTS_VALUE) return AV_NOPTS_VALUE;
    return av_rescale_q(time, priv.streams[packet.stream_index].time_base, AV_TIME_BASE_Q);
}

// Sound that was read on the way to a picture and is over by then. Some codecs have a thousand packets a second.
void drop_sound_before(const demuxer_t& demuxer, int64_t time) {
    ds_drop_before(demuxer.audio, double(time - PREROLL) / AV_TIME_BASE);
}

// Reads on to the first key frame, which then waits to be delivered; sound and subtitles on the way go to their queues.
// False when it comes only behind `latest`.
bool find_key_frame(demuxer_t& demuxer, lavf_priv& priv, int64_t latest) {
    while (read_packet(demuxer, priv)) {
        const AVPacket& packet = *priv.packet;
        if (packet.stream_index != demuxer.video->id) {
            deliver_packet(demuxer, priv);
            continue;
        }
        int64_t time = time_of(priv, packet);
        if (time != AV_NOPTS_VALUE) {
            if (time > latest) break;
            drop_sound_before(demuxer, time);
        }
        if (packet.flags & AV_PKT_FLAG_KEY) {
            priv.packet_waits = true;
            return true;
        }
        av_packet_unref(priv.packet);
    }
    av_packet_unref(priv.packet);
    return false;
}

// Reads on to a picture that tells its time, and leaves it to be delivered. AV_NOPTS_VALUE when there is none.
int64_t next_picture_time(demuxer_t& demuxer, lavf_priv& priv) {
    while (read_packet(demuxer, priv)) {
        const AVPacket& packet = *priv.packet;
        if (packet.stream_index != demuxer.video->id) {
            deliver_packet(demuxer, priv);
        } else if (packet.pts == AV_NOPTS_VALUE) {
            av_packet_unref(priv.packet);
        } else {
            priv.packet_waits = true;
            return time_of(priv, packet);
        }
    }
    return AV_NOPTS_VALUE;
}

// About when the film ends, also if it has grown since it was opened.
int64_t end_time(const demuxer_t& demuxer, const lavf_priv& priv) {
    const auto measured = double(demuxer.measured_size);
    const double growth = measured > 0 ? double(demuxer.stream->end_pos) / measured : 1;
    return priv.start_time + int64_t(double(priv.avfc->duration) * std::max(growth, 1.0));
}

// Lands shortly before a time by guessing its place from others that are known. FFmpeg would look for it by halving,
// from the end of the file each time, which over a network takes seconds; this needs two or three jumps.
bool guess_place(demuxer_t& demuxer, lavf_priv& priv, int64_t time) {
    int64_t size = avio_size(priv.avfc->pb);
    if (size <= 0 || !has_duration(priv.avfc)) return false;
    priv.places.emplace(priv.start_time, 0);
    priv.places.emplace(end_time(demuxer, priv), size);
    for (int tries = 0; tries < 6; tries++) {
        auto behind = priv.places.upper_bound(time);
        if (behind == priv.places.begin() || behind == priv.places.end()) return false;
        auto before = std::prev(behind);
        double share = double(time - SLACK / 2 - before->first) / double(behind->first - before->first);
        int64_t place = before->second + int64_t(std::max(share, 0.0) * double(behind->second - before->second));
        if (av_seek_frame(priv.avfc, -1, place, AVSEEK_FLAG_BYTE) < 0) return false;
        int64_t found = next_picture_time(demuxer, priv);
        if (found == AV_NOPTS_VALUE) return false;
        priv.places[found] = place;
        if (found <= time && found > time - SLACK) return true;
        forget_packet(priv);
        demux_flush(&demuxer);
    }
    return false;
}

// Lands at the last key frame that isn't behind the wanted time. Where FFmpeg has no index it lands between two, where
// no decoder can begin, or behind the last packet: then we go back further and further.
bool seek_to_key_frame(demuxer_t& demuxer, lavf_priv& priv, int64_t time) {
    bool searches = is_one_of(searched_formats, priv.avif->name);
    for (int64_t seconds : {0, 1, 3, 11}) {
        if (searches && !seconds) continue;
        int64_t from = time - seconds * AV_TIME_BASE;
        if (from <= priv.start_time) return seek_to_start(priv);
        if (!(searches && guess_place(demuxer, priv, from)) && !seek_to(priv, from, AVSEEK_FLAG_BACKWARD)) return false;
        if (find_key_frame(demuxer, priv, time)) return true;
        demux_flush(&demuxer);
    }
    return seek_to(priv, time, AVSEEK_FLAG_BACKWARD);
}

// Reads on until it is clear whether the sound from that time on follows.
bool has_sound_from(demuxer_t& demuxer, lavf_priv& priv, int64_t time) {
    const demux_stream_t& sound = *demuxer.audio;
    int64_t now = AV_NOPTS_VALUE;
    while (!sound.packs && (now == AV_NOPTS_VALUE || now <= time + INTERLEAVING) && read_packet(demuxer, priv)) {
        now = time_of(priv, *priv.packet);
        deliver_packet(demuxer, priv);
    }
    return sound.packs && sound.queue.front()->pts * AV_TIME_BASE <= double(time + INTERLEAVING);
}

// Matroska's index knows only the pictures. To find sound by itself, FFmpeg would read all of the film up to there, and
// it knows no place before the one where the track was chosen.
bool seek_sound_by_pictures(demuxer_t& demuxer, lavf_priv& priv, int64_t time) {
    AVStream* pictures = is_matroska(priv) ? unread_pictures(priv) : nullptr;
    if (!pictures) return false;
    if (priv.input) priv.input->forget();
    pictures->discard = AVDISCARD_DEFAULT;
    const int64_t place = av_rescale_q(time, AV_TIME_BASE_Q, pictures->time_base);
    const int result = av_seek_frame(priv.avfc, pictures->index, place, AVSEEK_FLAG_BACKWARD | AVSEEK_FLAG_ANY);
    pictures->discard = AVDISCARD_ALL;
    if (result >= 0 && has_sound_from(demuxer, priv, time)) return true;
    demux_flush(&demuxer);
    return false;
}

// Where pictures are rare, writers put them far behind the sound of their time, at worst at the end of the file. Then
// the sound is read first, up to the key frame that a seek has found. False when it isn't there either.
bool begin_with_sound(demuxer_t& demuxer, lavf_priv& priv, int64_t time) {
    const demux_stream_t& video = *demuxer.video;
    const double key_time = video.packs ? video.queue.front()->pts : MP_NOPTS_VALUE;
    const int index = demuxer.audio->id;
    demux_flush(&demuxer);
    const int64_t from = av_rescale_q(time - PREROLL, AV_TIME_BASE_Q, priv.streams[index].time_base);
    const int flags = AVSEEK_FLAG_BACKWARD | flags_for(priv, index);
    if (key_time == MP_NOPTS_VALUE || av_seek_frame(priv.avfc, index, from, flags) < 0 ||
        !has_sound_from(demuxer, priv, time) ||
        demuxer.audio->queue.front()->pts * AV_TIME_BASE < double(time - LONGEST_PAUSE))
        return false;
    ds_free_packs(demuxer.video);
    const double earliest = key_time * AV_TIME_BASE - 1, latest = std::max(earliest + 2, double(time));
    while (read_packet(demuxer, priv)) {
        const AVPacket& packet = *priv.packet;
        if (packet.stream_index != demuxer.video->id) {
            deliver_packet(demuxer, priv);
        } else if (packet.flags & AV_PKT_FLAG_KEY && double(time_of(priv, packet)) >= earliest) {
            // A later one is another one: that which was found lies before the sound.
            return priv.packet_waits = double(time_of(priv, packet)) <= latest;
        } else {
            av_packet_unref(priv.packet);
        }
    }
    return false;
}

bool seek_to_pictures(demuxer_t& demuxer, lavf_priv& priv, int64_t time) {
    const bool landed = seek_to_key_frame(demuxer, priv, time);
    if (!landed || demuxer.audio->id < 0 || !is_whole_file(priv) || has_sound_from(demuxer, priv, time)) return landed;
    if (begin_with_sound(demuxer, priv, time)) return true;
    demux_flush(&demuxer);
    forget_packet(priv);
    return seek_to_key_frame(demuxer, priv, time);
}

// Does anything follow the place where a seek has landed? It then waits to be delivered.
bool finds_packet(demuxer_t& demuxer, lavf_priv& priv) {
    return priv.packet_waits = read_packet(demuxer, priv);
}

// Goes back to a place before the wanted time that FFmpeg does find; at worst the file is opened anew.
void go_back_before(demuxer_t& demuxer, lavf_priv& priv, int64_t time) {
    for (int64_t back = AV_TIME_BASE; back < std::min(time - priv.start_time, INT64_MAX / 4); back *= 4) {
        forget_packet(priv);
        if (av_seek_frame(priv.avfc, -1, time - back, AVSEEK_FLAG_BACKWARD) >= 0 && finds_packet(demuxer, priv)) return;
    }
    reopen_input(demuxer, priv);
}

// For where FFmpeg's seek fails or lands at the end. What begins with the last key frame before the wanted time stays
// in the queues.
void read_forward_to(demuxer_t& demuxer, lavf_priv& priv, int64_t time) {
    demux_flush(&demuxer);
    go_back_before(demuxer, priv, time);
    const int leading = demuxer.video->id >= 0 ? demuxer.video->id : demuxer.audio->id;
    while (std::max(demuxer.video->packs, demuxer.audio->packs) < MOST_GATHERED && finds_packet(demuxer, priv)) {
        const AVPacket& packet = *priv.packet;
        if (packet.stream_index == leading && packet.pts != AV_NOPTS_VALUE) {
            if (time_of(priv, packet) > time) return;
            if (packet.flags & AV_PKT_FLAG_KEY) {
                ds_free_packs(demuxer.video);
                drop_sound_before(demuxer, time_of(priv, packet));
            }
        }
        priv.packet_waits = false;
        deliver_packet(demuxer, priv);
    }
}

}  // namespace

void seek(demuxer_t& demuxer, float x, float audio_delay, int flags) {
    lavf_priv& priv = priv_of(demuxer);
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "demux_seek_lavf(%p, %f, %f, %d)\n", static_cast<void*>(&demuxer), x, audio_delay,
           flags);
    const seek_limit limit(demuxer, priv);
    look_for_palette(demuxer, priv);
    forget_packet(priv);
    priv.joined.restart();
    priv.passed_over.reset();
    priv.last_picture = AV_NOPTS_VALUE;
    int direction = flags & SEEK_BACKWARD || (!(flags & SEEK_ABSOLUTE) && x < 0) ? AVSEEK_FLAG_BACKWARD : 0;
    int64_t target = flags & SEEK_ABSOLUTE ? priv.start_time : priv.last_pts;
    if (flags & SEEK_FACTOR) {
        if (!has_duration(priv.avfc)) return;
        target += int64_t(double(x) * double(priv.avfc->duration));
    } else {
        target += int64_t(double(x) * AV_TIME_BASE);
    }
    if (has_duration(priv.avfc)) target = std::min(target, end_time(demuxer, priv));
    priv.last_pts = std::max(target, priv.start_time);
    if (priv.seeks_by_list) return open_again_at(demuxer, priv, target);
    const bool has_picture = demuxer.video->id >= 0;
    if (flags & SEEK_BACKWARD && !has_picture) target -= PREROLL;
    bool landed;
    if (!has_picture && seek_sound_by_pictures(demuxer, priv, std::max(target, priv.start_time)))
        landed = true;
    else if (target <= priv.start_time)
        landed = seek_to_start(priv);
    else if (direction && has_picture)
        landed = seek_to_pictures(demuxer, priv, target + ROUNDING);
    else
        landed = seek_to(priv, target, direction);
    const bool inside = !has_duration(priv.avfc) || target < end_time(demuxer, priv);
    const bool found = demuxer.video->packs || (!has_picture && demuxer.audio->packs);
    if (inside && is_whole_file(priv) && !(landed && (found || finds_packet(demuxer, priv))))
        read_forward_to(demuxer, priv, target);
}

}  // namespace lavf
