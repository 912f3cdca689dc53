/*
 * Composes the text of a crash report in one fixed buffer and appends it to a log file. New text
 * goes in at usedBytes, which then moves on, and a zero is kept behind it; what does not fit is
 * left out. CrashReportPrepare has to run early, because the machine data it stores is read only
 * when a report is written. Foreign memory is read through HostMemoryRead, whose failure costs
 * rows and not the report. CrashWriteDeadlock applies the single-thread part to each thread it
 * could suspend.
 */
#include "base/os/exe/crashreport.h"
#include "base/os/exe/exethread.h"
#include "base/os/system/appinfo.h"
#include "base/os/system/exetime.h"
#include "base/os/system/netaddr.h"
#include "base/os/system/ostime.h"
#include "base/os/system/path.h"
#include "base/rtl/log.h"
#include "base/rtl/mem.h"
#include "base/rtl/product.h"
#include "host/system/system.h"
#include <algorithm>

static SystemInfoRecord s_system;
static i32 s_utcOffsetSeconds;
static char s_computer[128] = "*unknown*";

void CrashReportPrepare(const SystemInfoRecord & system) {
    // Filled locally first, so that a failed call leaves the default name in place.
    char computer[sizeof(s_computer)];
    s_system = system;
    s_utcOffsetSeconds = HostGetUtcOffsetSeconds(ExeTimeGetUtc());
    if (HostGetComputerName(computer, sizeof(computer))) StrCopyA(s_computer, computer, sizeof(s_computer));
}

// No constructor runs, so the code counts on zero-filled pages for usedBytes to start at 0.
// CrashReportDestroy has to pass the same size.
CrashReport * CrashReportCreate() { return static_cast<CrashReport *>(HostPagesAlloc(sizeof(CrashReport))); }
void CrashReportDestroy(CrashReport * report) { HostPagesFree(report, sizeof(CrashReport)); }

// --- writing ---

// Adds the bytes that were written after the end of the report.
void CrashCommitWritten(CrashReport * report, u32 bytes) {
    // The byte before the new text is not looked at: a line feed that comes first becomes a space
    // even if the report ends in a carriage return. Write both in one call.
    char * const text = report->text + report->usedBytes;
    // Single line feeds become spaces, so that foreign text cannot imitate a section of the report.
    for (u32 i = 0; i < bytes; ++i)
        if (text[i] == '\n' && (!i || text[i - 1] != '\r')) text[i] = ' ';
    text[bytes] = 0;
    report->usedBytes += bytes;
}

void CrashPrintRaw(CrashReport * report, const char * format, ...) {
    va_list args;
    va_start(args, format);
    // The size counts the terminator's byte, so a full report still offers 1 byte, enough for the
    // zero alone. The value returned has to be the bytes stored, not the bytes the format would
    // have needed.
    CrashCommitWritten(report, StrVPrintfA(report->text + report->usedBytes,
                                           CrashReport::CAPACITY + 1 - report->usedBytes, format, args));
    va_end(args);
}

void CrashAppend(CrashReport * report, const char * text, u32 bytes) {
    // Cuts the text to the free space, with the terminator's byte kept apart: 25 bytes with 10
    // left add 10.
    const u32 length = std::min(bytes, CrashReport::CAPACITY - report->usedBytes);
    MemCopy(report->text + report->usedBytes, text, length);
    CrashCommitWritten(report, length);
}

void CrashAppendPrintable(CrashReport * report, const u8 * data, u32 bytes) {
    // A row goes in whole or not at all, and one byte always stays free: 16 bytes need at least
    // 17.
    if (report->usedBytes + bytes >= CrashReport::CAPACITY) return;
    for (u32 i = 0; i < bytes; ++i)
        report->text[report->usedBytes++] =
            data[i] >= 0x20 && data[i] <= 0x7E ? static_cast<char>(data[i]) : '.';
    report->text[report->usedBytes] = 0;
}

static void WriteHeading(CrashReport * report, const char * title) {
    CrashPrint(report, "*--> %s <--*\r\n", title);
}

// --- the machine ---

