// Whom the player means: the target that he chose, the one that is taken for him, and who is under the mouse.
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/frame/frame.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/agentview/avchar.h"
#include "qv/agentview/avview.h"
#include "qv/agentview/fx/avghost.h"
#include <algorithm>
#include <cmath>

constexpr f32 STICKY_SECONDS = 0.2f;  // a target taken for the player is not given up at once

struct Targets {
    u32 manual = 0;
    u32 automatic = 0;
    u32 Primary() const { return manual ? manual : automatic; }
    bool operator==(const Targets &) const = default;
};

static struct {
    Targets targets;
    u32 secondary = 0;   // the automatic one, shown beside the manual one
    u32 remembered = 0;  // a manual one that went out of sight
    u32 hover = 0;
    u32 savedManual = 0;  // while views are hidden
    u32 savedHover = 0;
    bool takesBest = false;
    bool takesNearest = false;
    bool isOddFrame = false;
    f32 sticky = 0;
    AvGhost * cursor = nullptr;
    HandleOwner<HGrTexture> ring;
    HandleOwner<HGrTexture> dashedRing;
} s_select;

// --- Life ---------------------------------------------------------------------------------------------

static HGrTexture LoadRing(u32 fileId) {
    const FilePath path(fileId);
    return GrTextureCreateFromFile(path, GR_TEXTURE_NO_MIPS);
}
void AvSelectInit() {
    s_select = {};
    s_select.ring = LoadRing(AV_FILE_RING);
    s_select.dashedRing = LoadRing(AV_FILE_RING_DASHED);
}
void AvSelectShutdown() { s_select = {}; }

HMapOverlay AvSelectCreateRing(f32 radius, u32 style) {
    enum Style : u32 {
        DASHED,
        PULSING,
        PLAIN
    };
    constexpr u32 FLAGS[] = {MAP_OVERLAY_TINTED | MAP_OVERLAY_SPINS,
                             MAP_OVERLAY_TINTED | MAP_OVERLAY_PULSES_SIZE, MAP_OVERLAY_TINTED};
    static constexpr MapOverlayParam SPIN[] = {{0, MAP_OVERLAY_SPIN_RATE, 0.7853982f}};
    // Two rings that grow in turn
    static constexpr MapOverlayParam PULSE[] = {{0, MAP_OVERLAY_SIZE_DEPTH, 0.15f},
                                                {0, MAP_OVERLAY_SIZE_FREQUENCY, 0.75f},
                                                {1, MAP_OVERLAY_SIZE_DEPTH, 0.15f},
                                                {1, MAP_OVERLAY_SIZE_PHASE, 0.6667f},
                                                {1, MAP_OVERLAY_SIZE_FREQUENCY, 0.75f}};
    if (!VERIFY(style < ArrayLength(FLAGS))) return nullptr;
    const HGrTexture texture = style == DASHED ? s_select.dashedRing : s_select.ring;
    const HGrTexture textures[] = {texture, texture};
    const u32 flags[] = {FLAGS[style], FLAGS[style]};
    const HMapOverlay ring = MapOverlayCreate(radius, style == PULSING ? 2 : 1, textures, flags);
    if (ring && style == DASHED) MapOverlaySetParams(ring, ArrayLength(SPIN), SPIN);
    if (ring && style == PULSING) MapOverlaySetParams(ring, ArrayLength(PULSE), PULSE);
    return ring;
}

// --- Targets ------------------------------------------------------------------------------------------

u32 AvSelectGetTarget() { return s_select.targets.Primary(); }
u32 AvSelectGetManualTarget() { return s_select.targets.manual; }
u32 AvSelectGetAutoTarget() { return s_select.targets.automatic; }
u32 AvSelectGetHover() { return s_select.hover; }

static void Mark(u32 previous, u32 now, void (CAvView::*set)(bool)) {
    if (previous == now) return;
    if (CAvView * view = ManagerFindAgent(previous)) (view->*set)(false);
    if (CAvView * view = ManagerFindAgent(now)) (view->*set)(true);
}

