// memreport.h - tells which blocks of the heap are in use, and who asked for them.
//
// Only a heap that keeps records of its blocks can tell. The one of mem.h keeps none, so that it costs nothing:
// a walk over it visits no block, and no report is written. Leaks are found by the sanitizers, under which every
// test runs. Whoever puts a heap with records in its place gives MemHeapWalk its blocks, and the reports come.
//
// There are two: MemErr.log when memory is out, and MemLeak.log for what an orderly end leaves behind. A process
// that ends after a crash leaves everything behind, and reports nothing.
#pragma once
#include "host/types.h"

struct HostFile;

using MemBlockProc = void (*)(void * context, u32 line, const char * file, usize bytes, const void * address);
void MemHeapWalk(MemBlockProc proc, void * context);  // every block in use

// For MemHeapWalk: adds a line to the report that is its context.
void MemReportBlock(void * report, u32 line, const char * file, usize bytes, const void * address);

using MemShowProc = bool (*)(const char * line);  // false: show no more

struct MemReport {
    const char16_t * fileName;
    MemShowProc show;  // may be null

    HostFile * file = nullptr;  // made with the first line
    bool isOpened = false;
    u64 fileBytes = 0;

    MemReport(const char16_t * name, MemShowProc proc) : fileName(name), show(proc) {}
    ~MemReport();
    MemReport(const MemReport &) = delete;
};

void MemReportLeaks(MemShowProc show);  // the last step of an orderly end
void MemSkipLeakReport();
