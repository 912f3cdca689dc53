// trnshadow.h - shadows on the terrain: computed when a map is built, stored run-length encoded.
//
// A bit covers 12 x 12 units, a tile 8 x 8 bits. The bitmap of a chunk includes a border of one tile from its
// neighbours, so that blurred shadows continue across the chunk's edge.
#pragma once
#include "base/rtl/array.h"

constexpr u32 TRN_SHADOW_TILES = 32;  // per side of a chunk
constexpr u32 TRN_SHADOW_BITS_PER_TILE = 8;
constexpr u32 TRN_SHADOW_BORDER = 8;
constexpr u32 TRN_SHADOW_SIDE = TRN_SHADOW_TILES * TRN_SHADOW_BITS_PER_TILE + 2 * TRN_SHADOW_BORDER;
constexpr u32 TRN_SHADOW_ROW_BYTES = TRN_SHADOW_SIDE / 8;

struct TrnShadowBitmap {  // set: in shadow; most significant bit first
    u8 rows[TRN_SHADOW_SIDE][TRN_SHADOW_ROW_BYTES];

    bool Get(u32 x, u32 y) const { return rows[y][x / 8] & 0x80 >> x % 8; }
    void Set(u32 x, u32 y) { rows[y][x / 8] |= static_cast<u8>(0x80 >> x % 8); }
};
struct TrnShadowMask {  // set: the whole tile is in shadow, even after blurring; most significant bit first
    u8 rows[TRN_SHADOW_TILES][TRN_SHADOW_TILES / 8];

    bool Get(u32 x, u32 y) const { return rows[y][x / 8] & 0x80 >> x % 8; }
};

void TrnShadowEncode(const TrnShadowBitmap & bitmap, TArray<u8> * output);
// Returns false if the data is invalid.
bool TrnShadowDecode(u32 bytes, const u8 * data, TrnShadowBitmap * bitmap);
TrnShadowMask TrnShadowFindShadowedTiles(const TrnShadowBitmap & bitmap);

class TrnShadows {  // of a map, per chunk
public:
    void Add(u32 bytes, const u8 * compressed, const TrnShadowMask & mask);  // chunks are added row by row
    void Add(const TrnShadowBitmap & bitmap);
    void Clear();

    u32 Count() const { return m_chunks.Count(); }
    const u8 * GetCompressed(u32 chunk, u32 * bytes) const;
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
