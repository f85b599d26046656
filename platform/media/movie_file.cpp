#include "platform/media/movie_file.h"

#include <QFile>
#include <algorithm>
#include <cmath>
#include <span>

#include "platform/foundation/disk_names.h"

namespace {

constexpr char containers[] = "mov,mp3,wav,aiff,aac,asf";
constexpr AVCodecID usualSound[] = {
    AV_CODEC_ID_AAC,    AV_CODEC_ID_MP3,   AV_CODEC_ID_MP2,   AV_CODEC_ID_ALAC, AV_CODEC_ID_AMR_NB,
    AV_CODEC_ID_AMR_WB, AV_CODEC_ID_WMAV1, AV_CODEC_ID_WMAV2, AV_CODEC_ID_FLAC, AV_CODEC_ID_OPUS,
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
        const bool sounds = codec.codec_type == AVMEDIA_TYPE_AUDIO;
        return !(sounds || libav::isFilm(*stream)) || (stream->nb_frames > 0 && stream->duration > 0);
    });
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
    streams_.assign(input->streams, input->streams + input->nb_streams);
    if (!describeTracks(request.sound)) return false;
    findTimes();
    return !request.pieceStart || placePiece(*request.pieceStart);
}

bool MovieFile::placePiece(double start) {
    const libav::Packet first = read();
    if (!first) return false;
    origin_ += seconds(first->stream_index, first->pts) - start;
    reordering_ = first->pts - first->dts;
    return true;
}

bool MovieFile::describeTracks(bool sound) {
    for (const AVStream* stream : streams_) {
        const AVCodecParameters& codec = *stream->codecpar;
        MovieTrack track{.id = stream->index,
                         .title = tag(*stream, "title"),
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
        // Another track in its place would be another language, or the director's commentary.
        if (chosen != info_.tracks.end()) chosen->enabled = chosen->playable && (sound || kind != MovieTrack::audio);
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

double MovieFile::measureLength() {
    double end = 0;
    while (const libav::Packet packet = read())
        if (packet->pts != AV_NOPTS_VALUE)
            end = std::max(end, seconds(packet->stream_index, packet->pts + packet->duration));
    return end;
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
