// envsky.h - the sky: a dome around the camera, two layers of clouds, and the sun.
//
// A ramp texture defines the dome's colours from zenith to horizon. The first cloud layer is part of the dome. The
// second one has a dome of its own, in front of the sun. Two skies are blended where regions meet.
#pragma once
#include "engine/map/environment/envint.h"

class EnvSky {
public:
    // settings: blended settings at the camera. sunDirection: direction of the light.
    void Update(f32 seconds, const EnvSettings & settings, const Coord3f & sunDirection);
    void AddModels(const EnvSettings & settings, TArray<HGrModel> * models);
    void PreloadTextures(const EnvSettings & settings);  // loads textures in advance
    void Invalidate() { selection.Invalidate(); }        // for changed settings

    EnvSelection selection;  // refilled before each update

private:
    enum Dome : u32 {
        DOME_SKY,
        DOME_CLOUDS,
        DOMES,
    };
    void BuildDomes();
    void UpdateDomeMaterials();
    void BuildSun(const EnvSettings & settings, const Coord3f & sunDirection);
    HGrTexture FindTexture(EnvFile file) const;

    struct CachedTexture {
        u32 fileId;
        HGrTexture texture;
    };
    struct TextureCache : TArray<CachedTexture> {
        ~TextureCache() {
            for (const CachedTexture & entry : *this) HandleClose(entry.texture);
        }
    };

    TextureCache m_textures;
    TextureOwner m_placeholder;  // transparent
    ModelOwner m_domes[DOMES];
    bool m_hasClouds = false;          // the second layer
    f32 m_scroll[DOMES] = {0, 0.25f};  // fraction of a full turn

    ModelOwner m_sun;
    f32 m_sunSize = 0;
    EnvFile m_sunTexture = nullptr;
    Coord3f m_sunDirection = {};
};
