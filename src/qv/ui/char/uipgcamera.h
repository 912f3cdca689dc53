// uipgcamera.h - the camera of the pre-game scene: it orbits the position where the character stands, and moves
// smoothly.
//
// Each of its values follows a target like a spring. A view mode sets the targets, and determines how the player can
// move the camera. The height at which it looks depends on the character's height, so that the mode shows the same
// part of each character.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/char/uichmodel.h"

enum UiPregameView : u32 {
    UI_PREGAME_VIEW_FAR,         // without a character; the camera rotates slowly
    UI_PREGAME_VIEW_MAX_HEIGHT,  // the complete character at its maximum height
    UI_PREGAME_VIEW_UPPER_BODY,  // the upper half
    UI_PREGAME_VIEW_FULL_BODY,
    UI_PREGAME_VIEW_ABOVE_CARDS,  // full body above the cards of the character selection
    UI_PREGAME_VIEWS,
};

class UiPregameCamera {
public:
    struct Pose {
        Coord3f eye;
        Coord3f target;
    };
    static constexpr Coord3f UP = {0, 0, -1};

    void SetFocus(const Coord3f & focus) { m_focusPoint = focus; }  // the position of the character
    void SetView(UiPregameView view);
    void FitCharacter(FrameId frame, const UiHeightRange & heights);  // frame: the viewport
    UiPregameView GetView() const { return m_view; }

    void Update(f32 seconds);
    Pose GetPose() const { return CalcPose(&MathSpring::value, m_targetOffset.value); }
    void LoadTransforms(FrameId frame) const;

    void Orbit(const Coord2f & mouseDelta);
    void Zoom(f32 distanceDelta);
    // The head's vertical positions on the screen, -1 to 1, at the minimum and maximum height of the body.
    void GetHeadRange(FrameId frame, const UiHeightRange & heights, f32 * lowerY, f32 * upperY) const;

    f32 Distance() const { return m_distance.value; }
    f32 Yaw() const { return m_yaw.value; }
    f32 Pitch() const { return m_pitch.value; }

private:
    static constexpr f32 WIDE_FOV = 1.308997f, NARROW_FOV = 0.8726647f;
    static constexpr Coord2f FAR_TARGET_OFFSET = {-50, 75};

    // springValue: &MathSpring::value for the current pose, &MathSpring::target for the final one
    Pose CalcPose(f32 MathSpring::* springValue, const Coord2f & targetOffset) const;
    void SetPerspective(FrameId frame, f32 fov) const;
    void PushTargetTransforms(FrameId frame, const Pose & pose, const Coord3f & lookAt) const;

    UiPregameView m_view = UI_PREGAME_VIEW_FAR;
    Coord3f m_focusPoint = {};
    MathSpring m_pitch = {1, 0, 0, 0};
    MathSpring m_yaw = {1, 0, 0, 0};
    MathSpring m_distance = {1, 100, 100, 0};
    MathSpring m_fov = {1, WIDE_FOV, WIDE_FOV, 0};
    // The offset of the camera's target from the focus, to the side and upwards
    MathSpring2 m_targetOffset = {1, FAR_TARGET_OFFSET, FAR_TARGET_OFFSET, {}};
};
