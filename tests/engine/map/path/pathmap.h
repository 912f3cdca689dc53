// pathmap.h - terrain with outlines, converted and loaded like in the client, and a GEOS reference for it.
#pragma once
#include "../terrain/ground.h"
#include "engine/map/collision/collision.h"
#include "engine/map/path/build/pathformat.h"
#include "engine/map/path/pathint.h"
#include <geos_c.h>

using Outline = std::vector<Coord2i>;  // closed: the last point repeats the first

struct PathMapMaker {
    TerrainMaker ground;
    std::vector<Coord2f> starts;
    std::vector<Outline> walls;
    PropsLayer * props = nullptr;
    u32 flags = 0;
    u32 checksum = 0;

    explicit PathMapMaker(Coord2u tiles = {64, 64}) : ground(tiles) {
        ground.SetHeights([](u32, u32) { return -100.0f; });
    }
    // Boxes and polygons near the centre that cross, overlap and touch; and one start point.
    PathMapMaker(u32 scene, TestRandom * random, u32 side = 64);
    bool Bloat(TArray<u8> * file) const;
    PathState * Load() const;  // null: failed
};

struct PathScope {
    PathState * path;
    explicit PathScope(PathState * made) : path(made) {}
    ~PathScope() {
        if (path) PathDestroy(path);
    }
    PathScope(const PathScope &) = delete;
    operator PathState *() const { return path; }
    PathState * operator->() const { return path; }
};

f64 PathArea(const PathState & path);

// The areas between the walls of a rectangle, and those that contain a start point.
class GeosArea {
public:
    GeosArea(const Rect2f & rect, const std::vector<Outline> & walls, const std::vector<Coord2f> & starts);
    ~GeosArea();
    GeosArea(const GeosArea &) = delete;
    f64 Area() const;
    bool Contains(const Coord2f & point) const;
    f64 DistanceToBorder(const Coord2f & point) const;
    bool Allows(const Coord2f & from, const Coord2f & to) const;  // with a tolerance of 0.1 units

private:
    GEOSGeometry * m_area;
    GEOSGeometry * m_border;
    GEOSGeometry * m_wide;
};
