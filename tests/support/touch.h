// A finger for tests: it goes through the window system's events, as a real one does.
#pragma once

#include <gtest/gtest.h>

#include <QApplication>
#include <QPointingDevice>
#include <QTest>
#include <QVariantAnimation>
#include <QWheelEvent>
#include <functional>

#include "platform/ui/controls/button.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/tables/table_view.h"
#include "platform/ui/touch/moment.h"
#include "platform/ui/touch/touch_router.h"

namespace touch {

// A window on screen, with a tablet's size unless told otherwise.
class Window : public AppWindow {
  public:
    explicit Window(ViewController* root = nullptr, QSize size = {1024, 768}) {
        TouchRouter::instance().forgetTaps();  // on the last test's
        resize(size);
        setRoot(root);
        show();
        activateWindow();
        EXPECT_TRUE(QTest::qWaitForWindowActive(this));
        QCoreApplication::processEvents();
    }
};

// Lets pending events, layouts and short animations happen.
inline void settle(int milliseconds = 0) {
    QTest::qWait(milliseconds);
    QCoreApplication::sendPostedEvents();
    QCoreApplication::processEvents();
}

// The limit only ends a test that hangs; busy machines take their time.
inline bool waitFor(const std::function<bool()>& condition, int milliseconds = 60'000) {
    return QTest::qWaitFor(condition, milliseconds);
}

inline bool isStill() {
    return std::ranges::none_of(QApplication::topLevelWidgets(),
                                [](const QWidget* window) { return window->findChild<QVariantAnimation*>(); });
}

// Lets all animations end, however late a busy machine begins them.
inline void rest() {
    settle(300);
    EXPECT_TRUE(waitFor(isStill));
    settle();
}

// While one of these lives, time stands still for fingers, and a busy machine can't make them slow.
class StoppedTime {
  public:
    StoppedTime() {
        moment_ = presentMoment(), presentMoment = [] { return moment_; };
    }
    ~StoppedTime() {
        ahead_ = moment_ - realMoment_();
        presentMoment = [] { return realMoment_() + ahead_; };
    }
    void pass(double milliseconds) { moment_ += milliseconds; }

  private:
    static inline double moment_ = 0, ahead_ = 0;
    static inline double (*const realMoment_)() = presentMoment;
};

inline QPoint inWindow(QWidget* widget, QPoint position) {
    return widget->mapTo(widget->window(), position);
}

inline void tap(QWidget* widget, QPoint position) {
    TouchRouter::instance().forgetTaps();  // however quick the test is, these are single taps
    QTest::mouseClick(widget->window()->windowHandle(), Qt::LeftButton, {}, inWindow(widget, position));
    settle();
}

inline void tap(QWidget* widget) {
    if (!widget) {
        ADD_FAILURE() << "There is nothing to tap";
        return;
    }
    tap(widget, widget->rect().center());
}

inline void doubleTap(QWidget* widget, QPoint position) {
    const StoppedTime time;
    tap(widget, position);
    QTest::mouseClick(widget->window()->windowHandle(), Qt::LeftButton, {}, inWindow(widget, position));
    settle();
}

// Null when it isn't on screen.
inline TableCell* cell(const TableView* table, RowIndex row) {
    TableCell* found = nullptr;
    table->withCell(row, [&](TableCell& cell) { found = &cell; });
    return found;
}

// On the row's text, scrolling there first if need be.
inline void tapRow(TableView* table, RowIndex row) {
    table->scrollToRow(row, false);
    settle();
    const QRect place = table->rowRect(row);
    tap(table, {place.left() + place.width() / 3, place.center().y()});
}

// One finger from `from` to `to`, both in the widget. A short time throws a list.
inline void drag(QWidget* widget, QPoint from, QPoint to, int milliseconds = 100, bool release = true) {
    QWindow* window = widget->window()->windowHandle();
    StoppedTime time;
    constexpr int steps = 8;
    QTest::mousePress(window, Qt::LeftButton, {}, inWindow(widget, from));
    for (int step = 1; step <= steps; ++step) {
        time.pass(double(milliseconds) / steps);
        settle();
        QTest::mouseMove(window, inWindow(widget, from + (to - from) * step / steps));
    }
    if (release) QTest::mouseRelease(window, Qt::LeftButton, {}, inWindow(widget, to));
    settle();
}

// Two fingers beside each other, `from` points apart at first and `to` in the end. The first may have dragged before
// the second comes.
inline void pinch(QWidget* widget, QPoint centre, int from, int to, int dragged = 0) {
    static QPointingDevice* screen = QTest::createTouchDevice();
    QWindow* window = widget->window()->windowHandle();
    auto at = [&](int apart) { return inWindow(widget, centre + QPoint(apart / 2, 0)); };
    QTest::touchEvent(window, screen).press(0, at(-from) - QPoint(dragged, 0));
    if (dragged) QTest::touchEvent(window, screen).move(0, at(-from));
    QTest::touchEvent(window, screen).stationary(0).press(1, at(from));
    constexpr int steps = 8;
    for (int step = 1; step <= steps; ++step) {
        const int apart = from + (to - from) * step / steps;
        QTest::touchEvent(window, screen).move(0, at(-apart)).move(1, at(apart));
    }
    QTest::touchEvent(window, screen).release(0, at(-to)).release(1, at(to));
    settle();
}

// The visible button with this title or accessible name; null if there is none.
inline Button* button(const QWidget* in, const QString& name) {
    for (Button* button : in->findChildren<Button*>()) {
        if (button->isVisible() && (button->title() == name || button->accessibleName() == name)) return button;
    }
    return nullptr;
}

// Down for positive notches.
inline void wheel(QWidget* widget, int notches) {
    const QPointF centre = widget->rect().center();
    QWheelEvent event(centre, widget->mapToGlobal(centre), {}, {0, -120 * notches}, {}, {}, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(widget, &event);
}

inline void key(QWidget* in, Qt::Key key) {
    QTest::keyClick(in->window()->windowHandle(), key);
    settle();
}

// As a picture; with QT_SCALE_FACTOR=2 as on a sharp screen. The folder must exist.
inline bool screenshot(QWidget* widget, const QString& path) {
    settle();
    return widget->grab().save(path);
}

}  // namespace touch
