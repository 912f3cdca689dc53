// trnbake.h - the two pictures that are computed for a chunk: its colours and its light.
//
// A chunk that is farther away has smaller ones: its level halves them. The colours are blended here once and for all;
// near chunks blend theirs while they are drawn and have only the light.
//
// The light's alpha is the darkness, of slopes and of shadows; its colour is that of the shadows. Its first and its last
// texel lie on the very edges of the chunk, so that neighbours meet without a seam.
#pragma once
#include "engine/gr/img/img.h"
#include "engine/map/terrain/tex/trnlook.h"
#include "engine/map/terrain/tex/trntile.h"

constexpr u32 TRN_LOD_LEVELS = 4;  // of chunks
constexpr u32 TrnColorSide(u32 level) { return 1024 >> level; }
constexpr u32 TrnLightSide(u32 level) { return 256 >> level; }

class TrnColorBaker {  // in steps of about the same work
public:
    ~TrnColorBaker() { Cancel(); }
    void Begin(u32 level);
    bool Step(const TrnChunkBlend & look, TrnTileArt * const * arts);  // true: it is done
    ImgBits Take() { return std::exchange(m_image, nullptr); }         // DXT1; the caller frees it
    void Cancel() { MemFree(Take()); }

private:
    void BakeTile(const TrnTileBlend & look, TrnTileArt * const * arts, u32 x, u32 y);
    void Reduce();

    ImgBits m_image = nullptr;
    u32 m_chunkLevel = 0;
    u32 m_level = 0;  // of the pieces that are being laid out
    u32 m_row = 0;    // of tiles
};

ImgBits TrnBakeLight(const TrnData & ground, Coord2u chunk, u32 level);  // DXT5; the caller frees it
