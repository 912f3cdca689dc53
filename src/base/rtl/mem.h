// mem.h - the heap: a thin front over the platform's allocator.
//
// Every allocation knows the place that asked for it, so that an exhausted heap is reported there;
// nobody passes the place by hand. Allocation never gives null: when memory is out, the process ends
// with a crash report. So sizes that come from outside are checked against MAX_ALLOC before they
// arrive here. Any thread may call; memory is released by the module that allocated it.
//
// MemPool cuts many small nodes of one size out of few blocks. It has no lock: each pool belongs to
// one owner.
//
// Who leaks memory or writes past its end is found by the sanitizers, which every test runs under; they
// watch the free nodes of pools too. memreport.h has the reports of a heap that watches itself.
#pragma once
#include "host/types.h"
#include <cstring>

constexpr usize MAX_ALLOC = 0x7FFFFFFF;  // every request is smaller

constexpr u32 MEM_FLAG_IN_PLACE = 1;  // MemRealloc: resize the block where it lies, or give null
constexpr u32 MEM_FLAG_ZERO = 2;      // fill a new block with zeros

void * MemAlloc(usize bytes, u32 flags = 0, const char * file = __builtin_FILE(),
                u32 line = __builtin_LINE());
void MemFree(void * block);  // null is ignored
void * MemRealloc(void * block, usize bytes, u32 flags = 0, const char * file = __builtin_FILE(),
                  u32 line = __builtin_LINE());  // does not clear what it adds
usize MemSize(const void * block);               // usable bytes, at least what was asked for
void * MemDup(const void * source, usize bytes, const char * file = __builtin_FILE(),
              u32 line = __builtin_LINE());

// For code that finds itself out of a memory of its own. A second failure during the report ends
// only the failing thread.
[[noreturn]] void MemOutOfMemory(const char * file = __builtin_FILE(), u32 line = __builtin_LINE());

inline void MemCopy(void * dest, const void * source, usize bytes) {
    if (bytes) std::memcpy(dest, source, bytes);
}
inline void MemMove(void * dest, const void * source, usize bytes) {
    if (bytes) std::memmove(dest, source, bytes);
}
inline void MemSet(void * dest, u8 value, usize bytes) {
    if (bytes) std::memset(dest, value, bytes);
}
inline void MemZero(void * dest, usize bytes) { MemSet(dest, 0, bytes); }
inline i32 MemCmp(const void * a, const void * b, usize bytes) {  // -1, 0 or 1; bytes are unsigned
    const int order = bytes ? std::memcmp(a, b, bytes) : 0;
    return (order > 0) - (order < 0);
}

// For secrets: the compiler keeps it, though nobody reads the memory again.
inline void MemWipe(void * dest, usize bytes) {
    MemZero(dest, bytes);
    asm volatile("" : : "r"(dest) : "memory");
}

// From the lowest word up: the source may overlap the destination from above.
inline void WordCopy(u32 * dest, const u32 * source, u32 words) {
    for (u32 i = 0; i < words; ++i) dest[i] = source[i];
}

// Reads and writes of values at any address, as they lie in files and messages.
template <class T>
inline T MemLoad(const void * source) {
    T value;
    std::memcpy(&value, source, sizeof(value));
    return value;
}
template <class T>
inline void MemStore(void * dest, const T & value) {
    std::memcpy(dest, &value, sizeof(value));
}

struct MemPool {
    void * free = nullptr;    // the first word of a free node is the next one
    void * blocks = nullptr;  // newest first
    u32 nodesPerBlock = 0;
    u32 nodeBytes = 0;
};

// The same node size in every call on one pool. Nodes are aligned like their size, up to 16 bytes.
void * MemPoolAlloc(MemPool * pool, usize nodeBytes, const char * file = __builtin_FILE(),
                    u32 line = __builtin_LINE());
void MemPoolFree(MemPool * pool, void * node);  // stays in the pool
void MemPoolFreeAll(MemPool * pool);            // every node becomes invalid

struct MemSystemStatus {  // MiB, and percent in use
    u32 totalPhysical;
    u32 availPhysical;
    u32 totalPageFile;
    u32 availPageFile;
    u32 totalVirtual;
    u32 availVirtual;
    u32 load;
};
void MemGetSystemStatus(MemSystemStatus * status);
