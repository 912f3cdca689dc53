// handle.h - what modules hand out in place of pointers to their objects.
//
// A handle names a record that holds one counted reference to the object; the object dies with its
// last reference. Each module declares its own handle type and wraps these calls in typed ones:
//
//     HANDLE_TYPE(HSound);                                  // in the module's header
//     HSound sound = HandleCreate<HSound>(object, SOUND_KEY);
//     auto * object = HandleGetObject<CSound>(sound, SOUND_KEY);  // null for a wrong key
//     HandleClose(sound);
//
// The record of a closed handle is reused late, so that a stale handle does not at once name a new
// object. A look-up takes no lock. Any thread may create, use and close handles.
//
// Objects behind handles are small, and come and go often: the threads keep the memory of the last ones.
#pragma once
#include "host/types.h"
#include <atomic>

class CHandleObject {  // the base of every object behind a handle; made with no reference
public:
    virtual ~CHandleObject() = default;
    void AddRef() {
        // Without a reference only its maker knows the object, and needs no atomic step.
        if (!RefCount())
            m_refCount.store(1, std::memory_order_relaxed);
        else
            m_refCount.fetch_add(1, std::memory_order_relaxed);
    }
    void Release();  // the last one destroys the object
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
constexpr u32 HANDLE_KEY_ANY = 0;  // look-ups check no key

struct HandleRec;

struct HandleType {
    const char * name;
    void (*onClose)(HandleRec * handle);  // either may be null; the record is empty, its object released
    void (*onDuplicate)(HandleRec * handle, HandleRec * duplicate);
};

struct HandleRec {
    CHandleObject * object = nullptr;  // null while free
    union {
        const HandleType * type = nullptr;
        HandleRec * nextBatch;  // while free
    };
    HandleRec * nextFree = nullptr;
    u32 accessKey = ~0u;

    // A handle type that has something to do then hides these with its own.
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
HandleRec * HandleDuplicateRec(HandleRec * handle);  // one more handle on the same object
CHandleObject * HandleObjectOfWrongKey(const HandleRec * handle, u32 accessKey);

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
    return static_cast<T *>(HandleObjectOfWrongKey(handle, accessKey));
}

void HandleClose(HandleRec * handle);
void HandleCloseSafe(HandleRec * handle);  // null is ignored
u32 HandleCount();                         // open handles of the whole process
