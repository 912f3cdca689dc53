// hash.h - hash tables whose links lie inside the elements, found by a key that the element holds.
//
//     struct Agent { u32 id; THashLink link; };
//     THash<Agent, &Agent::link, &Agent::id> agents;
//     Agent * agent = agents.Find(id);
//
// The table does not own its elements and allocates only its slots. An element is removed before it dies or
// changes its key. Walking the table visits the elements in the order they were added, unless its owner moves
// them: so one table also tells which window lies on top, or which entry of a cache was used last. Several may
// have one key, as long as none is moved: Find gives the one added first, and FindNext goes on in that order.
//
// Keys are numbers, addresses, UTF-16 strings (compared without case), or any type that brings its own HashKey
// and HashKeyEqual.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/list.h"

inline u32 HashU32(u32 key) {
    const u64 product = (key ^ 0x325D1EAEu) * 0x9E3779B97F4A7C15u;
    return static_cast<u32>(product >> 32);
}
inline u32 HashU64(u64 key) {
    key = (key ^ (key >> 32)) * 0x9E3779B97F4A7C15u;
    return static_cast<u32>(key >> 32);
}
u32 HashBytes(const void * data, usize bytes);

inline u32 HashKey(u32 key) { return HashU32(key); }
inline u32 HashKey(u64 key) { return HashU64(key); }
u32 HashKey(const char16_t * key);
inline u32 HashKey(const void * key) { return HashU64(reinterpret_cast<uptr>(key)); }

template <class K>
concept HashKeyIsValue = !std::is_convertible_v<K, const char16_t *>;  // texts are not compared by address

template <HashKeyIsValue K>
inline bool HashKeyEqual(const K & a, const K & b) {
    return a == b;
}
bool HashKeyEqual(const char16_t * a, const char16_t * b);

struct THashLink {
    bool IsLinked() const { return all.IsLinked(); }

    TLink all;                    // every element, in the order of walking
    THashLink * chain = nullptr;  // the next of the same slot
    u32 hash = 0;
};

template <class T, THashLink T::* LINK, auto KEY>
class THash {
public:
    THash() = default;
    THash(const THash &) = delete;
    THash & operator=(const THash &) = delete;
    ~THash() {
        UnlinkAll();
        MemFree(m_slots);
    }

    u32 Count() const { return m_count; }
    bool IsEmpty() const { return !m_count; }
    T * Head() const { return Node(m_all.next); }
    T * Tail() const { return Node(m_all.prev); }
    T * Next(const T * node) const { return Node((node->*LINK).all.next); }
    T * Prev(const T * node) const { return Node((node->*LINK).all.prev); }

    void Add(T * node) {
        THashLink * link = &(node->*LINK);
        ASSERT(!link->IsLinked());
        if (m_count * 2 >= m_slotCount) Resize(m_slotCount ? m_slotCount * 2 : FIRST_SLOTS);
        link->hash = HashKey(node->*KEY);
        THashLink ** end = &m_slots[link->hash & (m_slotCount - 1)];
        while (*end) end = &(*end)->chain;
        *end = link;
        link->all.LinkAfter(m_all.prev);
        ++m_count;
    }
    // Gives an element of the table another place in the walk, named as for TList::Link.
    void Move(T * node, ListLinkType type, T * existing = nullptr) {
        TLink * link = &(node->*LINK).all;
        TLink * at = existing ? &(existing->*LINK).all : &m_all;
        ASSERT(link != at && link->IsLinked() && at->IsLinked());
        link->Unlink();
        link->LinkAfter(type == LIST_LINK_BEFORE ? at->prev : at);
    }

    template <class K>
    T * Find(const K & key) const {
        if (!m_count) return nullptr;
        const u32 hash = HashKey(key);
        return FindFrom(m_slots[hash & (m_slotCount - 1)], hash, key);
    }
    T * FindNext(const T * node) const {  // the next with the same key
        return FindFrom((node->*LINK).chain, (node->*LINK).hash, node->*KEY);
    }

    void Remove(T * node) {
        THashLink * link = &(node->*LINK);
        ASSERT(link->IsLinked());
        THashLink ** at = &m_slots[link->hash & (m_slotCount - 1)];
        while (*at != link) at = &(*at)->chain;
        *at = link->chain;
        link->chain = nullptr;
        link->all.Unlink();
        --m_count;
    }
    void UnlinkAll() {  // elements are not freed
        while (m_all.IsLinked()) {
            (Node(m_all.next)->*LINK).chain = nullptr;
            m_all.next->Unlink();
        }
        if (m_slots) MemZero(m_slots, usize{m_slotCount} * sizeof(*m_slots));
        m_count = 0;
    }

    ListIterator<THash, T> begin() const { return {this, Head()}; }
    ListIterator<THash, T> end() const { return {this, nullptr}; }

private:
    using Key = std::remove_cvref_t<decltype(std::declval<T>().*KEY)>;

    static constexpr u32 FIRST_SLOTS = 8;

    static uptr Offset() { return MemberOffset(LINK); }
    T * Node(const TLink * all) const {  // `all` is the first member of the hash link
        return all == &m_all ? nullptr : reinterpret_cast<T *>(reinterpret_cast<uptr>(all) - Offset());
    }
    template <class K>
    T * FindFrom(THashLink * link, u32 hash, const K & key) const {
        // Comparing a number costs less than fetching its hash, which may lie in another cache line.
        constexpr bool IS_NUMBER = std::is_integral_v<K> && std::is_integral_v<Key>;
        for (; link; link = link->chain) {
            if (!IS_NUMBER && link->hash != hash) continue;
            T * node = reinterpret_cast<T *>(reinterpret_cast<uptr>(link) - Offset());
            if (HashKeyEqual(node->*KEY, key)) return node;
        }
        return nullptr;
    }
    void Resize(u32 slotCount) {
        MemFree(m_slots);
        m_slots = static_cast<THashLink **>(MemAlloc(usize{slotCount} * sizeof(*m_slots), MEM_FLAG_ZERO));
        m_slotCount = slotCount;
        for (TLink * all = m_all.prev; all != &m_all; all = all->prev) {  // the first added comes first again
            THashLink * link = &(Node(all)->*LINK);
            THashLink ** slot = &m_slots[link->hash & (slotCount - 1)];
            link->chain = *slot;
            *slot = link;
        }
    }

    THashLink ** m_slots = nullptr;
    u32 m_slotCount = 0;  // a power of two, or none yet
    u32 m_count = 0;
    TLink m_all;
};
