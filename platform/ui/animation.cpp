/*
 * Runs named progressions from 0 to 1 on a QObject and builds moves and fades out of them. A
 * running animation is a direct child of its context, and its object name is the only record of
 * it, so run() and stop() look it up by name. Moves use "move" and fades use "fade": a new fade
 * displaces a running one but leaves a move going.
 */
#include "platform/ui/animation.h"

#include <QVariantAnimation>
#include <QWindow>

#include "platform/foundation/main_thread.h"
#include "platform/ui/view.h"

namespace animation {

namespace {

bool enabled = true;

QVariantAnimation* running(QObject* context, const char* name) {
    return context->findChild<QVariantAnimation*>(QLatin1String(name), Qt::FindDirectChildrenOnly);
}

// A window that the desktop hasn't put on the screen yet should come with everything in its place.
bool canBeSeen(const QWidget& widget) {
    return widget.isVisible() && widget.window()->windowHandle()->isExposed();
}

}  // namespace

void setEnabled(bool on) {
    enabled = on;
}

bool isEnabled() {
    return enabled;
}

void stop(QObject* context, const char* name) {
    MainThread::assertCurrent();
    QVariantAnimation* animation = running(context, name);
    if (!animation) return;
    // Disconnected first, so that neither `step` nor `done` is called again, whatever stopping
    // emits.
    animation->disconnect();
    // Until the event loop deletes it, it is still a child of the context; without its name,
    // running() no longer finds it.
    animation->setObjectName({});
    animation->stop();
    animation->deleteLater();  // it may be the one that is calling
}

void run(QObject* context, const char* name, int duration, std::function<void(double)> step,
         std::function<void()> done) {
    stop(context, name);
    auto* widget = qobject_cast<QWidget*>(context);
    if (!enabled || duration <= 0 || (widget && !canBeSeen(*widget))) {
        // `step` may delete the context, and then `done` must not run.
        QPointer<QObject> alive = context;
        step(1);
        if (done && alive) done();
        return;
    }
    auto* animation = new QVariantAnimation(context);
    animation->setObjectName(QLatin1String(name));
    animation->setStartValue(0.0);
    animation->setEndValue(1.0);
    animation->setDuration(duration);
    animation->setEasingCurve(QEasingCurve::OutCubic);
    QObject::connect(animation, &QVariantAnimation::valueChanged, context,
                     [step](const QVariant& value) { step(value.toDouble()); });
    QObject::connect(animation, &QVariantAnimation::finished, context, [animation, done] {
        animation->setObjectName({});  // `done` may start the next one
        animation->deleteLater();
        if (done) done();
    });
    step(0);
    animation->start();
}

void moveTo(QWidget* widget, const QRect& geometry, int duration, std::function<void()> done) {
    const QRect start = widget->geometry();
    // Halfway from 10 to 21 is 15.5, rounded to 16; at 1 the result is exactly `to`.
    auto between = [](int from, int to, double part) { return int(std::lround(from + (to - from) * part)); };
    run(
        widget, "move", duration,
        [=](double part) {
            widget->setGeometry(between(start.x(), geometry.x(), part), between(start.y(), geometry.y(), part),
                                between(start.width(), geometry.width(), part),
                                between(start.height(), geometry.height(), part));
        },
        std::move(done));
}

void fadeIn(View* view, int duration) {
    // Taking over from a fade out at 0.4, it goes on from there: 0.7 at half. A hidden view starts
    // from 0, because fadeOut() leaves its opacity at 1.
    const double from = view->isVisible() ? view->opacity() : 0;
    view->setLeaving(false);
    view->show();
    run(view, "fade", duration, [=](double part) { view->setOpacity(from + (1 - from) * part); });
}

void fadeOut(View* view, int duration, std::function<void()> done) {
    const double from = view->opacity();
    view->setLeaving(true);
    run(
        view, "fade", duration, [=](double part) { view->setOpacity(from * (1 - part)); },
        [view, done = std::move(done)] {
            // Hidden before the opacity goes back to 1, or the view would be back at full strength
            // while still showing.
            view->hide();
            view->setOpacity(1);
            view->setLeaving(false);
            if (done) done();
        });
}

}  // namespace animation
