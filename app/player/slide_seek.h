#pragma once

#include <QPointF>
#include <QString>
#include <optional>

// Whether a finger's way (to the right, downwards) is meant as a seek: mostly sideways.
bool fingerCanSeek(QPointF delta);

// A finger that slides over the film moves it one second a point, after a first stretch that doesn't count.
class SlideSeek {
  public:
    void begin(std::optional<double> position) { start_ = position; }  // nowhere yet: this finger won't seek

    // Where the film would go on from; nothing while the finger isn't (or isn't any longer) seeking.
    std::optional<double> target(QPointF delta, double length) const;
    // "+00:15 (00:01:15)", or nothing.
    QString preview(QPointF delta, double position, double length) const;

  private:
    std::optional<double> start_;
};
