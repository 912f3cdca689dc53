#include "host/crash/crash.h"
#include "host/system/file.h"
#include "host/system/process.h"
#include "host/system/thread.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <dlfcn.h>
#include <fcntl.h>
#include <linux/futex.h>
#include <net/if.h>
#include <netinet/in.h>
#include <optional>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/uio.h>
#include <sys/wait.h>
#include <ucontext.h>
#include <unistd.h>
#define UNW_LOCAL_ONLY
#include <libunwind.h>

// --- registers ---

static void FillCpuState(HostCpuState * state, ucontext_t * system) {
    static constexpr int REGISTER_INDEXES[HOST_REGISTERS] = {
        REG_RAX, REG_RBX, REG_RCX, REG_RDX, REG_RSI, REG_RDI, REG_R8,  REG_R9,  REG_R10,
        REG_R11, REG_R12, REG_R13, REG_R14, REG_R15, REG_RBP, REG_RSP, REG_RIP, REG_EFL};
    const greg_t * const registers = system->uc_mcontext.gregs;
    for (u32 i = 0; i < HOST_REGISTERS; ++i)
        state->registers[i] = static_cast<u64>(registers[REGISTER_INDEXES[i]]);
    // Equal on all threads. The system's record lacks some of them.
    asm("mov %%cs, %0" : "=r"(state->cs));
    asm("mov %%ss, %0" : "=r"(state->ss));
    asm("mov %%ds, %0" : "=r"(state->ds));
    asm("mov %%es, %0" : "=r"(state->es));
    asm("mov %%fs, %0" : "=r"(state->fs));
    asm("mov %%gs, %0" : "=r"(state->gs));
    state->system = system;
}

__attribute__((noinline)) void HostCpuStateGet(HostCpuState * state, HostCpuStorage * storage) {
    static_assert(sizeof(ucontext_t) <= sizeof(storage->bytes));
    ucontext_t * const system = reinterpret_cast<ucontext_t *>(storage->bytes);
    std::memset(system, 0, sizeof(*system));  // getcontext only stores callee-saved registers
    getcontext(system);
    // The state after this function has returned, without its frame.
    const uptr frame = reinterpret_cast<uptr>(__builtin_frame_address(0));
    greg_t * const registers = system->uc_mcontext.gregs;
    registers[REG_RIP] = reinterpret_cast<greg_t>(__builtin_return_address(0));
    registers[REG_RSP] = static_cast<greg_t>(frame) + greg_t{2 * sizeof(uptr)};
    registers[REG_RBP] = static_cast<greg_t>(*reinterpret_cast<const uptr *>(frame));
    registers[REG_EFL] = static_cast<greg_t>(__builtin_ia32_readeflags_u64());
    FillCpuState(state, system);
}

// --- faults ---

static constexpr struct {
    int signal;
    u32 code;
} FAULT_SIGNALS[] = {
    {SIGSEGV, HOST_FAULT_ACCESS_VIOLATION}, {SIGBUS, HOST_FAULT_PAGE},   {SIGILL, HOST_FAULT_INSTRUCTION},
    {SIGFPE, HOST_FAULT_ARITHMETIC},        {SIGABRT, HOST_FAULT_ABORT}, {SIGTRAP, HOST_FAULT_BREAKPOINT},
};
static HostFaultProc s_faultProc;

// Whether the fault address is near the stack pointer, as after a push, a call or a large stack frame.
static bool IsStackOverflow(const HostCpuState & state, u64 address) {
    static constexpr u64 MAX_DISTANCE = 64 * 1024;
    return address - (state.registers[HOST_REG_SP] - MAX_DISTANCE) < 2 * MAX_DISTANCE;
}

