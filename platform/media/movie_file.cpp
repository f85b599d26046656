#include "platform/media/movie_file.h"

#include <QFile>
#include <algorithm>
#include <cmath>
#include <span>

#include "platform/decoding/track_titles.h"
#include "platform/foundation/disk_names.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

namespace {

constexpr char containers[] = "mov,mp3,wav,aiff,aac,asf,flac,ogg";
constexpr AVCodecID usualSound[] = {
    AV_CODEC_ID_AAC,   AV_CODEC_ID_MP3,   AV_CODEC_ID_MP2,  AV_CODEC_ID_ALAC, AV_CODEC_ID_AMR_NB, AV_CODEC_ID_AMR_WB,
    AV_CODEC_ID_WMAV1, AV_CODEC_ID_WMAV2, AV_CODEC_ID_FLAC, AV_CODEC_ID_OPUS, AV_CODEC_ID_VORBIS,
};
// These may keep their setup data in front of the first picture, where a seek misses it.
constexpr AVCodecID setUpOnTheWay[] = {AV_CODEC_ID_MPEG1VIDEO, AV_CODEC_ID_MPEG2VIDEO, AV_CODEC_ID_MPEG4,
                                       AV_CODEC_ID_H264, AV_CODEC_ID_HEVC};
constexpr double soundRunUp = 0.2;  // the first frames after a seek lack what they build on

bool isUsualSound(AVCodecID codec) {
    const bool plain = codec >= AV_CODEC_ID_PCM_S16LE && codec < AV_CODEC_ID_ADPCM_IMA_QT;
    return plain || std::ranges::count(usualSound, codec);
}

std::string tag(const AVStream& stream, const char* key) {
    const AVDictionaryEntry* entry = av_dict_get(stream.metadata, key, nullptr, 0);
    return entry ? entry->value : "";
}

// Phones put several frames of speech into a packet, and decoders only take the first. Bytes of that one; 0 for other
// codecs.
int speechFrameSize(const AVCodecParameters& codec, const AVPacket& packet) {
    constexpr uint8_t narrow[] = {13, 14, 16, 18, 20, 21, 27, 32, 6, 1, 1, 1, 1, 1, 1, 1};
    constexpr uint8_t wide[] = {18, 24, 33, 37, 41, 47, 51, 59, 61, 6, 1, 1, 1, 1, 1, 1};
    if (packet.size == 0) return 0;
    const int mode = packet.data[0] >> 3 & 15;
    return codec.codec_id == AV_CODEC_ID_AMR_NB ? narrow[mode] : codec.codec_id == AV_CODEC_ID_AMR_WB ? wide[mode] : 0;
}

// Looking into the streams means decoding them, which takes as long as the first picture itself.
bool headerTellsAll(const AVFormatContext& input) {
    if (!std::string_view(input.iformat->name).starts_with("mov")) return false;
    return std::ranges::all_of(std::span(input.streams, input.nb_streams), [](const AVStream* stream) {
        const AVCodecParameters& codec = *stream->codecpar;
        if (!codec.extradata_size && std::ranges::count(setUpOnTheWay, codec.codec_id)) return false;
        if (libav::isFilm(*stream) && !codec.width) return false;  // of MPEG-4 and H.263, only the pictures say it
        const bool sounds = codec.codec_type == AVMEDIA_TYPE_AUDIO;
        return !(sounds || libav::isFilm(*stream)) || (stream->nb_frames > 0 && stream->duration > 0);
    });
}

// FFmpeg finds no length in FLAC that was recorded live, and of Ogg that was put together it tells only a part's.
bool hidesLength(const AVFormatContext& input) {
    constexpr int longestPage = 65307, serialAt = 14, serialEnd = 18;
    const std::string_view container = input.iformat->name;
    if (container == "flac") return input.duration <= 0;
    if (container != "ogg") return false;
    AVIOContext* const file = input.pb;
    const int64_t place = avio_tell(file);
    std::string first(serialEnd, 0), last(longestPage, 0);
    avio_seek(file, 0, SEEK_SET);
    avio_read(file, reinterpret_cast<uint8_t*>(first.data()), serialEnd);
    avio_seek(file, std::max<int64_t>(avio_size(file) - longestPage, 0), SEEK_SET);
    avio_read(file, reinterpret_cast<uint8_t*>(last.data()), longestPage);
    avio_seek(file, place, SEEK_SET);
    const size_t page = last.rfind("OggS", longestPage - serialEnd);
    return page == std::string::npos || last.compare(page + serialAt, 4, first, serialAt, 4) != 0;
}

}  // namespace

