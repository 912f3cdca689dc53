#include "engine/map/terrain/tex/trnatlas.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/tex/grtex2d.h"

constexpr u32 LEVELS = 5;  // on the next one, quarters would run into each other
constexpr f32 INSET =
    8.5f / TRN_TILE_TEX_SIDE;  // the border of a quarter, which only keeps smaller levels clean

TrnAtlas::~TrnAtlas() { HandleCloseSafe(m_texture); }

void TrnAtlas::Create(u32 count, TrnTileArt * const * arts) {
    m_count = count;
    while (m_cells.x * m_cells.y <= count) (m_cells.x == m_cells.y ? m_cells.x : m_cells.y) *= 2;
    const Coord2u dims = {m_cells.x * TRN_TILE_TEX_SIDE, m_cells.y * TRN_TILE_TEX_SIDE};
    const ImgBits image = GrImageAlloc(GR_FORMAT_DXT3, dims, LEVELS, nullptr);
    if (!VERIFY(image)) return;
    // Clear grey: what is filtered into a neighbour does not show.
    constexpr TrnAlphaBlock EMPTY = {0, {{0x8410, 0x8410}, 0}};
    for (u32 level = 0; level < LEVELS; ++level) {
        const u64 bytes = ImgCalcFormatLevelSize(GR_FORMAT_DXT3, dims, level);
        for (u64 at = 0; at < bytes; at += sizeof(EMPTY)) MemStore(image[level] + at, EMPTY);
    }
    for (u32 i = 0; i < count; ++i) {
        const ImgBits picture = arts[i]->TakeImage();
        const Coord2u at = {(i + 1) % m_cells.x * TRN_TILE_TEX_SIDE, (i + 1) / m_cells.x * TRN_TILE_TEX_SIDE};
        GrImageBltRect(image, nullptr, GR_FORMAT_DXT3, at, dims, picture, nullptr, GR_FORMAT_DXT3,
                       {0, 0, TRN_TILE_TEX_SIDE, TRN_TILE_TEX_SIDE}, {TRN_TILE_TEX_SIDE, TRN_TILE_TEX_SIDE},
                       LEVELS, 0);
        GrImageFree(picture);
    }
    m_texture = GrTextureCreate(image, GR_FORMAT_DXT3, dims, LEVELS,
                                GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_NO_DETAIL_REDUCTION |
                                    GR_TEXTURE_FORCE_MIP_LEVELS);
}

void TrnAtlas::GetQuarter(u32 cell, const TrnQuarter & quarter, Coord2f (&coords)[TRN_CORNERS]) const {
    constexpr f32 SPAN = 0.5f - 2 * INSET;
    for (u32 i = 0; i < TRN_CORNERS; ++i) {
        const u32 corner = quarter.isTurned ? TRN_CORNERS - 1 - i : i;
        const f32 x =
            INSET + 0.5f * static_cast<f32>(quarter.quarter % 2) + SPAN * static_cast<f32>(corner % 2);
        const f32 y =
            INSET + 0.5f * static_cast<f32>(quarter.quarter / 2) + SPAN * static_cast<f32>(corner / 2);
        coords[i] = {(static_cast<f32>(cell % m_cells.x) + x) / static_cast<f32>(m_cells.x),
                     (static_cast<f32>(cell / m_cells.x) + y) / static_cast<f32>(m_cells.y)};
    }
}

void TrnAtlas::GetCoords(const TrnTileBlend & look, Coords * coords) const {
    u32 count = 0;
    GetQuarter(Cell(look.layers[0].type), {static_cast<i8>(look.variant), false}, (*coords)[count++]);
    // A type that holds two opposite corners takes two layers.
    for (u32 i = 1; i < look.layerCount; ++i)
        for (const TrnQuarter & quarter : g_trnPieces[look.layers[i].corners])
            if (quarter.quarter >= 0 && count < TRN_BLOCK_LAYERS)
                GetQuarter(Cell(look.layers[i].type), quarter, (*coords)[count++]);
    while (count < TRN_BLOCK_LAYERS) GetQuarter(0, {0, false}, (*coords)[count++]);
}
