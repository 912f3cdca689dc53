// evtrecord.h - the file that a run is recorded to, and read back from.
//
// {magic, build number}, then entries back to back without padding: a byte with the id and the source
// flag, two bytes of size for events of variable size, the payload. A file from elsewhere is hostile:
// EventRecordParse gives no entry whose inner lengths, keys or buttons are out of range.
#pragma once
#include "base/rtl/array.h"
#include "engine/event/evtqueue.h"

constexpr u32 EVENT_RECORD_LIMIT = 5242880;

class EventRecorder {
public:
    explicit EventRecorder(u32 limit = EVENT_RECORD_LIMIT) : m_limit(limit) {}
    // False: past the limit, all is dropped.
    bool Append(u32 id, bool isSource, const void * data, u32 bytes);
    bool Save(const char16_t * path) const;  // readable by its owner alone
    const TArray<u8> & Entries() const { return m_entries; }

private:
    TArray<u8> m_entries;
    u32 m_limit;
};

enum class EventRecordResult {
    ENTRY,
    INCOMPLETE,  // more bytes may complete it
    INVALID,     // nothing behind it can be read
};

bool EventRecordCheckHeader(const u8 ** cursor, const u8 * end, u32 * build);
// Moves the cursor behind the entry that it gives. The data is not aligned.
EventRecordResult EventRecordParse(const u8 ** cursor, const u8 * end, EventEntry * entry);
