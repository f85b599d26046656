#pragma once

#include "platform/ui/view.h"

class Slider : public View {
    Q_OBJECT
  public:
    explicit Slider(QWidget* parent = nullptr);

    double minimum() const { return minimum_; }
    double maximum() const { return maximum_; }
    double value() const { return value_; }
    void setRange(double minimum, double maximum);
    void setValue(double value);  // kept in the range; doesn't emit moved()
    void choose(double value);    // as if by the user: pressed, moved, released
    void setStep(double step);    // for the arrow keys; a twentieth of the range by default
    bool isHeld() const { return held_; }
    void setTrackColor(const ThemeColor& color);  // of the part that is filled

    QSize sizeHint() const override;

  signals:
    void pressed();
    void moved(double value);    // by the user, all the time
    void released(bool inside);  // also when the finger left the slider, or was taken away by the system

  protected:
    void touchesBegan(const TouchEvent& event) override;
    void touchesMoved(const TouchEvent& event) override;
    void touchesEnded(const TouchEvent& event) override;
    void touchesCancelled(const TouchEvent& event) override;
    bool holdsTouches() const override { return held_; }
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

    std::optional<Touch> holder(const TouchEvent& event) const;  // the finger that holds it, if it is among the changed
    virtual double rateAt(double distance) const;  // how much of the finger's way counts, this far off the track

  private:
    QRectF track() const;
    void moveTo(double value);

    double minimum_ = 0, maximum_ = 1, value_ = 0, step_ = 0;
    ThemeColor trackColor_ = ColorRole::Accent;
    bool held_ = false;
    int finger_ = 0;
    double dragged_ = 0;  // the value under the finger, before it is kept in the range
    QPointF last_;
};

// A slider for long films: the further the finger is from the track, the finer it moves.
class ScrubSlider : public Slider {
    Q_OBJECT
  public:
    explicit ScrubSlider(QWidget* parent = nullptr);

    double rate() const { return rate_; }  // 1, 0.5, 0.25, 0.1 or 0.05

  signals:
    void rateChanged(double rate);

  protected:
    void touchesMoved(const TouchEvent& event) override;
    void touchesBegan(const TouchEvent& event) override;
    double rateAt(double distance) const override;

  private:
    void setRate(double rate);

    double rate_ = 1;
};
