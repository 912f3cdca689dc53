// envsky.h - the sky: a dome around the camera with its colours, clouds that drift over it, and the sun.
//
// A picture of colours is laid around the dome, its lowest row along the horizon. Clouds of the first kind belong to
// it; those of the second hang before it and before the sun. Where weathers meet, two skies are mixed.
#pragma once
#include "engine/map/environment/envint.h"

class EnvSky {
public:
    // settings: the mix that holds here. sun: where its light falls.
    void Update(f32 seconds, const EnvSettings & settings, const Coord3f & sun);
    void Render(const EnvSettings & settings, TArray<HGrModel> * models);
    void Preload(const EnvSettings & settings);  // its pictures are there when they are wanted
    void Forget() { selection.Forget(); }        // settings have changed

    EnvSelection selection;  // filled anew for each update

private:
    enum Dome : u32 {
        DOME_SKY,
        DOME_CLOUDS,
        DOMES,
    };
    void Build();
    void ChooseMaterials();
    void BuildSun(const EnvSettings & settings, const Coord3f & sun);
    HGrTexture Find(EnvFile file) const;

    struct Picture {
        u32 fileId;
        HGrTexture texture;
    };
    struct Pictures : TArray<Picture> {
        ~Pictures() {
            for (const Picture & each : *this) HandleClose(each.texture);
        }
    };

    Pictures m_pictures;
    TextureOwner m_nothing;  // clear
    ModelOwner m_domes[DOMES];
    bool m_hasClouds = false;  // of the second kind
    f32 m_turns[DOMES] = {0, 0.25f};

    ModelOwner m_sun;
    f32 m_sunSize = 0;
    EnvFile m_sunTexture = nullptr;
    Coord3f m_sunDirection = {};
};
