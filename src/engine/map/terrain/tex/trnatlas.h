// trnatlas.h - the pictures of all types of ground side by side in one texture, for the chunks near the camera.
//
// These are blended while they are drawn: each tile has three places in the atlas, one a layer, and where it has fewer
// the place of an empty cell.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/map/terrain/tex/trnlook.h"
#include "engine/map/terrain/tex/trntile.h"

class TrnAtlas {
public:
    TrnAtlas() = default;
    ~TrnAtlas();
    TrnAtlas(const TrnAtlas &) = delete;

    void Create(u32 count, TrnTileArt * const * arts);  // takes their pictures; type i is arts[i]
    HGrTexture Texture() const { return m_texture; }

    // Types behind the last one look like that one.
    u32 Cell(u32 type) const { return std::min(type + 1, m_count); }

    // Where the corners of a tile lie, layer by layer.
    using Coords = Coord2f[TRN_BLOCK_LAYERS][TRN_CORNERS];
    void GetCoords(const TrnTileBlend & look, Coords * coords) const;

private:
    void GetQuarter(u32 cell, const TrnQuarter & quarter, Coord2f (&coords)[TRN_CORNERS]) const;

    HGrTexture m_texture = nullptr;
    u32 m_count = 0;
    Coord2u m_cells = {1, 1};  // a side; the first cell is empty
};
