#include "qv/ui/char/uipgcamera.h"
#include "engine/gr/view/grtrans.h"
#include "qv/param/param.h"
#include <algorithm>
#include <cmath>

static constexpr f32 PI = 3.1415927f, FAR_PLANE = 48000, DEFAULT_PITCH = 0.0190058f;

static constexpr u32 CAN_TURN = 1, CAN_TILT = 2, CAN_ZOOM = 4, CAN_ALL = CAN_TURN | CAN_TILT | CAN_ZOOM;
static constexpr u32 ALLOWED_MOVEMENTS[UI_PREGAME_VIEWS] = {0, CAN_TURN, CAN_ALL, CAN_ALL, CAN_ALL};

// --- view modes ---------------------------------------------------------------------------------------

void UiPregameCamera::SetView(UiPregameView view) {
    // Indexed by view.
    struct {
        f32 distance, fov;
    } constexpr TARGETS[UI_PREGAME_VIEWS] = {
        {100, WIDE_FOV}, {120, WIDE_FOV}, {85, NARROW_FOV}, {100, WIDE_FOV}, {150, WIDE_FOV}};
    if (!VERIFY(view < UI_PREGAME_VIEWS)) return;
    const bool keepsPosition = view == UI_PREGAME_VIEW_FULL_BODY && m_view != UI_PREGAME_VIEW_FAR;
    m_fov.target = TARGETS[view].fov;
    if (!keepsPosition) {
        m_distance.target = TARGETS[view].distance;
        m_pitch.target = view == UI_PREGAME_VIEW_FAR ? 0 : DEFAULT_PITCH;
        if (view >= UI_PREGAME_VIEW_UPPER_BODY) m_yaw.target = 0;
    }
    m_view = view;
}

UiPregameCamera::Pose UiPregameCamera::CalcPose(f32 MathSpring::* springValue,
                                                const Coord2f & targetOffset) const {
    // springValue selects the current or the target value of each spring.
    const f32 yaw = m_yaw.*springValue, pitch = m_pitch.*springValue, distance = m_distance.*springValue;
    const Coord3f target = {m_focusPoint.x + targetOffset.x * std::sin(yaw),
                            m_focusPoint.y + targetOffset.x * std::cos(yaw), m_focusPoint.z - targetOffset.y};
    const f32 horizontalDistance = distance * std::cos(pitch);
    return {{target.x + horizontalDistance * std::sin(yaw), target.y + horizontalDistance * std::cos(yaw),
             target.z - distance * std::sin(pitch)},
            target};
}

// Calculates the height that is visible at the character's distance, then the height at which the camera looks: at
// the middle of the character if it fits into the view, else so that its head is visible. The upper body leaves
// space for a title above the head. Above cards, the character's feet are at the upper edge of the cards.
void UiPregameCamera::FitCharacter(FrameId frame, const UiHeightRange & heights) {
    constexpr f32 DEFAULT_HEIGHT = 70, MIDDLE = 35;
    // Fractions of the screen's height.
    constexpr f32 BODY_FRACTION = 0.8f, TITLE_FRACTION = 0.16f, CARDS_FRACTION = 0.25f;
    if (m_view == UI_PREGAME_VIEW_FAR) {
        m_targetOffset.target = FAR_TARGET_OFFSET;
        return;
    }
    const Pose pose = CalcPose(&MathSpring::target, {0, MIDDLE});
    PushTargetTransforms(frame, pose, {m_focusPoint.x, m_focusPoint.y, MIDDLE});
    const auto getWorldZ = [&](f32 screenY) {
        const Coord3f start = GrTransformViewToWorldPoint(0, screenY, GR_NEAR_PLANE),
                      direction = GrTransformViewToWorld(0, screenY);
        return start.z + std::hypot(start.x - m_focusPoint.x, start.y - m_focusPoint.y) * direction.z;
    };
    f32 visibleHeight = getWorldZ(-1) - getWorldZ(1);
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW}) GrTransformPop(transform);

    f32 height = heights.min || heights.max ? heights.current : DEFAULT_HEIGHT;
    if (m_view == UI_PREGAME_VIEW_UPPER_BODY) {
        m_targetOffset.target = {0, height - visibleHeight * (0.5f - TITLE_FRACTION)};
        return;
    }
    if (m_view == UI_PREGAME_VIEW_ABOVE_CARDS) {
        m_targetOffset.target = {0, visibleHeight * (0.5f - CARDS_FRACTION)};
        return;
    }
    if (m_view == UI_PREGAME_VIEW_MAX_HEIGHT) {
        if (heights.max) height = heights.max;
        // The height includes weapons and banners. They may be cut off, but the feet must stay above the buttons.
        m_targetOffset.target = {0, std::min(height, visibleHeight * BODY_FRACTION) / 2};
        return;
    }
    m_targetOffset.target = {0, visibleHeight < height ? height - visibleHeight / 2 : height / 2};
}

