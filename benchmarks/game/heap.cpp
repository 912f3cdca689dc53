// Counts heap allocations per thread, by replacing the C library's functions.
#include "benchgame.h"
#include <cstdlib>

static thread_local u64 t_calls;

u64 HeapCalls() { return t_calls; }

extern "C" {
void * __libc_malloc(usize bytes);
void * __libc_calloc(usize count, usize bytes);
void * __libc_realloc(void * block, usize bytes);

void * malloc(usize bytes) {
    ++t_calls;
    return __libc_malloc(bytes);
}
void * calloc(usize count, usize bytes) {
    ++t_calls;
    return __libc_calloc(count, bytes);
}
void * realloc(void * block, usize bytes) {
    ++t_calls;
    return __libc_realloc(block, bytes);
}
}
