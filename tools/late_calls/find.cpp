#include <cstdio>
#include <cstdlib>

#include "platform/foundation/late_library.h"

namespace {

constexpr const char* names[] = {
#define LATE_CALL(name) #name,
#include "late_calls.inc"
};

}  // namespace

extern "C" {

// Where each call goes on, in the order of their names.
[[gnu::visibility("hidden")]] extern void* late_calls[];

// For calls.S. Any thread; the first call loads the libraries.
[[gnu::visibility("hidden")]] void* find_late_call(size_t call) {
    static const LateLibrary libraries[] = {
#define LATE_LIBRARY(file) LateLibrary(file),
#include "late_libraries.inc"
    };
    for (const LateLibrary& library : libraries) {
        void* function = library.find(names[call]);
        if (!function) continue;
        __atomic_store_n(&late_calls[call], function, __ATOMIC_RELEASE);
        return function;
    }
    std::fprintf(stderr, "%s is missing. Are all libraries installed?\n", names[call]);
    std::abort();
}
}
