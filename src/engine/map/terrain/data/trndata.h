// trndata.h - all that a map's file knows of its ground, and how it lies there.
//
// The client reads it prepared (TrnDataRead). What is downloaded is smaller: heights are coded, and the light on
// them is left out; TrnDataBloat prepares that. Who makes a map fills a TrnData and writes it (TrnDataWrite), and
// puts things onto the heights as they will come back:
//
//     TrnData ground;
//     ground.Create({128, 128});
//     ...heights.At(x, y) = ...; tileIds, priorities, kinds
//     TrnDataRoundHeights(&ground);   // now shadows, and what stands on it
//     TrnDataWrite(ground, &stripped);
//
// No device, any thread.
#pragma once
#include "engine/map/mapint.h"
#include "engine/map/terrain/data/trngrid.h"
#include "engine/map/terrain/data/trnshadow.h"

constexpr u32 TRN_KIND_BITS = 7;  // of a type's priority and kind

struct TrnShine {  // what lies low mirrors the sky: wet ground
    f32 normalScale = 1;
    f32 height = 0;  // up to which it shines
    f32 scale = 0;
    f32 strength = 0;  // 0: nothing shines
};

struct TrnData {
    Coord2u dims = {};  // tiles
    f32 viewDistance = 8 * MAP_CHUNK_SIZE;
    f32 sunAngle = 0.6981317f;  // 40 degrees; the light falls toward +x
    u16 shadowColor = 0;        // 5:6:5
    f32 ambient = 0.55f;
    f32 diffuse = 0.7f;
    TrnGrid<f32> heights;   // z: land is negative, water lies at 0
    TrnGrid<u8> tileIds;    // the type of ground at each corner
    TrnGrid<u8> light;      // at each corner; computed
    TArray<u8> priorities;  // one a type: the higher lies on top. Equal ones belong to the same type
    TArray<u32> kinds;      // one a type, TRN_KIND_...
    TArray<u8> variants;    // two bits a tile, row by row, the first tile lowest; 0: any
    TrnShadows shadows;     // a chunk each
    bool hasShine = false;
    TrnShine shine;

    void Create(Coord2u tiles);  // whole chunks; zeros, without types and shadows
    Coord2u Chunks() const { return {dims.x / MAP_CHUNK_TILES, dims.y / MAP_CHUNK_TILES}; }
    u32 Variant(u32 x, u32 y) const { return variants[(y * dims.x + x) / 4] >> x % 4 * 2 & 3; }
};

// False: damaged.
bool TrnDataRead(const Rect2f & mapRect, MsReader data, MapProgress * progress, TrnData * ground);
bool TrnDataBloat(const Rect2f & mapRect, MsReader data, MapProgress * progress, TArray<u8> * output);

void TrnDataWrite(const TrnData & ground, TArray<u8> * output);  // as it is downloaded
void TrnDataRoundHeights(TrnData * ground);

// The light that falls on a corner, 255 for all of it, from where the light comes. Corners of a rectangle.
void TrnCalcVertexLight(const TrnGrid<f32> & heights, f32 sunAngle, const GrRectu & vertices,
                        TrnGrid<u8> * light);
