#include "app/convert/remuxer.h"

#include <algorithm>
#include <set>
#include <span>

#include "app/convert/slice_cutter.h"
#include "platform/decoding/ffmpeg_versions.h"
#include "platform/foundation/disk_names.h"
#include "platform/media/libav.h"

extern "C" {
#include <libavutil/time.h>
}

namespace {

constexpr int64_t second = AV_TIME_BASE;
constexpr int64_t reportEvery = second / 2;
constexpr int64_t rounding = second / 1000;    // of a start position
constexpr int64_t longestLook = 300 * second;  // slides are far apart, and several must tell how they are reordered
constexpr int64_t longestJump = 10 * second;   // in the time stamps of a broadcast; more is a break in them

void closeOutput(AVFormatContext** output) {
    avio_closep(&(*output)->pb);
    avformat_free_context(*output);
}

std::string errorText(int error) {
    char text[AV_ERROR_MAX_STRING_SIZE];
    return av_make_error_string(text, sizeof text, error);
}

// When the pictures of a film are decoded that only tells when they are shown. FFmpeg guesses so, too, but takes each
// of two fields that travel apart for a frame, and then comes too late for most of them.
class DecodingTimes {
  public:
    // `frame` is how long one is shown; so many are decoded `ahead` of their turn.
    int64_t of(int64_t shown, int64_t frame, int ahead) {
        if (!lastShown_)
            for (; ahead > 0; ahead--) awaited_.insert(av_sat_sub64(shown, ahead * frame));
        const int64_t step = av_sat_sub64(shown, std::exchange(lastShown_, shown).value_or(shown));
        isSecondField_ = !isSecondField_ && step > 0 && step < frame * 3 / 4;
        if (isSecondField_) return last_ += step;
        awaited_.insert(shown);
        return last_ = awaited_.extract(awaited_.begin()).value();
    }

  private:
    std::multiset<int64_t> awaited_;  // when the frames are shown whose turn is still to come
    std::optional<int64_t> lastShown_;
    int64_t last_ = 0;
    bool isSecondField_ = false;
};

// One stream on its way through.
struct Copy {
    AVStream *from = nullptr, *to = nullptr;
    std::optional<int64_t> nextTime;  // when the next packet is probably decoded, in microseconds
    int64_t lastWritten = AV_NOPTS_VALUE;
    bool hasStopped = false;
    DecodingTimes decodingTimes;

    bool isVideo() const { return from->codecpar->codec_type == AVMEDIA_TYPE_VIDEO; }
    int64_t microseconds(int64_t stamp) const { return av_rescale_q(stamp, from->time_base, AV_TIME_BASE_Q); }
    int64_t stamp(int64_t microseconds) const { return av_rescale_q(microseconds, AV_TIME_BASE_Q, from->time_base); }
};

class Remuxer {
  public:
    Remuxer(const RemuxOrder& order, ConvertRun& run)
        : order_(order), run_(run), cutter_({order.length, run.mayTakeItsTime, run.playingSliceLength}) {}

    ConversionOutcome writeTo(const std::string& path) {
        const ConversionOutcome outcome = copyTo(path);
        const int error = output_ && output_->pb ? output_->pb->error : fileError_;
        const bool isFull = error == AVERROR(ENOSPC) || error == AVERROR(EDQUOT);
        return outcome == ConversionOutcome::notWritten && isFull ? ConversionOutcome::diskFull : outcome;
    }

  private:
    ConversionOutcome copyTo(const std::string& path) {
        if (!packet_ || !openInput()) return ConversionOutcome::notWritten;
        if (const ConversionOutcome refusal = chooseStreams(); refusal != ConversionOutcome::none) return refusal;
        if (!openOutput(path)) return ConversionOutcome::notWritten;
        if (const int error = avformat_write_header(output_.get(), nullptr); error < 0) {
            av_log(nullptr, AV_LOG_ERROR,
                   "Could not write header for output file #0 (incorrect codec parameters ?): %s\n",
                   errorText(error).c_str());
            return output_->pb->error < 0 ? ConversionOutcome::notWritten : ConversionOutcome::headerRefused;
        }
        if (order_.start > 0) seekToStart();
        if (!copyPackets() || run_.isCancelled || av_write_trailer(output_.get()) < 0)
            return ConversionOutcome::notWritten;
        report();
        fileError_ = avio_closep(&output_->pb);
        return fileError_ < 0 ? ConversionOutcome::notWritten : ConversionOutcome::none;
    }

