#pragma once

#include <gtest/gtest.h>

#include "app/launch/application.h"

// The whole application with its engine, started once for all tests of this program: it can't start twice.
class RunningApp : public testing::Environment {
  public:
    void SetUp() override {
        delegate = new Application;
        delegate->launch();
    }
    void TearDown() override { delete delegate; }

    static inline Application* delegate = nullptr;
};

inline testing::Environment* const runningApp = testing::AddGlobalTestEnvironment(new RunningApp);