static void SetTargets(const Targets & now) {
    if (!VERIFY(!now.manual || ManagerFindAgent(now.manual)) ||
        !VERIFY(!now.automatic || ManagerFindAgent(now.automatic)))
        return;
    if (now.manual) s_select.remembered = 0;
    if (!AvIsShown() || now == s_select.targets) return;
    const Targets previous = std::exchange(s_select.targets, now);
    const bool hasSecond =
        now.manual && now.manual != now.automatic && AvGetAllegiance(now.manual) != CHAR_ENEMY;
    const u32 second = hasSecond ? now.automatic : 0;
    Mark(previous.Primary(), now.Primary(), &CAvView::SetTarget);
    Mark(std::exchange(s_select.secondary, second), second, &CAvView::SetSecondaryTarget);
    FrameBroadcast(TargetChanged{now.Primary(), previous.Primary() != now.Primary(), now.automatic,
                                 previous.automatic != now.automatic, now.manual,
                                 previous.manual != now.manual});
}
void AvSelectSetTarget(u32 agent) { SetTargets({agent, s_select.targets.automatic}); }

void AvSelectSetHover(u32 agent) {
    if (!VERIFY(!agent || ManagerFindAgent(agent)) || !AvIsShown()) return;
    Mark(std::exchange(s_select.hover, agent), agent, &CAvView::SetHover);
}

// --- Views come and go --------------------------------------------------------------------------------

static bool CanReturn(u32 agent) {
    if (!agent || AvGetMapKind() == AV_MAP_OUTPOST || !ManagerFindAgent(agent)) return false;
    const CharClass * const charClass =
        AvGetType(agent) == AV_TYPE_CHAR ? CharCliAgentGetClassData(agent) : nullptr;
    return !charClass || !(charClass->flags & CHAR_CLASS_NEVER_ENUMERATED);
}

void AvSelectOnViewCreated(u32 agent) {
    if (agent != s_select.remembered || !CanReturn(agent)) return;
    if (AvIsShown())
        AvSelectSetTarget(agent);
    else
        s_select.savedManual = agent;
}

void AvSelectOnViewRemoved(u32 agent, bool isRemembered) {
    const Targets now = s_select.targets;
    const bool wasManual = agent == now.manual || agent == s_select.savedManual;
    SetTargets({agent == now.manual ? 0 : now.manual, agent == now.automatic ? 0 : now.automatic});
    if (agent == s_select.hover) AvSelectSetHover(0);
    if (agent == s_select.savedManual) s_select.savedManual = 0;
    if (agent == s_select.savedHover) s_select.savedHover = 0;
    if (wasManual && isRemembered) s_select.remembered = agent;
}

void AvSelectRefresh(u32 agent) {
    const Targets now = s_select.targets;
    const bool isHovered = agent == s_select.hover;
    if (!agent || !ManagerFindAgent(agent)) return;
    SetTargets({agent == now.manual ? 0 : now.manual, agent == now.automatic ? 0 : now.automatic});
    SetTargets(now);
    if (!isHovered) return;
    AvSelectSetHover(0);
    AvSelectSetHover(agent);
}

void AvSelectSuspend(bool isSuspended) {
    if (isSuspended) {
        s_select.savedManual = s_select.targets.manual;
        s_select.savedHover = s_select.hover;
        SetTargets({});
        AvSelectSetHover(0);
        return;
    }
    const u32 manual = std::exchange(s_select.savedManual, 0), hover = std::exchange(s_select.savedHover, 0);
    if (CanReturn(manual)) AvSelectSetTarget(manual);
    if (CanReturn(hover)) AvSelectSetHover(hover);
}

// --- The choice that is made for the player -----------------------------------------------------------

