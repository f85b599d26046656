// libmicrohttpd, for the HTTP server alone. Its functions are called as MHD(start_daemon)(...).
#pragma once

#include <microhttpd.h>

#include "platform/foundation/late_library.h"

#define MHD(function) LATE_FUNCTION(httpServerLibrary(), MHD_##function)

inline const LateLibrary& httpServerLibrary() {
    static const LateLibrary library("libmicrohttpd.so.12");
    return library;
}
