// zonefield.h - where each plant stands.
//
// Every level of sizes has a grid of cells, twice as large as those of the level below, with room for five plants each.
// What grows in a cell follows from the areas, from the ground, and from the larger plants near it: it is the same
// whenever and by whomever it is asked for. So a field only remembers the cells asked for last.
#pragma once
#include "base/rtl/owner.h"
#include "engine/map/services/viewfade.h"
#include "engine/map/zones/zonedata.h"
#include "engine/model/model.h"
#include <memory>
#include <vector>

constexpr u32 ZONE_PLANTS_PER_CELL = 5;
constexpr f32 ZoneCellSize(u32 level) { return MAP_TILE_SIZE * static_cast<f32>(1u << level); }

struct ZonePlant {
    Coord3f position;
    ModelRows rows;
    f32 scale;
    u32 place;  // which of the five
    const ZoneLayer * layer;
    const ZoneEntry * entry;

    // Of what one sees
    HandleOwner<HModel> model;  // null until it is first in view
    ViewFade fade;
    u32 alpha = 255;
    u32 frame = 0;  // in which it was last moved on
};

struct ZoneCell {
    Coord2i place = {INT32_MIN, INT32_MIN};  // rows count up; none yet
    u32 count = 0;
    std::unique_ptr<ZonePlant[]> plants;
};

class ZoneField {
public:
    // window: how many cells of a level are looked at together, on each side.
    ZoneField(const Rect2f & mapRect, const ZoneData & data, const u32 (&windows)[ZONE_LEVEL_COUNT]);

    void SetTerrain(const TerrainRecord * terrain);         // what grew on another one is forgotten
    const ZoneCell & At(u32 level, const Coord2i & place);  // stays until cells farther off are asked for
    // Without remembering: plants has room for five.
    void Grow(u32 level, const Coord2i & place, ZoneCell * cell, ZonePlant * plants);

private:
    struct Spot {  // which is tried
        u32 level;
        Coord2i cell;
        Coord2f point;
        f32 radius;
        f32 altitude;  // of the area
        u32 flags;
    };
    bool IsNearLarger(const Spot & spot);
    bool IsGroundGood(const Spot & spot) const;

    struct Level {
        u32 mask = 0;  // of a power of two a side
        std::vector<ZoneCell> cells;
    };
    Rect2f m_mapRect;
    const ZoneData & m_data;
    const TerrainRecord * m_terrain = nullptr;
    Level m_levels[ZONE_LEVEL_COUNT];
};
