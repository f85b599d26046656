#pragma once

#include <QObject>
#include <QString>
#include <functional>

// Calls that a screen wants later, and may take back. A member of whoever they concern: they end with it.
class DelayedCalls {
  public:
    // A call with a name that is pending already takes its place.
    void after(int milliseconds, const QString& name, std::function<void()> call);
    void every(int milliseconds, const QString& name, std::function<void()> call);
    bool isPending(const QString& name) const;
    void cancel(const QString& name);
    void cancelAll();

  private:
    QObject timers_;
};
