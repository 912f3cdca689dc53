// idmgr.h - small numbers in place of pointers, where a word of a message or a record names an object.
//
// The id 0 names nothing and is never given. The id freed last is given next, so ids stay small. The manager
// does not own the objects. One thread at a time.
#pragma once
#include "base/rtl/array.h"

template <class T>
class TIdMgr {
public:
    u32 Count() const { return m_objects.Count() - m_free.Count(); }
    bool Validate(u32 id) const { return Get(id) != nullptr; }
    T * Get(u32 id) const {  // null when the id names nothing
        return id - 1 < m_objects.Count() ? m_objects[id - 1] : nullptr;
    }

    u32 Add(T * object) {
        ASSERT(object);
        if (m_free.IsEmpty()) return m_objects.Add(object) + 1;
        const u32 id = m_free.Pop();
        m_objects[id - 1] = object;
        return id;
    }
    void Remove(u32 id) {
        ASSERT(Validate(id));
        m_objects[id - 1] = nullptr;
        m_free.Add(id);
    }

private:
    TArray<T *> m_objects;  // by id - 1
    TArray<u32> m_free;
};