    bool openInput() {
        AVFormatContext* input = avformat_alloc_context();
        if (!input) return false;
        input->interrupt_callback = {[](void* run) { return int(static_cast<ConvertRun*>(run)->isCancelled); }, &run_};
        input_ = libav::openFile(DiskNames::pathOnDisk(QString::fromStdString(order_.source)).toStdString(), input);
        if (!input_) return false;
        input->max_analyze_duration = longestLook;
        if (avformat_find_stream_info(input, nullptr) < 0) return false;
        zero_ = order_.start + (input->start_time == AV_NOPTS_VALUE ? 0 : input->start_time);
        return true;
    }

    // The largest picture, and the sound with the most channels. A recording may hold several programs: the first one
    // with pictures plays.
    ConversionOutcome chooseStreams() {
        AVStream *video = nullptr, *audio = nullptr;
        const std::span streams(input_->streams, input_->nb_streams);
        const auto film = std::ranges::find_if(streams, [](const AVStream* stream) { return libav::isFilm(*stream); });
        const AVProgram* const program =
            film == streams.end() ? nullptr : av_find_program_from_stream(input_.get(), nullptr, (*film)->index);
        const auto isInProgram = [&](const AVStream* stream) {
            return !program || std::ranges::count(std::span(program->stream_index, program->nb_stream_indexes),
                                                  unsigned(stream->index));
        };
        const auto area = [](const AVStream* stream) {
            return int64_t(stream->codecpar->width) * stream->codecpar->height;
        };
        for (AVStream* stream : streams) {
            const AVCodecParameters& codec = *stream->codecpar;
            stream->discard = AVDISCARD_ALL;
            if (!isInProgram(stream)) continue;
            if (libav::isFilm(*stream)) {
                if (codec.codec_id != AV_CODEC_ID_H264) return ConversionOutcome::notH264;
                if (!video || area(stream) > area(video)) video = stream;
            } else if (codec.codec_type == AVMEDIA_TYPE_AUDIO && avcodec_find_decoder(codec.codec_id)) {
                if (!audio || codec.ch_layout.nb_channels > audio->codecpar->ch_layout.nb_channels) audio = stream;
            }
        }
        if (!video) return ConversionOutcome::notH264;
        if (!audio) return ConversionOutcome::noAudio;
        if (program) zero_ = order_.start + beginningOf(*program);
        copies_.push_back({video});
        if (order_.sound) copies_.push_back({audio});
        for (Copy& copy : copies_) copy.from->discard = AVDISCARD_DEFAULT;
        return ConversionOutcome::none;
    }

    // Programs of one recording may have clocks of their own.
    int64_t beginningOf(const AVProgram& program) const {
        std::optional<int64_t> beginning;
        for (const unsigned index : std::span(program.stream_index, program.nb_stream_indexes)) {
            const AVStream& stream = *input_->streams[index];
            const bool isPlayed = libav::isFilm(stream) || stream.codecpar->codec_type == AVMEDIA_TYPE_AUDIO;
            if (!isPlayed || stream.start_time == AV_NOPTS_VALUE) continue;
            const int64_t start = av_rescale_q(stream.start_time, stream.time_base, AV_TIME_BASE_Q);
            beginning = std::min(beginning.value_or(start), start);
        }
        return beginning.value_or(0);
    }

    bool openOutput(const std::string& path) {
        AVFormatContext* output = nullptr;
        if (avformat_alloc_output_context2(&output, nullptr, order_.destination.ends_with(".mov") ? "mov" : "mp4",
                                           nullptr) < 0)
            return false;
        output_.reset(output);
        av_dict_copy(&output->metadata, input_->metadata, 0);
        for (Copy& copy : copies_) {
            copy.to = avformat_new_stream(output, nullptr);
            if (!copy.to || !describe(*copy.from, *copy.to)) return false;
        }
        fileError_ = avio_open(&output->pb, ("file:" + path).c_str(), AVIO_FLAG_WRITE);
        return fileError_ >= 0;
    }

