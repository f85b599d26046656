// Samba's client library, used from several threads.
#pragma once
#include <mutex>

// Debian builds the library without its thread support: hold this around every call, also of other contexts.
std::mutex& smb_library_mutex();
