#include "base/os/exe/ops.h"
#include "base/os/exe/dnslookup.h"
#include "base/os/exe/error.h"
#include "base/os/exe/exethread.h"
#include "base/os/exe/exetimer.h"
#include "base/os/exe/fileio.h"
#include "base/os/exe/socketio.h"
#include "base/os/exe/worker.h"
#include "base/os/system/lock.h"
#include "base/os/system/path.h"
#include "base/rtl/mem.h"
#include "base/rtl/str.h"
#include "host/window/window.h"
#include <cstdlib>

static void HostDestroy(u32 ms) {
    WorkerDestroy(ms);
    SocketIoShutdown();
}

static constexpr ExeOps HOST_OPS = {
    .quit = WorkerQuit,
    .run = WorkerRun,
    .initialize = WorkerInitialize,
    .destroy = HostDestroy,
    .sleep = HostSleep,
    .alloc = [](usize bytes) { return MemAlloc(bytes); },
    .free = MemFree,
    .fileOpen = FileIoOpen,
    .fileOpenAs = FileIoOpenAs,
    .fileClose = FileIoClose,
    .fileRead = FileIoRead,
    .fileWrite = FileIoWrite,
    .fileFlush = FileIoFlush,
    .wait = [](IoFile *, u32 id, u32 ms) { return WorkWait(id, ms); },
    .fileNotify = FileIoNotify,
    .fileSetTime = FileIoSetTime,
    .socketConnect = SocketIoConnect,
    .socketFlushConnect = SocketIoFlushConnect,
    .socketWrite = SocketIoWrite,
    .socketWriteNotify = SocketIoWriteNotify,
    .socketDisconnect = SocketIoDisconnect,
    .socketClose = SocketIoClose,
    .socketSetNotifyProc = [](IoSocket *, IoSocketNotifyProc) { ErrorFatalText("SocketSetNotifyProc"); },
    .socketSetNagle = SocketIoSetNagle,
};

static std::atomic<const ExeOps *> s_ops = &HOST_OPS;

const ExeOps & ExeOpsGet() { return *s_ops.load(std::memory_order_acquire); }
void ExeOpsSet(const ExeOps * ops) { s_ops = ops ? ops : &HOST_OPS; }

// --- process ---

static CritSect s_initLock;
static bool s_isShuttingDown;  // prevents threads that are still running from restarting the workers
static std::atomic<void (*)()> s_shutdownProc;

void ExeIoInit() {
    static std::atomic<bool> s_isRegistered;
    if (!s_isRegistered.exchange(true)) std::atexit(ExeIoShutdown);
    CritSectGuard guard(&s_initLock);
    if (!s_isShuttingDown) ExeOpsGet().initialize();
}

void ExeIoSetShutdownProc(void (*proc)()) { s_shutdownProc = proc; }

static void SetShuttingDown(bool isShuttingDown) {
    CritSectGuard guard(&s_initLock);
    s_isShuttingDown = isShuttingDown;
}

// The order matters: requests may set timers, and both may start lookups.
void ExeIoShutdown() {
    SetShuttingDown(true);
    if (const auto shutdownProc = s_shutdownProc.exchange(nullptr)) shutdownProc();
    ExeOpsGet().destroy(EXE_FOREVER);
    ExeTimerShutdown(EXE_FOREVER);
    ExeLookupShutdown(EXE_FOREVER);
    ExeShutdownThreads(EXE_FOREVER);
    SetShuttingDown(false);
}

void ExeQuit() { ExeOpsGet().quit(); }
bool ExeIsQuitRequested() { return WorkerIsQuitRequested(); }
void ExeRun() { ExeOpsGet().run(); }
void ExeSleep(u32 ms) { ExeOpsGet().sleep(ms); }
void ExeHideTopmostPopup() { HostWindowHideFullscreen(); }

// --- files ---

IoFile * IoFileOpen(const char16_t * path, IoFileNotifyProc notifyProc, u32 * error, u32 flags,
                    void * userData, u64 * size, u64 * time) {
    ASSERT(path);
    ASSERT(notifyProc);
    ASSERT(error);
    char16_t normalizedPath[MAX_PATH];
    ASSERT(PathFromString(normalizedPath, path, ArrayLength(normalizedPath)));
    ASSERT(!StrCmpI(path, normalizedPath));
    ExeIoInit();
    return ExeOpsGet().fileOpen(path, notifyProc, error, flags, userData, size, time);
}

void IoFileClose(IoFile * file, u64 size) {
    ASSERT(file);
    ExeOpsGet().fileClose(file, size);
}

u32 IoFileRead(IoFile * file, void * buffer, u64 offset, u32 bytes, u32 flags, void * userData) {
    ASSERT(file);
    ASSERT(buffer);
    ASSERT(bytes);
    return ExeOpsGet().fileRead(file, offset, buffer, bytes, flags, userData);
}

u32 IoFileWrite(IoFile * file, const void * buffer, u64 offset, u32 bytes, u32 flags, void * userData) {
    ASSERT(file);
    ASSERT(buffer);
    ASSERT(bytes);
    return ExeOpsGet().fileWrite(file, offset, buffer, bytes, flags, userData);
}

u32 IoFileFlush(IoFile * file, u32 flags, u64 size, void * userData) {
    return ExeOpsGet().fileFlush(file, size, flags, userData);
}
u32 IoFileNotify(IoFile * file, bool notify, void * userData) {
    return ExeOpsGet().fileNotify(file, notify, userData);
}
bool IoWait(IoFile * file, u32 id, u32 ms) { return ExeOpsGet().wait(file, id, ms); }
bool IoDeleteFile(const char16_t * path) { return PathDeleteFile(path); }

// --- sockets ---

u32 IoSocketConnect(u32 * socketId, const NetAddr & addr, IoSocketNotifyProc notifyProc, uptr userData,
                    const void * data, u32 bytes, u32 sendBytes, u32 receiveBytes) {
    ExeIoInit();
    return ExeOpsGet().socketConnect(socketId, addr, notifyProc, userData, data, bytes, sendBytes,
                                     receiveBytes);
}
void IoSocketFlushConnect(IoSocketNotifyProc notifyProc, u32 socketId) {
    ExeOpsGet().socketFlushConnect(notifyProc, socketId);
}
bool IoSocketWrite(IoSocket * socket, const void * data, u32 bytes) {
    return ExeOpsGet().socketWrite(socket, data, bytes);
}
void IoSocketDisconnect(IoSocket * socket) { ExeOpsGet().socketDisconnect(socket); }
void IoSocketClose(IoSocket * socket) { ExeOpsGet().socketClose(socket); }
void IoSocketSetNagle(IoSocket * socket, bool on) { ExeOpsGet().socketSetNagle(socket, on); }

// --- counters ---

static std::atomic<i32> s_counters[NUM_IOPERF_COUNTERS];

i32 ExeIoPerfGet(u32 id) {
    ASSERT(id < NUM_IOPERF_COUNTERS);
    return s_counters[id];
}
void ExeIoPerfAdd(u32 id, i32 change) { s_counters[id] += change; }
