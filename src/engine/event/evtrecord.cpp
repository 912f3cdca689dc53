#include "engine/event/evtrecord.h"
#include "base/os/input/ime.h"
#include "base/rtl/owner.h"
#include "base/rtl/product.h"
#include <array>

static constexpr u32 RECORD_MAGIC = 0x65767472;
static constexpr u8 SOURCE_FLAG = 0x80;
static constexpr u32 VARIABLE_SIZE = ~0u;
static constexpr u32 RECORDED_SIZE_LIMIT = 0x10000;  // variable sizes are recorded with 16 bits
static constexpr iptr HEADER_BYTES = 8;

struct PayloadSize {
    u32 id;
    u32 bytes;
};
static constexpr PayloadSize PAYLOADS[] = {
    // All other events have no data.
    {EVENT_ACTIVATE_APP, sizeof(u32)},
    {EVENT_TIME, sizeof(u32)},
    {EVENT_TICK, sizeof(u32)},
    {EVENT_CHAR, sizeof(EventChar)},
    {EVENT_CREATE, VARIABLE_SIZE},
    {EVENT_MOUSE_CAPTURE, sizeof(u32)},
    {EVENT_OUT_OF_SYNC, sizeof(EventOutOfSync)},
    {10, 4},  // unused ids, which keep their sizes
    {11, 4},
    {12, 28},
    {13, 8},
    {14, 8},
    {EVENT_IME_CANDIDATES_CHANGE, VARIABLE_SIZE},
    {EVENT_IME_CANDIDATES_OPEN, VARIABLE_SIZE},
    {EVENT_IME_CHAR, sizeof(EventChar)},
    {EVENT_IME_STATUS, sizeof(EventWords)},
    {EVENT_IME_READING, VARIABLE_SIZE},
    {EVENT_IME_RESERVED, sizeof(EventWords)},
    {EVENT_IME_COMPOSITION, VARIABLE_SIZE},
    {EVENT_RESERVED_24, 4},
    {EVENT_KEY_DOWN, sizeof(EventKey)},
    {EVENT_KEY_UP, sizeof(EventKey)},
    {EVENT_MOUSE_DRAG, sizeof(EventMouse)},
    {EVENT_MOUSE_DOWN, sizeof(EventMouse)},
    {EVENT_MOUSE_MOVE, sizeof(EventMouse)},
    {EVENT_MOUSE_UP, sizeof(EventMouse)},
    {EVENT_MOUSE_WHEEL, sizeof(EventMouse)},
    {EVENT_WINDOW_MOVED, sizeof(Coord2i)},
    {EVENT_APP, VARIABLE_SIZE},
    {EVENT_WINDOW_SIZE, sizeof(Coord2u)},
    {EVENT_CLOCK_SET, sizeof(u64)},
    {EVENT_TIMER, sizeof(EventTimerData)},
    {EVENT_SIGNAL, sizeof(u32)},
    {EVENT_TICK_RESULT, 2 * sizeof(u32)},
};
static constexpr auto PAYLOAD_SIZES = [] {
    std::array<u32, EVENT_IDS> sizes = {};
    for (const PayloadSize & payload : PAYLOADS) sizes[payload.id] = payload.bytes;
    return sizes;
}();

bool EventRecorder::Append(const EventEntry & entry) {
    if (!VERIFY(entry.id < EVENT_IDS &&
                (PAYLOAD_SIZES[entry.id] == VARIABLE_SIZE ? entry.bytes < RECORDED_SIZE_LIMIT
                                                          : PAYLOAD_SIZES[entry.id] == entry.bytes)))
        return true;  // skips this event, but continues the recording
    const bool isVariable = PAYLOAD_SIZES[entry.id] == VARIABLE_SIZE;
    // An entry is the id, the number of bytes if it varies, and the data.
    const u32 size = 1 + (isVariable ? 2 : 0) + entry.bytes;
    if (u64{m_entries.Count()} + size > m_maxBytes) {
        // Frees the incomplete recording and stops.
        m_entries.SetCapacity(0);
        m_maxBytes = 0;
        return false;
    }
    u8 * dest = m_entries.AddUninit(size);
    *dest++ = static_cast<u8>(entry.id | (entry.isExternal ? SOURCE_FLAG : 0));
    if (isVariable) {
        MemStore(dest, static_cast<u16>(entry.bytes));
        dest += 2;
    }
    MemCopy(dest, entry.data, entry.bytes);
    return true;
}

