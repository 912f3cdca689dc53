#include "base/rtl/log.h"
#include "base/os/system/lock.h"
#include "base/rtl/mem.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include <algorithm>
#include <iterator>

static CritSect s_lock;  // guards all state of this file; the handlers are also read without it

// --- handlers ---

static constexpr u32 MAX_HANDLERS = 4;
static std::atomic<LogHandler> s_handlers[MAX_HANDLERS];

bool LogAddHandler(LogHandler handler) {
    CritSectGuard guard(&s_lock);
    for (auto & slot : s_handlers) {
        if (slot.load()) continue;
        slot.store(handler);
        return true;
    }
    return false;
}

void LogRemoveHandler(LogHandler handler) {
    CritSectGuard guard(&s_lock);
    for (auto & slot : s_handlers)
        if (slot.load() == handler) slot.store(nullptr);
}

static bool HasHandlers() {
    return std::any_of(std::begin(s_handlers), std::end(s_handlers),
                       [](const auto & slot) { return slot.load(); });
}

static void CallHandlers(u32 severity, const char16_t * text) {
    for (auto & slot : s_handlers)
        if (const LogHandler handler = slot.load()) handler(severity, text);
}

// --- repeats ---

// The lines that were logged within the last REPEAT_WINDOW_MS, newest last. If many different lines fill the ring,
// the oldest are dropped early, which only lets an extra repeat through.
struct RecentLine {
    const char * file;
    u32 line;
    u32 timeMs;
    u32 textHash;
};
static constexpr u32 REPEAT_WINDOW_MS = 10000;
static constexpr u32 MAX_RECENT_LINES = 1024;  // a power of two
static RecentLine s_recentLines[MAX_RECENT_LINES];
static u32 s_recentFirst;
static u32 s_recentEnd;

static bool FindOrAddRecentLine(const char * file, u32 line, const char16_t * text) {
    const RecentLine newLine{file, line, TimeGetOsMs(), StrHash(text)};
    CritSectGuard guard(&s_lock);
    while (s_recentFirst != s_recentEnd) {
        const i32 ageMs =
            static_cast<i32>(newLine.timeMs - s_recentLines[s_recentFirst % MAX_RECENT_LINES].timeMs);
        if (ageMs < static_cast<i32>(REPEAT_WINDOW_MS)) break;
        ++s_recentFirst;
    }
    for (u32 i = s_recentFirst; i != s_recentEnd; ++i) {
        const RecentLine & recent = s_recentLines[i % MAX_RECENT_LINES];
        if (recent.file == file && recent.line == line && recent.textHash == newLine.textHash) return true;
    }
    if (s_recentEnd - s_recentFirst == MAX_RECENT_LINES) ++s_recentFirst;
    s_recentLines[s_recentEnd++ % MAX_RECENT_LINES] = newLine;
    return false;
}

// --- logging ---

static void CheckArgs(u32 severity, const void * format) {
    ASSERT(format);
    ASSERT(severity < LOG_NUM_LOGTYPES);
}

namespace {
struct SourceLocation {
    const char * file = nullptr;  // compared by address; null: repeats are logged, too
    u32 line = 0;
};
}  // namespace

static void LogLine(SourceLocation location, u32 severity, const char16_t * text) {
    if (location.file && FindOrAddRecentLine(location.file, location.line, text)) return;
    CallHandlers(severity, text);
}

static void LogFormat(SourceLocation location, u32 severity, const char16_t * format, va_list args) {
    CheckArgs(severity, format);
    if (!HasHandlers()) return;
    char16_t text[LOG_CHARS];
    StrVPrintf(text, LOG_CHARS, format, args);
    LogLine(location, severity, text);
}

static void LogFormatA(SourceLocation location, u32 severity, const char * format, va_list args) {
    CheckArgs(severity, format);
    if (!HasHandlers()) return;
    char16_t text[LOG_CHARS];
    StrVPrintfWiden(text, LOG_CHARS, format, args);
    LogLine(location, severity, text);
}

void LogMsgRaw(u32 severity, const char * format, ...) {
    va_list args;
    va_start(args, format);
    LogFormatA({}, severity, format, args);
    va_end(args);
}

void LogMsgRawW(u32 severity, const char16_t * format, ...) {
    va_list args;
    va_start(args, format);
    LogFormat({}, severity, format, args);
    va_end(args);
}

void LogMsgAtRaw(u32 severity, const char * file, u32 line, const char * format, ...) {
    va_list args;
    va_start(args, format);
    LogFormatA({file, line}, severity, format, args);
    va_end(args);
}

