// memory.h - memory statistics, and functions for the heap beyond malloc.
#pragma once
#include "host/types.h"

struct HostMemory {  // bytes
    u64 total;
    u64 available;
    u64 swapTotal;
    u64 swapFree;
    u64 addressSpace;  // maximum address space of a process
    u64 used;          // address space used by this process
};

HostMemory HostGetMemory();

// The first access to each new page is expensive. Large blocks therefore use large pages, and a block that will be
// filled immediately gets all its pages at once (Populate).
void HostMemoryUseLargePages(void * block, usize bytes);
void HostMemoryPopulate(void * block, usize bytes);

usize HostBlockSize(const void * block);     // usable bytes of a heap block; 0 for null
[[noreturn]] void HostThreadExit(i32 code);  // ends only the calling thread, immediately
