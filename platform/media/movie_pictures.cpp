// The pipeline's thread that decodes pictures.
#include <algorithm>

#include "platform/decoding/lag_watch.h"
#include "platform/media/movie_pipeline.h"
#include "platform/media/picture_finisher.h"
#include "platform/media/video_decoder.h"

namespace {

constexpr size_t mostPictures = 3;
constexpr double sameMoment = 0.002;                // containers round times to milliseconds
constexpr double tooLate = 0.1;                     // behind the clock
constexpr double longWay = 0.6;                     // seconds of the film to decode before the place of a seek
constexpr std::chrono::milliseconds patience{100};  // without anything new on the screen

class PictureThread {
  public:
    explicit PictureThread(MoviePipeline& pipeline)
        : pipeline_(pipeline), lane_(pipeline.video), lock_(pipeline.mutex) {}

    void run() {
        while (true) {
            lane_.wake.wait(lock_, [&] { return isOutdated() || canWork(); });
            if (pipeline_.stopped) return;
            if (isOutdated())
                restart();
            else if (!frames_.empty())
                passFrame();
            else if (drained_)
                end();
            else
                decodePacket();
        }
    }

  private:
    bool isOutdated() const { return pipeline_.stopped || served_ != pipeline_.seeks; }
    bool canWork() const {
        if (lane_.hasEnded || pipeline_.pictures.size() >= mostPictures) return false;
        return !frames_.empty() || drained_ || !lane_.packets.empty();
    }

    void restart() {
        served_ = pipeline_.seeks;
        const bool sameTrack = std::exchange(track_, lane_.track) == lane_.track;
        lock_.unlock();
        frames_.clear();
        earlier_.reset();
        drained_ = hasShownWay_ = false;
        if (sameTrack) {
            decoder_->flush();
        } else {
            const std::vector<DecoderChoice>* choices = pipeline_.request.decoders;
            decoder_.emplace(pipeline_.file.stream(track_), choices ? *choices : machineDecoders());
            finisher_.emplace(pipeline_.file.stream(track_));
        }
        lock_.lock();
        lastTime_ = pipeline_.target;
        newestDue_ = -INFINITY;
        if (!decoder_->isOpen()) pipeline_.fail();
    }

    bool fallsBehind() {
        if (lane_.isReady) return lag_.isSlower(pipeline_.position(), lastTime_);
        lag_.reset();
        return false;
    }

    // Pictures that fall ever further behind go on from the latest key frame whose time has come. Where there is none
    // for so long that the sound would suffer, they do anywhere, and are smeared for a while.
    bool findsShorterWay() {
        if (!fallsBehind()) return false;
        const auto isDueKey = [now = pipeline_.position()](const MoviePipeline::Lane::Waiting& one) {
            return one.packet && one.packet->flags & AV_PKT_FLAG_KEY && one.time <= now;
        };
        const auto key = std::find_if(lane_.packets.rbegin(), lane_.packets.rend(), isDueKey);
        const auto passedOver = lane_.packets.rend() - key - 1;
        for (auto i = passedOver; i > 0; --i) pipeline_.takePacket(lane_);
        if (passedOver > 0) lag_.reset();
        while (passedOver < 0 && pipeline_.isFillingUp() && lane_.packets.size() > 1 &&
               lane_.packets[1].time <= pipeline_.position())
            pipeline_.takePacket(lane_);
        return passedOver > 0;
    }

    void decodePacket() {
        if (findsShorterWay()) {
            lock_.unlock();
            decoder_->drain(frames_);
            lock_.lock();
            return;
        }
        const libav::Packet packet = pipeline_.takePacket(lane_);
        const bool hurry = isOvertaken(packet.get()) && (!lane_.isReady || lastTime_ < pipeline_.position() - tooLate);
        lock_.unlock();
        const bool works = decoder_->decode(packet.get(), hurry, frames_);
        lock_.lock();
        drained_ = !packet;
        if (!works) startOver();
    }

