// grshared.h - one object for equal requests.
//
// Materials and what they are made of never change after they are made, so a second request for the same
// content gets the object of the first one. That saves memory, and the device draws what has one object
// together. The table holds no reference: an object leaves it as it dies.
//
//     class GrThing : public CHandleObject, public GrInterned { u32 ContentHash() const; bool IsSame(const GrThing &) const; };
//     GrRef<GrThing> thing = s_things.Intern(new GrThing(...));
#pragma once
#include "base/rtl/hash.h"
#include "engine/gr/core/grobject.h"

class GrInterned {
public:
    GrInterned() = default;
    GrInterned(const GrInterned &) = delete;
    inline ~GrInterned();

    void * table = nullptr;  // while it is in one
    u32 hash = 0;            // of the content as it came in: some of it may be completed later
    THashLink link;
};

using GrInternHash = THash<GrInterned, &GrInterned::link, &GrInterned::hash>;

GrInterned::~GrInterned() {
    if (table) static_cast<GrInternHash *>(table)->Remove(this);
}

template <class T>
class GrInternTable {
public:
    // Gives the equal object that there is already, or this one. `isNew` tells which.
    GrRef<T> Intern(T * fresh, bool * isNew = nullptr) {
        GrRef<T> object(fresh);
        const u32 hash = fresh->ContentHash();
        for (GrInterned * at = m_table.Find(hash); at; at = m_table.FindNext(at)) {
            T * other = static_cast<T *>(at);
            if (!other->IsSame(*fresh)) continue;
            if (isNew) *isNew = false;
            return GrRef<T>(other);
        }
        GrInterned * entry = fresh;
        entry->hash = hash;
        entry->table = &m_table;
        m_table.Add(entry);
        if (isNew) *isNew = true;
        return object;
    }
    u32 Count() const { return m_table.Count(); }

private:
    GrInternHash m_table;
};

// A running hash over several pieces of content.
struct GrContentHash {
    u32 value = 0;

    GrContentHash & Add(const void * data, usize bytes) {
        value = HashU64(u64{value} << 32 | HashBytes(data, bytes));
        return *this;
    }
    template <class T>
    GrContentHash & Add(const TArray<T> & array) {
        return Add(array.Data(), usize{array.Count()} * sizeof(T));
    }
    GrContentHash & Add(u32 number) { return Add(&number, sizeof(number)); }
};

template <class T>
inline bool GrIsSameArray(const TArray<T> & a, const TArray<T> & b) {
    return a.Count() == b.Count() && !MemCmp(a.Data(), b.Data(), usize{a.Count()} * sizeof(T));
}
