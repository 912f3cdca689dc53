#include "engine/event/evtrecord.h"
#include "base/rtl/product.h"
#include "host/file.h"

static constexpr u32 RECORD_MAGIC = 0x65767472;
static constexpr u8  SOURCE_FLAG = 0x80;
static constexpr u32 VARIABLE = EVENT_SIZE_VARIABLE;

static constexpr u32 SIZES[EVENT_IDS] = {
    4,        4,        4,  sizeof(EventChar),
    VARIABLE, 4,        0,  16,
    0,        0,  // 0
    4,        4,        28, 8,
    8,        VARIABLE, 0,  VARIABLE,
    12,       12,  // 10
    VARIABLE, 0,        12, VARIABLE,
    4,        12,       12, 0,
    24,       24,  // 20
    0,        24,       24, 24,
    8,        VARIABLE, 0,  8,
    0,        16,  // 30
    4,        8,   // 40
};

u32 EventGetSize(u32 id) { return VERIFY(id < EVENT_IDS) ? SIZES[id] : 0; }

bool EventRecorder::Append(u32 id, bool isSource, const void * data, u32 bytes) {
    if (!VERIFY(id < EVENT_IDS && (SIZES[id] == VARIABLE ? bytes < 0x10000 : SIZES[id] == bytes)))
        return true;
    const bool isVariable = SIZES[id] == VARIABLE;
    const u32  size = 1 + (isVariable ? 2 : 0) + bytes;
    if (u64{m_entries.Count()} + size > m_limit) {
        m_entries.SetAlloc(0);
        m_limit = 0;
        return false;
    }
    u8 * at = m_entries.AddUninit(size);
    *at++ = static_cast<u8>(id | (isSource ? SOURCE_FLAG : 0));
    if (isVariable) {
        MemStore(at, static_cast<u16>(bytes));
        at += 2;
    }
    MemCopy(at, data, bytes);
    return true;
}

bool EventRecorder::Save(const char16_t * path) const {
    const u32  header[2] = {RECORD_MAGIC, ProductGetBuild()};
    HostFile * file =
        HostFileOpen(path, HOST_FILE_WRITE | HOST_FILE_CREATE | HOST_FILE_EMPTY | HOST_FILE_PRIVATE);
    if (!file) return false;
    const bool isWritten = HostFileWrite(file, 0, header, sizeof(header)) &&
                           HostFileWrite(file, sizeof(header), m_entries.Data(), m_entries.Count());
    HostFileClose(file);
    return isWritten;
}

bool EventRecordCheckHeader(const u8 ** cursor, const u8 * end, u32 * build) {
    *build = 0;
    if (end - *cursor < 8) return false;
    const u32 magic = MemLoad<u32>(*cursor);
    if (magic == RECORD_MAGIC) *build = MemLoad<u32>(*cursor + 4);
    *cursor += 8;
    return magic == RECORD_MAGIC && *build == ProductGetBuild();
}

// Whether what the payload says of itself holds, so that handlers may trust it.
static bool IsSound(u32 id, const u8 * data, u32 bytes) {
    switch (id) {
    case EVENT_CREATE:
        return bytes >= sizeof(EventCreate) &&
               MemLoad<EventCreate>(data).bytes == bytes - sizeof(EventCreate);
    case EVENT_APP:
        return bytes >= sizeof(EventApp) && MemLoad<EventApp>(data).bytes == bytes - sizeof(EventApp);
    case EVENT_IME_CANDIDATES_CHANGE:
    case EVENT_IME_CANDIDATES_OPEN:
        return bytes >= sizeof(ImeCandidateList) &&
               MemLoad<ImeCandidateList>(data).bytes == bytes - sizeof(ImeCandidateList);
    case EVENT_IME_READING:
        return bytes >= sizeof(ImeReadingString) &&
               MemLoad<ImeReadingString>(data).bytes == bytes - sizeof(ImeReadingString);
    case EVENT_IME_COMPOSITION: {
        if (bytes < sizeof(EventComposition)) return false;
        const auto event = MemLoad<EventComposition>(data);
        return event.bytes == bytes - sizeof(event) &&
               u64{event.composition.textBytes} + event.composition.runBytes == event.bytes;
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
    const u8 * at = *cursor;
    if (at == end) return EventRecordResult::INCOMPLETE;
    const u32  id = *at & ~SOURCE_FLAG;
    const bool isSource = *at++ & SOURCE_FLAG;
    if (id >= EVENT_IDS) return EventRecordResult::INVALID;
    u32 bytes = SIZES[id];
    if (bytes == VARIABLE) {
        if (end - at < 2) return EventRecordResult::INCOMPLETE;
        bytes = MemLoad<u16>(at);
        at += 2;
    }
    if (static_cast<usize>(end - at) < bytes) return EventRecordResult::INCOMPLETE;
    if (!IsSound(id, at, bytes)) return EventRecordResult::INVALID;
    *entry = {id, bytes, isSource, at};
    *cursor = at + bytes;
    return EventRecordResult::ENTRY;
}
