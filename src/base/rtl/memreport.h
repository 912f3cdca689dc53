// memreport.h - reports which heap blocks are in use, and which source line allocated them.
//
// The reports need a heap that tracks its blocks. The one in mem.h does not, for speed: MemHeapWalk visits no block,
// so no report is written, and leaks are found by the sanitizers in the tests. To use a tracking heap, implement
// MemHeapWalk for it.
//
// MemErr.log is written when memory runs out, MemLeak.log lists the blocks that are still allocated after a regular
// shutdown. After a crash there is no leak report.
#pragma once
#include "host/types.h"

struct HostFile;

using MemBlockProc = void (*)(void * context, u32 line, const char * file, usize bytes, const void * address);
void MemHeapWalk(MemBlockProc proc, void * context);  // calls proc for every block in use

// A MemBlockProc that appends a line to the MemReport given as context.
void MemReportBlock(void * report, u32 line, const char * file, usize bytes, const void * address);

using MemShowProc = bool (*)(const char * line);  // false: do not call again

struct MemReport {
    const char16_t * fileName;
    MemShowProc showLine;  // may be null

    HostFile * file = nullptr;  // created with the first line
    bool isOpened = false;
    u64 fileBytes = 0;

    explicit MemReport(const char16_t * name, MemShowProc proc = nullptr) : fileName(name), showLine(proc) {}
    ~MemReport();
    MemReport(const MemReport &) = delete;
};

void MemReportLeaks(MemShowProc showLine);  // call it last in a regular shutdown
void MemSkipLeakReport();
