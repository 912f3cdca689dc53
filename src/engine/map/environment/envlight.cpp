#include "engine/map/environment/envlight.h"
#include <cmath>

constexpr f32 FILL_LIGHT_RATIO = 0.35f;  // relative to the sun's intensity
// Size of the partition's cells for local lights: about the range of a lamp.
constexpr u32 LIGHT_CELL_TILES = 8;

static Coord3f GetSunDirection(const EnvSettings & settings) {
    return {std::cos(settings.sunAngle), 0, std::sin(settings.sunAngle)};
}

EnvLight::EnvLight(const Rect2f & mapRect, const EnvSettings & settings)
    : m_sunDirection(GetSunDirection(settings)), m_fillZone(GrLightZoneCreate(0)),
      m_sunZone(GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE)),
      m_fillLight(GrLightCreateInZone(m_fillZone, GR_LIGHT_DIRECTIONAL, GR_WHITE,
                                      settings.sunIntensity * FILL_LIGHT_RATIO)),
      m_sunLights{
          GrLightCreate(GR_LIGHT_DIRECTIONAL, settings.sunColor, settings.sunIntensity),
          GrLightCreateInZone(m_sunZone, GR_LIGHT_DIRECTIONAL, settings.sunColor, settings.sunIntensity)} {
    for (const HGrLight sun : m_sunLights) {
        GrLightSetDirection(sun, m_sunDirection, GR_WORLD_SPACE);
        GrLightSetColorSecondary(sun, settings.ambientColor, settings.ambientIntensity);
    }
    GrLightZoneSetPartition(nullptr, mapRect, LIGHT_CELL_TILES);
}

void EnvLight::Update(const Coord3f & viewDirection, const EnvSettings & previous,
                      const EnvSettings & settings) {
    m_sunDirection = GetSunDirection(settings);
    const bool isSunChanged =
        settings.sunColor != previous.sunColor || settings.sunIntensity != previous.sunIntensity;
    const bool isAmbientChanged = settings.ambientColor != previous.ambientColor ||
                                  settings.ambientIntensity != previous.ambientIntensity;
    for (const HGrLight sun : m_sunLights) {
        if (isSunChanged) GrLightSetColor(sun, settings.sunColor, settings.sunIntensity);
        if (isAmbientChanged) GrLightSetColorSecondary(sun, settings.ambientColor, settings.ambientIntensity);
        if (settings.sunAngle != previous.sunAngle) GrLightSetDirection(sun, m_sunDirection, GR_WORLD_SPACE);
    }
    if (isSunChanged) GrLightSetColor(m_fillLight, GR_WHITE, settings.sunIntensity * FILL_LIGHT_RATIO);

    // The fill light comes from 60 degrees beside the view direction. If that is vertical, any axis will do.
    constexpr f32 FILL_LIGHT_ANGLE = 1.0471976f;
    const f32 length = std::hypot(viewDirection.x, viewDirection.y);
    const Coord3f axis =
        length > 1e-4f ? Coord3f{viewDirection.y / length, -viewDirection.x / length, 0} : Coord3f{1, 0, 0};
    GrLightSetDirection(
        m_fillLight,
        MathRotateAxis({-viewDirection.x, -viewDirection.y, -viewDirection.z}, axis, FILL_LIGHT_ANGLE),
        GR_WORLD_SPACE);
}

void EnvLight::SelectZone(u32 zone) const {
    if (!VERIFY(zone < ENV_LIGHT_ZONES)) return;
    if (zone)
        GrLightZoneSetCurrent(zone == ENV_LIGHT_ZONE_FILL ? m_fillZone : m_sunZone);
    else
        GrLightZoneResetCurrent();
}
