#include "base/rtl/memreport.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include <atomic>

static std::atomic<bool> s_skipLeakReport;

void MemHeapWalk(MemBlockProc, void *) {}

MemReport::~MemReport() {
    if (file) HostFileClose(file);
}

void MemReportBlock(void * context, u32 line, const char * file, usize bytes, const void * address) {
    auto * report = static_cast<MemReport *>(context);
    if (!report->isOpened) {
        report->isOpened = true;
        report->file = HostFileOpen(report->fileName, HOST_FILE_WRITE | HOST_FILE_SHARE_READ |
                                                          HOST_FILE_CREATE | HOST_FILE_TRUNCATE);
        if (!report->file)
            LogMsg(LOG_ERROR, "Unable to create file '%S' (%u)", report->fileName, HostError());
    }
    char text[512];
    const u32 length = StrPrintfA(text, sizeof(text), "offset %p size %u %s:%d\r\n", address,
                                  static_cast<u32>(bytes), file, line);
    if (report->file && HostFileWrite(report->file, report->fileBytes, text, length))
        report->fileBytes += length;
    if (report->showLine && !report->showLine(text)) report->showLine = nullptr;  // it needs no more lines
}

void MemReportLeaks(MemShowProc showLine) {
    if (s_skipLeakReport) return;
    MemReport report(u"MemLeak.log", showLine);
    MemHeapWalk(MemReportBlock, &report);
}

void MemSkipLeakReport() { s_skipLeakReport = true; }
