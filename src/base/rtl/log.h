// log.h - short lines for whoever looks for a fault.
//
// Any module logs; a line is cut at LOG_CHARS. Lines go to the registered handlers, on the thread that
// logs. One of them keeps lines for readers: while at least one reader is open, the newest 256 KiB of text
// stay in memory, and each reader walks them at its own pace. Start-up opens a reader at once, so that a
// crash report can hold everything since then.
//
//     LogMsg(LOG_ERROR, "Socket %u closed by its peer", socket);
//
// A line that can repeat every frame is logged with LogMsgAt, which drops what the same place said in the
// same words within the last ten seconds.
//
// Nothing here allocates, so a line can also be logged while memory is out.
#pragma once
#include "base/rtl/strformat.h"
#include <cstdarg>

enum LogSeverity : u32 {
    LOG_INFO = 0,
    LOG_NOTICE = 1,
    LOG_ERROR = 2,
    LOG_FATAL = 3,
    LOG_NUM_LOGTYPES = 4,
};

constexpr u32 LOG_CHARS = 1024;  // with the terminator

void LogMsgRaw(u32 severity, const char * format, ...);
void LogMsgRawW(u32 severity, const char16_t * format, ...);
void LogMsgAtRaw(u32 severity, const char * file, u32 line, const char * format, ...);
void LogMsgAtRawW(u32 severity, const char * file, u32 line, const char16_t * format, ...);
void LogMsgV(u32 severity, const char16_t * format, va_list args);

template <class... Args>
void LogMsg(u32 severity, StrFormatA<Args...> format, Args... args) {
    LogMsgRaw(severity, format.text, args...);
}
template <class... Args>
void LogMsgW(u32 severity, StrFormat<Args...> format, Args... args) {
    LogMsgRawW(severity, format.text, args...);
}
// The file is compared by its address: pass __FILE__ and __LINE__.
template <class... Args>
void LogMsgAt(u32 severity, const char * file, u32 line, StrFormatA<Args...> format, Args... args) {
    LogMsgAtRaw(severity, file, line, format.text, args...);
}
template <class... Args>
void LogMsgAtW(u32 severity, const char * file, u32 line, StrFormat<Args...> format, Args... args) {
    LogMsgAtRawW(severity, file, line, format.text, args...);
}

// Writes a failed VERIFY to the log; start-up passes it to VerifySetHook.
void LogVerify(const char * expression, const char * file, u32 line);

// At most four handlers. They are called on any thread, with no lock held; one that was just removed may
// still get a line that is on its way.
using LogHandler = void (*)(u32 severity, const char16_t * text);
bool LogAddHandler(LogHandler handler);  // false when there is no place
void LogRemoveHandler(LogHandler handler);

struct LogReader;

constexpr u32 LOG_QUEUE_FROM_OLDEST = 1;  // begin with the oldest line kept, not with the next one logged
LogReader * LogQueueOpen(u32 flags);
// The next line, or null (and LOG_NUM_LOGTYPES) when there is none yet. The text is valid until the
// reader's next call.
const char16_t * LogQueueRead(LogReader * reader, u32 * severity);
void LogQueueClose(LogReader * reader);