    static bool describe(const AVStream& from, AVStream& to) {
        if (avcodec_parameters_copy(to.codecpar, from.codecpar) < 0) return false;
        AVCodecParameters& codec = *to.codecpar;
        codec.codec_tag = 0;
        if (codec.codec_id == AV_CODEC_ID_MP3 || codec.codec_id == AV_CODEC_ID_AC3) codec.block_align = 0;  // AVI's
        to.time_base = from.time_base;
        to.avg_frame_rate = from.avg_frame_rate;
        if (from.sample_aspect_ratio.num) codec.sample_aspect_ratio = from.sample_aspect_ratio;
        to.sample_aspect_ratio = codec.sample_aspect_ratio;
        av_dict_copy(&to.metadata, from.metadata, 0);
        copySideData(from, to);
        return true;
    }

    void seekBefore(int64_t time) {
        const Copy& video = copies_.front();
        if (av_seek_frame(input_.get(), video.from->index, video.stamp(time), AVSEEK_FLAG_BACKWARD) < 0 &&
            av_seek_frame(input_.get(), video.from->index, video.stamp(time), 0) < 0)
            av_log(nullptr, AV_LOG_WARNING, "%s: could not seek to position %0.3f\n", order_.source.c_str(),
                   double(time) / second);
    }

    // Always backwards: containers without an index land anywhere, and forwards could be behind the key frame wanted.
    // The first one is decoded before the film begins, so the search for it does, too.
    void seekToStart() {
        int64_t from = zero_ - (run_.beginsBeforeStart ? 0 : second);
        for (int64_t step = 2 * second; run_.beginsBeforeStart; from -= step, step *= 2) {
            seekBefore(from);
            if (keyFrameComesInTime() || from < zero_ - order_.start) break;
        }
        seekBefore(from);
    }

    bool keyFrameComesInTime() {
        const Copy& video = copies_.front();
        while (readPacket()) {
            const int64_t stamp = packet_->pts == AV_NOPTS_VALUE ? packet_->dts : packet_->pts;
            if (packet_->stream_index != video.from->index || stamp == AV_NOPTS_VALUE) continue;
            if (packet_->flags & AV_PKT_FLAG_KEY) return video.microseconds(stamp) <= zero_;
        }
        return false;
    }

    bool readPacket() {
        av_packet_unref(packet_.get());
        return !run_.isCancelled && av_read_frame(input_.get(), packet_.get()) >= 0;
    }

    bool copyPackets() {
        int64_t reported = began_;
        while (!std::ranges::all_of(copies_, &Copy::hasStopped) && readPacket()) {
            const auto copy =
                std::ranges::find(copies_, packet_->stream_index, [](const Copy& one) { return one.from->index; });
            if (copy == copies_.end() || copy->hasStopped) continue;
            const int64_t now = av_gettime_relative();
            if (!output_packet(*copy, now - began_)) return false;
            if (now - reported < reportEvery) continue;
            reported = now;
            report();
        }
        if (std::ranges::all_of(copies_, &Copy::hasStopped))
            av_log(nullptr, AV_LOG_VERBOSE, "No more output streams to write to, finishing.\n");
        run_.times.firstFrameTime = cutter_.firstFrameTime.value_or(0);
        if (copies_.front().hasStopped) {
            run_.times.length = *cutter_.cut;
            run_.times.nextStart = order_.start + *cutter_.cut;
        } else {
            run_.times.joint.reset();
        }
        // A disk that fails isn't the end of the film.
        return copies_.front().lastWritten != AV_NOPTS_VALUE && !(input_->pb && input_->pb->error < 0);
    }

