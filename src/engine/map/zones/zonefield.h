// zonefield.h - generates the positions of plants.
//
// Each level has a grid of cells, twice as large as those of the previous level, with up to five plants each. The
// plants of a cell depend only on the areas, the terrain, and larger plants nearby, so they can be generated again at
// any time. A ZoneField caches the most recently used cells.
#pragma once
#include "base/rtl/owner.h"
#include "engine/map/services/viewfade.h"
#include "engine/map/zones/zonedata.h"
#include "engine/model/model.h"
#include <memory>
#include <vector>

struct RandomStream;

constexpr u32 ZONE_PLANTS_PER_CELL = 5;
constexpr f32 ZoneCellSize(u32 level) { return MAP_TILE_SIZE * static_cast<f32>(1u << level); }

struct ZonePlant {
    Coord3f position;
    ModelOrientation orientation;
    f32 scale;
    u32 slot;  // 0 to 4
    const ZoneLayer * layer;
    const ZoneEntry * entry;

    // Used for rendering.
    HandleOwner<HModel> model;  // null until first visible
    ViewFade fade;
    u32 alpha = 255;
    u32 lastAnimatedFrame = 0;  // prevents animating twice in a frame
};

struct ZoneCell {
    Coord2i coord = {INT32_MIN, INT32_MIN};  // the row counts upward; INT32_MIN: empty
    u32 count = 0;
    std::unique_ptr<ZonePlant[]> plants;
};

class ZoneField {
public:
    // windows: number of cells per side that are in use at the same time, for each level.
    ZoneField(const Rect2f & mapRect, const ZoneData & data, const u32 (&windowSides)[ZONE_LEVEL_COUNT]);

    void SetTerrain(const TerrainRecord * terrain);  // clears all cells
    const ZoneCell & GetOrGenerateCell(u32 level,
                                       const Coord2i & coord);  // valid until distant cells are requested
    // Generates a cell without caching it. plants must have ZONE_PLANTS_PER_CELL elements.
    void GenerateCell(u32 level, const Coord2i & coord, ZoneCell * cell, ZonePlant * plants);

private:
    struct Candidate {  // position to be tested
        u32 level;
        Coord2i cell;
        Coord2f point;
        f32 radius;
        f32 waterZ;
        u32 flags;
    };
    bool IsTooCloseToLargerPlant(const Candidate & candidate);
    bool IsGroundSuitable(const Candidate & candidate) const;
    // Sets position, orientation and scale. The plant's layer must be set.
    void PlacePlant(const Candidate & candidate, RandomStream * random, ZonePlant * plant) const;

    struct Level {
        u32 indexMask = 0;  // the number of cells per side, a power of two, minus 1
        std::vector<ZoneCell> cells;
    };
    Rect2f m_mapRect;
    const ZoneData & m_data;
    const TerrainRecord * m_terrain = nullptr;
    Level m_levels[ZONE_LEVEL_COUNT];
};
