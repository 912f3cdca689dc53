// trnbake.h - computes the colour and light textures of a chunk.
//
// Each level of detail halves their size. Colour textures are only baked for far chunks: near chunks
// blend their tile types on the GPU.
//
// The alpha of the light texture is the darkness of slopes and shadows, its colour the shadow colour. The centres of
// its first and last texels are on the edges of the chunk, so that no seam is visible between chunks.
#pragma once
#include "engine/gr/img/img.h"
#include "engine/map/terrain/tex/trnblend.h"
#include "engine/map/terrain/tex/trntile.h"

constexpr u32 TRN_LOD_LEVELS = 4;  // levels of detail of chunks
constexpr u32 TrnColorSide(u32 level) { return 1024 >> level; }
constexpr u32 TrnLightSide(u32 level) { return 256 >> level; }

class TrnColorBaker {  // works in steps of similar cost
public:
    TrnColorBaker(const TrnData & terrain, Coord2u chunk, u32 level);
    ~TrnColorBaker() { MemFree(m_image); }
    TrnColorBaker(const TrnColorBaker &) = delete;

    bool Step(TrnTileArt * const * arts);                       // returns true when complete
    ImgBits Take() { return std::exchange(m_image, nullptr); }  // DXT1; owned by the caller

private:
    void BakeTile(TrnTileArt * const * arts, u32 x, u32 y);
    void BakeSmallerLevels();

    TrnChunkBlend m_blend;
    ImgBits m_image;
    u32 m_chunkLevel;
    u32 m_pieceLevel;  // mip level of the pieces that are being blended
    u32 m_tileRow = 0;
};

ImgBits TrnBakeLight(const TrnData & terrain, Coord2u chunk, u32 level);  // DXT5; owned by the caller
