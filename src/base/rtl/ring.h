// ring.h - members that know each other and the owner they share.
//
//     struct Part : TRing<Part, Whole> { ... };
//
// Each member leads to the next, and the last one to the first; one alone leads to itself. There is no object
// for the ring. A member that dies leaves it. One thread at a time.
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

    void
    Join(TRing * member) {  // out of its previous ring, and before a member of another; has its owner then
        ASSERT(member != this);
        Leave();
        m_prev = member->m_prev;
        m_next = member;
        m_prev->m_next = m_next->m_prev = this;
        m_owner = member->m_owner;
    }
    void Leave() {  // is alone then, without an owner
        m_prev->m_next = m_next;
        m_next->m_prev = m_prev;
        m_prev = m_next = this;
        m_owner = nullptr;
    }
    void SetOwner(Owner * owner) {  // of every member
        TRing * member = this;
        do member->m_owner = owner;
        while ((member = member->m_next) != this);
    }
    void Dissolve() {  // every member leaves
        while (!IsAlone()) m_next->Leave();
        m_owner = nullptr;
    }

private:
    TRing * m_prev = this;
    TRing * m_next = this;
    Owner * m_owner = nullptr;
};
