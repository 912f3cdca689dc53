#include "qv/agentview/avview.h"
#include "engine/agent/agent.h"
#include "engine/frame/frame.h"
#include "engine/gr/math/grvec.h"
#include "engine/model/mdlfile.h"
#include "qv/const/constskill.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

constexpr f32 PI = std::numbers::pi_v<f32>;

// --- Creation and model -------------------------------------------------------------------------------

static Coord2f GetAgentFacing(u32 agent) {
    const Coord2f facing = AgentGetFacing(agent);
    return facing.x || facing.y ? facing : Coord2f{1, 0};
}

CAvView::CAvView(u32 agent, AvType type)
    : m_agent(agent), m_type(type), m_groundQueryPos{std::numeric_limits<f32>::infinity(), 0, ~0u} {
    if (!agent) return;
    const MapPos pos = AgentGetPoint(agent);
    const Coord2f velocity = AgentGetVelocity(agent);
    m_position = {pos.x, pos.y, 0};
    m_plane = pos.plane;
    m_velocity = {velocity.x, velocity.y, 0};
    m_facing = GetAgentFacing(agent);
    m_facingAngle = std::atan2(m_facing.y, m_facing.x);
    m_forward = {m_facing.x, m_facing.y, 0};
    if (!AvIsShown()) m_flags |= AV_FLAG_HIDDEN;
}

CAvView::~CAvView() {
    HandleCloseSafe(m_model);
    HandleCloseSafe(m_ring);
    if (m_hasNamePlate) FrameBroadcast(NamePlateRemove{m_agent});
}

void CAvView::SetModel(HModel model) {
    if (m_model) ReleaseModel();
    m_model = HandleDuplicate(model);
    m_isModelLoaded = ModelIsLoaded(model);
    const auto getBounds = [=, this](u32 cylinder) {
        const ModelCylinder unscaled = ModelGetAxisBounds(model, cylinder);
        return ModelCylinder{unscaled.radius * m_scale, unscaled.top * m_scale, unscaled.bottom * m_scale};
    };
    m_outline = getBounds(AV_CYLINDER_OUTLINE);
    m_body = getBounds(AV_CYLINDER_BODY);
    Coord3f normal = m_groundNormal;
    m_position.z = QueryAltitude(MapPosition(), &normal);
    UpdateOrientation(normal);
    const ModelOrientation orientation = ModelOrientationFromAxes(m_forward, m_up);
    ModelSetPosition(model, m_position, orientation.forward, orientation.up);
    if (m_fadeAlpha != 255) ModelSetAlpha(model, m_fadeAlpha);
    if (m_isModelLoaded) OnModelLoaded();
}

void CAvView::ReleaseModel() {
    if (VERIFY(m_model)) ManagerDeferRelease(std::exchange(m_model, nullptr));
}

void CAvView::SetScale(f32 scale, ScaleTarget target) {
    if (!(scale > 0)) scale = 1;
    const f32 scaleRatio = scale / std::exchange(m_scale, scale);
    for (ModelCylinder * bounds : {&m_outline, &m_body})
        *bounds = {bounds->radius * scaleRatio, bounds->top * scaleRatio, bounds->bottom * scaleRatio};
    if (target == SCALE_MODEL && m_model) ModelSetScale(m_model, scale);
}

// --- Position -----------------------------------------------------------------------------------------

f32 CAvView::QueryAltitude(const MapPos & pos, Coord3f * normal) {
    constexpr f32 RADIUS_FRACTION = 0.25f, ABOVE_GROUND = 1;
    const bool isCached =
        pos.x == m_groundQueryPos.x && pos.y == m_groundQueryPos.y && pos.plane == m_groundQueryPos.plane;
    if (!isCached || (pos.plane && m_flags & AV_FLAG_ALT_FAILED)) {
        f32 altitude;
        Coord3f up = m_groundNormal;
        if (MapQueryAltitude(pos, Radius() * RADIUS_FRACTION, &altitude, &up)) {
            m_groundQueryPos = pos;
            m_groundNormal = up;
            m_groundZ = altitude - ABOVE_GROUND;
            m_flags &= ~AV_FLAG_ALT_FAILED;
        } else {
            m_flags |= AV_FLAG_ALT_FAILED;
        }
    }
    if (normal) *normal = m_groundNormal;
    return m_groundZ;
}

