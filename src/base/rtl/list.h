// list.h - doubly linked lists whose links lie inside the elements.
//
//     struct Timer { u32 due; TLink link; };
//     TList<Timer, &Timer::link> timers;
//
// Linking and unlinking take constant time and no memory. The list does not own its elements. An
// element may be in several lists at once through different links. A link that dies unlinks itself,
// so an element can simply be destroyed; one that lives in raw memory must be constructed there.
#pragma once
#include "host/types.h"
#include <bit>

template <class T, class M>
inline uptr MemberOffset(M T::* member) {  // a pointer to a data member is its offset
    return static_cast<uptr>(std::bit_cast<iptr>(member));
}

struct TLink {
    TLink() : prev(this), next(this) {}
    ~TLink() { Unlink(); }
    TLink(const TLink &) = delete;
    TLink & operator=(const TLink &) = delete;

    bool IsLinked() const { return next != this; }
    void Unlink() {  // harmless when unlinked
        prev->next = next;
        next->prev = prev;
        prev = next = this;
    }
    void LinkAfter(TLink * at) {  // this one is unlinked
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

// Walks a container with Next. The body of a loop may unlink or destroy the node it stands on, not the one
// behind it.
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

    bool IsEmpty() const { return !m_end.IsLinked(); }
    T * Head() const { return Node(m_end.next); }
    T * Tail() const { return Node(m_end.prev); }
    T * Next(const T * node) const { return Node((node->*LINK).next); }  // null behind the tail
    T * Prev(const T * node) const { return Node((node->*LINK).prev); }

    static bool IsLinked(const T * node) { return (node->*LINK).IsLinked(); }

    // Takes the node out of wherever it is first. Without an existing node AFTER puts it first and
    // BEFORE puts it last.
    void Link(T * node, ListLinkType type, T * existing = nullptr) {
        ASSERT(node != existing);
        TLink * link = &(node->*LINK);
        link->Unlink();
        link->LinkAfter(Place(type, existing));
    }
    void LinkHead(T * node) { Link(node, LIST_LINK_AFTER); }
    void LinkTail(T * node) { Link(node, LIST_LINK_BEFORE); }
    static void Unlink(T * node) { (node->*LINK).Unlink(); }

    void UnlinkAll() {
        while (!IsEmpty()) m_end.prev->Unlink();
    }
    T * PopHead() {
        T * node = Head();
        if (node) Unlink(node);
        return node;
    }

    // Moves the source's nodes between two others (null: its ends) in constant time. The place is given as for
    // Link, and is none of them.
    void Splice(TList & source, T * after = nullptr, T * before = nullptr,
                ListLinkType type = LIST_LINK_BEFORE, T * existing = nullptr) {
        TLink * front = after ? &(after->*LINK) : &source.m_end;
        TLink * back = before ? &(before->*LINK) : &source.m_end;
        TLink * first = front->next;
        TLink * last = back->prev;
        if (first == back) return;
        front->next = back;
        back->prev = front;
        TLink * at = Place(type, existing);
        first->prev = at;
        last->next = at->next;
        at->next->prev = last;
        at->next = first;
    }

    ListIterator<TList, T> begin() const { return {this, Head()}; }
    ListIterator<TList, T> end() const { return {this, nullptr}; }

private:
    TLink * Place(ListLinkType type, T * existing) {  // the link behind which a new one goes
        TLink * at = existing ? &(existing->*LINK) : &m_end;
        return type == LIST_LINK_BEFORE ? at->prev : at;
    }
    T * Node(const TLink * link) const {
        if (link == &m_end) return nullptr;
        return reinterpret_cast<T *>(reinterpret_cast<uptr>(link) - MemberOffset(LINK));
    }

    TLink m_end;
};
