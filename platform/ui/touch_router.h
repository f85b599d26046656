// Turns mouse and touch events into touches and leads each finger to its view and recognizers.
#pragma once

#include <QElapsedTimer>
#include <QEvent>
#include <QPointer>

#include "platform/ui/touch.h"
#include "platform/ui/view.h"

class GestureRecognizer;

class TouchRouter {
  public:
    static TouchRouter& instance();

    // True if the event was one of touch; `receiver` is the view that Qt gave it to.
    bool handle(View* receiver, QEvent* event);

    bool claim(GestureRecognizer* recognizer);
    void forget(GestureRecognizer* recognizer);
    void forgetTaps() { lastTap_ = {}; }  // the next tap counts as the first

    // Whether the last thing that happened was a key rather than a finger.
    bool usesKeyboard() const { return usesKeyboard_; }
    void setUsesKeyboard(bool uses) { usesKeyboard_ = uses; }

  private:
    struct Finger {
        Touch touch;
        QPointer<QWidget> window;
        QPointer<View> view;                    // null once a recognizer has taken it over
        QList<GestureRecognizer*> recognizers;  // innermost first
        GestureRecognizer* owner = nullptr;
    };
    using Phase = View::Phase;

    TouchRouter() { clock_.start(); }
    void began(QWidget* window, int id, QPointF position);
    void moved(const QList<std::pair<int, QPointF>>& points);
    void ended(int id, QPointF position, Phase phase);
    void tellRecognizers(Phase phase, const QList<int>& ids);
    void tellViews(Phase phase, const QList<int>& ids);
    Finger* finger(int id);
    QList<Touch> allIn(const QWidget* window) const;
    static QWidget* screenOf(View* view);
    static View* viewAt(QWidget* window, QPointF position);

    QList<Finger> fingers_;
    QElapsedTimer clock_;
    Touch lastTap_;
    bool usesKeyboard_ = false;
    QPointer<QWidget> lastScreen_;  // that was tapped
};
