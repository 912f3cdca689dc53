// mapground.h - the background of a world's map: a drawn parchment, and above it a satellite image of the explored
// area.
//
// The satellite image is a few textures. Exploring a block of the map updates the alpha of a block of 4 x 4 texels.
#pragma once
#include "qv/ui/game/map/mapdraw.h"
#include <vector>

class GmMapGround {
public:
    explicit GmMapGround(u32 world);

    HGrModel Parchment() const { return m_parchment; }
    HGrModel Satellite() const { return m_satellite; }
    void UpdateExplored(const Rect2f & rect);  // must be called when the character explores a part of rect

private:
    void BuildParchment();
    void BuildSatellite();
    void UpdateAlpha(const GrRectu & changedTexels);  // in the satellite image as a whole

    const ConstWorld & m_world;
    u32 m_worldIndex;
    u32 m_tileTexels;           // side of a satellite tile
    Coord2u m_satelliteTexels;  // size of all tiles together
    MapModel m_parchment, m_satellite;
    std::vector<MapTexture> m_satelliteTiles;  // in rows
};

constexpr u32 MAP_CHUNK_PIXELS = 512;
constexpr u32 MAP_CHUNK_BLOCKS = MAP_CHUNK_PIXELS / 32;
inline Coord2u MapGetWorldBlocks(const ConstWorld & world) {
    return {world.chunks.x * MAP_CHUNK_BLOCKS, world.chunks.y * MAP_CHUNK_BLOCKS};
}
