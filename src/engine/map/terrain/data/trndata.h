// trndata.h - the terrain chunk of a map file: heights, tile types, light and shadows.
//
// The chunk exists in two forms. The downloaded one is small: heights are compressed, and their light is missing.
// TrnDataBloat converts it once into the prepared form, which TrnDataRead loads. Tools that build maps fill a TrnData
// and write the downloaded form with TrnDataWrite. Compression changes heights slightly, so they apply
// TrnDataRoundHeights before they compute shadows or place props:
//
//     TrnData terrain;
//     terrain.Create({128, 128});
//     ...heights.At(x, y) = ...; tileTypes, priorities, kinds
//     TrnDataRoundHeights(&terrain);
//     TrnDataWrite(terrain, &stripped);
//
// Needs no graphics device; callable from any thread.
#pragma once
#include "engine/map/mapint.h"
#include "engine/map/terrain/data/trngrid.h"
#include "engine/map/terrain/data/trnshadow.h"

constexpr u32 TRN_KIND_BITS = 7;  // width of stored priorities and kinds
constexpr u32 TRN_VARIANTS_PER_BYTE = 4;

struct TrnShine {  // wet ground: terrain below a height reflects the sky
    f32 normalScale = 1;
    f32 height = 0;  // highest altitude that shines, above water level
    f32 scale = 0;
    f32 strength = 0;  // 0: off
};

struct TrnData {
    Coord2u dims = {};  // tiles
    f32 viewDistance = 8 * MAP_CHUNK_SIZE;
    f32 sunAngle = 0.6981317f;  // 40 degrees above the horizon; light falls toward +x
    u16 shadowColor = 0;        // 5:6:5
    f32 ambient = 0.55f;
    f32 diffuse = 0.7f;
    TrnGrid<f32> heights;   // z, which points down: land is negative, the water surface is 0
    TrnGrid<u8> tileTypes;  // tile type per vertex
    TrnGrid<u8> light;      // 0 to 255 per vertex; computed from the heights
    TArray<u8> priorities;  // per tile type. Higher ones cover lower ones; equal ones do not blend
    TArray<u32> kinds;      // TRN_KIND_..., per tile type
    TArray<u8> variants;    // 2 bits per tile, row by row, lowest bits first; 0: chosen at random
    TrnShadows shadows;     // per chunk
    bool hasShine = false;
    TrnShine shine;

    // tiles: multiples of MAP_CHUNK_TILES. Zeroes the grids; adds no tile types or shadows.
    void Create(Coord2u tiles);
    Coord2u Chunks() const { return {dims.x / MAP_CHUNK_TILES, dims.y / MAP_CHUNK_TILES}; }
    u32 Variant(u32 x, u32 y) const { return variants[(y * dims.x + x) / 4] >> x % 4 * 2 & 3; }
};

// Both return false if the data is damaged.
bool TrnDataRead(const Rect2f & mapRect, MsReader data, MapProgress * progress, TrnData * terrain);
bool TrnDataBloat(const Rect2f & mapRect, MsReader data, MapProgress * progress, TArray<u8> * output);

void TrnDataWrite(const TrnData & terrain, TArray<u8> * output);  // writes the downloaded form
// Replaces heights by what they become after compression.
void TrnDataRoundHeights(TrnData * terrain);

// Computes the light on a rectangle of vertices: 0 unlit, 255 facing the sun.
void TrnCalcVertexLight(const TrnGrid<f32> & heights, f32 sunAngle, const GrRectu & vertices,
                        TrnGrid<u8> * light);
