// owner.h - holds one thing that must be closed, and closes it when it goes itself.
//
//     const HostFileOwner      file = HostFileOpen(path, HOST_FILE_READ);
//     const HandleOwner<HFile> text = FileOpen(path, FILE_OPEN_READ);
//
// An owner serves wherever the thing itself does, and null wherever it holds none. Other kinds of things name their
// own: `using Owner<THING, CLOSE>`.
#pragma once
#include "base/rtl/handle.h"
#include "host/system/file.h"
#include <utility>

template <class T, auto CLOSE>
class Owner {
public:
    Owner(T * thing = nullptr) : m_thing(thing) {}
    Owner(Owner && other) : m_thing(other.Take()) {}
    ~Owner() noexcept(false) { Close(); }  // closing may find a fault
    Owner & operator=(Owner && other) {
        std::swap(m_thing, other.m_thing);
        return *this;
    }

    T * Get() const { return m_thing; }
    operator T *() const { return m_thing; }
    T * operator->() const { return m_thing; }

    void Close() {
        if (T * const thing = Take()) CLOSE(thing);
    }
    T * Take() { return std::exchange(m_thing, nullptr); }  // the caller closes it
    T ** Out() {                                            // for a call that makes the thing
        Close();
        return &m_thing;
    }

private:
    T * m_thing;
};

using HostFileOwner = Owner<HostFile, HostFileClose>;
template <class H>
using HandleOwner = Owner<std::remove_pointer_t<H>, HandleClose>;
