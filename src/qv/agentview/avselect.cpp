// Target selection: the manual target, the automatic one, and the agent under the mouse.
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/agent/agrecord.h"
#include "engine/frame/frame.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/agentview/avchar.h"
#include "qv/agentview/avview.h"
#include "qv/agentview/fx/avghost.h"
#include <algorithm>
#include <cmath>

constexpr f32 STICKY_SECONDS = 0.2f;  // an automatic target is preferred for this long

struct Targets {
    u32 manualTarget = 0;
    u32 autoTarget = 0;
    u32 Primary() const { return manualTarget ? manualTarget : autoTarget; }
    bool operator==(const Targets &) const = default;
};

static struct {
    Targets targets;
    u32 secondaryTarget = 0;   // the automatic target, if shown beside the manual one
    u32 lostManualTarget = 0;  // a manual target that went out of sight
    u32 hoveredAgent = 0;
    u32 savedManualTarget = 0;  // restored when the views are shown again
    u32 savedHoveredAgent = 0;
    bool isFoeSearchEnabled = false;
    bool isObjectSearchEnabled = false;
    bool isOddFrame = false;
    f32 stickySeconds = 0;
    AvGhost * cursorGhost = nullptr;
    HandleOwner<HGrTexture> ringTexture;
    HandleOwner<HGrTexture> dashedRingTexture;
} s_select;

// --- Start and shutdown -------------------------------------------------------------------------------

static HGrTexture LoadRingTexture(u32 fileId) {
    const FilePath path(fileId);
    return GrTextureCreateFromFile(path, GR_TEXTURE_NO_MIPS);
}
void AvSelectInit() {
    s_select = {};
    s_select.ringTexture = LoadRingTexture(AV_FILE_RING);
    s_select.dashedRingTexture = LoadRingTexture(AV_FILE_RING_DASHED);
}
void AvSelectShutdown() { s_select = {}; }

HMapOverlay AvSelectCreateRing(f32 radius, u32 style) {
    // By AvRingStyle
    constexpr u32 FLAGS[] = {MAP_OVERLAY_TINTED | MAP_OVERLAY_SPINS,
                             MAP_OVERLAY_TINTED | MAP_OVERLAY_PULSES_SIZE, MAP_OVERLAY_TINTED};
    static constexpr MapOverlayParam SPIN[] = {{0, MAP_OVERLAY_SPIN_RATE, 0.7853982f}};
    // Two rings that grow alternately. Each row: the index of the ring, the parameter, its value.
    static constexpr MapOverlayParam PULSE[] = {{0, MAP_OVERLAY_SIZE_DEPTH, 0.15f},
                                                {0, MAP_OVERLAY_SIZE_FREQUENCY, 0.75f},
                                                {1, MAP_OVERLAY_SIZE_DEPTH, 0.15f},
                                                {1, MAP_OVERLAY_SIZE_PHASE, 0.6667f},
                                                {1, MAP_OVERLAY_SIZE_FREQUENCY, 0.75f}};
    if (!VERIFY(style < ArrayLength(FLAGS))) return nullptr;
    const HGrTexture texture = style == AV_RING_DASHED ? s_select.dashedRingTexture : s_select.ringTexture;
    const HGrTexture textures[] = {texture, texture};
    const u32 flags[] = {FLAGS[style], FLAGS[style]};
    const HMapOverlay ring = MapOverlayCreate(radius, style == AV_RING_PULSING ? 2 : 1, textures, flags);
    if (ring && style == AV_RING_DASHED) MapOverlaySetParams(ring, ArrayLength(SPIN), SPIN);
    if (ring && style == AV_RING_PULSING) MapOverlaySetParams(ring, ArrayLength(PULSE), PULSE);
    return ring;
}

// --- Targets ------------------------------------------------------------------------------------------

u32 AvSelectGetTarget() { return s_select.targets.Primary(); }
u32 AvSelectGetManualTarget() { return s_select.targets.manualTarget; }
u32 AvSelectGetAutoTarget() { return s_select.targets.autoTarget; }
u32 AvSelectGetHover() { return s_select.hoveredAgent; }

static void MoveHighlight(u32 previous, u32 next, void (CAvView::*setHighlight)(bool)) {
    if (previous == next) return;
    if (CAvView * view = ManagerFindAgent(previous)) (view->*setHighlight)(false);
    if (CAvView * view = ManagerFindAgent(next)) (view->*setHighlight)(true);
}

