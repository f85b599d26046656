// Fingers and mouse on the film, and the subtitles that they move.
#include <QKeyEvent>
#include <QMouseEvent>
#include <cmath>

#include "app/playback/picture/player_view.h"
#include "app/playback/subtitles/subtitle_label.h"
#include "app/player/film_caption.h"
#include "app/player/playback_view_controller.h"
#include "app/player/player_controls.h"
#include "app/shell/picker_view_controller.h"
#include "app/shell/shared_state.h"
#include "platform/foundation/localization.h"
#include "platform/ui/animation.h"
#include "platform/ui/layers/popover.h"
#include "platform/ui/touch/gestures.h"
#include "platform/ui/touch/moment.h"

namespace {

constexpr int secondTap = 300;  // milliseconds that a tap waits for another one
constexpr int mouseRests = 3000;
constexpr int nearSubtitle = 10;
constexpr int restsAfter = 500;
constexpr int holdingHand = 100;  // how far it reaches in from a side, at most
constexpr QSize encodingListSize(380, 560);

double distance(const QList<Touch>& fingers) {
    return std::hypot(fingers[0].position.x() - fingers[1].position.x(),
                      fingers[0].position.y() - fingers[1].position.y());
}

bool isOn(const QRectF& subtitle, QPointF position) {
    return !subtitle.isEmpty() && position.y() + nearSubtitle >= subtitle.top() &&
           position.y() - nearSubtitle <= subtitle.bottom();
}

// A touchpad's pinch and Ctrl with the wheel. Fingers stay with the screen, which goes by their distance.
class DesktopPinch : public PinchRecognizer {
  public:
    using PinchRecognizer::PinchRecognizer;

  protected:
    void began(const TouchEvent&) override {}
};

}  // namespace

// Their size is one for all films: nobody changes it without having seen them.
bool PlaybackViewController::canSizeSubtitles() const {
    return hasShownSubtitle_ && !isSubtitleHidden_ && !SharedState::shared()->areSubtitlesLocked;
}

void PlaybackViewController::watchDesktopPinches() {
    connect(new DesktopPinch(view()), &PinchRecognizer::pinched, this, [this](double scale) {
        if (!canSizeSubtitles()) return;
        subtitlePlace_.setFontSize(subtitlePlace_.fontSize() * scale);
        placeSubtitles();
    });
}

QList<Touch> PlaybackViewController::onFilm(const TouchEvent& event) const {
    QList<Touch> fingers = event.all;
    fingers.removeIf([this](const Touch& touch) {
        const auto finger = fingers_.find(touch.id);
        return finger == fingers_.end() || finger->onlyHolds;
    });
    return fingers;
}

// A thumb that has rested at a side before another finger comes holds the device, and means nothing by it.
void PlaybackViewController::passOverHoldingHand(const TouchEvent& event) {
    const int width = view()->width(), reach = std::min(holdingHand, width / 6);
    const qint64 now = event.touches[0].time;
    for (const Touch& touch : event.all) {
        const auto finger = fingers_.find(touch.id);
        const double x = touch.in(view()).x();
        if (finger != fingers_.end() && now - finger->restsSince > restsAfter && (x < reach || x > width - reach))
            finger->onlyHolds = true;
    }
}

void PlaybackViewController::touchesBegan(const TouchEvent& event) {
    for (const Touch& touch : event.touches) {
        fingers_.insert(touch.id, {touch.position, touch.time});
        if (touch.tapCount != 2) continue;
        for (const char* call : {"toggle", "autohide", "seekLabel"}) delayed_.cancel(call);
    }
    passOverHoldingHand(event);
    const QList<Touch> all = onFilm(event);
    ignoresFinger_ = all.size() > 1;
    seekTimeLabel_->setText({});
    if (all.size() == 2) {
        pinchDistance_ = distance(all);
    } else if (all.size() == 1) {
        touchStart_ = all[0].in(view());
        isInSubtitleArea_ = true;                       // whatever the hand has done that holds the device
        const QRectF subtitle = subtitleUnderFinger();  // which may end before the finger moves
        heldSubtitle_ = isOn(subtitle, touchStart_) ? subtitle.height() : 0;
        slideSeek_.begin(session_.isLoaded() ? std::optional(controls_->seekView->value()) : std::nullopt);
    }
}

void PlaybackViewController::touchesMoved(const TouchEvent& event) {
    for (const Touch& touch : event.touches) {
        const auto finger = fingers_.find(touch.id);
        if (finger == fingers_.end() || (touch.position - finger->place).manhattanLength() <= touchSlop) continue;
        // Every hand shifts a little.
        const bool stillHolds = finger->onlyHolds && touch.time - finger->restsSince > restsAfter;
        if (finger->onlyHolds && !stillHolds) ignoresFinger_ = true;
        *finger = {touch.position, touch.time, stillHolds};
    }
    const QList<Touch> all = onFilm(event);
    if (all.size() == 2) {
        if (!canSizeSubtitles()) return;
        const double apart = distance(all);
        if (pinchDistance_ > 0) {
            subtitlePlace_.setFontSize(subtitlePlace_.fontSize() + (apart - pinchDistance_) / 10);
            placeSubtitles();
        }
        pinchDistance_ = apart;
    } else if (all.size() == 1 && !ignoresFinger_) {
        dragged(all[0]);
    }
}

