// Samba's client library, used from several threads.
#pragma once
#include <libsmbclient.h>

#include <mutex>

// It brings eighty others along, which would more than double the time to start. So it is loaded when it is first
// needed, and its functions are called as smb(smbc_new_context)(...).
#define smb(function) reinterpret_cast<decltype(&function)>(smb_library_function(#function))

// Null when the library isn't installed; ask for one before anything else.
void* smb_library_function(const char* name);

// Debian builds the library without its thread support: hold this around every call, also of other contexts.
std::mutex& smb_library_mutex();
