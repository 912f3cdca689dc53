// hud.h - what lies over the picture: lines of text, and the pointer.
#pragma once
#include "sandbox/scene/assets.h"

class Hud {
public:
    Hud();
    ~Hud();
    void Update(f32 seconds, const Coord2u & screen);  // counts the frames, too

    const std::vector<HGrModel> & Models() const { return m_models; }

private:
    void Build();
    void Clear();
    void ShowPointer();

    Handles               m_handles;
    HGrTexture            m_pointer = AssetTexture(&m_handles, FILE_POINTER);  // until the device has it
    HGrFont               m_font;                                              // the built-in one
    HGrFont               m_title;                                             // of the data archive
    std::vector<HGrModel> m_models;
    Coord2u               m_screen = {};
    f32                   m_seconds = 0;
    u32                   m_frames = 0;
    u32                   m_rate = 0;
};