bool MovieFile::open(const MovieRequest& request, const std::atomic<bool>& stop) {
    AVFormatContext* input = avformat_alloc_context();
    if (!input) return false;
    input->interrupt_callback = {[](void* flag) { return int(static_cast<std::atomic<bool>*>(flag)->load()); },
                                 const_cast<std::atomic<bool>*>(&stop)};
    const bool local = request.address.starts_with('/');
    AVDictionary* options = nullptr;
    av_dict_set(&options, "format_whitelist", containers, 0);
    av_dict_set(&options, "protocol_whitelist", local ? "file" : "http,https,ftp,tcp,tls", 0);
    av_dict_set(&options, "rw_timeout", "25000000", 0);
    // FFmpeg's TLS trusts everybody unless told whom, and would give an impostor the login.
    const QString trusted = qEnvironmentVariable("SSL_CERT_FILE", "/etc/ssl/certs/ca-certificates.crt");
    av_dict_set(&options, "tls_verify", "1", 0);
    av_dict_set(&options, "ca_file", QFile::encodeName(trusted).constData(), 0);
    av_dict_set(&options, "reconnect", "1", 0);
    if (!request.referrer.empty()) av_dict_set(&options, "referer", request.referrer.c_str(), 0);
    // An edit list would move the pictures by a part of a frame, and the joints with them.
    if (request.pieceStart) av_dict_set(&options, "ignore_editlist", "1", 0);
    const std::string name =
        local ? "file:" + DiskNames::pathOnDisk(QString::fromStdString(request.address)).toStdString()
              : request.address;
    const int result = avformat_open_input(&input, name.c_str(), nullptr, &options);
    av_dict_free(&options);
    if (result < 0) return false;
    input_.reset(input);
    if (!headerTellsAll(*input) && avformat_find_stream_info(input, nullptr) < 0) return false;
    if (hidesLength(*input)) return false;
    streams_.assign(input->streams, input->streams + input->nb_streams);
    if (!describeTracks(request)) return false;
    findTimes();
    // Then FFmpeg finds a place by the rate alone. Over a network there is no other way that doesn't take minutes.
    if (lengthIsGuessed() && (!local || hasSteadyRate())) input->flags |= AVFMT_FLAG_FAST_SEEK;
    return !request.pieceStart || placePiece(*request.pieceStart);
}

bool MovieFile::placePiece(double start) {
    const libav::Packet first = read();
    if (!first) return false;
    origin_ += seconds(first->stream_index, first->pts) - start;
    reordering_ = first->pts - first->dts;
    return true;
}

bool MovieFile::describeTracks(const MovieRequest& request) {
    for (const AVStream* stream : streams_) {
        const AVCodecParameters& codec = *stream->codecpar;
        MovieTrack track{.id = stream->index,
                         .title = titleOf(*stream),
                         .language = tag(*stream, "language"),
                         .codec = avcodec_get_name(codec.codec_id),
                         .playable = true};
        if (codec.codec_type == AVMEDIA_TYPE_AUDIO) {
            track.kind = MovieTrack::audio;
            track.playable = isUsualSound(codec.codec_id);
        } else if (codec.codec_type == AVMEDIA_TYPE_SUBTITLE) {
            if (codec.codec_id != AV_CODEC_ID_MOV_TEXT) return false;
            track.kind = MovieTrack::text;
        } else if (!libav::isFilm(*stream)) {
            continue;
        }
        info_.tracks.push_back(track);
    }

    for (const auto kind : {MovieTrack::video, MovieTrack::audio, MovieTrack::text}) {
        auto chosen = std::ranges::find_if(info_.tracks, [&](const MovieTrack& track) {
            return track.kind == kind && stream(track.id).disposition & AV_DISPOSITION_DEFAULT;
        });
        if (chosen == info_.tracks.end() && kind != MovieTrack::text)
            chosen = std::ranges::find(info_.tracks, kind, &MovieTrack::kind);
        if (kind == MovieTrack::audio && chosen != info_.tracks.end() && request.chooseSound)
            chosen = std::ranges::find(info_.tracks, request.chooseSound(info_.tracks, chosen->id), &MovieTrack::id);
        // Another track in its place would be another language, or the director's commentary.
        if (chosen != info_.tracks.end())
            chosen->enabled = chosen->playable && (request.sound || kind != MovieTrack::audio);
    }

    const MovieTrack* film = info_.enabled(MovieTrack::video);
    if (!film) return info_.enabled(MovieTrack::audio);
    const AVStream& video = stream(film->id);
    info_.width = video.codecpar->width;
    info_.height = video.codecpar->height;
    if (video.avg_frame_rate.den > 0) info_.frameRate = av_q2d(video.avg_frame_rate);
    return true;
}

void MovieFile::findTimes() {
    double first = INFINITY, last = 0;
    for (const MovieTrack& track : info_.tracks) {
        if (track.kind == MovieTrack::text) continue;
        const AVStream& one = stream(track.id);
        const double start = one.start_time == AV_NOPTS_VALUE ? 0 : double(one.start_time) * av_q2d(one.time_base);
        first = std::min(first, start);
        if (one.duration > 0) last = std::max(last, start + double(one.duration) * av_q2d(one.time_base));
    }
    origin_ = first;
    length_ = input_->duration > 0 ? double(input_->duration) / AV_TIME_BASE : std::max(last - first, 0.0);
}

double MovieFile::seconds(int track, int64_t stamp) const {
    return stamp == AV_NOPTS_VALUE ? NAN : double(stamp) * av_q2d(stream(track).time_base) - origin_;
}

