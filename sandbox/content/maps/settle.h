// settle.h - what people have built on a map, with the shadows and the lights that belong to it.
#pragma once
#include "sandbox/content/maps/art.h"
#include <algorithm>

// Where wading ends the ground drops, too steeply to walk: nobody goes on until the sea closes over him.
inline f32 DropFromWading(f32 height) {
    constexpr f32 DEEPEST = -36, BELOW = -150;
    return height > DEEPEST ? height : std::min(height, BELOW);
}

// By the way from the shore, above 0 on land. Even on both sides of it: between tiles the water's edge bends no more than it
// should.
constexpr f32 BeachHeight(f32 fromShore) { return 0.28f * fromShore; }

class Settlement {
public:
    explicit Settlement(MapFile * map) : m_map(map) {}

    u32 Put(u32 file, const Coord2f & at, f32 degrees = 0, f32 scale = 1, f32 lift = 0);  // its number
    // With what belongs to it: a fire gives light, a boat lies on the water.
    void Set(u32 file, const Coord2f & at, f32 degrees);
    void House(const Coord2f & at, f32 degrees, f32 scale = 1);  // another kind than the one before
    void Tree(u32 file, const Coord2f & at, f32 scale = 1);
    void Tower(const Coord2f & at, f32 degrees);
    void Lantern(const Coord2f & at, f32 degrees);
    void Lanterns(const Coord2f & one, const Coord2f & other);  // with one light between them
    void Fire(const Coord2f & at, f32 height = 0, f32 scale = 1);
    // TOWN_GATE between two towers, and so many pieces of wall to each side of it.
    void GateWall(u32 pieces);

protected:
    static constexpr f32 WALL_LENGTH = 190;  // of a piece

    MapFile * m_map;

private:
    u32 m_houses = 0;
};