static void OnFault(int signal, siginfo_t * info, void * system) {
    static constexpr greg_t PAGE_FAULT_WRITE = 2;
    ucontext_t * const context = static_cast<ucontext_t *>(system);
    HostCpuState state;
    HostFault fault = {};
    FillCpuState(&state, context);
    for (const auto & entry : FAULT_SIGNALS)
        if (entry.signal == signal) fault.code = entry.code;
    fault.signal = static_cast<u32>(signal);
    fault.address = reinterpret_cast<uptr>(info->si_addr);
    fault.isWrite = context->uc_mcontext.gregs[REG_ERR] & PAGE_FAULT_WRITE;
    if (signal == SIGSEGV && info->si_code > 0 && IsStackOverflow(state, fault.address))
        fault.code = HOST_FAULT_STACK_OVERFLOW;
    s_faultProc(fault, state);
}

static void SetSignalHandler(int signal, void (*handler)(int, siginfo_t *, void *)) {
    struct sigaction action = {};
    action.sa_sigaction = handler;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_RESTART | SA_NODEFER;
    sigaction(signal, &action, nullptr);
}

// --- threads ---

static int GetFreezeSignal() { return SIGRTMAX - 3; }
static int GetAlarmSignal() { return SIGRTMAX - 4; }

class FaultStack {  // alternative signal stack of the thread that creates it
public:
    FaultStack() : m_memory(HostPagesAlloc(BYTES)) {
        stack_t stack = {};
        stack.ss_sp = m_memory;
        stack.ss_size = BYTES;
        if (m_memory) sigaltstack(&stack, &m_previous);
    }
    ~FaultStack() {
        if (!m_memory) return;
        sigaltstack(&m_previous, nullptr);
        munmap(m_memory, BYTES);
    }

private:
    static constexpr usize BYTES = 128 * 1024;
    void * m_memory;
    stack_t m_previous = {};
};

namespace {
struct ThreadStart {
    void * (*proc)(void *);
    void * param;
};
}  // namespace

// Unblocks the signals of crash handling: graphics drivers block all signals on their threads, and a fault there
// would end the process without a report.
static void * ThreadBegin(void * param) {
    const ThreadStart start = *static_cast<ThreadStart *>(param);
    std::free(param);
    sigset_t unblocked;
    sigemptyset(&unblocked);
    sigaddset(&unblocked, GetFreezeSignal());
    sigaddset(&unblocked, GetAlarmSignal());
    for (const auto & entry : FAULT_SIGNALS) sigaddset(&unblocked, entry.signal);
    pthread_sigmask(SIG_UNBLOCK, &unblocked, nullptr);
    const FaultStack stack;
    return start.proc(start.param);
}

// Set if a sanitizer is linked.
extern "C" __attribute__((weak)) decltype(pthread_create) __interceptor_pthread_create;

static auto GetSystemThreadCreate() {
    static const auto s_next =
        reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    return __interceptor_pthread_create ? __interceptor_pthread_create : s_next;
}

// Replaces the system's function for the program and all its libraries.
extern "C" int pthread_create(pthread_t * thread, const pthread_attr_t * attributes, void * (*proc)(void *),
                              void * param) noexcept {
    auto * const start = static_cast<ThreadStart *>(std::malloc(sizeof(ThreadStart)));
    if (!start) return EAGAIN;
    *start = {proc, param};
    const int error = GetSystemThreadCreate()(thread, attributes, ThreadBegin, start);
    if (error) std::free(start);
    return error;
}

// --- stack walk ---

// Loaded dynamically, because a linked libunwind would replace the exception handling of the runtime. Without the
// library there are no stack traces.
static decltype(&unw_init_local2) s_walkStart;
static decltype(&unw_step) s_walkStep;
static decltype(&unw_get_reg) s_walkGet;

static void LoadStackWalk() {
    void * const library = dlopen("libunwind.so.8", RTLD_NOW | RTLD_LOCAL);
    if (!library) return;
    s_walkStep = reinterpret_cast<decltype(s_walkStep)>(dlsym(library, "_ULx86_64_step"));
    s_walkGet = reinterpret_cast<decltype(s_walkGet)>(dlsym(library, "_ULx86_64_get_reg"));
    s_walkStart = reinterpret_cast<decltype(s_walkStart)>(dlsym(library, "_ULx86_64_init_local2"));
}