void UiPregameCamera::Update(f32 seconds) {
    constexpr f32 TURN_RADIANS_PER_SECOND = 0.01f;
    if (m_view == UI_PREGAME_VIEW_FAR) {
        m_yaw.value += TURN_RADIANS_PER_SECOND * seconds;
        if (m_yaw.value > PI) m_yaw.value -= 2 * PI;
        m_yaw.target = m_yaw.value;
    }
    for (MathSpring * spring : {&m_pitch, &m_yaw, &m_distance, &m_fov}) MathSmoothDamp(spring, seconds);
    MathSmoothDamp2(&m_targetOffset, seconds);
}

// --- mouse control ------------------------------------------------------------------------------------

void UiPregameCamera::Orbit(const Coord2f & mouseDelta) {
    constexpr f32 RADIANS_PER_UNIT = 0.0013962634f, MIN_PITCH = -0.24504423f, MAX_PITCH = 0.9424779f;
    if (ALLOWED_MOVEMENTS[m_view] & CAN_TURN && mouseDelta.x != 0) {
        f32 yaw = m_yaw.value + mouseDelta.x * RADIANS_PER_UNIT;
        if (yaw > PI) yaw -= 2 * PI;
        if (yaw < -PI) yaw += 2 * PI;
        m_yaw.value = m_yaw.target = yaw;
    }
    if (ALLOWED_MOVEMENTS[m_view] & CAN_TILT && mouseDelta.y != 0)
        m_pitch.value = m_pitch.target =
            std::clamp(m_pitch.value - mouseDelta.y * RADIANS_PER_UNIT, MIN_PITCH, MAX_PITCH);
}

void UiPregameCamera::Zoom(f32 distanceDelta) {
    constexpr f32 MIN_DISTANCE = 85, MAX_DISTANCE = 250;
    if (ALLOWED_MOVEMENTS[m_view] & CAN_ZOOM)
        m_distance.value = m_distance.target =
            std::clamp(m_distance.value + distanceDelta, MIN_DISTANCE, MAX_DISTANCE);
}

// --- transforms ---------------------------------------------------------------------------------------

void UiPregameCamera::SetPerspective(FrameId frame, f32 fov) const {
    FrameSetPerspective(frame, fov, FAR_PLANE,
                        ParamGetFlag(PARAM_FLAG_OLD_FOV) ? GR_PERSPECTIVE_DIAGONAL : GR_PERSPECTIVE_VERTICAL);
}

void UiPregameCamera::LoadTransforms(FrameId frame) const {
    const Pose pose = GetPose();
    SetPerspective(frame, m_fov.value);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, pose.eye, pose.target, UP);
}

// For the pose that the camera is moving to. The caller must pop GR_TRANSFORM_CAMERA and GR_TRANSFORM_VIEW.
void UiPregameCamera::PushTargetTransforms(FrameId frame, const Pose & pose, const Coord3f & lookAt) const {
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW}) GrTransformPush(transform);
    SetPerspective(frame, m_fov.target);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, pose.eye, lookAt, UP);
}

void UiPregameCamera::GetHeadRange(FrameId frame, const UiHeightRange & heights, f32 * lowerY,
                                   f32 * upperY) const {
    *lowerY = *upperY = 0;
    if (!heights.min && !heights.max) return;
    const Pose pose = CalcPose(&MathSpring::target, m_targetOffset.target);
    Coord3f headPositions[] = {{m_focusPoint.x, m_focusPoint.y, m_focusPoint.z - heights.min},
                               {m_focusPoint.x, m_focusPoint.y, m_focusPoint.z - heights.max}};
    PushTargetTransforms(frame, pose, pose.target);
    GrTransformPoints(GR_TRANSFORM_VIEW, GR_FORWARD, ArrayLength(headPositions), headPositions);
    GrFloat4 projectedHeads[] = {{{headPositions[0].x, headPositions[0].y, headPositions[0].z, 1}},
                                 {{headPositions[1].x, headPositions[1].y, headPositions[1].z, 1}}};
    GrTransformProjectPoints(ArrayLength(projectedHeads), projectedHeads);
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW}) GrTransformPop(transform);
    const auto getScreenY = [](const GrFloat4 & point) {
        return point.v[3] > 0 ? point.v[1] / point.v[3] : 0;
    };
    *lowerY = std::min(getScreenY(projectedHeads[0]), getScreenY(projectedHeads[1]));
    *upperY = std::max(getScreenY(projectedHeads[0]), getScreenY(projectedHeads[1]));
}