Coord3f CAvView::GetVelocity() {
    constexpr f32 RISE_SECONDS = 0.1f;
    m_velocity.z = (m_position.z - QueryAltitude(MapPosition(), nullptr)) / RISE_SECONDS;
    return m_velocity;
}

Coord3f CAvView::GetActionPoint(u32 key) {
    Coord3f point;
    return IsPosed() && AvGetAttachPoint(m_model, key, &point) ? point : Centre();
}

void CAvView::UpdateFacing(f32 seconds) {
    constexpr f32 MIN_ANGLE = 0.017453292f, RATE_PER_RADIAN = 6.3661976f,
                  MIN_RATE = 5;  // radians (per second)
    const Coord2f targetFacing = GetAgentFacing(m_agent);
    m_flags &= ~(AV_FLAG_TURN_POS | AV_FLAG_TURN_NEG);
    if (targetFacing.x == m_facing.x && targetFacing.y == m_facing.y) return;
    const f32 targetAngle = std::atan2(targetFacing.y, targetFacing.x),
              remainingAngle = AvWrapAngle(targetAngle - m_facingAngle);
    const f32 step = std::max(std::fabs(remainingAngle * RATE_PER_RADIAN), MIN_RATE) * seconds;
    if (IsPosed()) m_flags |= remainingAngle > 0 ? AV_FLAG_TURN_POS : AV_FLAG_TURN_NEG;
    if (!IsPosed() || std::fabs(remainingAngle) < MIN_ANGLE || step >= std::fabs(remainingAngle)) {
        m_facing = targetFacing;
        m_facingAngle = targetAngle;
    } else {
        m_facingAngle = AvWrapAngle(m_facingAngle + std::copysign(step, remainingAngle));
        m_facing = {std::cos(m_facingAngle), std::sin(m_facingAngle)};
    }
}

// A falling character aligns with the slope while it falls.
void CAvView::UpdateGroundAlignment(f32 seconds) {
    constexpr f32 ALIGN_SECONDS = 0.7f;
    const f32 targetAlignment = m_flags & AV_FLAG_GROUND_ALIGN ? 1 : 0, step = seconds / ALIGN_SECONDS;
    m_groundAlignment = IsPosed()
                            ? std::clamp(targetAlignment, m_groundAlignment - step, m_groundAlignment + step)
                            : targetAlignment;
}

// Returns true if the model's axes have changed.
bool CAvView::UpdateOrientation(const Coord3f & normal) {
    const Coord3f facing = {m_facing.x, m_facing.y, 0}, oldForward = m_forward, oldUp = m_up;
    m_up = {0, 0, -1};
    if (ModelGetFileFlags(m_model) & MDL_FILE_PITCHES_ON_SLOPES) {  // four-legged: does not roll sideways
        m_up = facing * MathDot3(facing, normal);
        m_up.z = -std::sqrt(std::max(1 - (m_up.x * m_up.x + m_up.y * m_up.y), 0.0f));
    }
    if (m_groundAlignment) m_up = MathNormalizeCopy(m_up + (normal - m_up) * m_groundAlignment);
    m_forward = MathNormalizeCopy(MathVecCross(m_up, {-m_facing.y, m_facing.x, 0}));
    return m_up != oldUp || m_forward != oldForward;
}

