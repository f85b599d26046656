// Turns mouse and touch events into touches and leads each finger to its view and recognizers.
#pragma once

#include <QEvent>
#include <QPointer>
#include <functional>

#include "platform/ui/touch/moment.h"
#include "platform/ui/touch/touch.h"
#include "platform/ui/view.h"

class GestureRecognizer;

class TouchRouter {
  public:
    static TouchRouter& instance();
    static View* viewAt(QWidget* window, QPointF position);  // null over a screen that leaves

    // True if the event was one of touch; `receiver` is the view that Qt gave it to.
    bool handle(View* receiver, QEvent* event);

    bool claim(GestureRecognizer* recognizer);
    void forget(GestureRecognizer* recognizer);
    // Cancels the fingers that came down on this view or in it; those that a recognizer has taken over only if `taken`.
    void letGo(const View* view, bool taken = false);
    bool isOn(const View* view) const;  // whether a finger came down on it or in it, and still means it
    void appeared(const View* view);
    void forgetTaps() { lastTap_ = {.time = qint64(presentMoment())}; }  // the next tap counts as the first
    double lastLeft() const { return double(lastTap_.time); }            // the moment when a finger has left

    // Whether the last thing that happened was a key rather than a finger.
    bool usesKeyboard() const { return usesKeyboard_; }
    void setUsesKeyboard(bool uses) { usesKeyboard_ = uses; }

  private:
    struct Finger {
        Touch touch;
        QPointer<QWidget> window;
        QPointer<QWidget> receiver;             // which hears from it; once that is gone, nobody does
        QPointer<View> place;                   // where it came down
        QPointer<QWidget> screen;               // which that belongs to
        QPointer<View> tapped;                  // the view that hears of it
        QPointer<View> view;                    // the same; null once a recognizer has taken it over
        QList<GestureRecognizer*> recognizers;  // which hear from it
        GestureRecognizer* owner = nullptr;
        bool isEnding = false;
    };
    using Phase = View::Phase;

    TouchRouter() = default;
    void began(QWidget* receiver, int id, QPointF position);
    void moved(const QList<std::pair<int, QPointF>>& points);
    void ended(int id, QPointF position, Phase phase);
    void cancel(const std::function<bool(const Finger&)>& which);
    void beginAnew(const QList<GestureRecognizer*>& over);
    void tellRecognizers(Phase phase, const QList<int>& ids);
    void tellViews(Phase phase, const QList<int>& ids);
    Finger* finger(int id);
    QList<Touch> allIn(const QWidget* window) const;
    static void takeKeyboard(QWidget* receiver, QPointF position);
    static QWidget* screenOf(View* view);
    static QList<GestureRecognizer*> recognizersAround(View* view);  // innermost first

    QList<Finger> fingers_;
    qint64 moment_ = 0;  // when the fingers did what they are doing
    Touch lastTap_;
    QList<QPointer<const View>> unseen_;  // screens, panels and layers that have appeared since
    bool usesKeyboard_ = false;
    QPointer<QWidget> tappedScreen_;  // by that one, or by the first of several quick ones
    QPointer<View> tapped_;           // likewise
};
