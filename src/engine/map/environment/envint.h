// envint.h - what the parts of a map's weather share: settings, and which of them count where the camera is.
//
// A setting says all about the weather of a place: its sky, light, fog, water and wind. The map has one for
// everywhere, and regions with their own. What can be mixed is mixed (env.cpp); of what cannot, pictures of the sky
// above all, the two settings that weigh most are shown over each other.
#pragma once
#include "base/rtl/owner.h"
#include "engine/gr/grhandle.h"
#include "engine/map/environment/env.h"

enum EnvGroup : u32 {  // what a region may have of its own
    ENV_GROUP_PLANE = 0x1,
    ENV_GROUP_POST = 0x2,
    ENV_GROUP_FOG = 0x4,
    ENV_GROUP_LIGHT = 0x8,
    ENV_GROUP_UNUSED = 0x20,  // a file that nobody reads
    ENV_GROUP_SKY = 0x40,
    ENV_GROUP_WATER = 0x80,
    ENV_GROUP_WIND = 0x100,
    ENV_GROUP_ALL = 0xFFFFFFFF,
};

using EnvFile = const char16_t *;  // a name in the environment's own list; null: none

// Colours are ARGB.
struct EnvSettings {
    // A flat layer of clouds or mist
    f32 planeOpacity = 1;
    // How far below the plane the ground begins to come out of it, a share of its height.
    f32 planeFadeBand = 0;
    f32 planeHeight = 1600;
    f32 planeTiling = 4;
    f32 planeSpeed = 0.5f;
    EnvFile planeTexture = nullptr;
    // The finished picture
    f32 bloom = 0;
    f32 saturation = 1;
    f32 tintAmount = 0;
    u32 tintColor = 0xFFFFFFFF;
    // Fog by distance, and haze by height
    u32 fogColor = 0xFF608080;
    f32 fogStart = 5000;
    f32 fogEnd = 15000;
    f32 hazeStart = -1000;
    f32 hazeEnd = -1000;
    // Light. The sun's angle is that of the whole map.
    u32 ambientColor = 0xFFC8C8FF;
    f32 ambientIntensity = 0.7f;
    u32 sunColor = 0xFFFFFF80;
    f32 sunIntensity = 0.8f;
    f32 sunAngle = 0.7853982f;
    // Sky
    f32 cloudDomeScale = 1;
    f32 hazeOffset = 0;
    f32 hazeDistance = 0;  // how high the fog reaches up the sky, a share of its height
    EnvFile rampTexture = nullptr;
    EnvFile cloudTexture[2] = {};
    f32 cloudScroll[2] = {};
    f32 sunSize = 0;
    EnvFile sunTexture = nullptr;
    // Water
    u32 technique = 1;
    u32 waterFlags = 7;
    MapWaterLook water = {.waveHeight = 1,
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
    // Wind: angles in radians
    f32 windAzimuth = 0;
    f32 windElevation = 0;
    f32 windGust = 0;  // how far it wanders, 0 to 1
    f32 windStrength = 0;
};

// --- What counts here -------------------------------------------------------------------------------

constexpr u32 ENV_SHOWN = 2;  // settings that are seen at a time

struct EnvChoice {
    const EnvSettings * settings;
    f32 weight;
};

class EnvSelection {
public:
    void Clear() { m_choices.Clear(); }
    void Add(const EnvSettings * settings, f32 weight);  // adds up
    // Keeps the heaviest, with weights that make up 1. True: they are others than the last time, or in another order.
    bool Settle();
    void Forget() { m_formerCount = 0; }  // the next Settle finds others

    u32 Count() const { return m_choices.Count(); }
    const EnvChoice & operator[](u32 index) const { return m_choices[index]; }

private:
    TArray<EnvChoice> m_choices;
    const EnvSettings * m_previous[ENV_SHOWN] = {};
    u32 m_formerCount = 0;
};

// --- Small things -----------------------------------------------------------------------------------

using GeosetOwner = HandleOwner<HGrGeoset>;
using MaterialOwner = HandleOwner<HGrMaterial>;
using ModelOwner = HandleOwner<HGrModel>;
using TextureOwner = HandleOwner<HGrTexture>;

// Share 0 to 1 of a colour's bytes: x is red, y green, z blue.
inline Coord3f EnvUnpackColor(u32 color) {
    return {static_cast<f32>(color >> 16 & 0xFF) / 255, static_cast<f32>(color >> 8 & 0xFF) / 255,
            static_cast<f32>(color & 0xFF) / 255};
}