// One on a second screen is found at the same height here.
QRectF PlaybackViewController::subtitleUnderFinger() {
    if (subtitleLabel_->text().isEmpty()) return {};
    const double scale = double(view()->height()) / subtitleLabel_->parentWidget()->height();
    return {0, subtitleLabel_->y() * scale, double(view()->width()), subtitleLabel_->height() * scale};
}

// A finger on the subtitle moves it, and goes on doing so when the line ends or can't follow at once, as where the
// picture ends. Elsewhere it seeks. It also does where it moves sideways on one that isn't seen here, or has ended.
void PlaybackViewController::dragged(const Touch& touch) {
    const QPointF position = touch.in(view()), delta = position - touchStart_;
    const SeekBar& seekView = *controls_->seekView;
    const QRectF subtitle = subtitleUnderFinger();
    const bool isUnseen = isPictureLent() || subtitle.isEmpty();
    if (SharedState::shared()->areSubtitlesLocked || isSubtitleHidden_ ||
        (heldSubtitle_ == 0 && !isOn(subtitle, position)) || (isUnseen && touch.tapCount == 0 && fingerCanSeek(delta)))
        isInSubtitleArea_ = false;

    if (isInSubtitleArea_) {
        if (touch.tapCount > 0) return;  // no finger taps without a tremble
        if (!subtitle.isEmpty()) heldSubtitle_ = subtitle.height();
        const double top = (position.y() - heldSubtitle_ / 2) / view()->height();
        const Orientation turn = subtitleOrientation();
        subtitlePlace_.setTop(turn, std::max(0.5, top * SubtitlePlace::screenHeight(turn)));
        placeSubtitles();
        const bool wouldSeek = useAdvancedSeekGesture_ && slideSeek_.target(delta, seekView.maximum());
        seekTimeLabel_->setText(wouldSeek ? localized("Finger in Subtitle Area") : QString());
    } else if (useAdvancedSeekGesture_ && session_.isLoaded()) {
        seekTimeLabel_->setText(slideSeek_.preview(delta, seekView.value(), seekView.maximum()));
    }
}

void PlaybackViewController::touchesEnded(const TouchEvent& event) {
    const Touch& touch = event.touches[0];
    if (fingers_.value(touch.id).onlyHolds) return void(fingers_.remove(touch.id));
    const bool isAlone = onFilm(event).size() == 1;
    for (const Touch& left : event.touches) fingers_.remove(left.id);
    pinchDistance_ = 0;
    if (ignoresFinger_ || !isAlone) {
        isInSubtitleArea_ = true;
        return;
    }
    delayed_.after(300, "seekLabel", [this] { seekTimeLabel_->setText({}); });
    const QPointF delta = touch.in(view()) - touchStart_;
    if (touch.tapCount == 0 && !isInSubtitleArea_ && session_.isLoaded()) {
        if (useAdvancedSeekGesture_) {
            if (const auto target = slideSeek_.target(delta, controls_->seekView->maximum()))
                controls_->seekView->seekTo(*target);
        } else if (allowSeekGesture_ && fingerCanSeek(delta)) {
            delta.x() < 0 ? playBack() : playForward();
        }
    }
    if (touch.tapCount > 0) handleTap(touch);
    isInSubtitleArea_ = true;
}

void PlaybackViewController::touchesCancelled(const TouchEvent& event) {
    for (const Touch& left : event.touches) fingers_.remove(left.id);
    pinchDistance_ = 0;
    isInSubtitleArea_ = true;
    seekTimeLabel_->setText({});
}

void PlaybackViewController::handleTap(const Touch& touch) {
    if (touch.tapCount == 2) {
        if (std::exchange(pausedByTap_, false)) togglePause();  // it was the first half
        bool& fills = SharedState::shared()->filmFillsScreen;
        fills = !fills;
        playerView_->setFullScreen(fills);
    } else if (touch.tapCount == 1) {
        const bool pauses = hiddenControl_ && allowPauseTouchGesture_ && session_.isLoaded();
        pausedByTap_ = pauses && pauseArea().contains(touch.in(view()).toPoint(), true);
        if (pausedByTap_)
            togglePause();
        else if (!mouse_.clicksFirst())
            delayed_.after(secondTap, "toggle", [this, hidden = hiddenControl_] {
                if (hiddenControl_ == hidden) toggleControls();  // else they have come or gone meanwhile
            });
    }
}

