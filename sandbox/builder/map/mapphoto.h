// mapphoto.h - takes pictures of a map: its ground, what stands and grows there, its water and its sky.
#pragma once
#include "engine/map/zones/zonefield.h"
#include "sandbox/builder/map/mapfile.h"
#include "sandbox/builder/photo/photo.h"

class MapRenderer {
public:
    explicit MapRenderer(const MapFile & map);  // which was written, as were the pictures that it names
    ~MapRenderer();
    MapRenderer(const MapRenderer &) = delete;

    Image Render(const RenderCamera & camera, u32 width, u32 height, const MapWeather & weather);

private:
    void AddGround(SoftwareRenderer * photo) const;
    void AddProps(SoftwareRenderer * photo) const;
    void AddPlants(SoftwareRenderer * photo, const Coord3f & eye);
    Color GroundAt(const Coord3f & at, f32 size) const;

    const MapFile & m_map;
    std::vector<RenderTexture> m_tiles;  // one a type of ground
    ZoneData m_zones;
    TerrainRecord * m_terrain;
    ZoneField m_field;
};
