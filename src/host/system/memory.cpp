#include "host/system/memory.h"
#include <cstdio>
#include <cstring>
#include <malloc.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

static constexpr u64 USER_ADDRESS_SPACE = u64{1} << 47;
static constexpr uptr PAGE_BYTES = 4 << 10;
static constexpr uptr LARGE_PAGE_BYTES = 2 << 20;

HostMemory HostGetMemory() {
    HostMemory memory = {};
    memory.addressSpace = USER_ADDRESS_SPACE;
    struct {
        const char * name;
        u64 * value;
    } const fields[] = {{"MemTotal:", &memory.total},
                        {"MemAvailable:", &memory.available},
                        {"SwapTotal:", &memory.swapTotal},
                        {"SwapFree:", &memory.swapFree}};
    if (FILE * file = std::fopen("/proc/meminfo", "r")) {
        char name[64];
        unsigned long long kilobytes;
        while (std::fscanf(file, "%63s %llu%*[^\n]", name, &kilobytes) == 2)
            for (const auto & field : fields)
                if (!std::strcmp(name, field.name)) *field.value = kilobytes * 1024;
        std::fclose(file);
    }
    if (FILE * file = std::fopen("/proc/self/statm", "r")) {
        unsigned long long pages;
        if (std::fscanf(file, "%llu", &pages) == 1)
            memory.used = pages * static_cast<u64>(sysconf(_SC_PAGESIZE));
        std::fclose(file);
    }
    return memory;
}

// Applies to the complete pages inside the block. Systems that do not support the advice ignore it.
static void AdvisePages(void * block, usize bytes, uptr pageBytes, int advice) {
    const uptr start = (reinterpret_cast<uptr>(block) + pageBytes - 1) & ~(pageBytes - 1);
    const uptr end = (reinterpret_cast<uptr>(block) + bytes) & ~(pageBytes - 1);
    if (start < end) madvise(reinterpret_cast<void *>(start), end - start, advice);
}

void HostMemoryUseLargePages(void * block, usize bytes) {
    AdvisePages(block, bytes, LARGE_PAGE_BYTES, MADV_HUGEPAGE);
}
void HostMemoryPopulate(void * block, usize bytes) {
    AdvisePages(block, bytes, PAGE_BYTES, MADV_POPULATE_WRITE);
}

usize HostBlockSize(const void * block) { return malloc_usable_size(const_cast<void *>(block)); }

// pthread_exit unwinds the stack, which ends the process at a noexcept function. The system call does not.
void HostThreadExit(i32 code) {
    for (;;) syscall(SYS_exit, code);
}
