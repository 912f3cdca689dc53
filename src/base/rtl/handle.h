// handle.h - handles, which modules return instead of pointers to their objects.
//
// A handle names a record that holds one counted reference to the object; the object dies with its
// last reference. Each module declares its own handle type and wraps these calls in typed ones:
//
//     HANDLE_TYPE(HSound);                                  // in the module's header
//     HSound sound = HandleCreate<HSound>(object, SOUND_KEY);
//     auto * object = HandleGetObject<CSound>(sound, SOUND_KEY);  // null for a wrong key
//     HandleClose(sound);
//
// The record of a closed handle is reused late, so that a stale handle does not refer to a new object immediately.
// Looking up an object takes no lock. Any thread may create, use and close handles.
//
// Most of these objects are small and short-lived, so each thread caches the memory of those destroyed last.
#pragma once
#include "host/types.h"
#include <atomic>

class CHandleObject {  // base class of all objects behind handles; created with a reference count of 0
public:
    virtual ~CHandleObject() = default;
    void AddRef() {
        // An object without references is known only to its creator, so a plain store is safe.
        if (!RefCount())
            m_refCount.store(1, std::memory_order_relaxed);
        else
            m_refCount.fetch_add(1, std::memory_order_relaxed);
    }
    void Release();  // the last reference destroys the object
    u32 RefCount() const { return m_refCount.load(std::memory_order_relaxed); }

    static void * operator new(usize bytes);
    static void operator delete(void * object, usize bytes);

private:
    std::atomic<u32> m_refCount = 0;
};

constexpr u32 HandleKey(const char (&tag)[5]) {  // HandleKey("file")
    return u32{static_cast<u8>(tag[0])} << 24 | u32{static_cast<u8>(tag[1])} << 16 |
           u32{static_cast<u8>(tag[2])} << 8 | static_cast<u8>(tag[3]);
}
constexpr u32 HANDLE_KEY_ANY = 0;  // accepts every key

struct HandleRec;

struct HandleType {
    const char * name;
    // May be null; called after the object was released, with an empty record.
    void (*onClose)(HandleRec * handle);
    void (*onDuplicate)(HandleRec * handle, HandleRec * duplicate);
};

struct HandleRec {
    CHandleObject * object = nullptr;  // null while free
    union {
        const HandleType * type = nullptr;
        HandleRec * nextBatch;  // the next batch in its list, while the record is free
    };
    HandleRec * nextFree = nullptr;
    u32 accessKey = ~0u;

    // Handle types that need these callbacks hide the defaults with functions of the same names.
    static constexpr decltype(HandleType::onClose) OnClose = nullptr;
    static constexpr decltype(HandleType::onDuplicate) OnDuplicate = nullptr;
};

template <class Rec>
inline constexpr HandleType HANDLE_TYPE_OF = {Rec::TYPE_NAME, Rec::OnClose, Rec::OnDuplicate};

#define HANDLE_TYPE(name)                                                                                    \
    struct name##Rec : HandleRec {                                                                           \
        static constexpr const char * TYPE_NAME = #name;                                                     \
    };                                                                                                       \
    using name = name##Rec *

HandleRec * HandleCreateRec(CHandleObject * object, const HandleType * type, u32 accessKey);
HandleRec * HandleDuplicateRec(HandleRec * handle);  // a new handle to the same object
CHandleObject * HandleReportWrongKey(const HandleRec * handle, u32 accessKey);

template <class H>
inline H HandleCreate(CHandleObject * object, u32 accessKey) {
    using Rec = std::remove_pointer_t<H>;
    return static_cast<H>(HandleCreateRec(object, &HANDLE_TYPE_OF<Rec>, accessKey));
}
template <class H>
inline H HandleDuplicate(H handle) {
    return static_cast<H>(HandleDuplicateRec(handle));
}
template <class T = CHandleObject>
inline T * HandleGetObject(const HandleRec * handle, u32 accessKey) {
    if (!handle) return nullptr;
    if (handle->object && (handle->accessKey == accessKey || handle->accessKey == HANDLE_KEY_ANY)) [[likely]]
        return static_cast<T *>(handle->object);
    return static_cast<T *>(HandleReportWrongKey(handle, accessKey));
}

void HandleClose(HandleRec * handle);
void HandleCloseSafe(HandleRec * handle);  // null is ignored
u32 HandleCount();                         // open handles of the whole process
