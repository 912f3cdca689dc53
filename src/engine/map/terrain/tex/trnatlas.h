// trnatlas.h - one texture with the images of all tile types, for chunks near the camera.
//
// The GPU blends their tiles: each tile has texture coordinates for three layers. Unused layers point to an empty
// cell.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/map/terrain/tex/trnblend.h"
#include "engine/map/terrain/tex/trntile.h"

class TrnAtlas {
public:
    TrnAtlas() = default;
    ~TrnAtlas();
    TrnAtlas(const TrnAtlas &) = delete;

    void Create(u32 count, TrnTileArt * const * arts);  // takes ownership of the images; type i uses arts[i]
    HGrTexture Texture() const { return m_texture; }

    // Types without their own art use the last one.
    u32 GetCell(u32 type) const { return std::min(type + 1, m_count); }

    // Texture coordinates of a tile's corners, per layer.
    using Coords = Coord2f[TRN_BLOCK_LAYERS][TRN_CORNERS];
    void GetTexCoords(const TrnTileBlend & blend, Coords * coords) const;

private:
    void GetQuadrantTexCoords(u32 cell, const TrnQuadrant & quadrant, Coord2f (&coords)[TRN_CORNERS]) const;

    HGrTexture m_texture = nullptr;
    u32 m_count = 0;
    Coord2u m_gridDims = {1, 1};  // cells; the first one is empty
};
