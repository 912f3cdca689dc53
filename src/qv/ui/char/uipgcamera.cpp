#include "qv/ui/char/uipgcamera.h"
#include "engine/gr/view/grtrans.h"
#include "qv/param/param.h"
#include <algorithm>
#include <cmath>

static constexpr f32 PI = 3.1415927f, FAR_PLANE = 48000, LEVEL = 0.0190058f;

static constexpr u32 TURN = 1, TILT = 2, ZOOM = 4;
static constexpr u32 ALLOWED[UI_PREGAME_VIEWS] = {0, TURN, TURN | TILT | ZOOM, TURN | TILT | ZOOM,
                                                  TURN | TILT | ZOOM};

// --- where it goes ------------------------------------------------------------------------------------

void UiPregameCamera::SetView(UiPregameView view) {
    struct {
        f32 distance, fov;
    } constexpr AT[UI_PREGAME_VIEWS] = {{100, WIDE}, {120, WIDE}, {85, NARROW}, {100, WIDE}, {125, WIDE}};
    if (!VERIFY(view < UI_PREGAME_VIEWS)) return;
    const bool staysNear = view == UI_PREGAME_VIEW_FULL_BODY && m_view != UI_PREGAME_VIEW_FAR;
    m_fov.target = AT[view].fov;
    if (!staysNear) {
        m_distance.target = AT[view].distance;
        m_pitch.target = view == UI_PREGAME_VIEW_FAR ? 0 : LEVEL;
        if (view >= UI_PREGAME_VIEW_UPPER_BODY) m_yaw.target = 0;
    }
    m_view = view;
}

UiPregameCamera::Place UiPregameCamera::PlaceOf(f32 MathSpring::* part, const Coord2f & framing) const {
    const f32 yaw = m_yaw.*part, pitch = m_pitch.*part, distance = m_distance.*part;
    const Coord3f target = {m_focus.x + framing.x * std::sin(yaw), m_focus.y + framing.x * std::cos(yaw),
                            m_focus.z - framing.y};
    const f32 level = distance * std::cos(pitch);
    return {{target.x + level * std::sin(yaw), target.y + level * std::cos(yaw),
             target.z - distance * std::sin(pitch)},
            target};
}

// What the eye sees between the upper and the lower edge, where the figure stands, decides how high it looks: at the
// middle of him, or so that his head is below the upper edge. From near there is room for a title above his hair;
// where he is chosen by cards, his feet stand above them.
void UiPregameCamera::SetFrame(FrameId frame, const UiHeightRange & heights) {
    constexpr f32 USUAL = 70, MIDDLE = 35, AIR = 0.8f, TITLE = 0.16f, CARDS = 0.25f;
    if (m_view == UI_PREGAME_VIEW_FAR) {
        m_framing.target = FAR_FRAMING;
        return;
    }
    const Place place = PlaceOf(&MathSpring::target, {0, MIDDLE});
    LoadTargets(frame, place, {m_focus.x, m_focus.y, MIDDLE});
    const auto edgeAt = [&](f32 edge) {
        const Coord3f from = GrTransformViewToWorldPoint(0, edge, false),
                      way = GrTransformViewToWorld(0, edge);
        return from.z + std::hypot(from.x - m_focus.x, from.y - m_focus.y) * way.z;
    };
    f32 seen = edgeAt(-1) - edgeAt(1);
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW}) GrTransformPop(transform);

    f32 height = heights.smallest || heights.largest ? heights.now : USUAL;
    if (m_view == UI_PREGAME_VIEW_UPPER_BODY) {
        m_framing.target = {0, height - seen * (0.5f - TITLE)};
        return;
    }
    if (m_view == UI_PREGAME_VIEW_ABOVE_CARDS) {
        m_framing.target = {0, seen * (0.5f - CARDS)};
        return;
    }
    if (m_view == UI_PREGAME_VIEW_MAX_HEIGHT) {
        if (heights.largest) height = heights.largest;
        seen *= AIR;
    }
    m_framing.target = {0, seen < height ? height - seen / 2 : height / 2};
}

