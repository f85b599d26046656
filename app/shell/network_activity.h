#pragma once

#include "app/shell/shared_state.h"

// Counts as a transfer under way while it lives. Any thread.
class NetworkActivity {
  public:
    NetworkActivity() {
        if (auto* application = SharedState::shared()) application->beginTransfer();
    }
    ~NetworkActivity() {
        if (auto* application = SharedState::shared()) application->endTransfer();
    }
    NetworkActivity(const NetworkActivity&) = delete;
};
