// memory.h - the machine's memory, and what the heap needs beyond the language's allocator.
#pragma once
#include "host/types.h"

struct HostMemory {  // bytes
    u64 total;
    u64 available;
    u64 swapTotal;
    u64 swapFree;
    u64 addressSpace;  // what a process may map
    u64 used;          // what this one has mapped
};

HostMemory HostGetMemory();

// Touching a fresh page costs more than filling it. So large blocks take the large pages that there are, and
// who is about to fill a block has all its pages given at once.
void HostMemoryUseLargePages(void * block, usize bytes);
void HostMemoryPopulate(void * block, usize bytes);

usize HostBlockSize(const void * block);     // usable bytes of a heap block; null has none
[[noreturn]] void HostThreadExit(i32 code);  // ends the calling thread alone, at once
