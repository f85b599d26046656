/*
 * Keeps each pending call as a QTimer child of timers_, with the call's name as the timer's object
 * name, so no separate table has to be kept in step. Scheduling cancels the old timer of that name
 * first, which leaves one per name. As children, the timers end with the DelayedCalls object, and
 * their calls with them.
 */
#include "platform/ui/delayed_calls.h"

#include <QTimer>

#include "platform/foundation/main_thread.h"

namespace {

QTimer* timerNamed(const QObject& timers, const QString& name) {
    return timers.findChild<QTimer*>(name, Qt::FindDirectChildrenOnly);
}

}  // namespace

void DelayedCalls::after(int milliseconds, const QString& name, std::function<void()> call) {
    cancel(name);
    auto* timer = new QTimer(&timers_);
    timer->setObjectName(name);
    timer->setSingleShot(true);
    QObject::connect(timer, &QTimer::timeout, timer, [timer, call = std::move(call)] {
        timer->setObjectName({});  // no longer pending while it runs
        timer->deleteLater();
        const auto kept = call;  // the call may delete whoever owns us
        kept();
    });
    timer->start(milliseconds);
}

void DelayedCalls::every(int milliseconds, const QString& name, std::function<void()> call) {
    cancel(name);
    auto* timer = new QTimer(&timers_);
    timer->setObjectName(name);
    QObject::connect(timer, &QTimer::timeout, timer, [call = std::move(call)] {
        // The copy outlives the lambda if the call destroys this timer's owner.
        const auto kept = call;
        kept();
    });
    timer->start(milliseconds);
}

bool DelayedCalls::isPending(const QString& name) const {
    return timerNamed(timers_, name);
}

void DelayedCalls::cancel(const QString& name) {
    MainThread::assertCurrent();
    if (QTimer* timer = timerNamed(timers_, name)) {
        timer->stop();
        // Without its name the timer can't be found any more, so the name is free at once,
        // although the deletion waits for the event loop.
        timer->setObjectName({});
        timer->deleteLater();  // it may be the one that is running
    }
}

void DelayedCalls::cancelAll() {
    for (QTimer* timer : timers_.findChildren<QTimer*>(Qt::FindDirectChildrenOnly)) {
        timer->stop();
        timer->setObjectName({});
        timer->deleteLater();
    }
}
