// crash.h - functions for crash handlers.
//
// They allocate no memory and take no locks, because the heap may be damaged, and stopped threads may hold any lock.
// Memory is read through the system, so an invalid address returns false instead of causing another fault.
//
// Every thread has a second stack for its faults, so that stack overflows can be reported. This includes threads of
// libraries, because all threads are created through pthread_create in crash.cpp.
#pragma once
#include "host/types.h"

enum HostRegister : u32 {
    HOST_REG_AX,
    HOST_REG_BX,
    HOST_REG_CX,
    HOST_REG_DX,
    HOST_REG_SI,
    HOST_REG_DI,
    HOST_REG_R8,  // the others follow, up to HOST_REG_R8 + 7
    HOST_REG_BP = HOST_REG_R8 + 8,
    HOST_REG_SP,
    HOST_REG_IP,
    HOST_REG_FLAGS,
    HOST_REGISTERS
};

struct HostCpuState {
    u64 registers[HOST_REGISTERS];
    u16 cs;
    u16 ss;
    u16 ds;
    u16 es;
    u16 fs;
    u16 gs;
    void * system;  // the system's context record; valid while the thread is stopped
};

// --- faults ---

enum HostFaultCode : u32 {
    HOST_FAULT_BREAKPOINT = 0x80000003,
    HOST_FAULT_ACCESS_VIOLATION = 0xC0000005,
    HOST_FAULT_PAGE = 0xC0000006,  // a memory-mapped file could not be read
    HOST_FAULT_INSTRUCTION = 0xC000001D,
    HOST_FAULT_ARITHMETIC = 0xC0000094,
    HOST_FAULT_STACK_OVERFLOW = 0xC00000FD,
    HOST_FAULT_ABORT = 0xC0000374,  // abort by the C library, usually because of a damaged heap
};
struct HostFault {
    u32 code;
    u32 signal;  // signal number
    u64 address;
    bool isWrite;
};

// Runs on the failing thread. Only returns for breakpoints; the thread then continues after them.
using HostFaultProc = void (*)(const HostFault & fault, const HostCpuState & state);
void HostFaultSetHandler(HostFaultProc proc);

// Calls the procedure after this time, on any thread. There is one deadline; ms 0 cancels it.
void HostDeadlineSet(u32 ms, void (*proc)());
// The same, but interrupts the calling thread, even while it waits for a lock. There is one alarm; ms 0 cancels it.
void HostAlarmSet(u32 ms, void (*proc)());

// --- inspection ---

struct HostCpuStorage {
    alignas(16) u8 bytes[1024];
};
void HostCpuStateGet(HostCpuState * state, HostCpuStorage * storage);  // registers of the calling thread
bool HostMemoryRead(const void * source, void * dest, usize bytes);
void * HostPagesAlloc(usize bytes);  // zeroed; null: out of memory
void HostPagesFree(void * pages, usize bytes);
u64 HostExecutableAddress();                         // load address of the executable
u32 HostNetworkAddresses(u32 * dest, u32 capacity);  // IPv4 addresses in network byte order, without loopback

struct HostStackFrame {
    u64 codeAddress;
    u64 frameAddress;  // address at which the caller's frame pointer is stored
    u64 returnAddress;
};
u32 HostStackWalk(const HostCpuState & state, HostStackFrame * frames, u32 capacity);

u32 HostThreadListAll(u32 * ids, u32 capacity);  // all threads of this process, including the caller
// false: the thread does not respond. Not for the calling thread.
bool HostThreadSuspend(u32 id, HostCpuState * state);
void HostThreadResumeAll();

// --- crash reports ---

enum class HostCrashFile : i32 {
    NONE = -1
};
enum CrashFileMode : bool {
    CRASH_FILE_REPLACE,
    CRASH_FILE_APPEND
};
// The folder must exist.
HostCrashFile HostCrashFileOpen(const char16_t * folder, const char * name, CrashFileMode mode);
bool HostCrashFileWrite(HostCrashFile file, const void * data, usize bytes);
bool HostCrashFileWriteAt(HostCrashFile file, u64 offset, const void * data, usize bytes);
void HostCrashFileClose(HostCrashFile file);

// Restarts this program. arguments: ends with null; input: passed as its standard input.
bool HostCrashRelaunch(const char * const * arguments, const void * input, usize bytes);
