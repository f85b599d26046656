#pragma once

#include <QPoint>
#include <cmath>
#include <optional>

class QEvent;
class QWidget;
class ViewController;

// The mouse over a film. It calls the controls, keeps those that it rests on, and is seen as long as they are. Each
// film's screen has one, and so has that with photos.
class FilmMouse {
  public:
    explicit FilmMouse(ViewController& screen) : screen_(screen) {}

    // Whether it moves, which calls the controls. Wants all that the screen's window hears: widgets only hear of a
    // mouse that moves without a button when all of them ask for it.
    bool moves(const QEvent* event);
    bool restsOn(const QWidget* controls) const;  // which cover the screen, here and there with a panel or a button
    // The controls come or go, and the pointer with them. Widgets alone would go on showing the arrow after a click in
    // a list has opened the film, until the mouse moves.
    void show(bool shown);
    // Whether the last click was the first one after it has called the controls: the hand that did so doesn't mean them
    // to go.
    bool clicksFirst();

  private:
    ViewController& screen_;
    double moved_ = -INFINITY;     // the last moment when it did
    double clicked_ = -INFINITY;   // likewise, while the controls were hidden
    std::optional<QPoint> place_;  // where it rests on the screen; nowhere after a finger, or outside the window
    bool isShown_ = true, hasCalled_ = false, isFirstClick_ = false;
};
