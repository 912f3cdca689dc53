// envplane.h - a flat layer of clouds or mist above the land.
//
// A disc that follows the camera. Its texture stays fixed in the world, apart from drifting with the wind. It fades
// toward its rim, and where terrain rises through it. It is invisible to a camera at the same height.
#pragma once
#include "engine/map/environment/envint.h"

class EnvPlane {
public:
    // Computes a mask for the layer's height, which hides clouds where the terrain rises into them. Must be called
    // for all settings of the map.
    void AddTerrainMask(const TerrainRecord * terrain, const EnvSettings & settings);
    void Update(f32 seconds, const Coord3f & wind);
    void AddModels(const Rect2f & mapRect, const Coord3f & eye, TArray<HGrModel> * models);
    void Invalidate() { selection.Invalidate(); }

    EnvSelection selection;

private:
    void RebuildModels();

    struct TerrainMask {
        f32 height;
        TextureOwner texture;  // alpha: opacity of the clouds
    };
    static constexpr u32 MAX_MASKS = 5;
    TerrainMask m_masks[MAX_MASKS];
    u32 m_maskCount = 0;
    GeosetOwner m_disc;
    ModelOwner m_models[ENV_MAX_LAYERS];  // null: no clouds in this setting
    Coord2f m_drift = {};
};
