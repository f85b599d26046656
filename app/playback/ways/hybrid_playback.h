#pragma once

#include "app/convert/conversion.h"
#include "app/playback/ways/mixed_playback.h"

// Mixed playback of a film that the system player can't open: its pictures are remuxed slice by slice while it plays.
// One player shows a slice while a hidden one holds the first picture of the next.
class HybridPlayback : public MixedPlayback {
    Q_OBJECT
  public:
    explicit HybridPlayback(QObject* parent);
    ~HybridPlayback() override;

    void open(const PlayItem& item, double position, const Adjustments& adjustments) override;
    void stop() override;
    void seekTo(double position) override;

  private:
    // A slice, and the part of the film that it is there for.
    struct Stretch {
        Slice slice;
        double from = 0;
        double end() const;
        bool holds(double position) const { return position >= from && position < end(); }
    };

    void movePicture(double position) override;
    void picturesEnded() override;
    void makeSliceAt(double position);
    void sliceReady(ConversionOutcome outcome, double position);
    void makeNextSlice();
    void startNextPlayer(const Slice& slice);
    void showNextSlice();
    void showStretch(const Stretch& stretch, OwnedMoviePlayer player);
    void dropSlices();

    std::optional<Stretch> visible_, next_;
    OwnedMoviePlayer mNextPlayer_;
    std::unique_ptr<Conversion> conversion_;
    bool beginsBeforeStart_ = false;
    bool sliceHasEnded_ = false;  // before the next one was there
    bool ownsFolder_ = false;
};
