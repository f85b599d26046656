// A session bus of the test program's own. Make it as a global: it must be there before anybody looks for one.
#pragma once

#include <signal.h>

#include <cstdio>
#include <cstdlib>

struct SessionBus {
    SessionBus() {
        FILE* daemon = popen("dbus-daemon --session --fork --print-address=1 --print-pid=1 2>/dev/null", "r");
        char address[512] = {};
        if (fscanf(daemon, "%511s %d", address, &pid) == 2) setenv("DBUS_SESSION_BUS_ADDRESS", address, 1);
        pclose(daemon);
    }
    ~SessionBus() {
        if (pid > 0) kill(pid, SIGTERM);
    }
    int pid = 0;  // 0 where there is no dbus-daemon
};