bool MovieFile::lengthIsGuessed() const {
    const std::string_view container = input_->iformat->name;
    return (container == "mp3" || container == "aac") &&
           input_->duration_estimation_method == AVFMT_DURATION_FROM_BITRATE;
}

MovieFile::Measured MovieFile::measure() {
    Measured found;
    double next = 0;  // place to note
    while (const libav::Packet packet = read()) {
        if (packet->pts == AV_NOPTS_VALUE) continue;
        const double time = seconds(packet->stream_index, packet->pts);
        if (time >= next) found.places.push_back({packet->pts, packet->pos});
        next = std::max(next, std::floor(time) + 1);
        found.length = std::max(found.length, seconds(packet->stream_index, packet->pts + packet->duration));
    }
    return found;
}

void MovieFile::goBy(std::vector<Place> places) {
    places_ = std::move(places);
    input_->flags &= ~AVFMT_FLAG_FAST_SEEK;
}

// Whether frames of MPEG sound have the same size here and there. The demuxer doesn't notice the looks.
bool MovieFile::hasSteadyRate() {
    constexpr int looks = 8;
    constexpr size_t window = 8192;
    constexpr uint32_t common = 0xFFFFFC00;  // the bits of a header that don't concern a single frame
    const AVCodecParameters& sound = *stream(info_.enabled(MovieTrack::audio)->id).codecpar;
    const int64_t size = sound.sample_rate > 0 ? sound.bit_rate * sound.frame_size / sound.sample_rate / 8 : 0;
    if (size <= 0 || size > int64_t(window / 4)) return false;
    AVIOContext* const file = input_->pb;
    const int64_t place = avio_tell(file), step = avio_size(file) / looks;
    std::optional<uint32_t> known;
    bool isSteady = true;
    for (int look = 0; look < looks && isSteady; look++) {
        uint8_t bytes[window] = {};
        avio_seek(file, step * look + step / 2, SEEK_SET);
        avio_read(file, bytes, window);
        const auto headerAt = [&](size_t at) { return AV_RB32(bytes + at) & common; };
        const auto isFrame = [&](size_t at) {
            const uint32_t header = headerAt(at), next = headerAt(at + size_t(size));
            return header >> 21 == 0x7FF && header == known.value_or(header) &&
                   (header == next || header == headerAt(at + size_t(size) + 1));
        };
        size_t at = 0;
        while (at < window / 2 && !isFrame(at)) at++;
        isSteady = at < window / 2;
        known = headerAt(at);
    }
    avio_seek(file, place, SEEK_SET);
    return isSteady;
}

void MovieFile::choose(int video, int audio) {
    video_ = video;
    audio_ = audio;
    for (AVStream* one : std::span(input_->streams, input_->nb_streams)) {
        const bool wanted =
            one->index == video || one->index == audio || one->codecpar->codec_id == AV_CODEC_ID_MOV_TEXT;
        one->discard = wanted ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
    }
}

void MovieFile::seek(double position) {
    const int track = video_ >= 0 ? video_ : audio_;
    const double time = std::max(position + origin_ - (video_ >= 0 ? 0 : soundRunUp), 0.0);
    const int64_t stamp = std::llround(time / av_q2d(stream(track).time_base)) - reordering_;
    // FFmpeg's own index of a long file has hardly anything of its beginning.
    const auto later = std::ranges::upper_bound(places_, stamp, {}, &Place::stamp);
    if (later != places_.begin())
        av_add_index_entry(input_->streams[track], later[-1].position, later[-1].stamp, 0, 0, AVINDEX_KEYFRAME);
    if (av_seek_frame(input_.get(), track, stamp, AVSEEK_FLAG_BACKWARD) < 0)
        av_seek_frame(input_.get(), track, stamp, 0);  // it lies before the first key frame
    failed_ = false;
    rest_.reset();
}

libav::Packet MovieFile::firstFrame(libav::Packet packet) {
    const AVStream& from = stream(packet->stream_index);
    const int size = speechFrameSize(*from.codecpar, *packet);
    if (!size || size >= packet->size) return packet;
    constexpr AVRational frame{1, 50};
    rest_.reset(av_packet_clone(packet.get()));
    packet->duration = av_rescale_q(1, frame, from.time_base);
    packet->size = size;
    if (!rest_) return packet;
    rest_->data += size;
    rest_->size -= size;
    rest_->duration = std::max<int64_t>(rest_->duration - packet->duration, 0);
    if (rest_->pts != AV_NOPTS_VALUE) rest_->pts += packet->duration;
    if (rest_->dts != AV_NOPTS_VALUE) rest_->dts += packet->duration;
    return packet;
}

libav::Packet MovieFile::read() {
    if (rest_) return firstFrame(std::move(rest_));
    libav::Packet packet(av_packet_alloc());
    while (packet && !input_->interrupt_callback.callback(input_->interrupt_callback.opaque)) {
        if (const int result = av_read_frame(input_.get(), packet.get()); result < 0) {
            failed_ = input_->pb->error < 0 || (result != AVERROR_EOF && !avio_feof(input_->pb));
            break;
        }
        if (size_t(packet->stream_index) < streams_.size()) return firstFrame(std::move(packet));
        av_packet_unref(packet.get());
    }
    return {};
}