static void SetTargets(const Targets & targets) {
    if (!VERIFY(!targets.manualTarget || ManagerFindAgent(targets.manualTarget)) ||
        !VERIFY(!targets.autoTarget || ManagerFindAgent(targets.autoTarget)))
        return;
    if (targets.manualTarget) s_select.lostManualTarget = 0;
    if (!AvIsShown() || targets == s_select.targets) return;
    const Targets oldTargets = std::exchange(s_select.targets, targets);
    const bool hasSecondaryTarget = targets.manualTarget && targets.manualTarget != targets.autoTarget &&
                                    AvGetAllegiance(targets.manualTarget) != CHAR_ENEMY;
    const u32 secondaryTarget = hasSecondaryTarget ? targets.autoTarget : 0;
    MoveHighlight(oldTargets.Primary(), targets.Primary(), &CAvView::SetTarget);
    MoveHighlight(std::exchange(s_select.secondaryTarget, secondaryTarget), secondaryTarget,
                  &CAvView::SetSecondaryTarget);
    FrameBroadcast(TargetChanged{.target = targets.Primary(),
                                 .hasChanged = oldTargets.Primary() != targets.Primary(),
                                 .autoTarget = targets.autoTarget,
                                 .hasAutomaticChanged = oldTargets.autoTarget != targets.autoTarget,
                                 .manualTarget = targets.manualTarget,
                                 .hasManualChanged = oldTargets.manualTarget != targets.manualTarget});
}
void AvSelectSetTarget(u32 agent) { SetTargets({agent, s_select.targets.autoTarget}); }

void AvSelectSetHover(u32 agent) {
    if (!VERIFY(!agent || ManagerFindAgent(agent)) || !AvIsShown()) return;
    MoveHighlight(std::exchange(s_select.hoveredAgent, agent), agent, &CAvView::SetHover);
}

// --- Created and removed views ------------------------------------------------------------------------

static bool CanRestoreTarget(u32 agent) {
    if (!agent || AvGetMapKind() == AV_MAP_OUTPOST || !ManagerFindAgent(agent)) return false;
    const CharClass * const charClass =
        AvGetType(agent) == AV_TYPE_CHAR ? CharCliAgentGetClassData(agent) : nullptr;
    return !charClass || !(charClass->flags & CHAR_CLASS_NEVER_ENUMERATED);
}

void AvSelectOnViewCreated(u32 agent) {
    if (agent != s_select.lostManualTarget || !CanRestoreTarget(agent)) return;
    if (AvIsShown())
        AvSelectSetTarget(agent);
    else
        s_select.savedManualTarget = agent;
}

void AvSelectOnViewRemoved(u32 agent, bool isRemembered) {
    const Targets current = s_select.targets;
    const bool wasManualTarget = agent == current.manualTarget || agent == s_select.savedManualTarget;
    SetTargets({agent == current.manualTarget ? 0 : current.manualTarget,
                agent == current.autoTarget ? 0 : current.autoTarget});
    if (agent == s_select.hoveredAgent) AvSelectSetHover(NO_AGENT);
    if (agent == s_select.savedManualTarget) s_select.savedManualTarget = 0;
    if (agent == s_select.savedHoveredAgent) s_select.savedHoveredAgent = 0;
    if (wasManualTarget && isRemembered) s_select.lostManualTarget = agent;
}

void AvSelectRefresh(u32 agent) {
    const Targets current = s_select.targets;
    const bool isHovered = agent == s_select.hoveredAgent;
    if (!agent || !ManagerFindAgent(agent)) return;
    SetTargets({agent == current.manualTarget ? 0 : current.manualTarget,
                agent == current.autoTarget ? 0 : current.autoTarget});
    SetTargets(current);  // highlights it again, with its new colour
    if (!isHovered) return;
    AvSelectSetHover(NO_AGENT);
    AvSelectSetHover(agent);
}

void AvSelectSuspend(bool isSuspended) {
    if (isSuspended) {
        s_select.savedManualTarget = s_select.targets.manualTarget;
        s_select.savedHoveredAgent = s_select.hoveredAgent;
        SetTargets({});
        AvSelectSetHover(NO_AGENT);
        return;
    }
    const u32 manualTarget = std::exchange(s_select.savedManualTarget, 0),
              hoveredAgent = std::exchange(s_select.savedHoveredAgent, 0);
    if (CanRestoreTarget(manualTarget)) AvSelectSetTarget(manualTarget);
    if (CanRestoreTarget(hoveredAgent)) AvSelectSetHover(hoveredAgent);
}

// --- Automatic target ---------------------------------------------------------------------------------

