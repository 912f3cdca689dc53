// envint.h - internal definitions of the environment: settings, and the selection of those to draw.
//
// An environment setting describes sky, light, fog, water and wind. A map has a global setting, and regions that
// override parts of it. Numbers and colours are blended around the camera (env.cpp). Textures, mainly of the sky,
// cannot be blended: the two settings with the highest weights are drawn on top of each other.
#pragma once
#include "base/rtl/owner.h"
#include "engine/gr/grhandle.h"
#include "engine/map/environment/env.h"

enum EnvGroup : u32 {  // parts of the settings that a region can override
    ENV_GROUP_PLANE = 0x1,
    ENV_GROUP_POST = 0x2,
    ENV_GROUP_FOG = 0x4,
    ENV_GROUP_LIGHT = 0x8,
    ENV_GROUP_UNUSED = 0x20,  // stored in files, but ignored
    ENV_GROUP_SKY = 0x40,
    ENV_GROUP_WATER = 0x80,
    ENV_GROUP_WIND = 0x100,
    ENV_GROUP_ALL = 0xFFFFFFFF,
};

using EnvFile = const char16_t *;  // a name in Environment::names; null: none

// Colours are ARGB.
struct EnvSettings {
    // A flat layer of clouds or mist.
    f32 planeOpacity = 1;
    // Height range in which the layer fades over rising terrain, as a fraction of its height.
    f32 planeFadeBand = 0;
    f32 planeHeight = 1600;
    f32 planeTiling = 4;
    f32 planeSpeed = 0.5f;
    EnvFile planeTexture = nullptr;
    // Post-processing.
    f32 bloom = 0;
    f32 saturation = 1;
    f32 tintAmount = 0;
    u32 tintColor = 0xFFFFFFFF;
    // Fog by distance, haze by height.
    u32 fogColor = 0xFF608080;
    f32 fogStart = 5000;
    f32 fogEnd = 15000;
    f32 hazeStart = -1000;
    f32 hazeEnd = -1000;
    // Light. The sun's angle is the same for the whole map.
    u32 ambientColor = 0xFFC8C8FF;
    f32 ambientIntensity = 0.7f;
    u32 sunColor = 0xFFFFFF80;
    f32 sunIntensity = 0.8f;
    f32 sunAngle = 0.7853982f;
    // Sky.
    f32 cloudDomeScale = 1;
    f32 hazeOffset = 0;
    f32 hazeDistance = 0;  // height of the fog on the sky dome, as a fraction of the dome's height
    EnvFile rampTexture = nullptr;
    EnvFile cloudTexture[2] = {};
    f32 cloudScroll[2] = {};
    f32 sunSize = 0;
    EnvFile sunTexture = nullptr;
    // Water.
    u32 technique = 1;
    u32 waterFlags = 7;
    MapWaterParams water = {.waveHeight = 1,
                            .patternScale = 1,
                            .perturbStrength = 1,
                            .patternSpeed = 1,
                            .perturbScale = 1,
                            .perturbSpeed = 1,
                            .fresnel = 0.5f,
                            .specular = 0,
                            .highlightSize = 0.5f,
                            .absorptionColor = 0xC080B0D0,
                            .surfaceColor = 0x60808080};
    EnvFile patternTexture = nullptr;
    EnvFile perturbTexture = nullptr;
    // Wind; angles in radians.
    f32 windAzimuth = 0;
    f32 windElevation = 0;
    f32 windGust = 0;  // how much the direction varies, 0 to 1
    f32 windStrength = 0;
};

// --- Selection --------------------------------------------------------------------------------------

constexpr u32 ENV_MAX_LAYERS = 2;  // settings that are drawn at the same time

struct EnvLayer {
    const EnvSettings * settings;
    f32 weight;
};

class EnvSelection {
public:
    void Clear() { m_layers.Clear(); }
    void Add(const EnvSettings * settings, f32 weight);  // repeated settings add up their weights
    // Keeps the settings with the highest weights, and scales these to a sum of 1. Returns true if other settings are
    // selected than last time, or in another order.
    bool KeepHeaviestLayers();
    void Invalidate() { m_previousCount = 0; }  // the next selection counts as changed

    u32 Count() const { return m_layers.Count(); }
    const EnvLayer & operator[](u32 index) const { return m_layers[index]; }

private:
    TArray<EnvLayer> m_layers;
    const EnvSettings * m_previousSettings[ENV_MAX_LAYERS] = {};
    u32 m_previousCount = 0;
};

// --- Helpers ----------------------------------------------------------------------------------------

using GeosetOwner = HandleOwner<HGrGeoset>;
using MaterialOwner = HandleOwner<HGrMaterial>;
using ModelOwner = HandleOwner<HGrModel>;
using TextureOwner = HandleOwner<HGrTexture>;

// Returns red, green and blue as x, y and z, from 0 to 1.
inline Coord3f EnvUnpackColor(u32 color) {
    return {static_cast<f32>(color >> 16 & 0xFF) / 255, static_cast<f32>(color >> 8 & 0xFF) / 255,
            static_cast<f32>(color & 0xFF) / 255};
}
