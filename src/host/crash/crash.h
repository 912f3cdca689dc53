// crash.h - what can still be done when the program has failed.
//
// Nothing here allocates or waits for a lock: the heap may be damaged, and other threads may stand still
// with any lock in their hands. Memory is read through the system, so that a wrong address is a plain
// "false".
//
// Every thread of the process has a second stack for its faults, so that a stack that has run full can be
// reported too. That holds for the threads of libraries as well: they all start here (pthread_create).
#pragma once
#include "host/types.h"

enum HostRegister : u32 {
    HOST_REG_AX,
    HOST_REG_BX,
    HOST_REG_CX,
    HOST_REG_DX,
    HOST_REG_SI,
    HOST_REG_DI,
    HOST_REG_R8,  // and the seven behind it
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
    void * system;  // the system's own record; valid as long as the thread stands still
};

// --- faults ---

enum HostFaultCode : u32 {
    HOST_FAULT_BREAKPOINT = 0x80000003,
    HOST_FAULT_ACCESS_VIOLATION = 0xC0000005,
    HOST_FAULT_PAGE = 0xC0000006,  // the disk could not give what the address stands for
    HOST_FAULT_INSTRUCTION = 0xC000001D,
    HOST_FAULT_ARITHMETIC = 0xC0000094,
    HOST_FAULT_STACK_OVERFLOW = 0xC00000FD,
    HOST_FAULT_ABORT = 0xC0000374,  // the C library gave up: mostly a damaged heap
};
struct HostFault {
    u32 code;
    u32 signal;  // the system's number for it, which debuggers know
    u64 address;
    bool isWrite;
};

// Runs on the failing thread. Returns for breakpoints alone: the thread goes on behind it.
using HostFaultProc = void (*)(const HostFault & fault, const HostCpuState & state);
void HostFaultSetHandler(HostFaultProc proc);

// Calls the procedure, on whatever thread, when that time is over. There is one deadline; 0 takes it back.
void HostDeadlineSet(u32 ms, void (*proc)());
// The same, but it interrupts the calling thread, also while that waits for a lock. There is one alarm.
void HostAlarmSet(u32 ms, void (*proc)());

// --- looking around ---

struct HostCpuStorage {
    alignas(16) u8 bytes[1024];
};
void HostCpuStateGet(HostCpuState * state, HostCpuStorage * storage);  // the caller's own
bool HostMemoryRead(const void * source, void * dest, usize bytes);
void * HostPagesAlloc(usize bytes);  // zeros; null when there are none
void HostPagesFree(void * pages, usize bytes);
u64 HostExecutableAddress();                         // where the program file lies in memory
u32 HostNetworkAddresses(u32 * dest, u32 capacity);  // IPv4, in network order, without the loopback

struct HostStackFrame {
    u64 codeAddress;
    u64 frameAddress;  // where the caller's frame pointer is stored
    u64 returnAddress;
};
u32 HostStackWalk(const HostCpuState & state, HostStackFrame * frames, u32 capacity);

u32 HostThreadListAll(u32 * ids, u32 capacity);        // of this process, the caller's included
bool HostThreadSuspend(u32 id, HostCpuState * state);  // false: it does not answer. Never the caller's own
void HostThreadResumeAll();

// --- handing over ---

enum class HostCrashFile : i32 {
    NONE = -1
};
// The folder exists.
HostCrashFile HostCrashFileOpen(const char16_t * folder, const char * name, bool append);
bool HostCrashFileWrite(HostCrashFile file, const void * data, usize bytes);
bool HostCrashFileWriteAt(HostCrashFile file, u64 offset, const void * data, usize bytes);
void HostCrashFileClose(HostCrashFile file);

// Starts this program again with the arguments, which end in null, and the bytes as its standard input.
bool HostCrashRelaunch(const char * const * arguments, const void * input, usize bytes);
