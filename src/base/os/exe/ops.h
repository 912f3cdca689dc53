// ops.h - the program's way to workers, files and sockets: one table of operations, and its front.
//
// Everybody calls the front functions below. They check their arguments, start the layer with the first
// file, connection or look-up, and go through the table. A test replaces the table (ExeOpsSet) and so
// stands below the archive or the network without a disk or a peer.
//
// Files. A file is opened at once; reads, writes, flushes and markers are requests. A file performs its
// requests in the order in which they were posted, on the worker threads, which serve several files at the same
// time; only reads that follow each other may overlap. What follows a flush that leaves the size goes on beside it, and may be
// told of first. A request posted with IO_NOTIFY calls the file's notify
// procedure when it is done: with no lock held, one at a time for each file, and in that same order. Who waits
// without a limit for a file's next request may perform it himself, notification included. IO_SYNCHRONOUS reads, writes or
// flushes on the calling thread: no request, no notification; the caller keeps such calls apart from queued
// ones. Requests posted before IoFileClose are still performed, and notify.
//
// A read that finds less than it asked for fills the rest with zeros. The first write that fails is kept
// in the file and comes back also as the result of the next flush. That a disk is full is said once, until somebody has
// found room.
//
// Sockets. TCP over IPv4. Every event of a connection reaches its notify procedure, all of them on the
// socket thread, one at a time. Each connect has exactly one outcome: SOCKET_CONNECTED, or
// SOCKET_CONNECT_FAILED with no socket. After SOCKET_DISCONNECTED nothing more comes, and the owner closes
// the socket.
//
// The threads: the main thread waits in ExeRun until anybody calls ExeQuit; a quit is never lost, also when
// it comes before ExeRun. ExeIoShutdown ends workers, timers, sockets and look-ups when the process exits.
#pragma once
#include "base/os/system/exetime.h"
#include "base/os/system/netaddr.h"

// --- results ---

enum IoError : u32 {
    IO_SUCCESS = 0,
    IO_ERROR_NOT_FOUND = 2,
    IO_ERROR_BAD_PATH = 3,  // and every error without a code of its own
    IO_ERROR_ACCESS = 4,    // denied, or exists already
    IO_ERROR_SHARING = 5,   // somebody else has it open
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
    IO_OPEN_WRITE = 1,        // must be writable; created when missing
    IO_OPEN_EXISTING = 4,     // but not created
    IO_OPEN_SHARED_READ = 8,  // read only, beside other readers
    IO_OPEN_PRIVATE = 16,     // it belongs to its owner alone
};

enum IoRequestFlags : u32 {
    IO_NOTIFY = 1,          // call the notify procedure when done
    IO_SYNCHRONOUS = 2,     // on the calling thread, without notification; gives 1, or 0 when it failed
    IO_ONLY_IF_CACHED = 4,  // a read: the same, when the system has it in memory; else 0, at once
};

constexpr u64 IO_FILE_DONT_TRUNCATE = ~u64{0};  // as the size of a flush or a close

struct IoFileRequest {  // what the notify procedure sees of a finished request
    void * user;        // as given with the request
    u32 id;
    u32 result;     // an IoError; a read that meets the end of the file succeeds
    u64 offset;     // read, write
    u64 size;       // flush: what the file was cut to, or IO_FILE_DONT_TRUNCATE
    void * buffer;  // read, write
    u32 bytes;      // read, write
};

// fileUser points to the word given to IoFileOpen; the procedure may change it.
using IoFileNotifyProc = void (*)(IoFile * file, u32 operation, IoFileRequest * request, void ** fileUser);

// path: full and normal ("C:\folder\file"). error is always written; beside a file that was opened it is
// IO_SUCCESS for reading and writing, else the reason why the file can only be read. size, time (last write,
// as ExeTimeGetUtc counts): null when not wanted.
IoFile * IoFileOpen(const char16_t * path, IoFileNotifyProc notifyProc, u32 * error, u32 flags, void * user,
                    u64 * size, u64 * time);
void IoFileClose(IoFile * file, u64 size = IO_FILE_DONT_TRUNCATE);

// Each gives the request id, never 0, for IoWait; the buffer stays until the request is done.
u32 IoFileRead(IoFile * file, void * buffer, u64 offset, u32 bytes, u32 flags, void * user);
u32 IoFileWrite(IoFile * file, const void * buffer, u64 offset, u32 bytes, u32 flags, void * user);
u32 IoFileFlush(IoFile * file, u32 flags, u64 size, void * user);
u32 IoFileNotify(IoFile * file, bool notify, void * user);  // a marker: does nothing, in its turn
bool IoWait(IoFile * file, u32 id, u32 ms);                 // false: not done after ms; EXE_FOREVER waits
bool IoDeleteFile(const char16_t * path);
void IoResetDiskFullWarning();  // again: when it is full once more, that is said once more