void LogMsgAtRawW(u32 severity, const char * file, u32 line, const char16_t * format, ...) {
    va_list args;
    va_start(args, format);
    LogFormat({file, line}, severity, format, args);
    va_end(args);
}

void LogMsgV(u32 severity, const char16_t * format, va_list args) { LogFormat({}, severity, format, args); }

void LogVerify(const char * expression, const char * file, u32 line) {
    LogMsg(LOG_ERROR, "%s(%u): %s", file, line, expression);
}

// --- history ---

// A ring of records: header, then text. Positions only increase; modulo HISTORY_CHARS they are indices.
struct LineHeader {
    char16_t severity;
    char16_t length;
};
static constexpr u32 HISTORY_CHARS = 256 * 1024 / sizeof(char16_t);  // a power of two
static constexpr u32 HEADER_CHARS = sizeof(LineHeader) / sizeof(char16_t);
static char16_t s_history[HISTORY_CHARS];
static u64 s_historyBegin;
static u64 s_historyEnd;

static void RingWrite(u64 position, const void * source, u32 chars) {
    const u32 index = static_cast<u32>(position % HISTORY_CHARS);
    const u32 charsUntilEnd = std::min(chars, HISTORY_CHARS - index);
    MemCopy(s_history + index, source, charsUntilEnd * sizeof(char16_t));
    if (charsUntilEnd == chars) [[likely]]
        return;
    MemCopy(s_history, static_cast<const char16_t *>(source) + charsUntilEnd,
            (chars - charsUntilEnd) * sizeof(char16_t));
}

static void RingRead(u64 position, void * dest, u32 chars) {
    const u32 index = static_cast<u32>(position % HISTORY_CHARS);
    const u32 charsUntilEnd = std::min(chars, HISTORY_CHARS - index);
    MemCopy(dest, s_history + index, charsUntilEnd * sizeof(char16_t));
    MemCopy(static_cast<char16_t *>(dest) + charsUntilEnd, s_history,
            (chars - charsUntilEnd) * sizeof(char16_t));
}

static void AppendToHistory(u32 severity, const char16_t * text) {
    const LineHeader header{static_cast<char16_t>(severity), static_cast<char16_t>(StrLen(text))};
    CritSectGuard guard(&s_lock);
    const u64 end = s_historyEnd + HEADER_CHARS + header.length;
    while (end - s_historyBegin > HISTORY_CHARS) {
        LineHeader oldest;
        RingRead(s_historyBegin, &oldest, HEADER_CHARS);
        s_historyBegin += HEADER_CHARS + oldest.length;
    }
    RingWrite(s_historyEnd, &header, HEADER_CHARS);
    RingWrite(s_historyEnd + HEADER_CHARS, text, header.length);
    s_historyEnd = end;
}

// --- readers ---

// Static, because a crash report opens a reader when the heap may be corrupt.
struct LogReader {
    bool isOpen;
    u64 next;
    char16_t text[LOG_CHARS];
};
static constexpr u32 MAX_READERS = 4;
static LogReader s_readers[MAX_READERS];

static u32 CountOpenReaders() {
    return static_cast<u32>(std::count_if(std::begin(s_readers), std::end(s_readers),
                                          [](auto & reader) { return reader.isOpen; }));
}

LogReader * LogQueueOpen(u32 flags) {
    CritSectGuard guard(&s_lock);
    if (!CountOpenReaders()) LogAddHandler(AppendToHistory);
    LogReader * reader = std::find_if(std::begin(s_readers), std::end(s_readers),
                                      [](auto & candidate) { return !candidate.isOpen; });
    ASSERT(reader != std::end(s_readers));
    reader->isOpen = true;
    reader->next = flags & LOG_QUEUE_FROM_OLDEST ? s_historyBegin : s_historyEnd;
    return reader;
}

const char16_t * LogQueueRead(LogReader * reader, u32 * severity) {
    CritSectGuard guard(&s_lock);
    reader->next = std::max(reader->next, s_historyBegin);
    if (reader->next == s_historyEnd) {
        *severity = LOG_NUM_LOGTYPES;
        return nullptr;
    }
    LineHeader header;
    RingRead(reader->next, &header, HEADER_CHARS);
    RingRead(reader->next + HEADER_CHARS, reader->text, header.length);
    reader->text[header.length] = 0;
    reader->next += HEADER_CHARS + header.length;
    *severity = header.severity;
    return reader->text;
}

void LogQueueClose(LogReader * reader) {
    ASSERT(reader);
    CritSectGuard guard(&s_lock);
    reader->isOpen = false;
    if (CountOpenReaders()) return;
    LogRemoveHandler(AppendToHistory);
    s_historyBegin = s_historyEnd;
}
