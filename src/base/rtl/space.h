// space.h - scratch buffers for work that needs one again and again.
//
// A buffer of up to 64 KiB that is given back keeps its memory for the next request; larger ones go back
// to the heap. Any thread may call. Whoever takes a buffer gives it back before it returns to its own
// caller's loop: at the end of the process none may be missing.
#pragma once
#include "host/types.h"

void * SpaceAlloc(u32 bytes, bool zero = false);  // not 0 bytes
void SpaceFree(void * buffer);
void SpaceShutdown();  // the last step of an orderly end: every buffer is back

class CSpace {  // a buffer for one block of code
public:
    explicit CSpace(u32 bytes, bool zero = false) : m_buffer(SpaceAlloc(bytes, zero)) {}
    ~CSpace() { SpaceFree(m_buffer); }
    CSpace(const CSpace &) = delete;
    CSpace & operator=(const CSpace &) = delete;

    template <class T>
    T * As() const {
        return static_cast<T *>(m_buffer);
    }

private:
    void * m_buffer;
};
