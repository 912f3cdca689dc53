// uipgstage.h - the place that the screens before the game lie over: a terrace above a lake, on which a figure
// stands.
//
// The scene's frame (uipregame.h) opens it, tells it who is shown, and has it drawn.
#pragma once
#include "qv/ui/char/uipgcamera.h"

class UiPregameStage {
public:
    void Open(FrameId frame);
    void Close();

    const Coord3f & Focus() const { return m_focus; }  // where figures stand,
    const Coord3f & Facing() const { return m_facing; }
    UiPregameCamera camera;

    void SetShown(const UiCharModelRef & figure);  // null: nobody
    void SetView(UiPregameView view);
    void Reframe();      // the figure looks otherwise, or the frame has another size
    void FitPedestal();  // to the figure's size

    // Each frame, before anything is drawn: time goes on for the camera and all figures.
    void Update(f32 seconds, u32 count, const UiCharModelRef * figures);
    void Render(f32 seconds);

private:
    enum Thing : u32 {
        BACKDROP,
        LANDSCAPE,
        FIRES,
        LAKE,
        PEDESTAL,
        SELECTION,  // around the head of who is shown
        POOL,       // shows the picture of the scene itself
        SKY,
        THINGS,
    };
    void LoadThings();
    void MakeLights();
    void PlaceSelection();
    void Add(Thing thing, f32 seconds) { ModelAnimate(m_things[thing], seconds, &m_drawn, 0); }

    FrameId m_frame = FRAME_NONE;
    HandleOwner<HModel> m_things[THINGS];
    HandleOwner<HGrLight> m_sun, m_fill, m_key;
    HandleOwner<HGrLightZone> m_zone;  // of the figures
    TArray<HGrModel> m_drawn, m_mirrors;
    UiCharModelRef m_shown;
    Coord3f m_focus = {};
    Coord3f m_facing = {0, 1, 0};
    HGrTexture m_scene = nullptr;  // post-processing's own
    f32 m_height = 0;              // of who is shown, as the camera knows it
    f64 m_windTime = 0;            // seconds: the scene may stand there all night
};
