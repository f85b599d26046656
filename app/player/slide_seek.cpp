#include "app/player/slide_seek.h"

#include <algorithm>
#include <cmath>

#include "app/player/seek_bar.h"

namespace {

constexpr double deadZone = 10;

double offsetOf(double dx) {
    return dx > 0 ? dx - deadZone : dx + deadZone;
}

}  // namespace

bool fingerCanSeek(QPointF delta) {
    return std::abs(delta.x()) > 1 && std::abs(delta.y()) < 80 && std::abs(delta.y() / delta.x()) < 1;
}

std::optional<double> SlideSeek::target(QPointF delta, double length) const {
    if (!start_ || !fingerCanSeek(delta) || std::abs(delta.x()) <= deadZone || !(length > 0)) return {};
    return std::clamp(*start_ + offsetOf(delta.x()), 0.0, length);
}

QString SlideSeek::preview(QPointF delta, double position, double length) const {
    const std::optional<double> goal = target(delta, length);
    if (!goal) return {};
    const double wanted = *start_ + offsetOf(delta.x());
    const double jump = wanted < 0 ? position : wanted > length ? length - position : wanted - *start_;
    const int seconds = int(std::abs(jump));
    return QString::asprintf("%c%02d:%02d (%s)", delta.x() > 0 ? '+' : '-', seconds / 60, seconds % 60,
                             qPrintable(timeText(*goal)));
}