    // Is another picture known that comes later and is due as well? Else this one stands on the screen until then.
    bool isOvertaken(const AVPacket* packet) {
        const auto timeOf = [this](const AVPacket* one) {
            return one ? pipeline_.file.seconds(track_, one->pts) : NAN;
        };
        const double due = lane_.isReady ? pipeline_.position() : pipeline_.target, time = timeOf(packet);
        for (const double known : {time, lane_.packets.empty() ? NAN : timeOf(lane_.packets.front().packet.get())})
            if (known <= due + sameMoment) newestDue_ = std::max(newestDue_, known);
        return time < newestDue_;
    }

    // With the next decoder, from the key frame before this place.
    void startOver() {
        if (isOutdated()) return;
        pipeline_.seek(
            std::min(pipeline_.position(), pipeline_.pictures.empty() ? INFINITY : pipeline_.pictures.front().time));
    }

    void passFrame() {
        double time = pipeline_.file.seconds(track_, frames_.front()->pts);
        if (std::isnan(time)) time = lastTime_ + 1 / std::max(pipeline_.file.info().frameRate, 1.0);
        // What was on the screen at the place of a seek comes first.
        if (earlier_ && time > pipeline_.target + sameMoment) return show(std::move(earlier_), lastTime_);
        libav::Frame frame = std::move(frames_.front());
        frames_.pop_front();
        earlier_.reset();
        lastTime_ = time;
        if (time >= pipeline_.request.end - sameMoment)
            end();
        else if (!lane_.isReady && time < pipeline_.target - sameMoment)
            showWay(*(earlier_ = std::move(frame)), time);
        else
            show(std::move(frame), time);
    }

    // Whoever taps on a place far behind a key frame sees at once where the way begins.
    void showWay(const AVFrame& frame, double time) {
        const auto now = std::chrono::steady_clock::now();
        if (hasShownWay_ || time > pipeline_.target - longWay || now < pipeline_.waitsSince + patience) return;
        hasShownWay_ = true;
        pipeline_.waitsSince = now;
        if (auto picture = finish(libav::Frame(av_frame_clone(&frame)), time)) {
            pipeline_.wayThere = std::move(picture);
            pipeline_.tell();
        }
    }

    // Lets go of the lock meanwhile. Nothing when the picture isn't wanted any more, or has failed.
    std::optional<MoviePicture> finish(libav::Frame frame, double time) {
        const bool isLate = lane_.isReady && time < pipeline_.position() - tooLate / 2;
        lock_.unlock();
        if (frame) frame = decoder_->download(std::move(frame));
        const bool downloaded = frame != nullptr;
        std::optional<MoviePicture> picture = downloaded ? finisher_->finish(std::move(frame), isLate) : std::nullopt;
        lock_.lock();
        if (isOutdated()) return {};
        if (!downloaded)
            startOver();
        else if (!picture)
            pipeline_.fail();
        else
            picture->time = time;
        return picture;
    }

    void show(libav::Frame frame, double time) {
        std::optional<MoviePicture> picture = finish(std::move(frame), time);
        if (!picture) return;
        pipeline_.pictures.push_back(std::move(*picture));
        if (pipeline_.pictures.size() == 1) pipeline_.tell();
        pipeline_.becomeReady(lane_);
    }

    void end() {
        if (earlier_) return show(std::move(earlier_), lastTime_);  // whoever seeks to the very end sees the last one
        lane_.hasEnded = true;
        pipeline_.becomeReady(lane_);
        pipeline_.tell();
    }

    MoviePipeline& pipeline_;
    MoviePipeline::Lane& lane_;
    int track_ = -1;
    std::optional<unsigned> served_;
    std::optional<VideoDecoder> decoder_;
    std::optional<PictureFinisher> finisher_;
    std::deque<libav::Frame> frames_;
    libav::Frame earlier_;  // the latest before the place of a seek
    double lastTime_ = 0;
    LagWatch lag_;
    double newestDue_ = 0;  // the latest packet's time that the clock, or the place of a seek, has reached
    bool drained_ = false, hasShownWay_ = false;
    MoviePipeline::Lock lock_;  // last, so that the decoder closes without it
};

}  // namespace

void MoviePipeline::decodePictures() {
    PictureThread(*this).run();
}
