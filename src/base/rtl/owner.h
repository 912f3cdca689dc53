// owner.h - a smart pointer that closes a file, a handle or a similar resource.
//
//     const HostFileOwner      file = HostFileOpen(path, HOST_FILE_READ);
//     const HandleOwner<HFile> text = FileOpen(path, FILE_OPEN_READ);
//
// An owner converts to the pointer that it holds, which may be null. For other resources, declare `using Owner<TYPE,
// CLOSE_FUNCTION>`.
#pragma once
#include "base/rtl/handle.h"
#include "host/system/file.h"
#include <utility>

template <class T, auto CLOSE>
class Owner {
public:
    Owner(T * resource = nullptr) : m_resource(resource) {}
    Owner(Owner && other) : m_resource(other.Take()) {}
    ~Owner() noexcept(false) { Close(); }  // closing may fail an ASSERT, which throws in tests
    Owner & operator=(Owner && other) {
        std::swap(m_resource, other.m_resource);
        return *this;
    }

    T * Get() const { return m_resource; }
    operator T *() const { return m_resource; }
    T * operator->() const { return m_resource; }

    void Close() {
        if (T * const resource = Take()) CLOSE(resource);
    }
    T * Take() { return std::exchange(m_resource, nullptr); }  // releases ownership: the caller closes it
    T ** Out() {  // for functions that return the resource through a parameter
        Close();
        return &m_resource;
    }

private:
    T * m_resource;
};

using HostFileOwner = Owner<HostFile, HostFileClose>;
template <class H>
using HandleOwner = Owner<std::remove_pointer_t<H>, HandleClose>;
