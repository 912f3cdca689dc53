// mapground.h - the two grounds of a world's map: a drawing of all of it, and over that what is known of the land, as seen
// from far above.
//
// The second one is a few textures whose transparency is written anew wherever something is explored: one block of texels
// for each block that the character may know.
#pragma once
#include "qv/ui/game/map/mapdraw.h"
#include <vector>

class GmMapGround {
public:
    explicit GmMapGround(u32 world);

    HGrModel Parchment() const { return m_parchment; }
    HGrModel Satellite() const { return m_satellite; }
    void UpdateExplored(const Rect2f & rect);  // of the map: something in it became known

private:
    void BuildParchment();
    void BuildSatellite();
    void UpdateAlpha(const GrRectu & texels);  // of all tiles together

    const ConstWorld & m_world;
    u32 m_index;
    u32 m_side;      // of a satellite tile, in texels
    Coord2u m_size;  // of all
    MapModel m_parchment, m_satellite;
    std::vector<MapTexture> m_tiles;  // of the satellite, row by row
};

constexpr u32 MAP_CHUNK_PIXELS = 512;
constexpr u32 MAP_CHUNK_BLOCKS = MAP_CHUNK_PIXELS / 32;
inline Coord2u MapWorldBlocks(const ConstWorld & world) {
    return {world.chunks.x * MAP_CHUNK_BLOCKS, world.chunks.y * MAP_CHUNK_BLOCKS};
}
