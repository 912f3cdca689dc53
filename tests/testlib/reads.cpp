#include "testlib/reads.h"
#include "base/os/exe/ops.h"
#include <mutex>
#include <vector>

static ExeOps s_ops;  // the host's, but for reading
static const ExeOps * s_host;
static std::mutex s_lock;
static std::vector<u32> s_reads;

static u32 Read(IoFile * file, u64 offset, void * buffer, u32 bytes, u32 flags, void * user) {
    if (flags & IO_ONLY_IF_CACHED)
        flags = IO_SYNCHRONOUS;  // else what the system has in memory decides when he sees it
    const u32 id = s_host->fileRead(file, offset, buffer, bytes, flags, user);
    if (flags & IO_SYNCHRONOUS) return id;
    const std::lock_guard guard(s_lock);
    s_reads.push_back(id);
    return id;
}

void TrackReads() {
    if (s_host) return;
    s_host = &ExeOpsGet();
    s_ops = *s_host;
    s_ops.fileRead = Read;
    ExeOpsSet(&s_ops);
}

void AwaitReads() {
    // Who waits for ever performs the read himself: that is the workers' business.
    constexpr u32 LONG_MS = 10000;
    for (std::vector<u32> reads;; reads.clear()) {
        {
            const std::lock_guard guard(s_lock);
            reads.swap(s_reads);
        }
        if (reads.empty()) return;
        for (const u32 read : reads)
            while (!s_host->wait(nullptr, read, LONG_MS)) {
            }
    }
}