// Who is near counts whatever the camera looks at; who is far must stand before it.
static f32 ScoreOf(const Coord3f & to) {
    constexpr f32 FARTHEST = 1250, NEAR = 168, FAR = 12499.997f;
    const Coord2f & ahead = AvGetCameraDir2d();
    const f32 distance = std::hypot(to.x, to.y);
    if (distance > FARTHEST) return 0;
    const f32 cosine = distance > 0 ? (to.x * ahead.x + to.y * ahead.y) / distance : 1;
    const f32 near = std::max((NEAR - distance) / NEAR, 0.0f), far = (FAR - distance) / FAR;
    const f32 aim = cosine <= 0.5f ? 0 : std::pow((cosine - 0.5f) * 2, 3.0f);
    return ((1 - (1 - near) * (1 - near)) * 0.2f + near + (far - near) * aim) / 1.2f;
}

static u32 FindBest() {
    constexpr f32 LOYALTY = 0.1f;
    const f32 keeps = 1 + std::max(s_select.sticky, 0.0f) / STICKY_SECONDS * LOYALTY;
    u32 best = 0;
    f32 bestScore = 0;
    static TArray<u32> agents;
    agents.Clear();
    AvEnumAgents(AvAllegianceMask(CHAR_ENEMY) | AV_MASK_NO_DEAD, &agents);
    for (const u32 agent : agents) {
        const f32 score = ScoreOf(ManagerFindAgent(agent)->Position() - ManagerGetFocusPoint());
        const f32 least = agent == s_select.targets.automatic  ? bestScore / keeps
                          : best == s_select.targets.automatic ? bestScore * keeps
                                                               : bestScore;
        if (score <= least) continue;
        best = agent;
        bestScore = score;
    }
    return best;
}

static u32 FindNearest() {
    constexpr f32 FARTHEST = 200;
    u32 nearest = 0;
    f32 least = FARTHEST * FARTHEST;
    static TArray<u32> agents;
    agents.Clear();
    AvEnumAgents(AvAllegianceMask(CHAR_NEUTRAL) | AV_TYPE_GADGET | AV_TYPE_ITEM | AV_MASK_NO_DEAD |
                     AV_MASK_NO_FOREIGN_ITEMS | AV_MASK_NO_FOCUS,
                 &agents);
    for (const u32 agent : agents) {
        const Coord3f to = ManagerFindAgent(agent)->Position() - ManagerGetFocusPoint();
        const f32 distance = MathDot3(to, to);
        if (nearest ? distance >= least : distance > least) continue;
        nearest = agent;
        least = distance;
    }
    return nearest;
}

static void Choose() {
    u32 choice = 0;
    if (AvIsShown() && s_select.takesBest) choice = FindBest();
    if (AvIsShown() && !choice && s_select.takesNearest) choice = FindNearest();
    if (choice == s_select.targets.automatic) return;
    s_select.sticky = STICKY_SECONDS;
    SetTargets({s_select.targets.manual, choice});
}

void AvSelectUpdate(f32 seconds) {
    s_select.sticky = std::max(s_select.sticky - seconds, 0.0f);
    s_select.isOddFrame = !s_select.isOddFrame;
    if (s_select.isOddFrame) Choose();
}
void AvSelectSetAutoScore(bool isOn) {
    if (std::exchange(s_select.takesBest, isOn) != isOn) Choose();
}
void AvSelectSetAutoNearest(bool isOn) {
    if (std::exchange(s_select.takesNearest, isOn) != isOn) Choose();
}

// --- Where he goes ------------------------------------------------------------------------------------

void AvSelectSetCursor(const MapPos * point) {
    if (s_select.cursor) AvGhostDestroy(s_select.cursor);
    f32 altitude;
    if (!point || !AvIsShown() || !MapQueryAltitude(*point, 0, &altitude)) return;
    AvGhost * ghost =
        AvGhostCreateFromFile(AV_FILE_TARGET_CURSOR, AV_SEQ_FIRST, 0, {point->x, point->y, altitude},
                              AV_GHOST_LOAD_SYNC | AV_GHOST_INDICATOR);
    if (ghost) AvGhostSetWeakPointer(ghost, &s_select.cursor);
}