void CAvView::Update(f32 seconds) {
    constexpr f32 NEAR_DISTANCE = 1500;
    if (!m_isModelLoaded && ModelIsLoaded(m_model)) SetModel(m_model);
    UpdateFacing(seconds);
    UpdateGroundAlignment(seconds);
    const MapPos pos = AgentGetPoint(m_agent);
    Coord3f normal = m_groundNormal;
    bool hasMoved = false;
    if (pos.x != m_position.x || pos.y != m_position.y) {
        const Coord2f velocity = AgentGetVelocity(m_agent);
        m_velocity = {(m_velocity.x + velocity.x) * 0.5f, (m_velocity.y + velocity.y) * 0.5f, m_velocity.z};
        hasMoved = true;
    } else if (m_velocity.x || m_velocity.y || m_velocity.z || pos.plane) {
        m_velocity = {};
        hasMoved = true;
    }
    if (hasMoved) {
        m_plane = pos.plane;
        m_position = {pos.x, pos.y, QueryAltitude(pos, &normal)};
    }
    if (m_model && (UpdateOrientation(normal) || hasMoved)) {
        const ModelOrientation orientation = ModelOrientationFromAxes(m_forward, m_up);
        ModelSetPosition(m_model, m_position, orientation.forward, orientation.up);
    }
    const Coord3f offset = m_position - ManagerGetFocusPoint();
    SetFlags(AV_FLAG_NEAR, MathDot3(offset, offset) < NEAR_DISTANCE * NEAR_DISTANCE);
    if (m_ring) MapOverlaySetPosition(m_ring, MapPosition(), m_facing);
}

// --- Opacity ------------------------------------------------------------------------------------------

void CAvView::SetBaseAlpha(u32 alpha) { m_baseAlpha = static_cast<u8>(std::min(alpha, 255u)); }
void CAvView::SetGroundAlign(bool isOn) { SetFlags(AV_FLAG_GROUND_ALIGN, isOn); }

// The near clipping plane would cut an agent open, so the agent fades out before it gets there. An attacker stays
// visible in first person, wherever it is on the screen. The size of its model has no influence: the snout of a wolf
// reaches the near plane from there.
f32 CAvView::OpacityNearCamera() const {
    constexpr f32 NEAR_PLANE = 47, BODY_RADIUS = 14, FADE_RANGE = 15, HIDDEN_DISTANCE = 72,
                  ATTACK_DISTANCE = 84;
    const Coord3f & forward = AvGetCameraForward();
    const Coord3f offset = m_position - AvGetCameraEye();
    const f32 feetDepth = MathDot3(offset, forward), headDepth = feetDepth - forward.z * Height(),
              depthOpacity = (std::min(feetDepth, headDepth) - BODY_RADIUS - NEAR_PLANE) / FADE_RANGE,
              distanceOpacity =
                  (std::hypot(offset.x, offset.y) - HIDDEN_DISTANCE) / (ATTACK_DISTANCE - HIDDEN_DISTANCE);
    return std::clamp(std::max(depthOpacity, distanceOpacity), 0.0f, 1.0f);
}

void CAvView::UpdateFade(f32 opacity) {
    constexpr f32 MAX_DISTANCE = 5000, FADE_START_DISTANCE = 4750;
    const f32 distance = AvCameraDistance(m_position);
    const bool isOpaque = ManagerIsForceOpaque() && !(m_flags & AV_FLAG_KEEP_ALPHA);
    const f32 maxAlpha = std::round(opacity * (isOpaque ? 255 : m_baseAlpha));
    f32 alpha = maxAlpha;
    if (distance > MAX_DISTANCE)
        alpha = 0;
    else if (distance > FADE_START_DISTANCE)
        alpha = std::max(maxAlpha - std::round((distance - FADE_START_DISTANCE) * maxAlpha /
                                               (MAX_DISTANCE - FADE_START_DISTANCE)),
                         0.0f);
    const u8 newAlpha = static_cast<u8>(alpha);
    if (std::exchange(m_fadeAlpha, newAlpha) != newAlpha && m_model) ModelSetAlpha(m_model, newAlpha);
}

// --- Name plate ---------------------------------------------------------------------------------------

struct TagState {
    bool isShown = false;
    bool isNearOnly = false;  // shown only because the agent is near
    bool operator==(const TagState &) const = default;
};
static TagState GetTagState(u32 flags) {
    constexpr u32 SHOWN_AT_ANY_DISTANCE = AV_FLAG_UNDER_CURSOR | AV_FLAGS_SELECTED | AV_FLAG_NAME_ALWAYS;
    if (flags & AV_FLAG_HIDDEN) return {};
    if (flags & SHOWN_AT_ANY_DISTANCE) return {.isShown = true, .isNearOnly = false};
    const bool isNear = flags & AV_FLAG_NEAR && flags & AV_FLAG_NAME_NEAR && !(flags & AV_FLAG_NO_TAG);
    return {.isShown = isNear, .isNearOnly = isNear};
}
static i32 GetNamePlateDepth(u32 flags) {
    constexpr i32 HOVER_DEPTH = -4, TARGET_DEPTH = -5, DEPTH = -6;
    return flags & AV_FLAG_HOVER ? HOVER_DEPTH : flags & AV_FLAG_TARGET ? TARGET_DEPTH : DEPTH;
}

