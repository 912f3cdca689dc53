// hash.h - intrusive hash tables: the links are members of the elements, and so is the key.
//
//     struct Agent { u32 id; THashLink link; };
//     THash<Agent, &Agent::link, &Agent::id> agents;
//     Agent * agent = agents.Find(id);
//
// The table does not own its elements, and allocates only its slots. Remove an element before you destroy it or
// change its key. Iteration visits the elements in the order they were added, or as Move has reordered them. So a
// table can also hold the z-order of windows, or the least recently used entry of a cache. Several elements may have
// the same key, as long as none of them is moved: Find returns the one added first, FindNext the others in that
// order.
//
// Keys are numbers, addresses, UTF-16 strings (compared without case), or any type with its own HashKey and
// HashKeyEqual.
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

// Excludes strings, which are not compared by address.
template <class K>
concept HashKeyIsValue = !std::is_convertible_v<K, const char16_t *>;

template <HashKeyIsValue K>
inline bool HashKeyEqual(const K & a, const K & b) {
    return a == b;
}
bool HashKeyEqual(const char16_t * a, const char16_t * b);

struct THashLink {
    bool IsLinked() const { return orderLink.IsLinked(); }

    TLink orderLink;  // links all elements in iteration order
    THashLink * nextInSlot = nullptr;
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
    T * Head() const { return Node(m_order.next); }
    T * Tail() const { return Node(m_order.prev); }
    T * Next(const T * node) const { return Node((node->*LINK).orderLink.next); }
    T * Prev(const T * node) const { return Node((node->*LINK).orderLink.prev); }

    void Add(T * node) {
        THashLink * link = &(node->*LINK);
        ASSERT(!link->IsLinked());
        if (m_count * 2 >= m_slotCount) Resize(m_slotCount ? m_slotCount * 2 : INITIAL_SLOTS);
        link->hash = HashKey(node->*KEY);
        THashLink ** end = &m_slots[link->hash & (m_slotCount - 1)];
        while (*end) end = &(*end)->nextInSlot;
        *end = link;
        link->orderLink.LinkAfter(m_order.prev);
        ++m_count;
    }
    // Changes the position of an element in the iteration order. The arguments are those of TList::Link.
    void Move(T * node, ListLinkType type, T * existing = nullptr) {
        TLink * link = &(node->*LINK).orderLink;
        TLink * at = existing ? &(existing->*LINK).orderLink : &m_order;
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
    T * FindNext(const T * node) const {  // the next element with the same key, or null
        return FindFrom((node->*LINK).nextInSlot, (node->*LINK).hash, node->*KEY);
    }

    void Remove(T * node) {
        THashLink * link = &(node->*LINK);
        ASSERT(link->IsLinked());
        THashLink ** at = &m_slots[link->hash & (m_slotCount - 1)];
        while (*at != link) at = &(*at)->nextInSlot;
        *at = link->nextInSlot;
        link->nextInSlot = nullptr;
        link->orderLink.Unlink();
        --m_count;
    }
    void UnlinkAll() {  // empties the table; the elements are not freed
        while (m_order.IsLinked()) {
            (Node(m_order.next)->*LINK).nextInSlot = nullptr;
            m_order.next->Unlink();
        }
        if (m_slots) MemZero(m_slots, usize{m_slotCount} * sizeof(*m_slots));
        m_count = 0;
    }

    ListIterator<THash, T> begin() const { return {this, Head()}; }
    ListIterator<THash, T> end() const { return {this, nullptr}; }

private:
    using Key = std::remove_cvref_t<decltype(std::declval<T>().*KEY)>;

    static constexpr u32 INITIAL_SLOTS = 8;

    static uptr Offset() { return MemberOffset(LINK); }
    T * Node(const TLink * orderLink) const {  // relies on orderLink being the first member of THashLink
        return orderLink == &m_order ? nullptr
                                     : reinterpret_cast<T *>(reinterpret_cast<uptr>(orderLink) - Offset());
    }
    template <class K>
    T * FindFrom(THashLink * link, u32 hash, const K & key) const {
        // Comparing numbers is cheaper than reading the hash, which may be in another cache line.
        constexpr bool IS_NUMBER = std::is_integral_v<K> && std::is_integral_v<Key>;
        for (; link; link = link->nextInSlot) {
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
        // Backwards, since each element is added at the front of its slot's list.
        for (TLink * orderLink = m_order.prev; orderLink != &m_order; orderLink = orderLink->prev) {
            THashLink * link = &(Node(orderLink)->*LINK);
            THashLink ** slot = &m_slots[link->hash & (slotCount - 1)];
            link->nextInSlot = *slot;
            *slot = link;
        }
    }

    THashLink ** m_slots = nullptr;
    u32 m_slotCount = 0;  // a power of two; 0: not allocated yet
    u32 m_count = 0;
    TLink m_order;
};
