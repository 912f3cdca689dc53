// mem.h - the heap, a thin wrapper around malloc.
//
// Each call passes its source location through default arguments, for the report when memory runs out. Allocation
// never returns null: the process ends with a crash report instead. So check sizes from files or servers against
// MAX_ALLOC first. Any thread may call. The module that allocated a block frees it.
//
// MemPool allocates many small nodes of one size from a few large blocks. A pool is not thread-safe.
//
// Leaks and overruns are found by the sanitizers, with which all tests run; they also check the free nodes of pools.
// memreport.h has the reports for a heap that tracks its blocks itself.
#pragma once
#include "host/types.h"
#include <cstring>

constexpr usize MAX_ALLOC = 0x7FFFFFFF;  // every allocation must be smaller

constexpr u32 MEM_FLAG_IN_PLACE = 1;  // MemRealloc: return null instead of moving the block
constexpr u32 MEM_FLAG_ZERO = 2;      // fill a new block with zeros

void * MemAlloc(usize bytes, u32 flags = 0, const char * file = __builtin_FILE(),
                u32 line = __builtin_LINE());
void MemFree(void * block);  // null is ignored
void * MemRealloc(void * block, usize bytes, u32 flags = 0, const char * file = __builtin_FILE(),
                  u32 line = __builtin_LINE());  // added bytes are not cleared
usize MemSize(const void * block);               // usable bytes, at least the requested size
void * MemDup(const void * source, usize bytes, const char * file = __builtin_FILE(),
              u32 line = __builtin_LINE());

// Called when an allocation fails. If memory runs out again during the report, only the failing thread ends.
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
// Returns -1, 0 or 1; compares bytes as unsigned.
inline i32 MemCmp(const void * a, const void * b, usize bytes) {
    const int order = bytes ? std::memcmp(a, b, bytes) : 0;
    return (order > 0) - (order < 0);
}

// Clears secrets. The compiler cannot remove the stores, even if the memory is not read again.
inline void MemWipe(void * dest, usize bytes) {
    MemZero(dest, bytes);
    asm volatile("" : : "r"(dest) : "memory");
}

// Copies in ascending order, so `dest` may overlap `source` if it is at a lower address.
inline void WordCopy(u32 * dest, const u32 * source, u32 words) {
    for (u32 i = 0; i < words; ++i) dest[i] = source[i];
}

// Load and store values at unaligned addresses, as in files and messages.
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
    void * free = nullptr;    // linked list: the first word of a free node points to the next
    void * blocks = nullptr;  // linked list, newest first
    u32 nodesPerBlock = 0;
    u32 nodeBytes = 0;
};

// Pass the same node size in every call for a pool. Nodes are aligned to their size, up to 16 bytes.
void * MemPoolAlloc(MemPool * pool, usize nodeBytes, const char * file = __builtin_FILE(),
                    u32 line = __builtin_LINE());
void MemPoolFree(MemPool * pool, void * node);  // returns the node to the pool
void MemPoolFreeAll(MemPool * pool);            // frees the memory of all nodes

struct MemSystemStatus {  // sizes in MiB; load in percent
    u32 totalPhysical;
    u32 availPhysical;
    u32 totalPageFile;
    u32 availPageFile;
    u32 totalVirtual;
    u32 availVirtual;
    u32 load;
};
void MemGetSystemStatus(MemSystemStatus * status);