void CAvView::RefreshNamePlate() { ReportFlags(m_flags, true); }

void CAvView::SetFlags(u32 mask, bool isOn) {
    const u32 oldFlags = m_flags;
    m_flags = isOn ? m_flags | mask : m_flags & ~mask;
    if (m_flags != oldFlags) ReportFlags(oldFlags);
}

void CAvView::ReportFlags(u32 oldFlags, bool isForced) {
    const TagState oldState = GetTagState(oldFlags), newState = GetTagState(m_flags);
    if (!newState.isShown) {
        if (std::exchange(m_hasNamePlate, false)) FrameBroadcast(NamePlateRemove{m_agent});
        return;
    }
    if (!isForced && oldState == newState && GetNamePlateDepth(oldFlags) == GetNamePlateDepth(m_flags))
        return;
    const bool isHovered = m_flags & AV_FLAG_HOVER;
    AvLabel firstLabel, secondLabel;
    GetLabels(&firstLabel, isHovered ? &secondLabel : nullptr);
    if (!firstLabel.text) return;
    const NamePlate plate = {.agent = m_agent,
                             .isAlwaysShown = !newState.isNearOnly || firstLabel.isAlwaysShown,
                             .text = firstLabel.text,
                             .depth = GetNamePlateDepth(m_flags),
                             .color = newState.isNearOnly ? firstLabel.nearColor : firstLabel.color,
                             .textStyle = firstLabel.textStyle,
                             .isHovered = isHovered,
                             .text2 = secondLabel.text,
                             .color2 = secondLabel.color,
                             .textStyle2 = secondLabel.textStyle};
    if (std::exchange(m_hasNamePlate, true))
        FrameBroadcast(NamePlateChange{plate});
    else
        FrameBroadcast(NamePlateCreate{plate});
}

AvSelectInfo CAvView::GetSelectInfo(bool) { return {}; }
void CAvView::GetLabels(AvLabel * first, AvLabel * second) {
    *first = {};
    if (second) *second = {};
}

// --- Selection ----------------------------------------------------------------------------------------

void CAvView::HideRing() { HandleCloseSafe(std::exchange(m_ring, nullptr)); }
void CAvView::ShowRing(bool isTarget) {
    HideRing();
    if (!AvIsShown()) return;
    const AvSelectInfo info = GetSelectInfo(isTarget);
    m_ring = AvSelectCreateRing(Radius(), info.style);
    if (!m_ring) return;
    MapOverlaySetPosition(m_ring, MapPosition(), m_facing);
    MapOverlaySetColor(m_ring, info.color);
}

void CAvView::SetHover(bool isOn) {
    if (isOn == static_cast<bool>(m_flags & AV_FLAG_HOVER)) return;
    if (m_agent != AvGetFocusAgent() && m_model)
        (isOn ? ModelEffectAdd : ModelEffectRemove)(m_model, MODEL_EFFECT_HOVER);
    if (!(m_flags & AV_FLAG_TARGET)) isOn ? ShowRing() : HideRing();
    SetFlags(AV_FLAG_HOVER, isOn);
}
void CAvView::SetTarget(bool isOn) {
    if (isOn == static_cast<bool>(m_flags & AV_FLAG_TARGET)) return;
    SetFlags(AV_FLAG_TARGET, isOn);
    if (isOn || m_flags & AV_FLAG_HOVER)
        ShowRing(isOn);
    else
        HideRing();
}
void CAvView::SetSecondaryTarget(bool isOn) { SetFlags(AV_FLAG_SECONDARY_TARGET, isOn); }

