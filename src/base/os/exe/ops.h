// ops.h - workers, files and sockets: the functions that all modules call, and the table of operations behind them.
//
// The functions check their arguments, start the worker threads when first used, and call the table. Tests replace
// the table (ExeOpsSet) to run the archive or the network without a disk or a server.
//
// Files. Opening is synchronous. Reads, writes, flushes and markers are requests, which worker threads perform.
// Different files are served in parallel; the requests of one file are performed in the order in which they were
// posted, except that consecutive reads may overlap. Requests after a flush that keeps the file's size do not wait
// for it, and may complete before it. With IO_NOTIFY, a request calls the file's notify procedure when it is done.
// Notifications of a file are called in the order of the requests, one at a time, without a lock. A thread that waits
// for a file's next request without a timeout may perform it itself, including the notification. IO_SYNCHRONOUS
// performs the operation on the calling thread, without a request or notification; the caller must not mix it with
// pending requests. Requests posted before IoFileClose are still performed, with their notifications.
//
// A read beyond the end of the file fills the rest with zeros. The first write error is also returned by the next
// flush. A full disk is reported to the player once, and again only after there was free space.
//
// Sockets. TCP over IPv4. All events of a connection are passed to its notify procedure, on the socket thread, one at
// a time. Each connection attempt has exactly one result: SOCKET_CONNECTED, or SOCKET_CONNECT_FAILED without a
// socket. SOCKET_DISCONNECTED is the last event; then the owner closes the socket.
//
// Threads. The main thread waits in ExeRun until any thread calls ExeQuit, which may also happen before ExeRun.
// ExeIoShutdown ends workers, timers, sockets and lookups when the process exits.
#pragma once
#include "base/os/system/exetime.h"
#include "base/os/system/netaddr.h"

// --- results ---

enum IoError : u32 {
    IO_SUCCESS = 0,
    IO_ERROR_NOT_FOUND = 2,
    IO_ERROR_BAD_PATH = 3,  // also all errors without their own code
    IO_ERROR_ACCESS = 4,    // access denied, or the file already exists
    IO_ERROR_SHARING = 5,   // open in another process
};

// --- files ---

struct IoFile;

enum IoFileOperation : u32 {
    IO_FILE_FLUSH = 0,
    NOTIFY_FILE_READ = 1,
    IO_FILE_MARKER = 2,
    NOTIFY_FILE_WRITE = 3,
};

enum IoFileOpenFlags : u32 {
    IO_OPEN_WRITE = 1,        // must be writable; created if it does not exist
    IO_OPEN_EXISTING = 4,     // do not create the file
    IO_OPEN_SHARED_READ = 8,  // read-only; other processes can also read it
    IO_OPEN_PRIVATE = 16,     // restricts the file's permissions to its owner
};

enum IoRequestFlags : u32 {
    IO_NOTIFY = 1,       // call the notify procedure when done
    IO_SYNCHRONOUS = 2,  // perform it on the calling thread, without notification; returns 1, or 0 on failure
    // Reads only: perform it on the calling thread if the data is in the system's cache, else return 0 immediately.
    IO_ONLY_IF_CACHED = 4,
};

constexpr u64 IO_FILE_DONT_TRUNCATE = ~u64{0};  // for the size parameter of IoFileFlush and IoFileClose

struct IoFileRequest {  // passed to the notify procedure
    void * userData;    // the value passed with the request
    u32 id;
    u32 result;     // an IoError; reading beyond the end of the file is no error
    u64 offset;     // for reads and writes
    u64 size;       // for flushes: the new size of the file, or IO_FILE_DONT_TRUNCATE
    void * buffer;  // for reads and writes
    u32 bytes;      // for reads and writes
};

// fileUser points to the `userData` value passed to IoFileOpen; the procedure may change it.
using IoFileNotifyProc = void (*)(IoFile * file, u32 operation, IoFileRequest * request, void ** fileUser);

// path: a full, normalised path ("C:\folder\file"). error is always set. If the file could be opened, it is
// IO_SUCCESS, or the reason why the file is read-only. size and time (last write, in the units of ExeTimeGetUtc) may
// be null.
IoFile * IoFileOpen(const char16_t * path, IoFileNotifyProc notifyProc, u32 * error, u32 flags,
                    void * userData, u64 * size, u64 * time);
void IoFileClose(IoFile * file, u64 size = IO_FILE_DONT_TRUNCATE);

// These functions return the request id for IoWait, which is never 0. The buffer must exist until the request is
// done.
u32 IoFileRead(IoFile * file, void * buffer, u64 offset, u32 bytes, u32 flags, void * userData);
u32 IoFileWrite(IoFile * file, const void * buffer, u64 offset, u32 bytes, u32 flags, void * userData);
u32 IoFileFlush(IoFile * file, u32 flags, u64 size, void * userData);
// A marker: completes after all earlier requests.
u32 IoFileNotify(IoFile * file, bool notify, void * userData);
bool IoWait(IoFile * file, u32 id, u32 ms);  // false: not done after ms; EXE_FOREVER: no timeout
bool IoDeleteFile(const char16_t * path);
void IoResetDiskFullWarning();  // allows the next disk-full error to be reported again

// --- sockets ---

struct IoSocket;

enum IoSocketCode : u32 {
    SOCKET_CONNECT_FAILED = 0,  // socket is null
    SOCKET_CONNECTED = 1,       // return false to reject the connection
    SOCKET_DISCONNECTED = 2,    // the last event; the owner closes the socket
    SOCKET_RECEIVED = 4,        // return false to disconnect
    SOCKET_WRITE_DONE = 5,      // return false to disconnect
};

