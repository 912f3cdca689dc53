// grobject.h - renderer objects with an id, by which a device back end refers to them.
//
// A GrIdObject is reference-counted, and has a small id that is unique among the live objects of its type. Back ends
// never have pointers to objects: commands and callbacks use type and id. Freed ids are reused, the latest first. No
// object has id 0.
//
// Residency tables record which device has a copy of which object. When an object changes or is destroyed,
// DdiIdRelease sends these devices the command to free their copies. A flush sends these commands first, so that a
// reused id never refers to an old copy.
//
// The id managers are thread-safe, and look-ups take no lock. Only the thread that owns the devices may use
// residency.
#pragma once
#include "base/rtl/handle.h"
#include "base/rtl/prop.h"
#include "engine/gr/ddi.h"
#include <atomic>
#include <utility>

// Whether a call waits until the file of a material or texture is loaded.
enum GrFileWait : bool {
    GR_NO_WAIT,
    GR_WAIT_FOR_FILE,
};

class GrIdObject : public CHandleObject {
public:
    u32 Id() const { return m_id; }              // DDI_INVALID_ID: none
    DdiIdType IdType() const { return m_type; }  // DDI_IDS: none

    void AssignId(DdiIdType type);  // the object must not have an id yet
    void ReleaseId();

protected:
    GrIdObject() = default;  // without an id
    explicit GrIdObject(DdiIdType type) { AssignId(type); }
    ~GrIdObject() override;

private:
    u32 m_id = DDI_INVALID_ID;
    DdiIdType m_type = DDI_IDS;
};

// --- Id managers, one per type --------------------------------------------------------------------

u32 IdMgrAdd(DdiIdType type, GrIdObject * object);
void IdMgrRemove(DdiIdType type, u32 id);
u32 IdMgrCountLive(u32 type);  // objects with an id
u32 IdMgrGetEndId(u32 type);   // all ids are below this

// A slot contains a pointer to an object or, if its lowest bit is set, the next free id. Since readers take no lock,
// a full table is not freed but replaced by one of twice the size: other threads may still read it.
struct IdTable {
    IdTable * olderTable;
    u32 capacity;
    std::atomic<uptr> slots[];
};
extern std::atomic<IdTable *> g_idTables[DDI_IDS];  // null until a type has its first object

inline GrIdObject * IdMgrGet(DdiIdType type, u32 id) {  // null: no object has this id
    const IdTable * table = g_idTables[type].load(std::memory_order_acquire);
    if (!table || id >= table->capacity) return nullptr;
    const uptr slot = table->slots[id].load(std::memory_order_acquire);
    return slot & 1 ? nullptr : reinterpret_cast<GrIdObject *>(slot);
}

// --- Objects by handle or id ------------------------------------------------------------------------
//
// Each class defines its ID_TYPE, and its ACCESS_KEY if it has handles. For a wrong or invalid handle or id, these
// functions report an error and return null.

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

// Owns a reference to an object.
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
void DdiIdRelease(DdiIdType type, u32 id);  // all devices free their copies of the object
void DdiResidencyFreeDevice(GrDevice * device);

// Marks textures as used, so that the next flush makes them resident. Bit n of the mask selects textures[n]; from 32
// textures on, all are selected. Skips DDI_INVALID_ID.
void DdiTextureMarkUsed(GrDevice * device, u32 count, const u32 * textures, u32 usedMask);
void DdiTextureUsedSend(GrDevice * device);                 // call at the start of a flush
void DdiTextureUsedClear(GrDevice * device);                // call at the end of a flush
void DdiTextureChanged(u32 texture, const GrRectu & rect);  // devices with a copy update this rectangle
