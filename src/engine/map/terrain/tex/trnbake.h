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
    ~TrnColorBaker() { Cancel(); }
    void StartChunk(u32 level);
    bool Step(const TrnChunkBlend & blend, TrnTileArt * const * arts);  // returns true when complete
    ImgBits Take() { return std::exchange(m_image, nullptr); }          // DXT1; owned by the caller
    void Cancel() { MemFree(Take()); }

private:
    void BakeTile(const TrnTileBlend & blend, TrnTileArt * const * arts, u32 x, u32 y);
    void BakeSmallerLevels();

    ImgBits m_image = nullptr;
    u32 m_chunkLevel = 0;
    u32 m_pieceLevel = 0;  // mip level of the pieces that are being blended
    u32 m_tileRow = 0;
};

ImgBits TrnBakeLight(const TrnData & terrain, Coord2u chunk, u32 level);  // DXT5; owned by the caller
