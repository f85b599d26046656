/*
 * Shows the position in the film and turns drags, keys and calls of seekTo() into seek requests.
 * Playback reports through setLength() and setPlace(); while seeking_ is set the finger owns the
 * bar and setPlace() is refused. A drag asks for one seek, on release. A maximum_ of 0 means the
 * length is unknown, and the slider stays disabled until setLength() brings one.
 */
#include "app/player/seek_bar.h"

#include <cmath>

#include "platform/foundation/localization.h"

namespace {

constexpr int labelWidth = 72;

// A finger that the system takes away seeks nowhere, unlike one that is lifted beside the bar.
class SeekSlider : public ScrubSlider {
  public:
    using ScrubSlider::ScrubSlider;
    bool wasCancelled() const { return cancelled_; }

  protected:
    void touchesCancelled(const TouchEvent& event) override {
        // Up only during the base class's call, so a release handled within it can tell the
        // difference and the next touch starts afresh.
        cancelled_ = true;
        ScrubSlider::touchesCancelled(event);
        cancelled_ = false;
    }

  private:
    bool cancelled_ = false;
};

Label* makeTimeLabel(View* parent, Qt::Alignment side) {
    auto* label = new Label(QString(), TextStyle::Detail, parent);
    label->setTabular(true);
    label->setAlignment(side | Qt::AlignVCenter);
    return label;
}

}  // namespace

QString timeText(double seconds) {
    // Negative, infinite and NaN values count as 0; converting the latter two to an integer would
    // be undefined.
    const qint64 whole = std::isfinite(seconds) && seconds > 0 ? qint64(seconds) : 0;
    return QString::asprintf("%02lld:%02lld:%02lld", whole / 3600, whole / 60 % 60, whole % 60);
}

SeekBar::SeekBar(QWidget* parent)
    : View(parent),
      played_(makeTimeLabel(this, Qt::AlignRight)),
      slider_(new SeekSlider(this)),
      left_(makeTimeLabel(this, Qt::AlignLeft)) {
    slider_->setAccessibleName(localized("Position"));
    reset();
    connect(slider_, &Slider::pressed, this, [this] {
        seeking_ = true;
        emit scrubbingBegan();
    });
    connect(slider_, &Slider::moved, this, [this](double seconds) {
        showTimes(seconds);
        if (!slider_->isHeld()) emit seekRequested(seconds);  // by the keyboard
    });
    connect(slider_, &ScrubSlider::rateChanged, this, &SeekBar::scrubbingRateChanged);
    connect(slider_, &Slider::released, this, [this] {
        // reset() may have ended the scrub already; this keeps scrubbingEnded from coming twice.
        if (!seeking_) return;
        seeking_ = false;
        if (!static_cast<SeekSlider*>(slider_)->wasCancelled() && maximum_ > 0) emit seekRequested(slider_->value());
        emit scrubbingEnded();
    });
}

double SeekBar::value() const {
    return slider_->value();
}

void SeekBar::showTimes(double seconds) {
    played_->setText(timeText(seconds));
    // Counts from the whole second shown as played. With the length unknown this is never
    // positive, so the label stays untouched.
    const double left = maximum_ - std::floor(seconds);
    if (left >= 1) left_->setText('-' + timeText(left));
}

bool SeekBar::setPlace(double seconds) {
    if (seeking_) return false;
    // Whole seconds within the length: 95 in a film of 90.5 becomes 90.
    seconds = std::floor(std::max(0.0, maximum_ > 0 ? std::min(seconds, maximum_) : seconds));
    slider_->setValue(seconds);
    showTimes(seconds);
    return true;
}

void SeekBar::setLength(double seconds) {
    // Written as a negation so that NaN is caught too.
    if (!(seconds > 0) || !std::isfinite(seconds)) {
        left_->setText("-99:99:99");
        return;
    }
    // Otherwise a repeated report would put the full length back into the label.
    if (std::exchange(maximum_, seconds) == seconds) return;  // the time left stays
    slider_->setEnabled(true);
    slider_->setRange(0, seconds);
    slider_->setStep(10);
    left_->setText('-' + timeText(seconds));
}

void SeekBar::reset() {
    if (std::exchange(seeking_, false)) emit scrubbingEnded();
    maximum_ = 0;
    slider_->setRange(0, 1);
    slider_->setValue(0);
    slider_->setEnabled(false);
    played_->setText(timeText(0));
    left_->setText({});
}

void SeekBar::seekTo(double seconds) {
    slider_->setValue(seconds);
    // Reads the slider back, so label and request carry the value it really holds.
    showTimes(slider_->value());
    emit seekRequested(slider_->value());
}

QSize SeekBar::sizeHint() const {
    return {2 * labelWidth + 200, measure::touch};
}

void SeekBar::layoutChildren() {
    played_->setGeometry(0, 0, labelWidth - 8, height());
    left_->setGeometry(width() - labelWidth + 8, 0, labelWidth - 8, height());
    slider_->setGeometry(labelWidth, 0, width() - 2 * labelWidth, height());
}
