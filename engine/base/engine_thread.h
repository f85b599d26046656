// Whose the engine's state is. While an engine runs, only its thread may touch that: a test build ends as soon as
// another one does, and shows the way there.
#pragma once
#include <atomic>
#include <thread>

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#include <sanitizer/common_interface_defs.h>

#include <cstdlib>
#define CHECKS_ENGINE_THREAD
#endif

inline std::atomic<std::thread::id> engine_owner;  // none while no engine runs

inline void assert_engine_thread() {
#ifdef CHECKS_ENGINE_THREAD
    const std::thread::id owner = engine_owner;
    if (owner == std::thread::id() || owner == std::this_thread::get_id()) return;
    __sanitizer_print_stack_trace();
    abort();
#endif
}
