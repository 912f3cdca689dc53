#include "qv/agentview/avview.h"
#include "engine/agent/agent.h"
#include "engine/frame/frame.h"
#include "engine/gr/math/grvec.h"
#include "qv/const/constskill.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

constexpr f32 PI = std::numbers::pi_v<f32>;

// --- Life ---------------------------------------------------------------------------------------------

static Coord2f FacingOf(u32 agent) {
    const Coord2f facing = AgentGetFacing(agent);
    return facing.x || facing.y ? facing : Coord2f{1, 0};
}

CAvView::CAvView(u32 agent, AvType type)
    : m_agent(agent), m_type(type), m_groundAt{std::numeric_limits<f32>::infinity(), 0, ~0u} {
    if (!agent) return;
    const MapPos pos = AgentGetPoint(agent);
    const Coord2f velocity = AgentGetVelocity(agent);
    m_position = {pos.x, pos.y, 0};
    m_plane = pos.plane;
    m_velocity = {velocity.x, velocity.y, 0};
    m_facing = FacingOf(agent);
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
    m_hasCome = ModelIsLoaded(model);
    const auto bounds = [=, this](u32 cylinder) {
        const ModelCylinder file = ModelGetAxisBounds(model, cylinder);
        return ModelCylinder{file.radius * m_scale, file.top * m_scale, file.bottom * m_scale};
    };
    m_outline = bounds(0);
    m_body = bounds(1);
    Coord3f normal = m_groundNormal;
    m_position.z = QueryAltitude(MapPosition(), &normal);
    Orient(normal);
    const ModelRows rows = ModelRowsFromAxes(m_forward, m_up);
    ModelSetPosition(model, m_position, rows.forward, rows.up);
    if (m_fadeAlpha != 255) ModelSetAlpha(model, m_fadeAlpha);
    if (m_hasCome) OnModelCame();
}

void CAvView::ReleaseModel() {
    if (VERIFY(m_model)) ManagerDeferRelease(std::exchange(m_model, nullptr));
}

void CAvView::SetScale(f32 scale, bool isApplied) {
    if (!(scale > 0)) scale = 1;
    const f32 change = scale / std::exchange(m_scale, scale);
    for (ModelCylinder * bounds : {&m_outline, &m_body})
        *bounds = {bounds->radius * change, bounds->top * change, bounds->bottom * change};
    if (isApplied && m_model) ModelSetScale(m_model, scale);
}

// --- Where it is --------------------------------------------------------------------------------------