u32 HostStackWalk(const HostCpuState & state, HostStackFrame * frames, u32 capacity) {
    unw_cursor_t cursor;
    unw_word_t codeAddress = state.registers[HOST_REG_IP];
    u32 count = 0;
    if (!s_walkStart || !s_walkStep || !s_walkGet) return 0;
    if (s_walkStart(&cursor, static_cast<unw_context_t *>(state.system), UNW_INIT_SIGNAL_FRAME) < 0) return 0;
    while (count < capacity) {
        unw_word_t returnAddress = 0;
        unw_word_t stackPointer = 0;
        if (s_walkStep(&cursor) <= 0) break;
        s_walkGet(&cursor, UNW_REG_IP, &returnAddress);
        s_walkGet(&cursor, UNW_REG_SP, &stackPointer);
        frames[count++] = {codeAddress, stackPointer - 2 * sizeof(uptr), returnAddress};
        codeAddress = returnAddress;
    }
    return count;
}

void HostFaultSetHandler(HostFaultProc proc) {
    static FaultStack s_mainStack;
    s_faultProc = proc;
    LoadStackWalk();
    for (const auto & entry : FAULT_SIGNALS) SetSignalHandler(entry.signal, OnFault);
    // The failed call returns an error instead, which its caller handles.
    for (const int ignoredSignal : {SIGPIPE, SIGXFSZ}) signal(ignoredSignal, SIG_IGN);
}

// --- memory ---

bool HostMemoryRead(const void * source, void * dest, usize bytes) {
    const iovec sourceRange = {const_cast<void *>(source), bytes};
    const iovec destRange = {dest, bytes};
    return process_vm_readv(getpid(), &destRange, 1, &sourceRange, 1, 0) == static_cast<ssize_t>(bytes);
}

void * HostPagesAlloc(usize bytes) {
    void * const pages = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return pages == MAP_FAILED ? nullptr : pages;
}

void HostPagesFree(void * pages, usize bytes) { munmap(pages, bytes); }

u64 HostExecutableAddress() {
    extern const char __ehdr_start;  // the linker's name for it
    return reinterpret_cast<uptr>(&__ehdr_start);
}

static constexpr u32 LOOPBACK_NETWORK = 127;  // loopback addresses: 127.x.x.x

u32 HostNetworkAddresses(u32 * dest, u32 capacity) {
    ifreq entries[64];
    ifconf list = {};
    u32 count = 0;
    const int probeSocket = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    list.ifc_len = sizeof(entries);
    list.ifc_req = entries;
    if (probeSocket < 0 || ioctl(probeSocket, SIOCGIFCONF, &list) != 0) list.ifc_len = 0;
    for (usize i = 0; i < static_cast<usize>(list.ifc_len) / sizeof(ifreq) && count < capacity; ++i) {
        const u32 address = reinterpret_cast<const sockaddr_in *>(&entries[i].ifr_addr)->sin_addr.s_addr;
        if ((address & 0xFF) != LOOPBACK_NETWORK) dest[count++] = address;
    }
    if (probeSocket >= 0) close(probeSocket);
    return count;
}

// --- other threads ---

// Threads respond as soon as they are scheduled, which may be late on a busy machine. Each one that does not respond
// halves the timeout of the next.
static constexpr u32 FREEZE_TIMEOUT_MS = 1000;
static constexpr u32 MIN_TIMEOUT_MS = 5;

struct FrozenThread {
    std::atomic<u32> id;
    std::atomic<ucontext_t *> context;
};
static FrozenThread s_frozen[512];
static std::atomic<u32> s_frozenCount;
static std::atomic<u32> s_unresponsiveCount;
static std::atomic<u32> s_resumeCount;

