#include "testlib/reads.h"
#include "base/os/exe/ops.h"
#include <mutex>
#include <vector>

static ExeOps s_trackingOps;
static const ExeOps * s_hostOps;
static std::mutex s_lock;
static std::vector<u32> s_pendingReads;

static u32 Read(IoFile * file, u64 offset, void * buffer, u32 bytes, u32 flags, void * user) {
    // Otherwise the content of the system's file cache would decide in which frame the client has the data.
    if (flags & IO_ONLY_IF_CACHED) flags = IO_SYNCHRONOUS;
    const u32 id = s_hostOps->fileRead(file, offset, buffer, bytes, flags, user);
    if (flags & IO_SYNCHRONOUS) return id;
    const std::lock_guard guard(s_lock);
    s_pendingReads.push_back(id);
    return id;
}

void TrackReads() {
    if (s_hostOps) return;
    s_hostOps = &ExeOpsGet();
    s_trackingOps = *s_hostOps;
    s_trackingOps.fileRead = Read;
    ExeOpsSet(&s_trackingOps);
}

void WaitForReads() {
    // With an infinite timeout, this thread would perform the read itself instead of a worker.
    constexpr u32 TIMEOUT_MS = 10000;
    for (std::vector<u32> reads;; reads.clear()) {
        {
            const std::lock_guard guard(s_lock);
            reads.swap(s_pendingReads);
        }
        if (reads.empty()) return;
        for (const u32 read : reads)
            while (!s_hostOps->wait(nullptr, read, TIMEOUT_MS)) {
            }
    }
}
