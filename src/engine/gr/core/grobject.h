// grobject.h - objects of the renderer that a device back end can name.
//
// A GrIdObject is a counted object that also carries an id, small and unique among objects of its type
// while it lives. Commands and callbacks name objects by type and id alone; a back end never holds a
// pointer of ours. Ids are reused, the last one given back first, and 0 is never handed out.
//
// The residency table remembers which device holds a copy of which object. When an object changes or
// dies, DdiIdRelease sends each of those devices the command to drop its copy. That command travels
// ahead of everything else of a flush, so a reused id never meets an old copy.
//
// Ids may be looked up, made and dropped on any thread, and a look-up takes no lock. Residency belongs
// to the thread that drives the devices.
#pragma once
#include "base/rtl/handle.h"
#include "base/rtl/prop.h"
#include "engine/gr/ddi.h"
#include <atomic>
#include <utility>

class GrIdObject : public CHandleObject {
public:
    u32 Id() const { return m_id; }              // DDI_INVALID_ID: none
    DdiIdType IdType() const { return m_type; }  // DDI_IDS: none

    void AssignId(DdiIdType type);  // the object has none
    void DropId();

protected:
    GrIdObject() = default;  // without an id
    explicit GrIdObject(DdiIdType type) { AssignId(type); }
    ~GrIdObject() override;

private:
    u32 m_id = DDI_INVALID_ID;
    DdiIdType m_type = DDI_IDS;
};

// --- The managers of ids, one a type --------------------------------------------------------------

u32 IdMgrAdd(DdiIdType type, GrIdObject * object);
void IdMgrRemove(DdiIdType type, u32 id);
u32 IdMgrCount(u32 type);  // objects with an id
u32 IdMgrLimit(u32 type);  // every id is below it

// A slot holds an object, or, with its lowest bit set, the next free id. Readers take no lock, so a full
// table is replaced by a larger one and kept for those who still look at it: all old tables together are
// no larger than the current one.
struct IdTable {
    IdTable * older;
    u32 capacity;
    std::atomic<uptr> slots[];
};
extern std::atomic<IdTable *> g_idTables[DDI_IDS];  // null before a type's first object

inline GrIdObject * IdMgrGet(DdiIdType type, u32 id) {  // null for an id that names nothing
    const IdTable * table = g_idTables[type].load(std::memory_order_acquire);
    if (!table || id >= table->capacity) return nullptr;
    const uptr slot = table->slots[id].load(std::memory_order_acquire);
    return slot & 1 ? nullptr : reinterpret_cast<GrIdObject *>(slot);
}

// --- From handles and ids to objects ----------------------------------------------------------------
//
// Classes say what they are: ID_TYPE, and ACCESS_KEY when they stand behind handles. A handle or id of
// something else, or of nothing, is reported and gives null; the caller returns its neutral result.

GrIdObject * GrIdObjectFromHandle(const HandleRec * handle, u32 accessKey, DdiIdType type);
GrIdObject * GrIdObjectFromId(u32 id, DdiIdType type);

template <class T>
inline T * GrIdDeref(const HandleRec * handle) {
    if (handle && handle->object && handle->accessKey == T::ACCESS_KEY) [[likely]] {
        auto * object = static_cast<GrIdObject *>(handle->object);
        if (object->IdType() == T::ID_TYPE) [[likely]]
            return static_cast<T *>(object);
    }
    return static_cast<T *>(GrIdObjectFromHandle(handle, T::ACCESS_KEY, T::ID_TYPE));
}
template <class T>
inline T * GrIdDerefId(u32 id) {
    if (GrIdObject * object = IdMgrGet(T::ID_TYPE, id)) [[likely]]
        return static_cast<T *>(object);
    return static_cast<T *>(GrIdObjectFromId(id, T::ID_TYPE));
}

// A counted reference as a member: takes and drops the count by itself.
template <class T>
class GrRef {
public:
    GrRef() = default;
    explicit GrRef(T * object) : m_object(object) {
        if (m_object) m_object->AddRef();
    }
    GrRef(const GrRef & other) : GrRef(other.m_object) {}
    GrRef(GrRef && other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    ~GrRef() {
        if (m_object) m_object->Release();
    }
    GrRef & operator=(GrRef other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }
    void Set(T * object) { *this = GrRef(object); }
    void Clear() { *this = GrRef(); }

    T * Get() const { return m_object; }
    T * operator->() const { return m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    bool operator==(const GrRef & other) const { return m_object == other.m_object; }

private:
    T * m_object = nullptr;
};

// --- Residency --------------------------------------------------------------------------------------

class GrDevice;

void DdiIdMarkResident(u32 device, DdiIdType type, u32 id);
void DdiIdRelease(DdiIdType type, u32 id);  // every device that holds the object drops its copy
void DdiResidencyFreeDevice(GrDevice * device);

// Textures that the device should have. Of fewer than 32 ids the mask picks some; DDI_INVALID_ID is skipped.
void DdiTextureMarkUsed(GrDevice * device, u32 count, const u32 * textures, u32 mask);
void DdiTextureUsedSend(GrDevice * device);                 // at the start of a flush
void DdiTextureUsedClear(GrDevice * device);                // at its end
void DdiTextureChanged(u32 texture, const GrRectu & rect);  // devices that hold it read the area again
