// trnshadow.h - which places of the ground lie in shadow: computed when a map is made, stored as runs.
//
// A bit is 12 units wide, 8 x 8 of them a tile. A chunk has a border of one tile's width from its neighbours, so that
// shadows can be blurred across the edge.
#pragma once
#include "base/rtl/array.h"

constexpr u32 TRN_SHADOW_BITS_PER_TILE = 8;
constexpr u32 TRN_SHADOW_BORDER = 8;
constexpr u32 TRN_SHADOW_SIDE = 32 * TRN_SHADOW_BITS_PER_TILE + 2 * TRN_SHADOW_BORDER;
constexpr u32 TRN_SHADOW_ROW_BYTES = TRN_SHADOW_SIDE / 8;

struct TrnShadowBitmap {  // the highest bit of a byte is the first; a set one lies in shadow
    u8 rows[TRN_SHADOW_SIDE][TRN_SHADOW_ROW_BYTES];

    bool Get(u32 x, u32 y) const { return rows[y][x / 8] & 0x80 >> x % 8; }
    void Set(u32 x, u32 y) { rows[y][x / 8] |= static_cast<u8>(0x80 >> x % 8); }
};
struct TrnShadowMask {  // the tiles that lie in shadow as a whole, also when it is blurred; bits as above
    u8 rows[32][4];

    bool Get(u32 x, u32 y) const { return rows[y][x / 8] & 0x80 >> x % 8; }
};

void TrnShadowEncode(const TrnShadowBitmap & bitmap, TArray<u8> * output);
bool TrnShadowDecode(u32 bytes, const u8 * data, TrnShadowBitmap * bitmap);  // false: they are no shadows
TrnShadowMask TrnShadowFindFullTiles(const TrnShadowBitmap & bitmap);

class TrnShadows {  // of a map, chunk by chunk
public:
    void Add(u32 bytes, const u8 * coded, const TrnShadowMask & mask);  // the next chunk's
    void Add(const TrnShadowBitmap & bitmap);
    void Clear();

    u32 Count() const { return m_chunks.Count(); }
    const u8 * Coded(u32 chunk, u32 * bytes) const;
    const TrnShadowMask & Mask(u32 chunk) const { return m_chunks[chunk].mask; }
    bool Decode(u32 chunk, TrnShadowBitmap * bitmap) const;

private:
    struct Chunk {
        u32 offset;
        u32 bytes;
        TrnShadowMask mask;
    };
    TArray<Chunk> m_chunks;
    TArray<u8> m_data;
};