void CrashWriteSystem(CrashReport * report) {
    TimeDesc now;
    // Time counts in units of 100 ns, so an offset of 3600 s adds 36,000,000,000. A negative
    // offset wraps as u64, and the sum wraps back to the earlier time.
    TimeToDesc(ExeTimeGetUtc() + static_cast<u64>(i64{s_utcOffsetSeconds} * 10'000'000), &now);
    CrashPrint(report,
               "App: %s\r\nBaseAddr: %p\r\nProgramId: %u\r\nBuild: %u\r\nWhen: %d/%d/%d %02d:%02d:%02d\r\n"
               "Flags: %#x\r\n\r\n",
               "Qv.exe", reinterpret_cast<void *>(HostExecutableAddress()), ProductGetProgramId(),
               ProductGetBuild(), now.month, now.day, now.year, now.hour, now.minute, now.second,
               OsGetAppFlags() ? 1u : 0u);

    char addresses[256] = "";
    u32 ipAddresses[12];  // as many as fit into `addresses`
    const u32 count = HostNetworkAddresses(ipAddresses, ArrayLength(ipAddresses));
    for (u32 i = 0; i < count; ++i) {
        char16_t address[16];
        // Measured again for each address, so that the next one overwrites the terminator of the
        // text so far.
        const u32 length = StrLenA(addresses);
        AddrToString({NET_ADDR_IPV4, 0, ipAddresses[i], {}}, address, ArrayLength(address),
                     ADDR_FORMAT_ADDRESS);
        StrPrintfA(addresses + length, sizeof(addresses) - length, "%s%S", i ? " " : "",
                   static_cast<const char16_t *>(address));
    }
    // Printed as family:model:stepping from the low 12 bits, so 0x906EA gives 6:14:10; the
    // extended fields above them are not added. The vendor is limited to the size of its field and
    // needs no terminator.
    const u32 signature = s_system.processorSignature;
    WriteHeading(report, "System");
    CrashPrint(
        report,
        "Name: %s\r\nIpAddr: %s\r\nProcessors: %u [%.*s:%d:%d:%d]\r\nOSVersion: %d.%d (%s bit)\r\n\r\n",
        static_cast<const char *>(s_computer), static_cast<const char *>(addresses), s_system.processors,
        static_cast<i32>(sizeof(s_system.processorVendor)),
        static_cast<const char *>(s_system.processorVendor), (signature >> 8) & 15, (signature >> 4) & 15,
        signature & 15, s_system.osMajor, s_system.osMinor, "64");
}

// --- a thread ---

static constexpr u32 ROW_BYTES = 16;

static bool ReadMemoryRow(u64 address, u32 (&words)[4]) {
    return HostMemoryRead(reinterpret_cast<const void *>(address), words, sizeof(words));
}

// Writes up to six rows, from 32 bytes before the pointer to 64 after it. Rounding down to 4 bytes
// lines the words up: 0x1003 becomes 0x1000, with rows from 0xFE0 to 0x1030. The register may hold
// any number, so each row is tried separately and an unreadable one is skipped.
static void WriteMemoryAround(CrashReport * report, const char * label, u64 pointer) {
    static constexpr i32 FIRST_OFFSET = -32;
    static constexpr i32 END_OFFSET = 64;
    const u64 alignedPointer = pointer & ~u64{3};
    u32 words[4] = {};
    for (i32 offset = FIRST_OFFSET; offset < END_OFFSET; offset += ROW_BYTES) {
        const u64 address = alignedPointer + static_cast<u64>(i64{offset});
        if (ReadMemoryRow(address, words))
            CrashPrint(report, "%s%+ 3d %p  %08x %08x %08x %08x \r\n", label, offset,
                       reinterpret_cast<void *>(address), words[0], words[1], words[2], words[3]);
    }
}

static void WriteRegisters(CrashReport * report, const HostCpuState & state) {
    // Each label is a whole format with its own line break, so the order here is the layout of the
    // report. R9 to R15 are reached by adding to HOST_REG_R8, which requires these indices to be
    // consecutive.
    static constexpr struct {
        const char * label;
        u32 index;
    } ROWS[] = {
        {"rax=%016llx ", HOST_REG_AX},     {"rbx=%016llx ", HOST_REG_BX},
        {"rcx=%016llx ", HOST_REG_CX},     {"rdx=%016llx\r\n", HOST_REG_DX},
        {"rsi=%016llx ", HOST_REG_SI},     {"rdi=%016llx ", HOST_REG_DI},
        {"r8 =%016llx ", HOST_REG_R8},     {"r9 =%016llx\r\n", HOST_REG_R8 + 1},
        {"r10=%016llx ", HOST_REG_R8 + 2}, {"r11=%016llx ", HOST_REG_R8 + 3},
        {"r12=%016llx ", HOST_REG_R8 + 4}, {"r13=%016llx\r\n", HOST_REG_R8 + 5},
        {"r14=%016llx ", HOST_REG_R8 + 6}, {"r15=%016llx\r\n", HOST_REG_R8 + 7},
        {"rip=%016llx ", HOST_REG_IP},     {"rsp=%016llx ", HOST_REG_SP},
        {"rbp=%016llx\r\n", HOST_REG_BP},
    };
    for (const auto & row : ROWS) CrashPrintRaw(report, row.label, state.registers[row.index]);
    CrashPrint(report, "cs=%04x ss=%04x ds=%04x es=%04x fs=%04x gs=%04x efl=%08llx\r\n\r\n", state.cs,
               state.ss, state.ds, state.es, state.fs, state.gs, state.registers[HOST_REG_FLAGS]);
}

