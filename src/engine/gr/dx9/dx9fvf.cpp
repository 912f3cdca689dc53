/*
 * Translates the core's format bits to device format bits, and those to the elements of a vertex
 * declaration, with two tables whose row order matters: in the first for matching, in the second
 * for byte offsets.
 */
#include "engine/gr/dx9/dx9fvf.h"

u32 DxFvfFromGr(GrFvf grfvf) {
    static const struct {
        GrFvf grBits;
        u32 d3dBits;
    } FORMAT_BITS[] = {
        // The bone group is stored as a blend index, which needs another position format.
        {GR_FVF_POSITION | GR_FVF_GROUP, D3DFVF_XYZB1 | D3DFVF_LASTBETA_D3DCOLOR},
        {GR_FVF_POSITION, D3DFVF_XYZ},
        {GR_FVF_NORMAL, D3DFVF_NORMAL},
        {GR_FVF_TANGENT, D3DFVF_TANGENT},
        {GR_FVF_BITANGENT, D3DFVF_BITANGENT},
        {GR_FVF_DIFFUSE, D3DFVF_DIFFUSE},
        {GR_FVF_TANGENT_FRAME, D3DFVF_TANGENT_FRAME},
    };
    u32 d3dFvf = 0;
    if (grfvf & GR_FVF_TEXCOORD_MASK) d3dFvf = GR_FVF_TEXCOORD_COUNT(grfvf) << D3DFVF_TEXCOUNT_SHIFT;
    for (const auto & row : FORMAT_BITS) {
        if ((grfvf & row.grBits) != row.grBits) continue;
        d3dFvf |= row.d3dBits;
        // Removing the matched bits keeps the plain position row from matching after the row with
        // the group.
        grfvf &= ~row.grBits;
    }
    return d3dFvf;
}

// The offsets follow the core's order of components: diffuse is before tangent and bitangent.
u32 DxFvfGetElements(u32 format, D3DVERTEXELEMENT9 elements[DX_FVF_MAX_ELEMENTS]) {
    static const struct {
        u32 formatBits;
        u8 type;
        u8 usage;
    } ELEMENTS[] = {
        {D3DFVF_XYZ, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION},
        {D3DFVF_LASTBETA_D3DCOLOR, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_BLENDINDICES},
        {D3DFVF_NORMAL, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_NORMAL},
        {D3DFVF_DIFFUSE, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR},
        {D3DFVF_TANGENT, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_TANGENT},
        {D3DFVF_BITANGENT, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_BINORMAL},
        {D3DFVF_TANGENT_FRAME, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_NORMAL},
        {D3DFVF_TANGENT_FRAME, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_TANGENT},
        {D3DFVF_TANGENT_FRAME, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_BINORMAL},
    };
    u32 count = 0;
    u16 offset = 0;
    auto addElement = [&](u8 type, u8 usage, u8 usageIndex) {
        // `offset` is where the next element begins: position, blend index and normal start at 0,
        // 12 and 16, and whatever follows at 28.
        elements[count++] = {0, offset, type, 0, usage, usageIndex};
        offset += type == D3DDECLTYPE_FLOAT3 ? 12 : type == D3DDECLTYPE_FLOAT2 ? 8 : 4;
    };
    for (const auto & row : ELEMENTS)
        if (format & row.formatBits) addElement(row.type, row.usage, 0);
    const u32 texSetCount = DxFvfTexCount(format) < 8 ? DxFvfTexCount(format) : 8;
    for (u32 i = 0; i < texSetCount; i++)
        addElement(D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD, static_cast<u8>(i));
    // With either the packed frame or the three separate vectors, there are at most 6 elements, 8
    // texture sets and this end mark: 15, which fits in `elements`.
    elements[count++] = D3DDECL_END;
    return count;
}
