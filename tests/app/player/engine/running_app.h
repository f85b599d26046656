#pragma once

#include <gtest/gtest.h>

#include "app/shell/vesmira_app_delegate.h"

// The whole application with its engine, started once for all tests of this program: it can't start twice.
class RunningApp : public testing::Environment {
  public:
    void SetUp() override {
        delegate = new VesmiraAppDelegate;
        delegate->launch();
    }
    void TearDown() override { delete delegate; }

    static inline VesmiraAppDelegate* delegate = nullptr;
};

inline testing::Environment* const runningApp = testing::AddGlobalTestEnvironment(new RunningApp);
