#pragma once

#include "platform/ui/controls/label.h"
#include "platform/ui/controls/slider.h"
#include "platform/ui/view.h"

// "01:02:03"; the fraction of a second is cut.
QString timeText(double seconds);

// Where the film is: time played, a bar to drag, time left. Values are seconds.
class SeekBar : public View {
    Q_OBJECT
  public:
    explicit SeekBar(QWidget* parent = nullptr);

    double value() const;
    double maximum() const { return maximum_; }  // 0 while the length isn't known

    // False while a finger holds the bar: playback doesn't move it then.
    bool setPlace(double seconds);
    void setLength(double seconds);
    void reset();  // for an item that hasn't opened yet
    bool isSeeking() const { return seeking_; }

    // Goes there as if the bar had been dragged.
    void seekTo(double seconds);

    Label* playedTimeLabel() const { return played_; }
    Label* leftTimeLabel() const { return left_; }
    ScrubSlider* seekSlider() const { return slider_; }

    QSize sizeHint() const override;

  signals:
    void seekRequested(double seconds);
    void scrubbingBegan();
    void scrubbingRateChanged(double rate);  // 1 down to 0.05
    void scrubbingEnded();

  protected:
    void layoutChildren() override;

  private:
    void showTimes(double seconds);

    Label* played_;
    ScrubSlider* slider_;
    Label* left_;
    double maximum_ = 0;
    bool seeking_ = false;
};
