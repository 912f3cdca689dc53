#include "base/rtl/log.h"
#include "base/os/system/lock.h"
#include "base/rtl/mem.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include <algorithm>
#include <iterator>

static CritSect s_lock;  // guards everything here; handlers are read without it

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

static bool AnybodyListens() {
    return std::any_of(std::begin(s_handlers), std::end(s_handlers),
                       [](const auto & slot) { return slot.load(); });
}

static void HandOut(u32 severity, const char16_t * text) {
    for (auto & slot : s_handlers)
        if (const LogHandler handler = slot.load()) handler(severity, text);
}

// --- repeats ---

// What was let through lately, newest last. When a burst of different lines fills the ring, the oldest
// are forgotten early: a repeat too many does no harm.
struct Recent {
    const char * file;
    u32 line;
    u32 time;
    u32 textHash;
};
static constexpr u32 REPEAT_MS = 10000;
static constexpr u32 MAX_RECENT = 1024;  // a power of two
static Recent s_recent[MAX_RECENT];
static u32 s_recentFirst;
static u32 s_recentEnd;

static bool IsRepeat(const char * file, u32 line, const char16_t * text) {
    const Recent now{file, line, TimeGetOsMs(), StrHash(text)};
    CritSectGuard guard(&s_lock);
    while (s_recentFirst != s_recentEnd) {
        const i32 age = static_cast<i32>(now.time - s_recent[s_recentFirst % MAX_RECENT].time);
        if (age < static_cast<i32>(REPEAT_MS)) break;
        ++s_recentFirst;
    }
    for (u32 i = s_recentFirst; i != s_recentEnd; ++i) {
        const Recent & recent = s_recent[i % MAX_RECENT];
        if (recent.file == file && recent.line == line && recent.textHash == now.textHash) return true;
    }
    if (s_recentEnd - s_recentFirst == MAX_RECENT) ++s_recentFirst;
    s_recent[s_recentEnd++ % MAX_RECENT] = now;
    return false;
}

// --- logging ---

static void CheckArgs(u32 severity, const void * format) {
    ASSERT(format);
    ASSERT(severity < LOG_NUM_LOGTYPES);
}

namespace {
struct Place {
    const char * file = nullptr;  // null: repeats are let through
    u32 line = 0;
};
}  // namespace

static void LogLine(Place place, u32 severity, const char16_t * text) {
    if (place.file && IsRepeat(place.file, place.line, text)) return;
    HandOut(severity, text);
}

static void LogFormat(Place place, u32 severity, const char16_t * format, va_list args) {
    CheckArgs(severity, format);
    if (!AnybodyListens()) return;
    char16_t text[LOG_CHARS];
    StrVPrintf(text, LOG_CHARS, format, args);
    LogLine(place, severity, text);
}

static void LogFormatA(Place place, u32 severity, const char * format, va_list args) {
    CheckArgs(severity, format);
    if (!AnybodyListens()) return;
    char16_t text[LOG_CHARS];
    StrVPrintfWiden(text, LOG_CHARS, format, args);
    LogLine(place, severity, text);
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

// --- the kept lines ---

// A ring of records: severity, length, text. Places count on for ever and are taken modulo its size.
struct Line {
    char16_t severity;
    char16_t length;
};
static constexpr u32 KEPT_CHARS = 256 * 1024 / sizeof(char16_t);  // a power of two
static constexpr u32 LINE_CHARS = sizeof(Line) / sizeof(char16_t);
static char16_t s_kept[KEPT_CHARS];
static u64 s_oldest;
static u64 s_newestEnd;

static void RingWrite(u64 place, const void * source, u32 chars) {
    const u32 at = static_cast<u32>(place % KEPT_CHARS);
    const u32 first = std::min(chars, KEPT_CHARS - at);
    MemCopy(s_kept + at, source, first * sizeof(char16_t));
    if (first == chars) [[likely]]
        return;
    MemCopy(s_kept, static_cast<const char16_t *>(source) + first, (chars - first) * sizeof(char16_t));
}

static void RingRead(u64 place, void * dest, u32 chars) {
    const u32 at = static_cast<u32>(place % KEPT_CHARS);
    const u32 first = std::min(chars, KEPT_CHARS - at);
    MemCopy(dest, s_kept + at, first * sizeof(char16_t));
    MemCopy(static_cast<char16_t *>(dest) + first, s_kept, (chars - first) * sizeof(char16_t));
}

static void KeepLine(u32 severity, const char16_t * text) {
    const Line line{static_cast<char16_t>(severity), static_cast<char16_t>(StrLen(text))};
    CritSectGuard guard(&s_lock);
    const u64 end = s_newestEnd + LINE_CHARS + line.length;
    while (end - s_oldest > KEPT_CHARS) {
        Line oldest;
        RingRead(s_oldest, &oldest, LINE_CHARS);
        s_oldest += LINE_CHARS + oldest.length;
    }
    RingWrite(s_newestEnd, &line, LINE_CHARS);
    RingWrite(s_newestEnd + LINE_CHARS, text, line.length);
    s_newestEnd = end;
}

// --- readers ---

// They lie here ready, since the crash report opens one when the heap may be broken.
struct LogReader {
    bool open;
    u64 next;
    char16_t text[LOG_CHARS];
};
static constexpr u32 MAX_READERS = 4;
static LogReader s_readers[MAX_READERS];

static u32 OpenReaders() {
    return static_cast<u32>(
        std::count_if(std::begin(s_readers), std::end(s_readers), [](auto & r) { return r.open; }));
}

LogReader * LogQueueOpen(u32 flags) {
    CritSectGuard guard(&s_lock);
    if (!OpenReaders()) LogAddHandler(KeepLine);
    LogReader * reader =
        std::find_if(std::begin(s_readers), std::end(s_readers), [](auto & r) { return !r.open; });
    ASSERT(reader != std::end(s_readers));
    reader->open = true;
    reader->next = flags & LOG_QUEUE_FROM_OLDEST ? s_oldest : s_newestEnd;
    return reader;
}

const char16_t * LogQueueRead(LogReader * reader, u32 * severity) {
    CritSectGuard guard(&s_lock);
    reader->next = std::max(reader->next, s_oldest);
    if (reader->next == s_newestEnd) {
        *severity = LOG_NUM_LOGTYPES;
        return nullptr;
    }
    Line line;
    RingRead(reader->next, &line, LINE_CHARS);
    RingRead(reader->next + LINE_CHARS, reader->text, line.length);
    reader->text[line.length] = 0;
    reader->next += LINE_CHARS + line.length;
    *severity = line.severity;
    return reader->text;
}

void LogQueueClose(LogReader * reader) {
    ASSERT(reader);
    CritSectGuard guard(&s_lock);
    reader->open = false;
    if (OpenReaders()) return;
    LogRemoveHandler(KeepLine);
    s_oldest = s_newestEnd;
}
