#pragma once

#include <atomic>

#include "platform/media/libav.h"
#include "platform/media/movie.h"

// A file in one of the containers that the movie player knows. One thread reads it; what open() has found stays as it
// is, for any thread.
class MovieFile {
  public:
    // False also for a file that holds something which couldn't be shown. `stop` ends every wait, now and later.
    bool open(const MovieRequest& request, const std::atomic<bool>& stop);

    const MovieInfo& info() const { return info_; }
    const AVStream& stream(int track) const { return *streams_[size_t(track)]; }
    double seconds(int track, int64_t stamp) const;  // NaN for no time stamp

    double length() const { return length_; }
    bool lengthIsGuessed() const;  // from the bit rate
    // For files without an index: reads all that is left. Whoever doesn't go by its places may have to read the same
    // way for a seek.
    struct Place {
        int64_t stamp, position;
    };
    struct Measured {
        double length = 0;
        std::vector<Place> places;  // about one for each second
    };
    Measured measure();
    void goBy(std::vector<Place> places);

    // The tracks to read from now on, -1 for none; texts always come.
    void choose(int video, int audio);
    void seek(double position);                 // far enough before it for picture and sound to be whole there
    libav::Packet read();                       // null at the end
    bool hasFailed() const { return failed_; }  // that end wasn't the file's

  private:
    bool describeTracks(const MovieRequest& request);
    void findTimes();
    bool hasSteadyRate();
    bool placePiece(double start);
    libav::Packet firstFrame(libav::Packet packet);

    libav::Input input_;
    std::vector<Place> places_;
    libav::Packet rest_;  // frames that came in one packet with the last
    std::vector<const AVStream*> streams_;
    MovieInfo info_;
    double origin_ = 0;  // the time stamp of position 0
    double length_ = 0;
    int64_t reordering_ = 0;  // by how much the index is early; in the track's units
    int video_ = -1, audio_ = -1;
    bool failed_ = false;
};
