// The inside of the movie player: one thread reads, one decodes pictures, one plays sound. They share this record with
// the main thread, which shows the pictures.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <utility>

#include "platform/audio/sound_queue.h"
#include "platform/media/movie_clock.h"
#include "platform/media/movie_file.h"

struct MoviePipeline {
    using Lock = std::unique_lock<std::mutex>;

    // The way of one track from the reader to its decoder.
    struct Lane {
        int track = -1;
        struct Waiting {
            libav::Packet packet;  // null at the end of the file
            double time;
        };
        std::deque<Waiting> packets;
        bool isReady = false;  // since the last seek it has something to begin with, or never will
        bool hasEnded = false;
        std::condition_variable wake;

        bool isUsed() const { return track >= 0; }
        double waitingSeconds() const { return packets.empty() ? 0 : packets.back().time - packets.front().time; }
    };
    struct Text {
        double end;
        std::string words;
    };

    MovieRequest request;
    std::function<void()> tell;  // has the main thread look at this record; with the lock held
    MovieFile file;
    std::atomic<bool> stopped = false;
    std::atomic<double> length = 0;

    std::mutex mutex;  // for all below
    bool hasListener = true, isOpen = false, hasFailed = false;
    bool paused = true;
    double speed = 1, soundDelay = 0;
    unsigned seeks = 0;  // what a thread has made for an earlier one is dropped
    double target = 0;   // of the last one
    MovieClock clock;
    bool soundLeads = false;  // and sets the clock's speed
    Lane video, audio;
    std::vector<MovieFile::Place> places;  // found by another reading of the file
    double picturesEnd = 0;                // of those that were read: the last one of a slide show stands for seconds
    size_t waitingBytes = 0;
    std::condition_variable wakeReader;
    std::deque<MoviePicture> pictures;
    std::optional<MoviePicture> wayThere;              // to be shown at once, since the place of a seek takes long
    std::chrono::steady_clock::time_point waitsSince;  // for something new on the screen
    std::map<int, std::map<double, Text>> texts;       // by track and start
    bool hasAllTexts = false;

    // The song that follows without a pause. It gets the sound device as soon as this one has given that all it has,
    // and begins by itself.
    std::shared_ptr<MoviePipeline> next;
    std::unique_ptr<SoundQueue> passedDevice;  // of the one before
    bool hasPassedOn = false;                  // since the last seek
    int soundRate = 0;                         // of the device, also while that is awaited

    // The threads. The reader starts the others and ends after them.
    void read();
    void decodePictures();
    void playSound();

    // With the lock held.
    void seek(double position);
    void stop();
    void fail();
    void settle();  // after a change of what decides whether the clock runs
    void becomeReady(Lane& lane);
    bool isReady() const { return isOpen && (video.isReady || !video.isUsed()) && (audio.isReady || !audio.isUsed()); }
    double position() const { return std::max(clock.position(), target); }
    bool hasReadEnough(double share = 1) const;
    bool isFillingUp() const;  // and would soon keep the reader from going on
    libav::Packet takePacket(Lane& lane);

  private:
    void readPackets(Lock& lock);
    void readTexts();  // all of a local file's: with a delay they are shown long before or after their pictures
    void keep(libav::Packet packet);
    void keepText(const AVPacket& packet);
};
