// evtrecord.h - records the events of a run to a file, and reads them back.
//
// The file contains a magic number and the build number, then the entries without padding: a byte with the event id
// and the source flag, two bytes with the size if it is variable, and the data. Files are untrusted: EventRecordParse
// rejects entries with invalid lengths, keys or buttons.
#pragma once
#include "base/rtl/array.h"
#include "engine/event/evtqueue.h"

constexpr u32 EVENT_RECORD_LIMIT = 5242880;  // bytes

class EventRecorder {
public:
    explicit EventRecorder(u32 maxBytes = EVENT_RECORD_LIMIT) : m_maxBytes(maxBytes) {}
    // False: the limit is exceeded, and the whole recording was discarded.
    bool Append(const EventEntry & entry);
    bool Save(const char16_t * path) const;  // only its owner can read the file
    const TArray<u8> & Entries() const { return m_entries; }

private:
    TArray<u8> m_entries;
    u32 m_maxBytes;
};

enum class EventRecordResult {
    ENTRY,
    INCOMPLETE,  // more data may complete the entry
    INVALID,     // the rest of the data cannot be read
};

bool EventRecordReadHeader(const u8 ** cursor, const u8 * end, u32 * build);
// Moves the cursor to the end of the entry. Its data is not aligned.
EventRecordResult EventRecordParse(const u8 ** cursor, const u8 * end, EventEntry * entry);
