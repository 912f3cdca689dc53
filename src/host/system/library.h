// library.h - shared libraries that are loaded while the program runs.
//
// Their code has all rights of the program, so the caller must know where the file comes from.
#pragma once
#include "host/types.h"

struct HostLibrary;

HostLibrary * HostLibraryOpen(const char16_t * path);    // path: absolute; null: missing or no library
HostLibrary * HostLibraryOpenShared(const char * name);  // name: of a system library, such as "libfoo.so.1"
void * HostLibraryFindFunction(HostLibrary * library, const char * name);  // null: not found
void HostLibraryClose(HostLibrary * library);