bool CAvView::Filter(AvMask mask, f32 * penalty) {
    *penalty = 0;
    return mask & m_type;
}

bool CAvView::Intersect(const AvRay & ray, f32 * distance) {
    return m_fadeAlpha && AvRayCylinder({m_position.x, m_position.y}, Radius(), m_position.z - Height(),
                                        m_position.z, ray, distance);
}

// --- Floating texts -----------------------------------------------------------------------------------

static bool IsTextVisible(const Coord3f & position, u32 baseAlpha) {
    constexpr f32 MAX_DISTANCE = 5000;
    return AvIsShown() && baseAlpha >= 2 && AvCameraDistance(position) <= MAX_DISTANCE;
}
void CAvView::ShowSpeech(u32 kind, const CodedChar * text, u32 color, u32 style, u32 variant) {
    if (VERIFY(text) && IsTextVisible(m_position, m_baseAlpha))
        FrameBroadcast(FloatText{m_agent, kind, text, color, style, variant});
}
void CAvView::ShowNumber(i32 number, u32 source, NumberKind kind) {
    if (IsTextVisible(m_position, m_baseAlpha))
        FrameBroadcast(FloatNumber{.agent = m_agent, .kind = kind, .source = source, .number = number});
}
void CAvView::ShowSkillText(u32 skill, i32 number, u32 source) {
    constexpr u32 CAPTION_STYLE = 7, SHOW_ICON = 1, SHOW_CAPTION = 2;
    if (IsTextVisible(m_position, m_baseAlpha) && skill < SKILLS)
        FrameBroadcast(FloatNumber{.agent = m_agent,
                                   .kind = 0,
                                   .caption = TextEncode(ConstSkillGet(skill).nameText),
                                   .captionStyle = CAPTION_STYLE,
                                   .skill = skill,
                                   .shownParts = ManagerGetSkillTextFlag() ? SHOW_CAPTION : SHOW_ICON,
                                   .source = source,
                                   .number = number});
}
void CAvView::ShowText(const CodedChar * text, u32 color, u32 style, u32 kind) {
    if (IsTextVisible(m_position, m_baseAlpha))
        FrameBroadcast(FloatModelText{m_agent, text, color, kind, style});
}

// --- Helpers ------------------------------------------------------------------------------------------

bool AvGetActionPoints(HModel model, u32 key, u32 count, Coord3f * points) {
    static TArray<Coord3f> s_points;
    s_points.Clear();
    if (model) ModelGetAttachPoints(model, key, &s_points, nullptr);
    if (s_points.Count() < count) return false;
    std::copy_n(s_points.Data(), count, points);
    return true;
}
bool AvGetAttachPoint(HModel model, u32 key, Coord3f * point) {
    *point = {};
    return AvGetActionPoints(model, key, 1, point);
}

f32 AvWrapAngle(f32 angle) { return angle > PI ? angle - 2 * PI : angle < -PI ? angle + 2 * PI : angle; }

bool AvRayCylinder(const Coord2f & center, f32 radius, f32 top, f32 bottom, const AvRay & ray,
                   f32 * distance) {
    const Coord2f offset = {ray.origin.x - center.x, ray.origin.y - center.y};
    const Coord2f direction = {ray.direction.x, ray.direction.y};
    const f32 lengthSq = direction.x * direction.x + direction.y * direction.y,
              halfB = offset.x * direction.x + offset.y * direction.y;
    const f32 discriminant =
        halfB * halfB - lengthSq * (offset.x * offset.x + offset.y * offset.y - radius * radius);
    if (!(lengthSq > 0) || discriminant < 0) return false;
    const f32 t1 = (-halfB - std::sqrt(discriminant)) / lengthSq,
              t2 = (-halfB + std::sqrt(discriminant)) / lengthSq;
    if (t2 < 0 || t1 > *distance) return false;
    const f32 z1 = ray.origin.z + t1 * ray.direction.z, z2 = ray.origin.z + t2 * ray.direction.z;
    if ((z1 <= top && z2 <= top) || (z1 >= bottom && z2 >= bottom)) return false;
    *distance = t1;
    return true;
}
