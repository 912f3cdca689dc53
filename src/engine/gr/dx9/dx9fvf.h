// dx9fvf.h - converts the core's vertex formats to those of the device.
//
// These are Direct3D's FVF codes, with three more bits for vectors that only vertex programs read. Formats with such
// a bit are set by a vertex declaration, all others directly.
#pragma once
#include "engine/gr/ddi.h"
#include "host/device/device.h"

constexpr u32 D3DFVF_TANGENT = 0x10000;
constexpr u32 D3DFVF_BITANGENT = 0x20000;
constexpr u32 D3DFVF_TANGENT_FRAME = 0x40000;  // normal, tangent and bitangent, each packed as a colour
constexpr u32 D3DFVF_PROGRAM_BITS = 0x70000;

// Skinned vertices have their group index in one byte of a blend colour.
constexpr bool DxFvfIsSkinned(u32 format) {
    return (format & (D3DFVF_POSITION_MASK | 0x4000)) == D3DFVF_XYZB1;
}
constexpr u32 DxFvfTexCount(u32 format) { return (format & D3DFVF_TEXCOUNT_MASK) >> D3DFVF_TEXCOUNT_SHIFT; }

u32 DxFvfFromGr(GrFvf grfvf);
// Writes the elements of the vertex declaration, with D3DDECL_END. Returns their count.
constexpr u32 DX_FVF_MAX_ELEMENTS = 16;
u32 DxFvfGetElements(u32 format, D3DVERTEXELEMENT9 elements[DX_FVF_MAX_ELEMENTS]);
