// Routes new and delete through MemAlloc, so that running out of memory is reported. Sanitizer builds keep the
// sanitizer's versions, which also detect a mismatch of new and delete.
#include "base/rtl/mem.h"
#include <new>

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#if !defined(__has_feature)
#define __has_feature(feature) 0
#endif
#if !__has_feature(address_sanitizer) && !__has_feature(thread_sanitizer)
void * operator new(usize bytes) { return MemAlloc(bytes); }
void * operator new[](usize bytes) { return MemAlloc(bytes); }
void operator delete(void * block) noexcept { MemFree(block); }
void operator delete[](void * block) noexcept { MemFree(block); }
void operator delete(void * block, usize) noexcept { MemFree(block); }
void operator delete[](void * block, usize) noexcept { MemFree(block); }
#endif
#endif
