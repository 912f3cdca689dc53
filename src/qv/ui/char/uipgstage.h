// uipgstage.h - the landscape behind the pre-game screens: a terrace above a lake, with a figure on a pedestal.
//
// The frame of the pre-game scene (uipregame.h) opens it, sets the figure, and has it rendered.
#pragma once
#include "qv/ui/char/uipgcamera.h"

class UiPregameStage {
public:
    void Open(FrameId frame);
    void Close();

    const Coord3f & Focus() const { return m_focus; }    // the position of the figure
    const Coord3f & Facing() const { return m_facing; }  // the direction in which it looks
    UiPregameCamera camera;

    void SetFigure(const UiCharModelRef & figure);  // null: none
    void SetView(UiPregameView view);
    void AdjustCamera();   // after a change of the figure's height, or of the frame's size
    void ScalePedestal();  // to the figure's size

    // Call it once per frame before rendering. Advances the camera and the animations of all figures.
    void Update(f32 seconds, u32 count, const UiCharModelRef * figures);
    void Render(f32 seconds);

private:
    enum Prop : u32 {
        BACKDROP,
        LANDSCAPE,
        FIRES,
        LAKE,
        PEDESTAL,
        SELECTION_EFFECT,  // effect around the figure's head
        POOL,              // reflects the rendered scene
        SKY,
        PROPS,
    };
    void LoadProps();
    void CreateLights();
    void PlaceSelectionEffect();
    void AddToFrame(Prop prop, f32 seconds) { ModelAnimate(m_props[prop], seconds, &m_models, 0); }

    FrameId m_frame = FRAME_NONE;
    HandleOwner<HModel> m_props[PROPS];
    HandleOwner<HGrLight> m_sun, m_fillLight, m_keyLight;
    HandleOwner<HGrLightZone> m_figureZone;
    TArray<HGrModel> m_models, m_mirrors;  // to render in this frame
    UiCharModelRef m_figure;
    Coord3f m_focus = {};
    Coord3f m_facing = {0, 1, 0};
    HGrTexture m_scene = nullptr;  // owned by the post-processing
    f32 m_figureHeight = 0;        // at the last AdjustCamera
    f64 m_windSeconds = 0;         // f64, because the scene may be open for many hours
};
