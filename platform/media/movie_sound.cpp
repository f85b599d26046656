// The pipeline's thread that plays sound, and sets the clock by it.
#include "platform/media/movie_pipeline.h"
#include "platform/media/sound_output.h"

namespace {

constexpr int mostPacketsWithoutSound = 50;

class SoundThread {
  public:
    explicit SoundThread(MoviePipeline& pipeline) : pipeline_(pipeline), lane_(pipeline.audio), lock_(pipeline.mutex) {
        output_.awaitDevice(pipeline.request.soundRate);
    }

    void run() {
        while (!pipeline_.stopped) {
            if (served_ != pipeline_.seeks) {
                restart();
                continue;
            }
            if (pipeline_.passedDevice) output_.take(std::move(pipeline_.passedDevice));
            const bool runs = pipeline_.clock.isRunning(), paused = pipeline_.paused;
            if (paused != paused_) {  // may have to open the device
                lock_.unlock();
                output_.setPaused(paused_ = paused);
                lock_.lock();
                continue;
            }
            output_.setSpeed(pipeline_.speed);
            // The device gets nothing before the first picture is there.
            const bool wantsMore = runs ? output_.deliver() : !lane_.isReady;
            if (wantsMore && !lane_.packets.empty()) {
                decodePacket();
                continue;
            }
            if (runs && wantsMore && drained_ && pipeline_.next) passOn();
            if (wantsMore && !drained_) {
                if (pipeline_.hasReadEnough())
                    awaitGap();
                else
                    pipeline_.wakeReader.notify_one();  // it may rest although it could read a little more
            }
            if (runs && !lane_.hasEnded)
                lane_.wake.wait_for(lock_, std::chrono::duration<double>(keepTime(wantsMore)));
            else if (runs == pipeline_.clock.isRunning())
                lane_.wake.wait(lock_);
        }
    }

  private:
    void restart() {
        served_ = pipeline_.seeks;
        drained_ = inGap_ = false;
        output_.restart(pipeline_.target - pipeline_.soundDelay);
        // A new one even for the same track: a flush leaves some of them with the tail of the old place.
        const AVStream& stream = pipeline_.file.stream(track_ = lane_.track);
        decoder_ = libav::opened(libav::decoderFor(stream, avcodec_find_decoder(stream.codecpar->codec_id)));
        if (!decoder_) pipeline_.fail();
    }

    void decodePacket() {
        const libav::Packet packet = pipeline_.takePacket(lane_);
        const bool isLast = !lane_.packets.empty() && !lane_.packets.front().packet;
        if (std::exchange(inGap_, false) && !pipeline_.soundLeads)
            output_.restart(pipeline_.position() - pipeline_.soundDelay);
        const bool begins = pipeline_.target == 0 && !pipeline_.video.isUsed();
        lock_.unlock();
        bool works = true;
        barrenPackets_++;
        avcodec_send_packet(decoder_.get(), packet.get());
        for (libav::Frame frame(av_frame_alloc()); frame && avcodec_receive_frame(decoder_.get(), frame.get()) >= 0;
             frame.reset(av_frame_alloc())) {
            const double time = pipeline_.file.seconds(track_, frame->pts);
            if (begins && !output_.hasSound()) begin_ = std::fmax(time, 0);  // it may not be known
            if (isLast) dropPadding(*frame, *packet);
            works = output_.add(std::move(frame), time - begin_) && works;
            hasSounded_ = true;
        }
        if (!packet) output_.finish();
        lock_.lock();
        if (served_ != pipeline_.seeks) return;
        drained_ = !packet;
        const bool isBarren =
            drained_ ? barrenPackets_ > 1 || !pipeline_.video.isUsed() : barrenPackets_ > mostPacketsWithoutSound;
        if (!works || (!hasSounded_ && isBarren)) return pipeline_.fail();
        pipeline_.soundRate = output_.rate();
        if (drained_ || output_.hasSound()) pipeline_.becomeReady(lane_);
    }

    // The last frame of MP4 is as long as all others, but its packet tells where the sound ends.
    void dropPadding(AVFrame& frame, const AVPacket& packet) const {
        const double seconds = double(packet.duration) * av_q2d(pipeline_.file.stream(track_).time_base);
        if (seconds > 0) frame.nb_samples = std::min(frame.nb_samples, int(std::lround(seconds * frame.sample_rate)));
    }

    void passOn() {
        const std::shared_ptr<MoviePipeline> next = pipeline_.next;
        const MoviePipeline::Lock lock(next->mutex);
        if (next->stopped || !next->isReady() || next->soundRate != output_.rate()) return;
        pipeline_.next.reset();
        pipeline_.hasPassedOn = true;
        next->passedDevice = output_.passOn();
        next->paused = false;
        next->settle();
    }

    // The reader is far ahead and has found no sound: the pictures go on without it.
    void awaitGap() {
        inGap_ = true;
        pipeline_.becomeReady(lane_);
    }

    // Answers how long the thread may sleep.
    double keepTime(bool deliveredAll) {
        const auto heard = output_.heard();
        const bool isOver = deliveredAll && (drained_ || inGap_) && (!heard || heard->delay <= 0);
        pipeline_.soundLeads = heard && !isOver;
        if (pipeline_.soundLeads) {
            pipeline_.clock.setLimit(heard->written + pipeline_.soundDelay);
            pipeline_.clock.follow(heard->position + pipeline_.soundDelay);
            pipeline_.clock.run(true, heard->speed);
            return heard->delay > 0 ? std::clamp(heard->delay / 3, 0.005, 0.15) : 0.1;
        }
        pipeline_.clock.setLimit();
        pipeline_.clock.run(true, pipeline_.speed);
        if (drained_ && isOver) {
            lane_.hasEnded = true;
            pipeline_.tell();
        }
        return 0.1;
    }

    MoviePipeline& pipeline_;
    MoviePipeline::Lane& lane_;
    int track_ = -1;
    std::optional<unsigned> served_;
    libav::Decoder decoder_;
    SoundOutput output_;
    bool paused_ = false, drained_ = false, inGap_ = false, hasSounded_ = false;
    int64_t barrenPackets_ = 0;  // they only count before the first sound
    double begin_ = 0;           // of a song, which is its first sound: WMA's decoder drops what came before
    MoviePipeline::Lock lock_;   // last, so that the device closes without it
};

}  // namespace

void MoviePipeline::playSound() {
    SoundThread(*this).run();
}