    // Gives the packet both its time stamps, counted from the start position; answers when it is decoded.
    int64_t placePacket(Copy& copy) {
        AVPacket& packet = *packet_;
        const AVRational rate = copy.from->avg_frame_rate;
        const int64_t frame = copy.isVideo() && rate.num > 0 ? av_rescale(second, rate.den, rate.num) : 0;
        if (packet.dts != AV_NOPTS_VALUE && copy.nextTime && input_->iformat->flags & AVFMT_TS_DISCONT) {
            const int64_t jump = copy.microseconds(packet.dts) - zero_ - *copy.nextTime;
            if (std::abs(jump) > longestJump) zero_ += jump;
        }
        for (int64_t* stamp : {&packet.pts, &packet.dts})
            if (*stamp != AV_NOPTS_VALUE) *stamp = av_sat_sub64(*stamp, copy.stamp(zero_));
        const bool isGuess = std::string_view(input_->iformat->name).starts_with("matroska");
        if (isGuess && copy.isVideo() && packet.pts != AV_NOPTS_VALUE) {
            const AVCodecParameters& codec = *copy.from->codecpar;
            // Nobody shows so many interlaced frames: some writers count fields.
            const bool countsFields = codec.field_order > AV_FIELD_PROGRESSIVE && frame < second / 40;
            packet.dts =
                copy.decodingTimes.of(packet.pts, copy.stamp(countsFields ? 2 * frame : frame), codec.video_delay);
        }
        if (packet.dts == AV_NOPTS_VALUE) {
            const int64_t shown = packet.pts == AV_NOPTS_VALUE ? 0 : copy.microseconds(packet.pts);
            packet.dts = copy.stamp(copy.nextTime.value_or(shown - copy.from->codecpar->video_delay * frame));
        }
        if (packet.pts == AV_NOPTS_VALUE) packet.pts = packet.dts;
        const int64_t time = copy.microseconds(packet.dts);
        copy.nextTime = time + (packet.duration > 0 ? copy.microseconds(packet.duration) : frame);
        return time;
    }

    bool output_packet(Copy& copy, int64_t elapsed) {
        AVPacket& packet = *packet_;
        const int64_t time = placePacket(copy), shown = copy.microseconds(packet.pts);
        const bool isKey = packet.flags & AV_PKT_FLAG_KEY;
        const bool awaitsStart = order_.start > 0 && !run_.beginsBeforeStart && !cutter_.firstFrameTime;
        if (awaitsStart && !(isKey && shown >= -rounding)) return true;

        const SliceCutter::Verdict verdict = cutter_.judge({copy.isVideo(), isKey, time}, elapsed);
        if (cutter_.cut && !run_.times.joint) run_.times.joint = order_.start + shown;
        copy.hasStopped = verdict == SliceCutter::Verdict::stop;
        if (verdict != SliceCutter::Verdict::copy) return true;

        if (copy.isVideo() && copy.lastWritten == AV_NOPTS_VALUE) run_.times.firstKeyFrameTime = order_.start + shown;
        av_packet_rescale_ts(&packet, copy.from->time_base, copy.to->time_base);
        // The container insists on order, which damaged films don't keep.
        packet.dts = std::min(packet.dts, packet.pts);
        if (copy.lastWritten != AV_NOPTS_VALUE) packet.dts = std::max(packet.dts, copy.lastWritten + 1);
        packet.pts = std::max(packet.pts, packet.dts);
        copy.lastWritten = packet.dts;
        packet.stream_index = copy.to->index;
        written_ = time;
        const int error = av_interleaved_write_frame(output_.get(), &packet);
        if (error < 0) av_log(nullptr, AV_LOG_ERROR, "av_interleaved_write_frame(): %s\n", errorText(error).c_str());
        return error >= 0;
    }

    void report() {
        if (run_.preview_duration > 0)
            run_.percentDone = float(100.0 * double(written_ / second) / run_.preview_duration);
        else if (const int64_t size = avio_size(input_->pb); size > 0)
            run_.percentDone = float(100.0 * double(avio_tell(output_->pb)) / double(size));
        if (run_.report) run_.report();
    }

    const RemuxOrder& order_;
    ConvertRun& run_;
    const int64_t began_ = av_gettime_relative();
    SliceCutter cutter_;
    libav::Input input_;
    std::unique_ptr<AVFormatContext, libav::Releaser<closeOutput>> output_;
    const libav::Packet packet_{av_packet_alloc()};
    int fileError_ = 0;         // of opening and closing the output
    std::vector<Copy> copies_;  // the video first
    int64_t zero_ = 0;          // the input's time at the start position
    int64_t written_ = 0;
};

}  // namespace

ConversionOutcome remux(const RemuxOrder& order, const std::string& path, ConvertRun& run) {
    return Remuxer(order, run).writeTo(path);
}
