// Fingers on the screen. The mouse counts as one.
#pragma once

#include <QList>
#include <QPointF>

class QWidget;

inline constexpr double touchSlop = 10;  // a finger that stays this close to its start hasn't moved

struct Touch {
    int id = 0;
    QPointF position;  // on the desktop; use in() for anything else
    QPointF start;
    int tapCount = 0;  // 1 for a tap, 2 for the second of two quick ones...; 0 once the finger has travelled
    qint64 time = 0;   // milliseconds

    QPointF in(const QWidget* widget) const;
    bool isMouse() const { return id == 0; }  // fingers count from 1
};

struct TouchEvent {
    QList<Touch> touches;  // those that changed, on the view that is told
    QList<Touch> all;      // every finger on this window, those that just left included
};
