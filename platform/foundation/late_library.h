#pragma once

#include <dlfcn.h>

// A library that brings so many others along that start-up shouldn't pay for it. Keep one in a function's static
// variable: it is loaded when that function is first called, from any thread, and stays.
class LateLibrary {
  public:
    explicit LateLibrary(const char* file) : handle_(dlopen(file, RTLD_LAZY | RTLD_LOCAL)) {}
    explicit operator bool() const { return handle_; }  // it is installed
    void* find(const char* name) const { return handle_ ? dlsym(handle_, name) : nullptr; }

  private:
    void* handle_;
};

// The library's function, with the type that its header declares. Null when it is missing.
#define LATE_FUNCTION(library, function) reinterpret_cast<decltype(&function)>((library).find(#function))