void UiPregameCamera::Update(f32 seconds) {
    constexpr f32 SPEED = 0.01f;  // radians a second
    if (m_view == UI_PREGAME_VIEW_FAR) {
        m_yaw.value += SPEED * seconds;
        if (m_yaw.value > PI) m_yaw.value -= 2 * PI;
        m_yaw.target = m_yaw.value;
    }
    for (MathSpring * spring : {&m_pitch, &m_yaw, &m_distance, &m_fov}) MathSmoothDamp(spring, seconds);
    MathSmoothDamp2(&m_framing, seconds);
}

// --- the player's hand --------------------------------------------------------------------------------

void UiPregameCamera::Orbit(const Coord2f & way) {
    constexpr f32 A_UNIT = 0.0013962634f, LOWEST = -0.24504423f, HIGHEST = 0.9424779f;
    if (ALLOWED[m_view] & TURN && way.x != 0) {
        f32 yaw = m_yaw.value + way.x * A_UNIT;
        if (yaw > PI) yaw -= 2 * PI;
        if (yaw < -PI) yaw += 2 * PI;
        m_yaw.value = m_yaw.target = yaw;
    }
    if (ALLOWED[m_view] & TILT && way.y != 0)
        m_pitch.value = m_pitch.target = std::clamp(m_pitch.value - way.y * A_UNIT, LOWEST, HIGHEST);
}

void UiPregameCamera::Zoom(f32 distance) {
    constexpr f32 NEAREST = 85, FARTHEST = 250;
    if (ALLOWED[m_view] & ZOOM)
        m_distance.value = m_distance.target = std::clamp(m_distance.value + distance, NEAREST, FARTHEST);
}

// --- transforms ---------------------------------------------------------------------------------------

void UiPregameCamera::SetPerspective(FrameId frame, f32 fov) const {
    FrameSetPerspective(frame, fov, FAR_PLANE,
                        ParamGetFlag(PARAM_FLAG_OLD_FOV) ? GR_PERSPECTIVE_DIAGONAL : GR_PERSPECTIVE_VERTICAL);
}

void UiPregameCamera::Load(FrameId frame) const {
    const Place place = Now();
    SetPerspective(frame, m_fov.value);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, place.eye, place.target, UP);
}

// Pushes the camera and the view; the caller pops them.
void UiPregameCamera::LoadTargets(FrameId frame, const Place & place, const Coord3f & lookAt) const {
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW}) GrTransformPush(transform);
    SetPerspective(frame, m_fov.target);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, place.eye, lookAt, UP);
}

void UiPregameCamera::GetSpan(FrameId frame, const UiHeightRange & heights, f32 * lower, f32 * upper) const {
    *lower = *upper = 0;
    if (!heights.smallest && !heights.largest) return;
    const Place place = PlaceOf(&MathSpring::target, m_framing.target);
    Coord3f heads[] = {{m_focus.x, m_focus.y, m_focus.z - heights.smallest},
                       {m_focus.x, m_focus.y, m_focus.z - heights.largest}};
    LoadTargets(frame, place, place.target);
    GrTransformPoints(GR_TRANSFORM_VIEW, false, ArrayLength(heads), heads);
    GrFloat4 points[] = {{{heads[0].x, heads[0].y, heads[0].z, 1}},
                         {{heads[1].x, heads[1].y, heads[1].z, 1}}};
    GrTransformProjectPoints(ArrayLength(points), points);
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW}) GrTransformPop(transform);
    const auto height = [](const GrFloat4 & point) { return point.v[3] > 0 ? point.v[1] / point.v[3] : 0; };
    *lower = std::min(height(points[0]), height(points[1]));
    *upper = std::max(height(points[0]), height(points[1]));
}
