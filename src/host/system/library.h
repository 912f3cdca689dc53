// library.h - code that somebody else may have installed, loaded while the program runs.
//
// It runs with all rights of the program: the caller knows where the file comes from.
#pragma once
#include "host/types.h"

struct HostLibrary;

HostLibrary * HostLibraryOpen(const char16_t * path);    // a full path; null: it is missing, or no library
HostLibrary * HostLibraryOpenShared(const char * name);  // one of the system's own, as in "libfoo.so.1"
void * HostLibraryFindFunction(HostLibrary * library, const char * name);  // a function; null: it has none
void HostLibraryClose(HostLibrary * library);