static void WriteCode(CrashReport * report, u64 codeAddress) {
    static constexpr u32 BYTES_BEFORE = 32, BYTES_AFTER = 64;
    WriteHeading(report, "Code");
    // Compares with != because the range may wrap: after a jump to address 0 it starts at
    // 0xFFFFFFFFFFFFFFE0, and < would end it at once. The 96 bytes are a multiple of ROW_BYTES, so
    // the end is met exactly.
    for (u64 address = codeAddress - BYTES_BEFORE; address != codeAddress + BYTES_AFTER;
         address += ROW_BYTES) {
        u8 codeBytes[ROW_BYTES] = {};
        if (!HostMemoryRead(reinterpret_cast<const void *>(address), codeBytes, sizeof(codeBytes))) continue;
        CrashPrint(report, "%p  %02x%02x%02x%02x %02x%02x%02x%02x %02x%02x%02x%02x %02x%02x%02x%02x ",
                   reinterpret_cast<void *>(address), codeBytes[0], codeBytes[1], codeBytes[2], codeBytes[3],
                   codeBytes[4], codeBytes[5], codeBytes[6], codeBytes[7], codeBytes[8], codeBytes[9],
                   codeBytes[10], codeBytes[11], codeBytes[12], codeBytes[13], codeBytes[14], codeBytes[15]);
        CrashAppendPrintable(report, codeBytes, sizeof(codeBytes));
        CrashPrint(report, "\r\n");
    }
    CrashPrint(report, "\r\n");
}

static void WriteTrace(CrashReport * report, const HostCpuState & state) {
    HostStackFrame frames[100];
    const u32 count = HostStackWalk(state, frames, ArrayLength(frames));
    WriteHeading(report, "Trace");
    for (u32 i = 0; i < count; ++i) {
        u64 args[4] = {};  // arguments on the stack follow the return address
        // The frame address points at the saved frame pointer, with the return address 8 bytes
        // above: frame 0x1000 has its arguments from 0x1010. The frame is listed even if they
        // cannot be read.
        const u64 argsAddress = frames[i].frameAddress + 2 * sizeof(u64);
        HostMemoryRead(reinterpret_cast<const void *>(argsAddress), args, sizeof(args));
        CrashPrint(report, "Pc:%016llx Fr:%016llx Rt:%016llx Arg:%016llx %016llx %016llx %016llx \r\n",
                   frames[i].codeAddress, frames[i].frameAddress, frames[i].returnAddress, args[0], args[1],
                   args[2], args[3]);
    }
    CrashPrint(report, "\r\n");
}

static void WriteStack(CrashReport * report, u64 stackPointer) {
    static constexpr u32 STACK_BYTES = 1024;
    u32 words[4] = {};
    WriteHeading(report, "Stack");
    // Up to 64 rows. Unlike the code rows, these stop at the first unreadable one, since beyond
    // the end of the stack nothing useful follows.
    for (u64 address = stackPointer; address != stackPointer + STACK_BYTES && ReadMemoryRow(address, words);
         address += ROW_BYTES) {
        CrashPrint(report, "%p  %08x %08x %08x %08x ", reinterpret_cast<void *>(address), words[0], words[1],
                   words[2], words[3]);
        CrashAppendPrintable(report, reinterpret_cast<const u8 *>(words), sizeof(words));
        CrashPrint(report, "\r\n");
    }
    CrashPrint(report, "\r\n");
}