static void OnFreeze(int, siginfo_t *, void * context) {
    const int savedErrno = errno;
    const u32 resumeCount = s_resumeCount;
    const u32 id = static_cast<u32>(syscall(SYS_gettid));
    for (u32 i = 0; i < s_frozenCount; ++i) {
        if (s_frozen[i].id != id) continue;
        s_frozen[i].context = static_cast<ucontext_t *>(context);
        while (s_resumeCount == resumeCount)
            syscall(SYS_futex, &s_resumeCount, FUTEX_WAIT_PRIVATE, resumeCount, nullptr, nullptr, 0);
    }
    errno = savedErrno;
}

// Some threads block all signals: those of some graphics drivers, and all threads while they start.
static bool BlocksFreezeSignal(u32 id) {
    static constexpr char MASK_LABEL[] = "\nSigBlk:";
    char text[4096];
    std::snprintf(text, sizeof(text), "/proc/self/task/%u/status", id);
    const int file = open(text, O_RDONLY | O_CLOEXEC);
    const ssize_t bytes = file < 0 ? 0 : read(file, text, sizeof(text) - 1);
    if (file >= 0) close(file);
    text[std::max<ssize_t>(bytes, 0)] = 0;
    const char * const mask = std::strstr(text, MASK_LABEL);
    return mask && std::strtoull(mask + sizeof(MASK_LABEL) - 1, nullptr, 16) >> (GetFreezeSignal() - 1) & 1;
}

bool HostThreadSuspend(u32 id, HostCpuState * state) {
    if (s_frozenCount == sizeof(s_frozen) / sizeof(*s_frozen)) return false;
    FrozenThread & thread = s_frozen[s_frozenCount];
    thread.context = nullptr;
    thread.id = id;
    ++s_frozenCount;
    SetSignalHandler(GetFreezeSignal(), OnFreeze);
    if (syscall(SYS_tgkill, getpid(), id, GetFreezeSignal()) != 0) return false;
    const bool isSignalBlocked = BlocksFreezeSignal(id);
    // Each thread that does not respond halves the time limit for the next ones.
    const u32 timeoutMs =
        isSignalBlocked
            ? MIN_TIMEOUT_MS
            : std::max(MIN_TIMEOUT_MS, FREEZE_TIMEOUT_MS >> std::min(s_unresponsiveCount.load(), 31u));
    for (u32 waitedMs = 0; !thread.context; ++waitedMs) {
        if (waitedMs == timeoutMs) {
            thread.id = 0;  // if it responds later, it continues immediately
            s_unresponsiveCount += !isSignalBlocked;
            return false;
        }
        HostSleep(1);
    }
    FillCpuState(state, thread.context);
    return true;
}

void HostThreadResumeAll() {
    s_frozenCount = 0;
    s_unresponsiveCount = 0;
    ++s_resumeCount;
    syscall(SYS_futex, &s_resumeCount, FUTEX_WAKE_PRIVATE, ~0u >> 1, nullptr, nullptr, 0);
}