// A low screen keeps its middle for the tap that calls the buttons.
QRect PlaybackViewController::pauseArea() const {
    constexpr int side = 200, tabletHeight = 768;
    const QRect area = controls_->geometry();
    const int height = std::min(side, area.height() * side / tabletHeight);
    return {(area.width() - side) / 2, area.height() - height, side, height};
}

// Shows for a moment where a tap pauses while there is no button.
void PlaybackViewController::showPauseArea() {
    if (!gesturePauseView_) {
        gesturePauseView_ = new FilmPanel(view());
        auto* label = new Label(localized("Pause Area"), TextStyle::Title, gesturePauseView_);
        label->setAlignment(Qt::AlignCenter);
        connect(gesturePauseView_, &View::resized, label,
                [this, label] { label->setGeometry(gesturePauseView_->rect()); });
    }
    gesturePauseView_->setGeometry(pauseArea());
    gesturePauseView_->show();
    delayed_.after(300, "pauseArea", [this] { animation::fadeOut(gesturePauseView_); });
}

// A mouse that moves brings the controls; one that rests beside them takes them away. So does Tab, and no key for a
// while. Those that a finger has called wait for the next one, whatever keys there are.
bool PlaybackViewController::eventFilter(QObject* object, QEvent* event) {
    if (event->type() == QEvent::KeyPress) {
        const int key = static_cast<QKeyEvent*>(event)->key();
        const bool calls = hiddenControl_ && (key == Qt::Key_Tab || key == Qt::Key_Backtab);
        if (calls) toggleControls();
        if (calls || delayed_.isPending("autohide")) hideControlsAfter(controlsStay);
    }
    if (mouse_.moves(event)) {
        if (hiddenControl_) toggleControls();
        hideControlsAfter(mouseRests);
    }
    return ViewController::eventFilter(object, event);
}

// Subtitles

// By the size that a picture has here. Small screens are held closer to the eye.
double PlaybackViewController::subtitleScale() const {
    const QSizeF size = playerView_->size();
    const double scale =
        size.width() > size.height() ? std::min(size.width() / 1024, size.height() / 576) : size.width() / 768;
    return scale < 1 ? std::sqrt(scale) : scale;
}

Orientation PlaybackViewController::subtitleOrientation() {
    return isPictureLent() ? Orientation::Landscape : orientation();
}

void PlaybackViewController::placeSubtitles() {
    const QRect whole = playerView_->parentWidget()->rect();
    const int width = whole.width(), height = whole.height();
    const bool covered = !hiddenControl_ && !isPictureLent();
    const QRect room = covered ? controls_->freeArea() : whole;
    const Orientation turn = subtitleOrientation();
    subtitleLabel_->setFontSize(subtitlePlace_.fontSize() * subtitleScale());
    const int needed = std::min(subtitleLabel_->heightForWidth(width), room.height());
    int top = int(subtitlePlace_.top(turn) * height / SubtitlePlace::screenHeight(turn));
    const int below = covered ? 8 : int(subtitleLabel_->fontSize()) + 10;
    if (top + needed > room.bottom()) top = room.bottom() - needed - below;
    // What begins on the picture ends on it too, clear of its edge.
    const int pictureEnd = int(playerView_->pictureRect().bottom()), clear = int(subtitleLabel_->fontSize() / 2);
    if (top + needed / 3 < pictureEnd) top = std::min(top, pictureEnd - clear - needed);
    subtitleLabel_->setGeometry(0, std::max(room.top(), top), width, needed);
    placeSeekLabel();
}

// In the upper part of the screen; above or below the subtitle where that is there too.
void PlaybackViewController::placeSeekLabel() {
    constexpr int gap = 4;
    QRect place(0, view()->height() / 4, view()->width(), FilmCaption::usualHeight);
    const QRect subtitle = subtitleLabel_->geometry();
    if (!isPictureLent() && !subtitleLabel_->text().isEmpty() && place.intersects(subtitle)) {
        place.moveBottom(subtitle.top() - gap);
        if (place.top() < (hiddenControl_ ? 0 : controls_->freeArea().top())) place.moveTop(subtitle.bottom() + gap);
    }
    seekTimeLabel_->setGeometry(place);
}

void PlaybackViewController::showSubtitleLabel(bool visible) {
    isSubtitleHidden_ = !visible;
    hasShownSubtitle_ = !subtitleLabel_->text().isEmpty();
    subtitleLabel_->setVisible(visible);
    refreshTrackButtonsImage();
}

void PlaybackViewController::chooseSubtitleEncoding() {
    Picker encodings = pickers::subtitleEncoding();
    encodings.staysOpen = true;  // so that they can be tried in turn
    auto* picker =
        new PickerViewController(encodings, session_.subtitleLoader().encoding(), [this](const QString& name) {
            session_.readSubtitlesIn(name);
            if (infoPanel_) infoPanel_->setState(infoState());
        });
    picker->setPreferredSize(encodingListSize);
    infoPanel_->goTo(picker);
}
