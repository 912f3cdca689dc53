// grshared.h - interning: requests for equal content share one object.
//
// Materials, their shaders and their texture lists are immutable, so equal ones can be the same object. This saves
// memory, and draws with the same object are batched. The table owns no reference: objects remove themselves when
// they are destroyed.
//
//     class GrExample : public CHandleObject, public GrInterned {
//         u32 CalcContentHash() const;
//         bool IsSame(const GrExample &) const;
//     };
//     GrRef<GrExample> example = s_examples.Intern(new GrExample(...));
#pragma once
#include "base/rtl/hash.h"
#include "engine/gr/core/grobject.h"

class GrInterned {
public:
    GrInterned() = default;
    GrInterned(const GrInterned &) = delete;
    inline ~GrInterned();

    void * table = nullptr;  // null: in no table
    u32 hash = 0;            // of the content when it was interned; objects may be completed later
    THashLink link;
};

using GrInternHash = THash<GrInterned, &GrInterned::link, &GrInterned::hash>;

GrInterned::~GrInterned() {
    if (table) static_cast<GrInternHash *>(table)->Remove(this);
}

template <class T>
class GrInternTable {
public:
    // Returns the table's object with the same content, else adds and returns `candidate`. isNew: it was added.
    GrRef<T> Intern(T * candidate, bool * isNew = nullptr) {
        GrRef<T> candidateRef(candidate);
        const u32 hash = candidate->CalcContentHash();
        for (GrInterned * entry = m_table.Find(hash); entry; entry = m_table.FindNext(entry)) {
            T * existing = static_cast<T *>(entry);
            if (!existing->IsSame(*candidate)) continue;
            if (isNew) *isNew = false;
            return GrRef<T>(existing);
        }
        GrInterned * entry = candidate;
        entry->hash = hash;
        entry->table = &m_table;
        m_table.Add(entry);
        if (isNew) *isNew = true;
        return candidateRef;
    }
    u32 Count() const { return m_table.Count(); }

private:
    GrInternHash m_table;
};

// Combines the hashes of several arrays and numbers.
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