bool EventRecorder::Save(const char16_t * path) const {
    const u32 header[2] = {RECORD_MAGIC, ProductGetBuild()};
    const HostFileOwner file =
        HostFileOpen(path, HOST_FILE_WRITE | HOST_FILE_CREATE | HOST_FILE_TRUNCATE | HOST_FILE_PRIVATE);
    if (!file) return false;
    return HostFileWrite(file, HOST_FILE_START, header, sizeof(header)) &&
           HostFileWrite(file, sizeof(header), m_entries.Data(), m_entries.Count());
}

bool EventRecordReadHeader(const u8 ** cursor, const u8 * end, u32 * build) {
    *build = 0;
    if (end - *cursor < HEADER_BYTES) return false;
    const u32 magic = MemLoad<u32>(*cursor);
    if (magic == RECORD_MAGIC) *build = MemLoad<u32>(*cursor + 4);
    *cursor += HEADER_BYTES;
    return magic == RECORD_MAGIC && *build == ProductGetBuild();
}

static u32 CountStrings(const u8 * text, u32 bytes) {  // including terminators
    u32 count = 0;
    for (u32 i = 0; i + sizeof(char16_t) <= bytes; i += sizeof(char16_t))
        count += !MemLoad<char16_t>(text + i);
    return count;
}

// Checks sizes and indices in the data, so that handlers can trust them.
static bool IsValidData(u32 id, const u8 * data, u32 bytes) {
    switch (id) {
    case EVENT_CREATE:
        return bytes >= sizeof(EventCreate) &&
               MemLoad<EventCreate>(data).bytes == bytes - sizeof(EventCreate);
    case EVENT_APP:
        return bytes >= sizeof(EventApp) && MemLoad<EventApp>(data).bytes == bytes - sizeof(EventApp);
    case EVENT_IME_CANDIDATES_CHANGE:
    case EVENT_IME_CANDIDATES_OPEN: {
        if (bytes < sizeof(ImeCandidateList)) return false;
        const auto list = MemLoad<ImeCandidateList>(data);
        return list.bytes == bytes - sizeof(list) &&
               list.strings <= CountStrings(data + sizeof(list), list.bytes);
    }
    case EVENT_IME_READING: {
        constexpr u32 CHARACTER_BYTES = 4;
        if (bytes < sizeof(ImeReadingString)) return false;
        const auto reading = MemLoad<ImeReadingString>(data);
        return reading.bytes == bytes - sizeof(reading) &&
               reading.characters <= reading.bytes / CHARACTER_BYTES;
    }
    case EVENT_IME_COMPOSITION: {
        if (bytes < sizeof(EventComposition)) return false;
        const auto event = MemLoad<EventComposition>(data);
        const ImeComposition & inner = event.composition;
        return event.bytes == bytes - sizeof(event) && u64{inner.textBytes} + inner.runBytes == event.bytes &&
               inner.runs <= inner.runBytes / sizeof(ImeRun);
    }
    case EVENT_KEY_DOWN:
    case EVENT_KEY_UP: return MemLoad<EventKey>(data).key < OS_KEYS;
    case EVENT_MOUSE_DRAG:
    case EVENT_MOUSE_DOWN:
    case EVENT_MOUSE_MOVE:
    case EVENT_MOUSE_UP: return MemLoad<EventMouse>(data).button <= OS_BUTTONS;
    default: return true;
    }
}

EventRecordResult EventRecordParse(const u8 ** cursor, const u8 * end, EventEntry * entry) {
    const u8 * position = *cursor;
    if (position == end) return EventRecordResult::INCOMPLETE;
    const u32 id = *position & ~SOURCE_FLAG;
    const bool isExternal = *position++ & SOURCE_FLAG;
    if (id >= EVENT_IDS) return EventRecordResult::INVALID;
    u32 bytes = PAYLOAD_SIZES[id];
    if (bytes == VARIABLE_SIZE) {
        if (end - position < 2) return EventRecordResult::INCOMPLETE;
        bytes = MemLoad<u16>(position);
        position += 2;
    }
    if (static_cast<usize>(end - position) < bytes) return EventRecordResult::INCOMPLETE;
    if (!IsValidData(id, position, bytes)) return EventRecordResult::INVALID;
    *entry = {id, bytes, isExternal, position};
    *cursor = position + bytes;
    return EventRecordResult::ENTRY;
}
