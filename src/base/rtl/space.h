// space.h - reusable scratch buffers.
//
// A released buffer of up to 64 KiB keeps its memory for the next request; larger ones are freed. Any thread may
// call. Release every buffer before the thread returns to its main loop: none may be in use at the end of the
// process.
#pragma once
#include "host/types.h"

void * SpaceAlloc(u32 bytes, bool isZeroed = false);  // bytes must not be 0
void SpaceFree(void * buffer);
void SpaceShutdown();  // at the end of the process; all buffers must have been released

class CSpace {  // a buffer that is released at the end of the scope
public:
    explicit CSpace(u32 bytes, bool isZeroed = false) : m_buffer(SpaceAlloc(bytes, isZeroed)) {}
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
