// maprenderer.h - renders views of a map with its terrain, props, plants, water and sky.
#pragma once
#include "engine/map/zones/zonefield.h"
#include "sandbox/builder/map/mapfile.h"
#include "sandbox/builder/render/renderer.h"

class MapRenderer {
public:
    explicit MapRenderer(const MapFile & map);  // the map and its textures must have been written
    ~MapRenderer();
    MapRenderer(const MapRenderer &) = delete;

    Image Render(const RenderCamera & camera, u32 width, u32 height, const MapWeather & weather);

private:
    void AddGround(SoftwareRenderer * renderer) const;
    void AddProps(SoftwareRenderer * renderer) const;
    void AddPlants(SoftwareRenderer * renderer, const Coord3f & eye);
    Color GetGroundColor(const Coord3f & position, f32 size) const;
    f32 GetSurfOpacity(const Coord3f & position) const;

    const MapFile & m_map;
    std::vector<RenderTexture> m_tiles;  // one per type of ground
    ZoneData m_zones;
    TerrainRecord * m_terrain;
    ZoneField m_field;
};
