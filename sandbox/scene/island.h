// island.h - what stands still: an island in a lake, hills around it, the evening sky.
//
// A ring of old stones stands on its top, trees on its slopes. The lake is a mirror: before each picture the
// island is drawn once more, from below, into a texture.
#pragma once
#include "engine/gr/math/grvec.h"
#include "sandbox/scene/assets.h"

constexpr u32 DUSK_COLOR = 0xFF6A5568;  // far things fade into it

f32 IslandHeight(f32 x, f32 y);  // of the ground; the water is at 0

class Island {
public:
    Island();
    void Move(const Coord3f & eye, f32 seconds);  // the sky stays around the eye; the crystal turns

    const std::vector<HGrModel> & Models() const { return m_models; }
    HGrModel                      Water() const { return m_water; }
    HGrTexture                    Mirror() const { return m_mirror; }

private:
    HGrModel AddModel(HGrGeoset geoset, HGrMaterial material, const Coord3f & at = {}, f32 angle = 0,
                      f32 size = 1);
    void     AddGround();
    void     AddStones();
    void     AddTrees();
    void     AddSky();
    void     AddWater();

    Handles               m_handles;
    std::vector<HGrModel> m_models;
    HGrModel              m_sky = nullptr;
    HGrModel              m_crystal = nullptr;
    HGrModel              m_water = nullptr;
    HGrTexture            m_mirror = nullptr;
    f32                   m_time = 0;
};
