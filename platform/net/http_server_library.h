// libmicrohttpd, for the HTTP server alone.
#pragma once

#include <dlfcn.h>
#include <microhttpd.h>

// It brings a dozen others along, for TLS, that start-up shouldn't pay for. So it is loaded when it is first needed,
// and its functions are called as MHD(start_daemon)(...).
#define MHD(function) reinterpret_cast<decltype(&MHD_##function)>(httpServerFunction("MHD_" #function))

// Null when the library isn't installed.
inline void* httpServerFunction(const char* name) {
    static void* const library = dlopen("libmicrohttpd.so.12", RTLD_LAZY | RTLD_LOCAL);
    return library ? dlsym(library, name) : nullptr;
}