u32 HostThreadListAll(u32 * ids, u32 capacity) {
    struct Entry {  // layout of getdents64; followed by the name
        u64 inode;
        i64 offset;
        u16 bytes;
        u8 type;
    };
    static constexpr usize NAME_OFFSET = 19;
    alignas(8) char buffer[4096];
    u32 count = 0;
    const int folder = open("/proc/self/task", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    for (;;) {
        const long bytes = syscall(SYS_getdents64, folder, buffer, sizeof(buffer));
        if (bytes <= 0) break;
        for (long entryOffset = 0; entryOffset < bytes;
             entryOffset += reinterpret_cast<const Entry *>(buffer + entryOffset)->bytes) {
            // 0: "." and "..".
            const u32 id = static_cast<u32>(std::strtoul(buffer + entryOffset + NAME_OFFSET, nullptr, 10));
            if (id && count < capacity) ids[count++] = id;
        }
    }
    if (folder >= 0) close(folder);
    return count;
}

// --- deadlines and reports ---

static void (*s_deadlineProc)();

void HostDeadlineSet(u32 ms, void (*proc)()) {
    s_deadlineProc = proc;
    SetSignalHandler(SIGALRM, [](int, siginfo_t *, void *) { s_deadlineProc(); });
    const itimerval timer = {{},
                             {static_cast<time_t>(ms / 1000), static_cast<suseconds_t>(ms % 1000 * 1000)}};
    setitimer(ITIMER_REAL, &timer, nullptr);
}

static void (*s_alarmProc)();

void HostAlarmSet(u32 ms, void (*proc)()) {
    static std::optional<timer_t> s_timer;
    if (s_timer) timer_delete(*s_timer);
    s_timer.reset();
    if (!ms) return;
    s_alarmProc = proc;
    SetSignalHandler(GetAlarmSignal(), [](int, siginfo_t *, void *) { s_alarmProc(); });
    sigevent event = {};
    event.sigev_notify = SIGEV_THREAD_ID;
    event.sigev_signo = GetAlarmSignal();
    event._sigev_un._tid = gettid();
    timer_t timer;
    if (timer_create(CLOCK_MONOTONIC, &event, &timer) != 0) return;
    s_timer = timer;
    const itimerspec timeout = {{},
                                {static_cast<time_t>(ms / 1000), static_cast<long>(ms % 1000) * 1'000'000}};
    timer_settime(timer, 0, &timeout, nullptr);
}

HostCrashFile HostCrashFileOpen(const char16_t * folder, const char * name, CrashFileMode mode) {
    char path[HOST_PATH_CHARS * 4];
    if (!HostPathToSystem(path, sizeof(path), folder)) return HostCrashFile::NONE;
    const usize length = std::strlen(path);
    if (length + std::strlen(name) + 2 > sizeof(path)) return HostCrashFile::NONE;
    path[length] = '/';
    std::strcpy(path + length + 1, name);
    // Reports contain memory of the program, so only the user may read them.
    return static_cast<HostCrashFile>(
        open(path, O_WRONLY | O_CREAT | O_CLOEXEC | (mode == CRASH_FILE_APPEND ? O_APPEND : O_TRUNC), 0600));
}

bool HostCrashFileWrite(HostCrashFile file, const void * data, usize bytes) {
    for (usize totalWritten = 0; totalWritten < bytes;) {
        const ssize_t bytesWritten =
            write(static_cast<int>(file), static_cast<const u8 *>(data) + totalWritten, bytes - totalWritten);
        if (bytesWritten <= 0 && errno != EINTR) return false;
        if (bytesWritten > 0) totalWritten += static_cast<usize>(bytesWritten);
    }
    return true;
}

bool HostCrashFileWriteAt(HostCrashFile file, u64 offset, const void * data, usize bytes) {
    return lseek(static_cast<int>(file), static_cast<off_t>(offset), SEEK_SET) >= 0 &&
           HostCrashFileWrite(file, data, bytes);
}

void HostCrashFileClose(HostCrashFile file) {
    if (file != HostCrashFile::NONE) close(static_cast<int>(file));
}

HOST_WITHOUT_ASAN bool HostCrashRelaunch(const char * const * arguments, const void * input, usize bytes) {
    const int file = memfd_create("input", 0);
    if (file < 0) return false;
    const bool isWritten =
        HostCrashFileWriteAt(static_cast<HostCrashFile>(file), HOST_FILE_START, input, bytes);
    lseek(file, 0, SEEK_SET);
    const pid_t child = isWritten ? _Fork() : -1;
    if (child == 0) {
        // Double fork: the orphaned grandchild needs no waitpid.
        if (const pid_t grandchild = _Fork()) _exit(grandchild < 0);
        sigset_t noSignals;
        sigemptyset(&noSignals);
        sigprocmask(SIG_SETMASK, &noSignals, nullptr);
        dup2(file, STDIN_FILENO);
        execve("/proc/self/exe", const_cast<char * const *>(arguments), environ);
        _exit(1);
    }
    close(file);
    int status = 0;
    while (child > 0 && waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    return child > 0 && status == 0;
}