constexpr u32 SOCKET_RECEIVE_BYTES = 2920;  // the notify procedure must leave less than this unread

struct IoSocketConnectBlock {
    uptr userData;  // the value passed to IoSocketConnect
    NetAddr local;  // always zero
    NetAddr peer;   // zero if unknown
    u32 firstByte;  // first byte of the initial data; 0: none
};

struct IoSocketDataBlock {
    uptr userData;      // SOCKET_WRITE_DONE: the value passed with the write
    const void * data;  // SOCKET_RECEIVED: all unread data, oldest first
    u32 bytes;
    // SOCKET_RECEIVED: set by the notify procedure; the rest is passed again with the next data.
    u32 consumed;
};

// The data of an event; null for SOCKET_DISCONNECTED.
union IoSocketBlock {
    IoSocketConnectBlock connect;
    IoSocketDataBlock data;
};

// socketUser points to a value for the owner's use, initially 0.
using IoSocketNotifyProc = bool (*)(IoSocket * socket, u32 code, IoSocketBlock * block, uptr * socketUser);

// The initial data is sent as soon as the connection is established. sendBytes and receiveBytes: sizes of the
// system's buffers; 0: default. Returns 0 or the system's error code. The result is always passed to notifyProc, too.
u32 IoSocketConnect(u32 * socketId, const NetAddr & addr, IoSocketNotifyProc notifyProc, uptr userData,
                    const void * data = nullptr, u32 bytes = 0, u32 sendBytes = 0, u32 receiveBytes = 0);
// Ends a connection attempt immediately, with its result so far. 0: all attempts with this procedure.
void IoSocketFlushConnect(IoSocketNotifyProc notifyProc, u32 socketId);
bool IoSocketWrite(IoSocket * socket, const void * data, u32 bytes);  // false: disconnected
void IoSocketDisconnect(IoSocket * socket);                           // SOCKET_DISCONNECTED follows
void IoSocketClose(IoSocket * socket);
void IoSocketSetNagle(IoSocket * socket, bool on);  // on: small writes are combined

// --- process ---

constexpr u32 EXE_FOREVER = ~u32{0};

void ExeIoInit();      // can be called repeatedly, by any thread
void ExeIoShutdown();  // also runs automatically at process exit
void ExeQuit();
bool ExeIsQuitRequested();  // for the program's own loops
void ExeRun();              // called by the main thread; returns after ExeQuit
void ExeSleep(u32 ms);
void ExeHideTopmostPopup();  // hides a fullscreen window, so that an error message is visible

// Sets a procedure that ExeIoShutdown calls first, while timers and workers are still running. The archives use it to
// post their last requests, which are still performed.
void ExeIoSetShutdownProc(void (*proc)());

// --- the table ---

struct ExeOps {
    void (*quit)();
    void (*run)();
    void (*initialize)();
    void (*destroy)(u32 ms);
    void (*sleep)(u32 ms);
    void * (*alloc)(usize bytes);
    void (*free)(void * buffer);
    IoFile * (*fileOpen)(const char16_t * path, IoFileNotifyProc notifyProc, u32 * error, u32 flags,
                         void * userData, u64 * size, u64 * time);
    IoFile * (*fileOpenAs)(const char16_t * path, IoFileNotifyProc notifyProc, u32 * error, u32 hostFlags,
                           void * userData, u64 * size, u64 * time);  // HostFileFlags
    void (*fileClose)(IoFile * file, u64 size);
    u32 (*fileRead)(IoFile * file, u64 offset, void * buffer, u32 bytes, u32 flags, void * userData);
    u32 (*fileWrite)(IoFile * file, u64 offset, const void * buffer, u32 bytes, u32 flags, void * userData);
    u32 (*fileFlush)(IoFile * file, u64 size, u32 flags, void * userData);
    bool (*wait)(IoFile * file, u32 id, u32 ms);
    u32 (*fileNotify)(IoFile * file, bool notify, void * userData);
    bool (*fileSetTime)(IoFile * file, u64 time);
    u32 (*socketConnect)(u32 * socketId, const NetAddr & addr, IoSocketNotifyProc notifyProc, uptr userData,
                         const void * data, u32 bytes, u32 sendBytes, u32 receiveBytes);
    void (*socketFlushConnect)(IoSocketNotifyProc notifyProc, u32 socketId);
    bool (*socketWrite)(IoSocket * socket, const void * data, u32 bytes);
    bool (*socketWriteNotify)(IoSocket * socket, const void * data, u32 bytes, uptr userData);
    void (*socketDisconnect)(IoSocket * socket);
    void (*socketClose)(IoSocket * socket);
    // Not supported by any implementation.
    void (*socketSetNotifyProc)(IoSocket * socket, IoSocketNotifyProc notifyProc);
    void (*socketSetNagle)(IoSocket * socket, bool on);
};

const ExeOps & ExeOpsGet();
void ExeOpsSet(const ExeOps * ops);  // null restores the default table; `ops` must stay valid

// --- counters ---

constexpr u32 NUM_IOPERF_COUNTERS = 17;
enum ExeIoPerf : u32 {
    IOPERF_THREADS = 1,
    IOPERF_THREADS_STARTED = 2,
    IOPERF_LOOKUPS = 14,
    IOPERF_LOOKUPS_STARTED = 15,
};
i32 ExeIoPerfGet(u32 id);
void ExeIoPerfAdd(u32 id, i32 change);
