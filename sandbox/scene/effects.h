// effects.h - what moves by itself: a camp fire with smoke and sparks, lightning between two stones, a wisp
// that leaves a trail, a banner in the wind; and the lights of the evening.
#pragma once
#include "engine/gr/math/grvec.h"
#include "sandbox/scene/assets.h"

class Effects {
public:
    Effects();
    void Update(f32 seconds);

    const std::vector<HGrModel> & Models() const { return m_models; }

private:
    HGrModel AddModel(HGrGeoset geoset, HGrMaterial material, const Coord3f & at, f32 angle = 0);
    void     AddLights();
    void     AddFire();
    void     AddLightning();
    void     AddWisp();
    void     AddBanner();
    void     MoveWisp(f32 seconds);

    Handles               m_handles;
    std::vector<HGrModel> m_models;
    HGrLight              m_fireLight = nullptr;
    HGrLight              m_flashLight = nullptr;
    HGrLight              m_wispLight = nullptr;
    HGrCloud              m_fire = nullptr;
    HGrCloud              m_smoke = nullptr;
    HGrCloud              m_sparks = nullptr;
    HGrLightning          m_lightning = nullptr;
    HGrStreak             m_streak = nullptr;
    HGrModel              m_wisp = nullptr;
    HGrCloth              m_cloth = nullptr;
    HGrModel              m_banner = nullptr;
    Coord3f               m_wispAt = {};
    f32                   m_time = 0;
};
