#pragma once

#include "app/shell/vesmira_app_delegate.h"

// Counts as a transfer under way while it lives. Any thread.
class NetworkActivity {
  public:
    NetworkActivity() {
        if (auto* application = VesmiraAppDelegate::sharedAppDelegate()) application->didStartNetworking();
    }
    ~NetworkActivity() {
        if (auto* application = VesmiraAppDelegate::sharedAppDelegate()) application->didStopNetworking();
    }
    NetworkActivity(const NetworkActivity&) = delete;
};
