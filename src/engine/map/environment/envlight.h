// envlight.h - the sunlight of a map, and a fill light.
//
// There are three light zones. The default one, for characters and props, has the sun. The second adds a white fill
// light from beside the camera. The third, for sky and water, only has a sun of its own.
#pragma once
#include "engine/gr/model/grlight.h"
#include "engine/map/environment/envint.h"

class EnvLight {
public:
    EnvLight(const Rect2f & mapRect, const EnvSettings & settings);
    void Update(const Coord3f & viewDirection, const EnvSettings & previous, const EnvSettings & settings);
    void SelectZone(u32 zone) const;
    const Coord3f & SunDirection() const { return m_sunDirection; }  // direction in which the light falls

private:
    Coord3f m_sunDirection;
    HandleOwner<HGrLightZone> m_fillZone, m_sunZone;
    HandleOwner<HGrLight> m_fillLight, m_sunLights[2];
};
