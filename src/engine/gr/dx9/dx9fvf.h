// dx9fvf.h - vertex formats, from the core's to the device's.
//
// The device's own codes, and three bits more for what only vertex programs read. A format with one of
// these goes to the device as a vertex declaration, all others as they are.
#pragma once
#include "engine/gr/ddi.h"
#include "host/device/device.h"

constexpr u32 D3DFVF_TANGENT = 0x10000;
constexpr u32 D3DFVF_BITANGENT = 0x20000;
constexpr u32 D3DFVF_TANGENT_FRAME = 0x40000;  // normal, tangent and bitangent, a colour each
constexpr u32 D3DFVF_PROGRAM_BITS = 0x70000;

// The group of a vertex is one byte of a blend colour.
constexpr bool DxFvfIsSkinned(u32 format) {
    return (format & (D3DFVF_POSITION_MASK | 0x4000)) == D3DFVF_XYZB1;
}
constexpr u32 DxFvfTexCount(u32 format) { return (format & D3DFVF_TEXCOUNT_MASK) >> D3DFVF_TEXCOUNT_SHIFT; }

u32 DxFvfFromGr(GrFvf grfvf);
// The elements of a vertex with their offsets, D3DDECL_END included; gives their count.
constexpr u32 DX_FVF_MAX_ELEMENTS = 16;
u32 DxFvfGetElements(u32 format, D3DVERTEXELEMENT9 elements[DX_FVF_MAX_ELEMENTS]);
