/*
 * Gives renderer objects their ids and finds the objects again by handle or id. AssignId enters an
 * object in the table of its type; ReleaseId, which the destructor also uses, has the devices free
 * their copies and then frees the slot. Tables change only under their manager's lock, and a
 * larger table is published once the old slots are copied. GrIdObjectFromHandle and
 * GrIdObjectFromId are the slow path behind the inline look-ups, and report what went wrong.
 */
#include "engine/gr/core/grobject.h"
#include "base/os/system/lock.h"
#include "base/rtl/log.h"
#include "base/rtl/mem.h"

// --- Id managers ----------------------------------------------------------------------------------

struct IdMgr {
    CritSect lock;
    // Head of a list that runs through the free slots of the table.
    u32 firstFree = 0;  // 0: none
    u32 highestId = 0;  // ever assigned
    u32 liveCount = 0;
};

static constexpr u32 FIRST_CAPACITY = 64;
static constinit IdMgr s_idMgr[DDI_IDS];
constinit std::atomic<IdTable *> g_idTables[DDI_IDS];

// Next free id 5 gives 11, and 0 gives 1, which ends the list. The address of an object is even,
// so the lowest bit tells the two apart. A slot that was never used is 0 and reads as no object.
static uptr MakeFreeSlot(u32 nextFree) { return uptr{nextFree} << 1 | 1; }

static IdTable * IdTableGrow(IdTable * oldTable) {
    const u32 capacity = oldTable ? oldTable->capacity * 2 : FIRST_CAPACITY;
    auto * table = static_cast<IdTable *>(
        MemAlloc(sizeof(IdTable) + usize{capacity} * sizeof(std::atomic<uptr>), MEM_FLAG_ZERO));
    table->olderTable = oldTable;
    table->capacity = capacity;
    for (u32 i = 0; oldTable && i < oldTable->capacity; ++i) table->slots[i].store(oldTable->slots[i].load());
    return table;
}

u32 IdMgrAdd(DdiIdType type, GrIdObject * object) {
    IdMgr & mgr = s_idMgr[type];
    CritSectGuard guard(&mgr.lock);
    IdTable * table = g_idTables[type].load(std::memory_order_relaxed);
    u32 id = mgr.firstFree;
    if (id) {  // its slot holds the next free id
        mgr.firstFree = static_cast<u32>(table->slots[id].load(std::memory_order_relaxed) >> 1);
    } else {
        id = ++mgr.highestId;
        // Id 0 is not given out, so the first table holds ids 1 to 63, and id 64 replaces it by a
        // table of 128 slots.
        if (!table || id >= table->capacity) {
            table = IdTableGrow(table);
            g_idTables[type].store(table, std::memory_order_release);
        }
    }
    table->slots[id].store(reinterpret_cast<uptr>(object), std::memory_order_release);
    ++mgr.liveCount;
    return id;
}

void IdMgrRemove(DdiIdType type, u32 id) {
    IdMgr & mgr = s_idMgr[type];
    CritSectGuard guard(&mgr.lock);
    // Freeing an id twice would assign it to two objects later.
    if (!VERIFY(IdMgrGet(type, id))) return;
    g_idTables[type].load(std::memory_order_relaxed)->slots[id].store(MakeFreeSlot(mgr.firstFree));
    mgr.firstFree = id;
    --mgr.liveCount;
}

// Freed ids still count, so a loop up to this end can meet ids without an object. The result is 1
// before the first object.
u32 IdMgrGetEndId(u32 type) {
    CritSectGuard guard(&s_idMgr[type].lock);
    return s_idMgr[type].highestId + 1;
}

u32 IdMgrCountLive(u32 type) {
    CritSectGuard guard(&s_idMgr[type].lock);
    return s_idMgr[type].liveCount;
}

// --- Objects --------------------------------------------------------------------------------------

GrIdObject::~GrIdObject() {
    if (m_type < DDI_IDS) ReleaseId();
}

void GrIdObject::AssignId(DdiIdType type) {
    if (!VERIFY(type < DDI_IDS) || !VERIFY(m_id == DDI_INVALID_ID)) return;
    m_id = IdMgrAdd(type, this);
    m_type = type;
}

void GrIdObject::ReleaseId() {
    if (!VERIFY(m_type < DDI_IDS)) return;
    // Must come first: after IdMgrRemove, another thread may get the same id for a new object.
    DdiIdRelease(m_type, m_id);
    IdMgrRemove(m_type, m_id);
    m_id = DDI_INVALID_ID;
    m_type = DDI_IDS;
}

GrIdObject * GrIdObjectFromHandle(const HandleRec * handle, u32 accessKey, DdiIdType type) {
    // Geosets and dynasets have the same access key, so the type must be checked, too.
    auto * object = HandleGetObject<GrIdObject>(handle, accessKey);
    if (!VERIFY(object)) return nullptr;
    if (object->IdType() == type) return object;
    LogMsg(LOG_ERROR, "Unexpected type on id object.  Expected %u, got %u.\n", type, object->IdType());
    VERIFY(!"type of a handle's object");
    return nullptr;
}

GrIdObject * GrIdObjectFromId(u32 id, DdiIdType type) {
    GrIdObject * object = IdMgrGet(type, id);
    if (object) return object;
    LogMsg(LOG_ERROR, "Dereferenced id object of type %u is null.\n", type);
    VERIFY(!"an id without an object");
    return nullptr;
}