f32 CAvView::QueryAltitude(const MapPos & pos, Coord3f * normal) {
    constexpr f32 PROBE = 0.25f, ABOVE_GROUND = 1;  // of the radius
    const bool isKnown = pos.x == m_groundAt.x && pos.y == m_groundAt.y && pos.plane == m_groundAt.plane;
    if (!isKnown || (pos.plane && m_flags & AV_FLAG_ALT_FAILED)) {
        f32 altitude;
        Coord3f up = m_groundNormal;
        if (MapQueryAltitude(pos, Radius() * PROBE, &altitude, &up)) {
            m_groundAt = pos;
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
    constexpr f32 SECONDS = 0.1f;
    m_velocity.z = (m_position.z - QueryAltitude(MapPosition(), nullptr)) / SECONDS;
    return m_velocity;
}

Coord3f CAvView::GetActionPoint(u32 key) {
    Coord3f point;
    return IsPosed() && AvGetAttachPoint(m_model, key, &point) ? point : Middle();
}

// Who was never seen stands at once as he is to be seen.
void CAvView::UpdateFacing(f32 seconds) {
    constexpr f32 SMALL = 0.017453292f, RATE = 6.3661976f, LEAST = 5;  // radians, a second
    const Coord2f facing = FacingOf(m_agent);
    m_flags &= ~(AV_FLAG_TURN_POS | AV_FLAG_TURN_NEG);
    if (facing.x == m_facing.x && facing.y == m_facing.y) return;
    const f32 target = std::atan2(facing.y, facing.x), rest = AvWrapAngle(target - m_facingAngle);
    const f32 rate = std::max(std::fabs(rest * RATE), LEAST) * seconds;
    if (IsPosed()) m_flags |= rest > 0 ? AV_FLAG_TURN_POS : AV_FLAG_TURN_NEG;
    if (!IsPosed() || std::fabs(rest) < SMALL || rate >= std::fabs(rest)) {
        m_facing = facing;
        m_facingAngle = target;
    } else {
        m_facingAngle = AvWrapAngle(m_facingAngle + std::copysign(rate, rest));
        m_facing = {std::cos(m_facingAngle), std::sin(m_facingAngle)};
    }
}

// Who falls comes to lie along the ground while he falls.
void CAvView::UpdateLie(f32 seconds) {
    constexpr f32 SECONDS = 0.7f;
    const f32 target = m_flags & AV_FLAG_GROUND_ALIGN ? 1 : 0, step = seconds / SECONDS;
    m_lie = IsPosed() ? std::clamp(target, m_lie - step, m_lie + step) : target;
}

// True when it stands otherwise than before.
bool CAvView::Orient(const Coord3f & normal) {
    const Coord3f ahead = {m_facing.x, m_facing.y, 0}, formerForward = m_forward, formerUp = m_up;
    m_up = {0, 0, -1};
    if (ModelGetFileFlags(m_model) & 0x8) {  // four legs follow the slope ahead, not the one beside
        m_up = ahead * MathDot3(ahead, normal);
        m_up.z = -std::sqrt(std::max(1 - (m_up.x * m_up.x + m_up.y * m_up.y), 0.0f));
    }
    if (m_lie) m_up = MathNormalizeCopy(m_up + (normal - m_up) * m_lie);
    m_forward = MathNormalizeCopy(MathVecCross(m_up, {-m_facing.y, m_facing.x, 0}));
    return m_up != formerUp || m_forward != formerForward;
}

void CAvView::Update(f32 seconds) {
    constexpr f32 NEAR = 1500;
    if (!m_hasCome && ModelIsLoaded(m_model)) SetModel(m_model);
    UpdateFacing(seconds);
    UpdateLie(seconds);
    const MapPos pos = AgentGetPoint(m_agent);
    Coord3f normal = m_groundNormal;
    bool moved = false;
    if (pos.x != m_position.x || pos.y != m_position.y) {
        const Coord2f velocity = AgentGetVelocity(m_agent);
        m_velocity = {(m_velocity.x + velocity.x) * 0.5f, (m_velocity.y + velocity.y) * 0.5f, m_velocity.z};
        moved = true;
    } else if (m_velocity.x || m_velocity.y || m_velocity.z || pos.plane) {
        m_velocity = {};
        moved = true;
    }
    if (moved) {
        m_plane = pos.plane;
        m_position = {pos.x, pos.y, QueryAltitude(pos, &normal)};
    }
    if (m_model && (Orient(normal) || moved)) {
        const ModelRows rows = ModelRowsFromAxes(m_forward, m_up);
        ModelSetPosition(m_model, m_position, rows.forward, rows.up);
    }
    const Coord3f away = m_position - ManagerGetFocusPoint();
    SetFlags(AV_FLAG_NEAR, MathDot3(away, away) < NEAR * NEAR);
    if (m_ring) MapOverlaySetPosition(m_ring, MapPosition(), m_facing);
}

// --- How much of it is seen ---------------------------------------------------------------------------

void CAvView::SetBaseAlpha(u32 alpha) { m_baseAlpha = static_cast<u8>(std::min(alpha, 255u)); }
void CAvView::SetGroundAlign(bool isOn) { SetFlags(AV_FLAG_GROUND_ALIGN, isOn); }

// The near clipping plane would cut an agent open, so the agent fades out before it gets there.
f32 CAvView::OpacityNearCamera() const {
    constexpr f32 NEAR_PLANE = 47, FADE_RANGE = 15;
    const Coord3f & forward = AvGetCameraForward();
    const f32 feet = MathDot3(m_position - AvGetCameraEye(), forward), head = feet - forward.z * Height();
    return std::clamp((std::min(feet, head) - m_outline.radius - NEAR_PLANE) / FADE_RANGE, 0.0f, 1.0f);
}

void CAvView::UpdateFade(f32 opacity) {
    constexpr f32 FAR = 5000, FADES_FROM = 4750;
    const f32 distance = AvCameraDistance(m_position);
    const bool isOpaque = ManagerIsForceOpaque() && !(m_flags & AV_FLAG_KEEP_ALPHA);
    const f32 limit = std::round(opacity * (isOpaque ? 255 : m_baseAlpha));
    f32 alpha = limit;
    if (distance > FAR)
        alpha = 0;
    else if (distance > FADES_FROM)
        alpha = std::max(limit - std::round((distance - FADES_FROM) * limit / (FAR - FADES_FROM)), 0.0f);
    const u8 now = static_cast<u8>(alpha);
    if (std::exchange(m_fadeAlpha, now) != now && m_model) ModelSetAlpha(m_model, now);
}

// --- Its name -----------------------------------------------------------------------------------------

struct TagState {
    bool isShown = false;
    bool isOfNear = false;  // nothing singles it out
    bool operator==(const TagState &) const = default;
};
static TagState TagStateOf(u32 flags) {
    constexpr u32 SINGLED_OUT = AV_FLAG_UNDER_CURSOR | AV_FLAGS_SELECTED | AV_FLAG_NAMED;
    if (flags & AV_FLAG_HIDDEN) return {};
    if (flags & SINGLED_OUT) return {true, false};
    const bool isNear = flags & AV_FLAG_NEAR && flags & AV_FLAG_NAMED_NEAR && !(flags & AV_FLAG_NO_TAG);
    return {isNear, isNear};
}
static i32 TagDepthOf(u32 flags) { return flags & AV_FLAG_HOVER ? -4 : flags & AV_FLAG_TARGET ? -5 : -6; }

void CAvView::RefreshNamePlate() { ReportFlags(m_flags, true); }

void CAvView::SetFlags(u32 mask, bool isOn) {
    const u32 before = m_flags;
    m_flags = isOn ? m_flags | mask : m_flags & ~mask;
    if (m_flags != before) ReportFlags(before, false);
}

void CAvView::ReportFlags(u32 before, bool isForced) {
    const TagState was = TagStateOf(before), is = TagStateOf(m_flags);
    if (!is.isShown) {
        if (std::exchange(m_hasNamePlate, false)) FrameBroadcast(NamePlateRemove{m_agent});
        return;
    }
    if (!isForced && was == is && TagDepthOf(before) == TagDepthOf(m_flags)) return;
    const bool isHovered = m_flags & AV_FLAG_HOVER;
    AvLabel first, second;
    GetLabels(&first, isHovered ? &second : nullptr);
    if (!first.text) return;
    const NamePlate plate = {m_agent,
                             !is.isOfNear || first.isAlwaysShown,
                             first.text,
                             TagDepthOf(m_flags),
                             is.isOfNear ? first.nearColor : first.color,
                             first.extra,
                             isHovered,
                             second.text,
                             second.color,
                             second.extra};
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

// --- Who looks at it ----------------------------------------------------------------------------------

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
    if (!(m_flags & AV_FLAG_TARGET)) isOn ? ShowRing(false) : HideRing();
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

// --- Texts over it ------------------------------------------------------------------------------------

static bool IsReadable(const Coord3f & position, u32 baseAlpha) {
    constexpr f32 FAR = 5000;
    return AvIsShown() && baseAlpha >= 2 && AvCameraDistance(position) <= FAR;
}
void CAvView::ShowSpeech(u32 kind, const CodedChar * text, u32 color, u32 style, u32 variant) {
    if (VERIFY(text) && IsReadable(m_position, m_baseAlpha))
        FrameBroadcast(FloatText{m_agent, kind, text, color, style, variant});
}
void CAvView::ShowNumber(i32 number, u32 source, bool isPlain) {
    if (IsReadable(m_position, m_baseAlpha))
        FrameBroadcast(FloatNumber{.agent = m_agent, .kind = isPlain, .source = source, .number = number});
}
void CAvView::ShowSkillText(u32 skill, i32 number, u32 source) {
    constexpr u32 CAPTION_STYLE = 7;
    if (IsReadable(m_position, m_baseAlpha) && skill < SKILLS)
        FrameBroadcast(FloatNumber{m_agent, 0, TextEncode(ConstSkillGet(skill).nameText), CAPTION_STYLE,
                                   skill, ManagerGetSkillTextFlag() ? 2u : 1u, source, number});
}
void CAvView::ShowText(const CodedChar * text, u32 color, u32 style, u32 kind) {
    if (IsReadable(m_position, m_baseAlpha))
        FrameBroadcast(FloatModelText{m_agent, text, color, kind, style});
}

// --- For all views ------------------------------------------------------------------------------------

bool AvGetActionPoints(HModel model, u32 key, u32 count, Coord3f * points) {
    static TArray<Coord3f> s_places;
    s_places.Clear();
    if (model) ModelGetAttachPoints(model, key, &s_places, nullptr);
    if (s_places.Count() < count) return false;
    std::copy_n(s_places.Data(), count, points);
    return true;
}
bool AvGetAttachPoint(HModel model, u32 key, Coord3f * point) {
    *point = {};
    return AvGetActionPoints(model, key, 1, point);
}

f32 AvWrapAngle(f32 angle) { return angle > PI ? angle - 2 * PI : angle < -PI ? angle + 2 * PI : angle; }

bool AvRayCylinder(const Coord2f & center, f32 radius, f32 top, f32 bottom, const AvRay & ray,
                   f32 * distance) {
    const Coord2f o = {ray.origin.x - center.x, ray.origin.y - center.y};
    const Coord2f d = {ray.direction.x, ray.direction.y};
    const f32 q = d.x * d.x + d.y * d.y, half = o.x * d.x + o.y * d.y;
    const f32 root = half * half - q * (o.x * o.x + o.y * o.y - radius * radius);
    if (!(q > 0) || root < 0) return false;
    const f32 t1 = (-half - std::sqrt(root)) / q, t2 = (-half + std::sqrt(root)) / q;
    if (t1 > *distance && t2 > *distance) return false;
    const f32 z1 = ray.origin.z + t1 * ray.direction.z, z2 = ray.origin.z + t2 * ray.direction.z;
    if ((z1 <= top && z2 <= top) || (z1 >= bottom && z2 >= bottom)) return false;
    *distance = t1;
    return true;
}
