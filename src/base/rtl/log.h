// log.h - short diagnostic messages.
//
// Any module can log; a line is cut off at LOG_CHARS. Lines go to the registered handlers, on the thread that logs.
// One of the handlers keeps a history: while at least one reader is open, the newest 256 KiB of text stay in memory,
// and each reader reads them at its own pace. Start-up opens a reader immediately, so that a crash report can include
// the log since then.
//
//     LogMsg(LOG_ERROR, "Socket %u closed by its peer", socket);
//
// Use LogMsgAt for a message that may repeat every frame: it drops a line that the same source line has logged with
// the same text within the last ten seconds.
//
// Nothing here allocates, so messages can also be logged when memory has run out.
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

constexpr u32 LOG_CHARS = 1024;  // including the terminator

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
// Pass __FILE__ and __LINE__: the file name is compared by its address.
template <class... Args>
void LogMsgAt(u32 severity, const char * file, u32 line, StrFormatA<Args...> format, Args... args) {
    LogMsgAtRaw(severity, file, line, format.text, args...);
}
template <class... Args>
void LogMsgAtW(u32 severity, const char * file, u32 line, StrFormat<Args...> format, Args... args) {
    LogMsgAtRawW(severity, file, line, format.text, args...);
}

// The hook for VerifySetHook: logs a failed VERIFY.
void LogVerify(const char * expression, const char * file, u32 line);

// At most four handlers. They are called on any thread, without a lock. A handler that was just removed may still
// receive a line that is being logged.
using LogHandler = void (*)(u32 severity, const char16_t * text);
bool LogAddHandler(LogHandler handler);  // false: all four slots are in use
void LogRemoveHandler(LogHandler handler);

struct LogReader;

// Begin with the oldest line in memory; default: the next line that is logged.
constexpr u32 LOG_QUEUE_FROM_OLDEST = 1;
LogReader * LogQueueOpen(u32 flags);
// Returns null and sets LOG_NUM_LOGTYPES if there is no new line. The text is valid until the next call with this
// reader.
const char16_t * LogQueueRead(LogReader * reader, u32 * severity);
void LogQueueClose(LogReader * reader);
