// uipgstage.h - the landscape behind the pre-game screens: a terrace above a lake, with a character on a pedestal.
//
// The frame of the pre-game scene (uipregame.h) opens it, sets the character, and has it rendered.
#pragma once
#include "qv/ui/char/uipgcamera.h"

class UiPregameStage {
public:
    void Open(FrameId frame);
    void Close();

    const Coord3f & Focus() const { return m_focusPoint; }  // the position of the character
    const Coord3f & Facing() const { return m_facing; }     // the direction in which it looks
    UiPregameCamera camera;

    void SetCharModel(const UiCharModelRef & charModel);  // null: none
    void SetView(UiPregameView view);
    void AdjustCamera();   // after a change of the character's height, or of the frame's size
    void ScalePedestal();  // to the character's size

    // Call it once per frame before rendering. Advances the camera and the animations of all characters.
    void Update(f32 seconds, u32 count, const UiCharModelRef * charModels);
    void Render(f32 seconds);

private:
    enum Prop : u32 {
        PROP_BACKDROP,
        PROP_LANDSCAPE,
        PROP_FIRES,
        PROP_LAKE,
        PROP_PEDESTAL,
        PROP_SELECTION_EFFECT,  // effect around the character's head
        PROP_POOL,              // reflects the rendered scene
        PROP_SKY,
        PROP_COUNT,
    };
    void LoadProps();
    void CreateLights();
    void PlaceSelectionEffect();
    void AddToFrame(Prop prop, f32 seconds) { ModelAnimate(m_props[prop], seconds, &m_models); }

    FrameId m_frame = FRAME_NONE;
    HandleOwner<HModel> m_props[PROP_COUNT];
    HandleOwner<HGrLight> m_sun, m_fillLight, m_keyLight;
    HandleOwner<HGrLightZone> m_charLightZone;
    TArray<HGrModel> m_models, m_mirrors;  // to render in this frame
    UiCharModelRef m_charModel;
    Coord3f m_focusPoint = {};
    Coord3f m_facing = {0, 1, 0};
    HGrTexture m_sceneTexture = nullptr;  // owned by the post-processing
    f32 m_charHeight = 0;                 // at the last AdjustCamera
    f64 m_windSeconds = 0;                // f64, because the scene may be open for many hours
};