// Foes within NEAR_DISTANCE score in any direction, others only within 60 degrees of the camera's.
static f32 ScoreFoe(const Coord3f & offset) {
    constexpr f32 MAX_DISTANCE = 1250, NEAR_DISTANCE = 168, FALLOFF_DISTANCE = 12499.997f, MIN_COSINE = 0.5f,
                  MAX_NEAR_BONUS = 0.2f, MAX_SCORE = 1.2f;
    const Coord2f & cameraDirection = AvGetCameraDir2d();
    const f32 distance = std::hypot(offset.x, offset.y);
    if (distance > MAX_DISTANCE) return 0;
    const f32 cosine =
        distance > 0 ? (offset.x * cameraDirection.x + offset.y * cameraDirection.y) / distance : 1;
    const f32 nearScore = std::max((NEAR_DISTANCE - distance) / NEAR_DISTANCE, 0.0f),
              farScore = (FALLOFF_DISTANCE - distance) / FALLOFF_DISTANCE;
    const f32 aimWeight = cosine <= MIN_COSINE ? 0 : std::pow((cosine - MIN_COSINE) * 2, 3.0f);
    const f32 nearBonus = (1 - (1 - nearScore) * (1 - nearScore)) * MAX_NEAR_BONUS;
    return (nearBonus + nearScore + (farScore - nearScore) * aimWeight) / MAX_SCORE;
}

static u32 FindBestFoe() {
    constexpr f32 STICKY_BONUS = 0.1f;
    const f32 stickyFactor = 1 + std::max(s_select.stickySeconds, 0.0f) / STICKY_SECONDS * STICKY_BONUS;
    u32 bestFoe = 0;
    f32 bestScore = 0;
    static TArray<u32> agents;
    agents.Clear();
    AvEnumAgents(AvAllegianceMask(CHAR_ENEMY) | AV_MASK_EXCLUDE_DEAD, &agents);
    for (const u32 agent : agents) {
        const f32 score = ScoreFoe(ManagerFindAgent(agent)->Position() - ManagerGetFocusPoint());
        const f32 minScore = agent == s_select.targets.autoTarget     ? bestScore / stickyFactor
                             : bestFoe == s_select.targets.autoTarget ? bestScore * stickyFactor
                                                                      : bestScore;
        if (score <= minScore) continue;
        bestFoe = agent;
        bestScore = score;
    }
    return bestFoe;
}

static u32 FindNearestObject() {
    constexpr f32 MAX_DISTANCE = 200;
    u32 nearestObject = 0;
    f32 nearestDistanceSq = MAX_DISTANCE * MAX_DISTANCE;
    static TArray<u32> agents;
    agents.Clear();
    AvEnumAgents(AvAllegianceMask(CHAR_NEUTRAL) | AV_TYPE_GADGET | AV_TYPE_ITEM | AV_MASK_EXCLUDE_DEAD |
                     AV_MASK_NO_FOREIGN_ITEMS | AV_MASK_NO_FOCUS,
                 &agents);
    for (const u32 agent : agents) {
        const Coord3f offset = ManagerFindAgent(agent)->Position() - ManagerGetFocusPoint();
        const f32 distanceSq = MathDot3(offset, offset);
        if (nearestObject ? distanceSq >= nearestDistanceSq : distanceSq > nearestDistanceSq) continue;
        nearestObject = agent;
        nearestDistanceSq = distanceSq;
    }
    return nearestObject;
}

static void UpdateAutoTarget() {
    u32 newTarget = 0;
    if (AvIsShown() && s_select.isFoeSearchEnabled) newTarget = FindBestFoe();
    if (AvIsShown() && !newTarget && s_select.isObjectSearchEnabled) newTarget = FindNearestObject();
    if (newTarget == s_select.targets.autoTarget) return;
    s_select.stickySeconds = STICKY_SECONDS;
    SetTargets({.manualTarget = s_select.targets.manualTarget, .autoTarget = newTarget});
}

void AvSelectUpdate(f32 seconds) {
    s_select.stickySeconds = std::max(s_select.stickySeconds - seconds, 0.0f);
    s_select.isOddFrame = !s_select.isOddFrame;
    if (s_select.isOddFrame) UpdateAutoTarget();
}
void AvSelectSetAutoScore(bool isOn) {
    if (std::exchange(s_select.isFoeSearchEnabled, isOn) != isOn) UpdateAutoTarget();
}
void AvSelectSetAutoNearest(bool isOn) {
    if (std::exchange(s_select.isObjectSearchEnabled, isOn) != isOn) UpdateAutoTarget();
}

// --- Destination marker -------------------------------------------------------------------------------

void AvSelectSetCursor(const MapPos * point) {
    if (s_select.cursorGhost) AvGhostDestroy(s_select.cursorGhost);
    f32 altitude;
    if (!point || !AvIsShown() || !MapQueryAltitude(*point, 0, &altitude)) return;
    constexpr f32 UNTIL_SEQUENCE_ENDS = 0;
    AvGhost * ghost =
        AvGhostCreateFromFile(AV_FILE_TARGET_CURSOR, AV_SEQ_FIRST, UNTIL_SEQUENCE_ENDS,
                              {point->x, point->y, altitude}, AV_GHOST_LOAD_SYNC | AV_GHOST_INDICATOR);
    if (ghost) AvGhostSetWeakPointer(ghost, &s_select.cursorGhost);
}
