// ring.h - a circular list whose members all know their common owner.
//
//     struct Part : TRing<Part, Whole> { ... };
//
// The last member links to the first; a single member links to itself. There is no object for the ring as a whole.
// The destructor removes a member from its ring. Not thread-safe.
#pragma once
#include "host/types.h"
#include <utility>

template <class T, class Owner>
class TRing {
public:
    TRing() = default;
    ~TRing() { Leave(); }
    TRing(const TRing &) = delete;
    TRing & operator=(const TRing &) = delete;

    T * Next() const { return static_cast<T *>(m_next); }
    T * Prev() const { return static_cast<T *>(m_prev); }
    Owner * GetOwner() const { return m_owner; }
    bool IsAlone() const { return m_next == this; }

    // Moves this member from its current ring into the ring of `member`, before it, and takes over its owner.
    void Join(TRing * member) {
        ASSERT(member != this);
        Leave();
        m_prev = member->m_prev;
        m_next = member;
        m_prev->m_next = m_next->m_prev = this;
        m_owner = member->m_owner;
    }
    void Leave() {  // becomes a ring of its own, without an owner
        m_prev->m_next = m_next;
        m_next->m_prev = m_prev;
        m_prev = m_next = this;
        m_owner = nullptr;
    }
    void SetOwner(Owner * owner) {  // for all members
        TRing * member = this;
        do member->m_owner = owner;
        while ((member = member->m_next) != this);
    }
    void Dissolve() {  // all members leave
        while (!IsAlone()) m_next->Leave();
        m_owner = nullptr;
    }

private:
    TRing * m_prev = this;
    TRing * m_next = this;
    Owner * m_owner = nullptr;
};