// The name is put directly before "Thread", so it must bring its own space; an empty name with id
// 420 gives "Thread 0x1a4". Without includeMemory only the rows around the six registers are
// missing, while code, trace and stack are still written.
void CrashWriteThread(CrashReport * report, const char16_t * name, u32 id, const HostCpuState & state,
                      bool includeMemory) {
    static constexpr struct {
        const char * label;
        u32 index;
    } POINTERS[] = {{"rax", HOST_REG_AX}, {"rbx", HOST_REG_BX}, {"rcx", HOST_REG_CX},
                    {"rdx", HOST_REG_DX}, {"rsi", HOST_REG_SI}, {"rdi", HOST_REG_DI}};
    CrashPrint(report, "*--> %SThread %#x <--*\r\n", name, id);
    WriteRegisters(report, state);
    if (includeMemory)
        for (const auto & pointer : POINTERS)
            WriteMemoryAround(report, pointer.label, state.registers[pointer.index]);
    CrashPrint(report, "\r\n");
    WriteCode(report, state.registers[HOST_REG_IP]);
    WriteTrace(report, state);
    WriteStack(report, state.registers[HOST_REG_SP]);
}

// --- the log ---

// Skips a line that equals one of the last four.
void CrashWriteLogLines(CrashReport * report, LogReader * reader) {
    // Counts written lines only; a skipped line does not renew its place. In A B A C D E A the
    // second A is skipped, E then takes the slot of the first, and the last A is written again.
    static constexpr u32 MAX_RECENT_LINES = 4;
    char16_t recentLines[MAX_RECENT_LINES][LOG_CHARS] = {};
    u32 oldest = 0;
    u32 severity;
    while (const char16_t * const line = LogQueueRead(reader, &severity)) {
        bool isRepeated = false;
        for (const auto & recentLine : recentLines) isRepeated |= !StrCmp(line, recentLine);
        if (isRepeated) continue;
        CrashPrint(report, "(%u) %S\r\n", severity, line);
        StrCopy(recentLines[oldest], line, ArrayLength(recentLines[oldest]));
        oldest = (oldest + 1) % MAX_RECENT_LINES;
    }
    // The reader is closed here, so the caller must not use it afterwards.
    LogQueueClose(reader);
}

void CrashWriteLog(CrashReport * report) {
    WriteHeading(report, "Error Logs");
    CrashWriteLogLines(report, LogQueueOpen(LOG_QUEUE_FROM_OLDEST));
    CrashPrint(report, "\r\n");
}

// --- a deadlock ---

void CrashWriteDeadlock(CrashReport * report) {
    static constexpr u32 MAX_THREADS = 64;
    // A suspended thread may hold a lock that the stack walk needs.
    static constexpr u32 MAX_SUSPEND_MS = 3000;
    ExeThreadInfo threads[MAX_THREADS];
    u32 count;
    WriteHeading(report, "Crash");
    CrashPrint(report, "%s\r\n", "Check Deadlock");
    // The system data and the thread list are gathered while all threads still run, as these calls
    // might need a lock that a suspended thread holds.
    CrashWriteSystem(report);
    if (!ExeThreadList(threads, MAX_THREADS, &count))
        CrashPrint(report, "The list of threads is in use.\r\n");

    HostCpuState states[MAX_THREADS];
    bool isSuspended[MAX_THREADS];
    // Set before the first suspension, so that the threads are resumed even if this one gets
    // stuck.
    HostDeadlineSet(MAX_SUSPEND_MS, HostThreadResumeAll);
    // All threads are stopped before the first is written, so that their stacks show nearly the
    // same moment. The calling thread is left out, because it would stop itself; one that cannot
    // be suspended is left out too.
    for (u32 i = 0; i < count; ++i)
        isSuspended[i] =
            threads[i].id != HostThreadCurrentId() && HostThreadSuspend(threads[i].id, &states[i]);
    for (u32 i = 0; i < count; ++i)
        if (isSuspended[i]) CrashWriteThread(report, threads[i].name, threads[i].id, states[i]);
    HostDeadlineSet(0, HostThreadResumeAll);  // cancels the deadline
    HostThreadResumeAll();
}

// Appends, so earlier reports stay in the file. Only usedBytes are written, without the
// terminator, and if the file cannot be opened the report is dropped silently.
void CrashReportSave(const CrashReport * report) {
    char16_t folder[MAX_PATH];
    OsGetDataFolder(folder, MAX_PATH);
    const HostCrashFile file = HostCrashFileOpen(folder, PRODUCT_DEVELOPER ".log", CRASH_FILE_APPEND);
    if (file == HostCrashFile::NONE) return;
    HostCrashFileWrite(file, report->text, report->usedBytes);
    HostCrashFileClose(file);
}
