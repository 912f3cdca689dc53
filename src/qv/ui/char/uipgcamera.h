// uipgcamera.h - the camera of the scene before the game: it stands around the place where the figure stands, and
// never jumps.
//
// Each of its values follows its target like a spring. A mode sets the targets, and says what the player may do with
// the mouse; how high it looks follows from the figure's height, so that he is always seen as the mode wants him.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/char/uichmodel.h"

enum UiPregameView : u32 {
    UI_PREGAME_VIEW_FAR,         // nobody is there; it turns by itself
    UI_PREGAME_VIEW_MAX_HEIGHT,  // the whole figure, however tall he may become
    UI_PREGAME_VIEW_UPPER_BODY,  // the upper half
    UI_PREGAME_VIEW_FULL_BODY,
    UI_PREGAME_VIEW_ABOVE_CARDS,  // the same, above the cards that he is chosen by
    UI_PREGAME_VIEWS,
};

class UiPregameCamera {
public:
    struct Place {
        Coord3f eye;
        Coord3f target;
    };
    static constexpr Coord3f UP = {0, 0, -1};

    void SetFocus(const Coord3f & focus) { m_focus = focus; }  // where figures stand
    void SetView(UiPregameView view);
    void SetFrame(FrameId frame, const UiHeightRange & heights);  // that it draws into, and whom it shows
    UiPregameView View() const { return m_view; }

    void Update(f32 seconds);
    Place Now() const { return PlaceOf(&MathSpring::value, m_framing.value); }
    void Load(FrameId frame) const;  // onto the transform stacks

    void Orbit(const Coord2f & way);  // units of the interface
    void Zoom(f32 distance);
    // Where a head is on the screen, -1 to 1, at two heights of a body.
    void GetSpan(FrameId frame, const UiHeightRange & heights, f32 * lower, f32 * upper) const;

    f32 Distance() const { return m_distance.value; }
    f32 Yaw() const { return m_yaw.value; }
    f32 Pitch() const { return m_pitch.value; }

private:
    static constexpr f32 WIDE = 1.308997f, NARROW = 0.8726647f;  // fields of view
    static constexpr Coord2f FAR_FRAMING = {-50, 75};

    Place PlaceOf(f32 MathSpring::* part, const Coord2f & framing) const;
    void SetPerspective(FrameId frame, f32 fov) const;
    void LoadTargets(FrameId frame, const Place & place, const Coord3f & lookAt) const;

    UiPregameView m_view = UI_PREGAME_VIEW_FAR;
    Coord3f m_focus = {};
    MathSpring m_pitch = {1, 0, 0, 0};
    MathSpring m_yaw = {1, 0, 0, 0};
    MathSpring m_distance = {1, 100, 100, 0};
    MathSpring m_fov = {1, WIDE, WIDE, 0};
    MathSpring2 m_framing = {1, FAR_FRAMING, FAR_FRAMING, {}};  // how far beside and above the focus it looks
};
