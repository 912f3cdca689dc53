#include "host/system/library.h"
#include "host/system/file.h"
#include <dlfcn.h>

HostLibrary * HostLibraryOpen(const char16_t * path) {
    char systemPath[4 * HOST_PATH_CHARS];
    // Absolute paths only: dlopen searches names without a separator in the system's folders.
    if (!HostPathToSystem(systemPath, sizeof(systemPath), path) || systemPath[0] != '/') return nullptr;
    return static_cast<HostLibrary *>(dlopen(systemPath, RTLD_NOW | RTLD_LOCAL));
}
HostLibrary * HostLibraryOpenShared(const char * name) {
    return static_cast<HostLibrary *>(dlopen(name, RTLD_NOW | RTLD_LOCAL));
}
void * HostLibraryFindFunction(HostLibrary * library, const char * name) { return dlsym(library, name); }
void HostLibraryClose(HostLibrary * library) { dlclose(library); }
