#include "engine/stream/smb_library.h"

#include <dlfcn.h>

void* smb_library_function(const char* name) {
    static void* const library = dlopen("libsmbclient.so.0", RTLD_LAZY | RTLD_LOCAL);
    return library ? dlsym(library, name) : nullptr;
}

std::mutex& smb_library_mutex() {
    static auto* const mutex = new std::mutex;  // threads may outlive the end of main()
    return *mutex;
}
