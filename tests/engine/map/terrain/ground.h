// ground.h - creates terrains for tests from a height function, in the file format.
#pragma once
#include "engine/map/terrain/trnint.h"
#include "testlib/test.h"
#include <cmath>

// Turns a height function into a loaded terrain. Heights, tile types and other fields are set in
// data first. Load then writes them in the stripped format, bloats that and creates a record from
// the result, so later changes to data do not reach a terrain already loaded. TerrainScope takes
// over such a record and destroys it when the test leaves the scope.
struct TerrainMaker {
    TrnData data;

    explicit TerrainMaker(Coord2u tiles) {
        data.Create(tiles);
        // A tile type is an index into both lists: type 2 has priority 3 and kind 0x40.
        for (const u8 priority : {1, 5, 3, 2}) data.priorities.Add(priority);
        for (const u32 kind : {0x4u, 0x8u, 0x40u, 0x2u}) data.kinds.Add(kind);
    }
    Rect2f Rect() const {  // centred on the origin
        // The integer division drops the remainder: 64 tiles start one chunk before zero, 32 tiles
        // start at zero.
        const f32 x0 = -static_cast<f32>(data.dims.x / 64) * MAP_CHUNK_SIZE,
                  y0 = -static_cast<f32>(data.dims.y / 64) * MAP_CHUNK_SIZE;
        return {x0, y0, x0 + static_cast<f32>(data.dims.x) * MAP_TILE_SIZE,
                y0 + static_cast<f32>(data.dims.y) * MAP_TILE_SIZE};
    }
    template <class F>
    void SetHeights(const F & height) {  // arguments: column and row of a vertex
        // Stops before the extra vertices in column dims.x and row dims.y.
        for (u32 y = 0; y < data.dims.y; ++y)
            for (u32 x = 0; x < data.dims.x; ++x) data.heights.At(x, y) = height(x, y);
    }
    void SetRoughHills(f32 roughness, TestRandom * random) {
        SetHeights([&](u32 x, u32 y) {
            const f32 hill = 600 * std::sin(static_cast<f32>(x) / 13) * std::cos(static_cast<f32>(y) / 9);
            return std::round(hill + roughness * (random->Unit() - 0.5f));
        });
    }
    TerrainRecord * Load(u32 mapFlags, MapPurpose purpose, const MapFileNames & names = {}) const {
        TArray<u8> stripped, bloated;
        MapProgress progress;
        TrnDataWrite(data, &stripped);
        if (!TrnBloat(Rect(), {stripped.Data(), stripped.Count()}, &progress, &bloated)) return nullptr;
        return TrnCreateFromData(Rect(), mapFlags, {bloated.Data(), bloated.Count()}, names, &progress,
                                 purpose);
    }
};

struct TerrainScope {
    TerrainRecord * terrain;
    explicit TerrainScope(TerrainRecord * made) : terrain(made) {}
    ~TerrainScope() {
        if (terrain) TrnDestroy(terrain);
    }
    // A copy would destroy the same record twice.
    TerrainScope(const TerrainScope &) = delete;
    TerrainRecord * operator->() const { return terrain; }
    operator TerrainRecord *() const { return terrain; }
};