// --- sockets ---

struct IoSocket;

enum IoSocketCode : u32 {
    SOCKET_CONNECT_FAILED = 0,  // socket: null
    SOCKET_CONNECTED = 1,       // false refuses the connection
    SOCKET_DISCONNECTED = 2,    // the last one; the owner closes the socket
    SOCKET_RECEIVED = 4,        // false disconnects
    SOCKET_WRITE_DONE = 5,      // false disconnects
};

constexpr u32 SOCKET_RECEIVE_BYTES = 2920;  // the most that a notify procedure may leave unread

struct IoSocketConnectBlock {
    uptr user;      // as given to IoSocketConnect
    NetAddr local;  // zero
    NetAddr peer;   // zero when unknown
    u32 firstByte;  // of the initial data, 0 when there was none
};

struct IoSocketDataBlock {
    uptr user;          // write done: as given with the write
    const void * data;  // received: what waits, the oldest first
    u32 bytes;          //
    u32 consumed;       // received: set by the notify procedure; the rest comes again with what follows
};

// What a code brings, null for SOCKET_DISCONNECTED.
union IoSocketBlock {
    IoSocketConnectBlock connect;
    IoSocketDataBlock data;
};

// socketUser points to a word of the owner, 0 at first.
using IoSocketNotifyProc = bool (*)(IoSocket * socket, u32 code, IoSocketBlock * block, uptr * socketUser);

// The initial data is sent first when the connection stands. sendBytes, receiveBytes: buffers of the system,
// 0 for its own choice. Gives 0 or the system's error; the outcome is reported in either case.
u32 IoSocketConnect(u32 * socketId, const NetAddr & addr, IoSocketNotifyProc notifyProc, uptr user,
                    const void * data, u32 bytes, u32 sendBytes, u32 receiveBytes);
// Report now; 0: all of this procedure.
void IoSocketFlushConnect(IoSocketNotifyProc notifyProc, u32 socketId);
bool IoSocketWrite(IoSocket * socket, const void * data, u32 bytes);  // false: disconnected
void IoSocketDisconnect(IoSocket * socket);                           // SOCKET_DISCONNECTED follows
void IoSocketClose(IoSocket * socket);
void IoSocketSetNagle(IoSocket * socket, bool on);  // on: small writes are gathered

// --- process ---

constexpr u32 EXE_FOREVER = ~u32{0};

void ExeIoInit();      // any number of times, from any thread
void ExeIoShutdown();  // at exit at the latest
void ExeQuit();
bool ExeIsQuitRequested();  // for loops of their own: the program is to end
void ExeRun();              // the main thread, until ExeQuit
void ExeSleep(u32 ms);
void ExeHideTopmostPopup();  // a full screen window, so that a box which tells of a failure can be seen

// The archives' last word: ExeIoShutdown calls it first, while timers and workers still run, and what it posts is
// still performed.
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
                         void * user, u64 * size, u64 * time);
    IoFile * (*fileOpenAs)(const char16_t * path, IoFileNotifyProc notifyProc, u32 * error, u32 hostFlags,
                           void * user, u64 * size, u64 * time);  // HostFileFlags
    void (*fileClose)(IoFile * file, u64 size);
    u32 (*fileRead)(IoFile * file, u64 offset, void * buffer, u32 bytes, u32 flags, void * user);
    u32 (*fileWrite)(IoFile * file, u64 offset, const void * buffer, u32 bytes, u32 flags, void * user);
    u32 (*fileFlush)(IoFile * file, u64 size, u32 flags, void * user);
    bool (*wait)(IoFile * file, u32 id, u32 ms);
    u32 (*fileNotify)(IoFile * file, bool notify, void * user);
    bool (*fileSetTime)(IoFile * file, u64 time);
    u32 (*socketConnect)(u32 * socketId, const NetAddr & addr, IoSocketNotifyProc notifyProc, uptr user,
                         const void * data, u32 bytes, u32 sendBytes, u32 receiveBytes);
    void (*socketFlushConnect)(IoSocketNotifyProc notifyProc, u32 socketId);
    bool (*socketWrite)(IoSocket * socket, const void * data, u32 bytes);
    bool (*socketWriteNotify)(IoSocket * socket, const void * data, u32 bytes, uptr user);
    void (*socketDisconnect)(IoSocket * socket);
    void (*socketClose)(IoSocket * socket);
    void (*socketSetNotifyProc)(IoSocket * socket, IoSocketNotifyProc notifyProc);  // no system can
    void (*socketSetNagle)(IoSocket * socket, bool on);
};

const ExeOps & ExeOpsGet();
void ExeOpsSet(const ExeOps * ops);  // null: the host's own; the table must stay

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
