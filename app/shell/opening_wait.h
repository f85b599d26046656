#pragma once

#include <QObject>
#include <memory>

#include "platform/ui/delayed_calls.h"

class ActivityOverlay;

// While something is found out without which a screen can't open. Where that takes its time, a sign says that something
// is going on, and nobody has to wait for it: who cancels deletes this. Main thread.
class OpeningWait : public QObject {
  public:
    OpeningWait();
    ~OpeningWait() override;

    void end();  // it is known; this is deleted, too

  private:
    DelayedCalls delayed_;
    std::unique_ptr<ActivityOverlay> overlay_;
};
