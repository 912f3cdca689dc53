// envlight.h - the sun of a map, and a light for what is seen against it.
//
// Three zones share them: the default one has the sun, and is where people and things are drawn. The second also has a
// white light from the side of the camera; the third, of sky and water, has nothing but a sun of its own.
#pragma once
#include "engine/gr/model/grlight.h"
#include "engine/map/environment/envint.h"

class EnvLight {
public:
    EnvLight(const Rect2f & mapRect, const EnvSettings & settings);
    void Update(const Coord3f & view, const EnvSettings & previous, const EnvSettings & settings);
    void SelectZone(u32 zone) const;
    const Coord3f & SunDirection() const { return m_sunDirection; }  // in which its light falls

private:
    Coord3f m_sunDirection;
    HandleOwner<HGrLightZone> m_fillZone, m_sunZone;
    HandleOwner<HGrLight> m_fill, m_suns[2];
};
