// list.h - intrusive doubly linked lists: the links are members of the elements.
//
//     struct Timer { u32 due; TLink link; };
//     TList<Timer, &Timer::link> timers;
//
// Linking and unlinking take constant time and allocate nothing. The list does not own its elements. An element can
// be in several lists at once through different links. The destructor of a link unlinks it, so an element can simply
// be destroyed. Elements in raw memory must be constructed there.
#pragma once
#include "host/types.h"
#include <bit>

template <class T, class M>
inline uptr MemberOffset(M T::* member) {  // in the ABI, a pointer to a data member is its offset
    return static_cast<uptr>(std::bit_cast<iptr>(member));
}

struct TLink {
    TLink() : prev(this), next(this) {}
    ~TLink() { Unlink(); }
    TLink(const TLink &) = delete;
    TLink & operator=(const TLink &) = delete;

    bool IsLinked() const { return next != this; }
    void Unlink() {  // does nothing if not linked
        prev->next = next;
        next->prev = prev;
        prev = next = this;
    }
    void LinkAfter(TLink * at) {  // must be unlinked
        prev = at;
        next = at->next;
        next->prev = this;
        at->next = this;
    }

    TLink * prev;
    TLink * next;
};

enum ListLinkType {
    LIST_LINK_AFTER = 1,
    LIST_LINK_BEFORE = 2,
};

// Iterates over a container that has Next. The loop body may unlink or destroy the current node, but not the next
// one.
template <class Container, class T>
class ListIterator {
public:
    ListIterator(const Container * container, T * node)
        : m_container(container), m_node(node), m_next(node ? container->Next(node) : nullptr) {}
    T * operator*() const { return m_node; }
    bool operator!=(const ListIterator & other) const { return m_node != other.m_node; }
    ListIterator & operator++() { return *this = {m_container, m_next}; }

private:
    const Container * m_container;
    T * m_node;
    T * m_next;
};

template <class T, TLink T::* LINK>
class TList {
public:
    TList() = default;
    ~TList() { UnlinkAll(); }

    bool IsEmpty() const { return !m_terminator.IsLinked(); }
    T * Head() const { return Node(m_terminator.next); }
    T * Tail() const { return Node(m_terminator.prev); }
    T * Next(const T * node) const { return Node((node->*LINK).next); }  // null after the tail
    T * Prev(const T * node) const { return Node((node->*LINK).prev); }

    static bool IsLinked(const T * node) { return (node->*LINK).IsLinked(); }

    // Unlinks the node from its current list first. A null `existing` stands for the end of the ring that joins tail
    // and head: LIST_LINK_AFTER then makes the node the head, LIST_LINK_BEFORE the tail.
    void Link(T * node, ListLinkType type, T * existing = nullptr) {
        ASSERT(node != existing);
        TLink * link = &(node->*LINK);
        link->Unlink();
        link->LinkAfter(FindInsertPoint(type, existing));
    }
    void LinkHead(T * node) { Link(node, LIST_LINK_AFTER); }
    void LinkTail(T * node) { Link(node, LIST_LINK_BEFORE); }
    static void Unlink(T * node) { (node->*LINK).Unlink(); }

    void UnlinkAll() {
        while (!IsEmpty()) m_terminator.prev->Unlink();
    }
    T * PopHead() {
        T * node = Head();
        if (node) Unlink(node);
        return node;
    }

    // Moves the nodes between `after` and `before` (null: all from the head, or up to the tail) out of `source`, in
    // constant time. `type` and `existing` are those of Link; `existing` must not be one of the moved nodes.
    void Splice(TList & source, T * after = nullptr, T * before = nullptr,
                ListLinkType type = LIST_LINK_BEFORE, T * existing = nullptr) {
        TLink * front = after ? &(after->*LINK) : &source.m_terminator;
        TLink * back = before ? &(before->*LINK) : &source.m_terminator;
        TLink * first = front->next;
        TLink * last = back->prev;
        if (first == back) return;
        front->next = back;
        back->prev = front;
        TLink * at = FindInsertPoint(type, existing);
        first->prev = at;
        last->next = at->next;
        at->next->prev = last;
        at->next = first;
    }

    ListIterator<TList, T> begin() const { return {this, Head()}; }
    ListIterator<TList, T> end() const { return {this, nullptr}; }

private:
    TLink * FindInsertPoint(ListLinkType type, T * existing) {  // returns the link after which to insert
        TLink * at = existing ? &(existing->*LINK) : &m_terminator;
        return type == LIST_LINK_BEFORE ? at->prev : at;
    }
    T * Node(const TLink * link) const {
        if (link == &m_terminator) return nullptr;
        return reinterpret_cast<T *>(reinterpret_cast<uptr>(link) - MemberOffset(LINK));
    }

    TLink m_terminator;
};
