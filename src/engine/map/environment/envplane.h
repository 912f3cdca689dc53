// envplane.h - clouds or mist as a flat layer over the land, at a height of their own.
//
// A disc around the camera, with a picture that keeps its place in the world and drifts with the wind. It thins out
// towards its rim, and where the ground rises through it. From its own height one sees nothing of it.
#pragma once
#include "engine/map/environment/envint.h"

class EnvPlane {
public:
    // Finds out for a height how far the ground reaches into the clouds there. Do so for all settings of the map.
    void AddGround(const TerrainRecord * terrain, const EnvSettings & settings);
    void Update(f32 seconds, const Coord3f & wind);
    void Render(const Rect2f & mapRect, const Coord3f & eye, TArray<HGrModel> * models);
    void Forget() { selection.Forget(); }

    EnvSelection selection;

private:
    void ChooseMaterials();

    struct Ground {
        f32 height;
        TextureOwner texture;  // its alpha is how much of the clouds is left
    };
    static constexpr u32 GROUNDS = 5;
    Ground m_grounds[GROUNDS];
    u32 m_groundCount = 0;
    GeosetOwner m_disc;
    ModelOwner m_models[ENV_SHOWN];  // null: that setting has no clouds here
    Coord2f m_drift = {};
};
