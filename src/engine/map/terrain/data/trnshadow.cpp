/*
 * Packs shadow bitmaps into run lengths, unpacks them, and keeps those of a map back to back in
 * one byte array. Each chunk records its offset and size in that array, along with a mask of the
 * tiles that lie wholly in shadow. Encoder and decoder both restart with light on every row, so no
 * run crosses from one row into the next.
 */
#include "engine/map/terrain/data/trnshadow.h"

// Each row is a sequence of run lengths, alternately light and shadow, starting with light. RUN_CONTINUES stands for
// MAX_RUN bits that the next code continues.
constexpr u8 RUN_CONTINUES = 255;
constexpr u32 MAX_RUN = 254;

void TrnShadowEncode(const TrnShadowBitmap & bitmap, TArray<u8> * output) {
    for (u32 y = 0; y < TRN_SHADOW_SIDE; ++y) {
        bool isShadow = false;
        for (u32 x = 0; x < TRN_SHADOW_SIDE; isShadow = !isShadow) {
            const u32 begin = x;
            while (x < TRN_SHADOW_SIDE && bitmap.Get(x, y) == isShadow) ++x;
            u32 runLength = x - begin;
            // A run of 300 becomes 255, 46, while one of exactly 254 is the single byte 254. A row
            // that starts in shadow begins with a run of 0.
            for (; runLength > MAX_RUN; runLength -= MAX_RUN) output->Add(RUN_CONTINUES);
            output->Add(static_cast<u8>(runLength));
        }
    }
}

// Sets the bits from begin to end - 1: single bits up to a byte boundary, then whole bytes, then
// the rest. For 5 to 18 these are bits 5 to 7, byte 1, and bits 16 and 17.
static void SetBitRange(u8 * row, u32 begin, u32 end) {
    for (; begin < end && begin % 8; ++begin) row[begin / 8] |= static_cast<u8>(0x80 >> begin % 8);
    for (; begin + 8 <= end; begin += 8) row[begin / 8] = 0xFF;
    for (; begin < end; ++begin) row[begin / 8] |= static_cast<u8>(0x80 >> begin % 8);
}

bool TrnShadowDecode(u32 bytes, const u8 * data, TrnShadowBitmap * bitmap) {
    const u8 * end = data + bytes;
    MemZero(bitmap, sizeof(*bitmap));
    for (auto & row : bitmap->rows) {
        bool isShadow = false;
        u32 x = 0;
        while (x < TRN_SHADOW_SIDE) {
            if (data == end) return false;
            const u8 code = *data++;
            const u32 runLength = std::min<u32>(code, MAX_RUN);
            // Checked before any bit is set, since a longer run would write past the end of the
            // row.
            if (runLength > TRN_SHADOW_SIDE - x) return false;
            if (isShadow) SetBitRange(row, x, x + runLength);
            x += runLength;
            if (code != RUN_CONTINUES) isShadow = !isShadow;
        }
    }
    return true;
}

TrnShadowMask TrnShadowFindShadowedTiles(const TrnShadowBitmap & bitmap) {
    constexpr u32 WINDOW_SIDE = TRN_SHADOW_BITS_PER_TILE + 2;  // a tile with one bit around it
    TrnShadowMask mask = {};
    for (u32 tileY = 0; tileY < TRN_SHADOW_TILES; ++tileY) {
        for (u32 tileX = 0; tileX < TRN_SHADOW_TILES; ++tileX) {
            // One more bit on each side, since the blur has a radius of one bit.
            const u32 x0 = TRN_SHADOW_BORDER + tileX * TRN_SHADOW_BITS_PER_TILE - 1;
            const u32 y0 = TRN_SHADOW_BORDER + tileY * TRN_SHADOW_BITS_PER_TILE - 1;
            bool isShadowed = true;
            // The border keeps the window inside the bitmap: it spans bits 7 to 16 for tile 0, and
            // 255 to 264 of 272 for tile 31.
            for (u32 i = 0; isShadowed && i < WINDOW_SIDE * WINDOW_SIDE; ++i)
                isShadowed = bitmap.Get(x0 + i % WINDOW_SIDE, y0 + i / WINDOW_SIDE);
            if (isShadowed) mask.rows[tileY][tileX / 8] |= static_cast<u8>(0x80 >> tileX % 8);
        }
    }
    return mask;
}

void TrnShadows::Add(u32 bytes, const u8 * compressed, const TrnShadowMask & mask) {
    // The count before appending is the chunk's offset, so this must precede AddArray. Offsets,
    // unlike pointers, stay valid when the array grows.
    m_chunks.Add({m_data.Count(), bytes, mask});
    m_data.AddArray(compressed, bytes);
}
void TrnShadows::Add(const TrnShadowBitmap & bitmap) {
    const u32 offset = m_data.Count();
    TrnShadowEncode(bitmap, &m_data);
    m_chunks.Add({offset, m_data.Count() - offset, TrnShadowFindShadowedTiles(bitmap)});
}
void TrnShadows::Clear() {
    m_chunks.Clear();
    m_data.Clear();
}

const u8 * TrnShadows::GetCompressed(u32 chunk, u32 * bytes) const {
    *bytes = m_chunks[chunk].bytes;
    return m_data.Data() + m_chunks[chunk].offset;
}
bool TrnShadows::Decode(u32 chunk, TrnShadowBitmap * bitmap) const {
    u32 bytes;
    const u8 * compressed = GetCompressed(chunk, &bytes);
    return TrnShadowDecode(bytes, compressed, bitmap);
}
