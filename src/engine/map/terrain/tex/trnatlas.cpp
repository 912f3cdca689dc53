/*
 * Copies the tile images into the cells of one texture, and computes where the layers of a tile
 * lie in it. Create must run before GetTexCoords, because the coordinates are divided by the grid
 * size that it sets. A cell is split into four quadrants, and each set of coordinates covers one
 * of them.
 */
#include "engine/map/terrain/tex/trnatlas.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/tex/grtex2d.h"

constexpr u32 MIP_LEVELS = 5;  // further levels would blend neighbouring quadrants
constexpr f32 INSET =
    8.5f / TRN_TILE_TEX_SIDE;  // border around quadrants, which keeps smaller mip levels clean

TrnAtlas::~TrnAtlas() { HandleCloseSafe(m_texture); }

void TrnAtlas::Create(u32 count, TrnTileArt * const * arts) {
    // One more cell than arts: cell 0 stays empty.
    m_count = count;
    // Doubles the width and the height in turn until there are more cells than arts: 5 arts take
    // the grid from 1 x 1 through 2 x 1 and 2 x 2 to 4 x 2.
    while (m_gridDims.x * m_gridDims.y <= count)
        (m_gridDims.x == m_gridDims.y ? m_gridDims.x : m_gridDims.y) *= 2;
    const Coord2u dims = {m_gridDims.x * TRN_TILE_TEX_SIDE, m_gridDims.y * TRN_TILE_TEX_SIDE};
    const ImgBits image = GrImageAlloc(GR_FORMAT_DXT3, dims, MIP_LEVELS);
    if (!VERIFY(image)) return;
    // Transparent grey, so that filtering across cell edges is invisible.
    constexpr TrnAlphaBlock EMPTY = {0, {{0x8410, 0x8410}, 0}};
    for (u32 level = 0; level < MIP_LEVELS; ++level) {
        const u64 bytes = ImgCalcFormatLevelSize(GR_FORMAT_DXT3, dims, level);
        for (u64 offset = 0; offset < bytes; offset += sizeof(EMPTY)) MemStore(image[level] + offset, EMPTY);
    }
    for (u32 i = 0; i < count; ++i) {
        const ImgBits tileImage = arts[i]->TakeImage();
        // Cells are numbered row by row: in a grid 4 cells wide, art 4 goes to cell 5, in column 1
        // of row 1.
        const Coord2u corner = {(i + 1) % m_gridDims.x * TRN_TILE_TEX_SIDE,
                                (i + 1) / m_gridDims.x * TRN_TILE_TEX_SIDE};
        GrImageBltRect(image, nullptr, GR_FORMAT_DXT3, corner, dims, tileImage, nullptr, GR_FORMAT_DXT3,
                       {0, 0, TRN_TILE_TEX_SIDE, TRN_TILE_TEX_SIDE}, {TRN_TILE_TEX_SIDE, TRN_TILE_TEX_SIDE},
                       MIP_LEVELS, 0);
        GrImageFree(tileImage);
    }
    m_texture = GrTextureCreate(image, GR_FORMAT_DXT3, dims, MIP_LEVELS,
                                GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_NO_DETAIL_REDUCTION |
                                    GR_TEXTURE_FORCE_MIP_LEVELS);
}

void TrnAtlas::GetQuadrantTexCoords(u32 cell, const TrnQuadrant & quadrant,
                                    Coord2f (&coords)[TRN_CORNERS]) const {
    constexpr f32 SPAN = 0.5f - 2 * INSET;
    for (u32 i = 0; i < TRN_CORNERS; ++i) {
        // Counting the corners from the other end turns the image by 180 degrees. In quadrant 3,
        // corner 0 then gets x = y = 1 - INSET instead of 0.5 + INSET.
        const u32 corner = quadrant.isRotated ? TRN_CORNERS - 1 - i : i;
        const f32 x =
            INSET + 0.5f * static_cast<f32>(quadrant.index % 2) + SPAN * static_cast<f32>(corner % 2);
        const f32 y =
            INSET + 0.5f * static_cast<f32>(quadrant.index / 2) + SPAN * static_cast<f32>(corner / 2);
        coords[i] = {(static_cast<f32>(cell % m_gridDims.x) + x) / static_cast<f32>(m_gridDims.x),
                     (static_cast<f32>(cell / m_gridDims.x) + y) / static_cast<f32>(m_gridDims.y)};
    }
}

// The lowest layer fills the tile with the quadrant chosen by the variant. Higher layers add one
// set of coordinates per piece, until TRN_BLOCK_LAYERS sets are used and further pieces are
// dropped. Sets left over point to the transparent cell, so they add nothing to the blend.
void TrnAtlas::GetTexCoords(const TrnTileBlend & blend, Coords * coords) const {
    constexpr u32 EMPTY_CELL = 0;
    u32 count = 0;
    GetQuadrantTexCoords(GetCell(blend.layers[0].type),
                         {.index = static_cast<i8>(blend.variant), .isRotated = false}, (*coords)[count++]);
    // A type with two opposite corners uses two layers.
    for (u32 i = 1; i < blend.layerCount; ++i)
        for (const TrnQuadrant & quadrant : g_trnPieceQuadrants[blend.layers[i].cornerMask])
            if (quadrant.index >= 0 && count < TRN_BLOCK_LAYERS)
                GetQuadrantTexCoords(GetCell(blend.layers[i].type), quadrant, (*coords)[count++]);
    while (count < TRN_BLOCK_LAYERS) GetQuadrantTexCoords(EMPTY_CELL, {}, (*coords)[count++]);
}
