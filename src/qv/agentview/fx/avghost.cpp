#include "qv/agentview/fx/avghost.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/agentview/avview.h"
#include "qv/const/constcolor.h"
#include <cmath>

struct AvGhost {
    u32 flags;
    HModel model;
    Coord3f position;
    Coord2f facing = {1, 0};
    u32 followedAgent = 0;
    u32 attachKey = 0;
    u32 beamTarget = 0;  // an agent at the other end of the beam
    u32 facedAgent = 0;
    bool isTransformDirty = true;
    bool isFadingOut = false;
    bool isEnding = false;  // AvGhostEnd was called
    TList<AvTrigger, &AvTrigger::ownerLink> triggers;
    TLink link;
    AvGhost ** weakPointer = nullptr;
};

static TList<AvGhost, &AvGhost::link> s_ghosts;

// --- Creation and end ---------------------------------------------------------------------------------

void AvGhostSetWeakPointer(AvGhost * ghost, AvGhost ** weakPointer) {
    ghost->weakPointer = weakPointer;
    *weakPointer = ghost;
}
void AvGhostDestroy(AvGhost * ghost) {
    if (ghost->weakPointer) *ghost->weakPointer = nullptr;
    while (AvTrigger * trigger = ghost->triggers.Head()) AvTriggerCancel(trigger);
    HandleClose(ghost->model);
    delete ghost;
}

static void OnTrigger(AvTrigger * trigger);

static AvTrigger * AddTrigger(AvGhost * ghost, AvTriggerType type, f32 delay) {
    AvTrigger * trigger = AvTriggerCreateCallback(type, delay, OnTrigger);
    trigger->ghost = ghost;
    ghost->triggers.LinkTail(trigger);
    return trigger;
}

static void OnTrigger(AvTrigger * trigger) {
    AvGhost * ghost = trigger->ghost;
    trigger->ownerLink.Unlink();
    if (trigger->type == AV_TRIGGER_GHOST_DESTROY) return AvGhostDestroy(ghost);
    const f32 remainingSeconds = ModelStopEmitters(ghost->model);
    if (!(remainingSeconds > 0)) return AvGhostDestroy(ghost);
    ghost->isFadingOut = true;
    AddTrigger(ghost, AV_TRIGGER_GHOST_DESTROY, remainingSeconds);
}

static AvGhost * CreateFromOwnedModel(HModel model, u32 sequence, f32 seconds, const Coord3f & position,
                                      u32 flags) {
    VERIFY(!(flags & AV_GHOST_CENTERED) || !(flags & AV_GHOST_WATER));
    auto * ghost = new AvGhost{flags, model, position};
    u32 count, first = 0;
    if (!ModelSeqGetRange(model, sequence, &count, &first)) first = 0;
    if (seconds == 0) {  // plays the sequence once
        seconds = ModelSeqGetInfo(model, first).seconds;
        ModelSeqPlayIndex(model, first, MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
    } else {
        ModelSeqPlayIndex(model, first, MODEL_PLAY_NO_BLEND);
    }
    if (seconds != AV_GHOST_FOREVER) AddTrigger(ghost, AV_TRIGGER_GHOST_END, seconds);
    s_ghosts.LinkTail(ghost);
    return ghost;
}

AvGhost * AvGhostCreate(HModel model, u32 sequence, f32 seconds, const Coord3f & position, u32 flags) {
    return CreateFromOwnedModel(HandleDuplicate(model), sequence, seconds, position, flags);
}

static Coord3f GetAnchor(const CAvView & view, u32 flags) {
    return flags & AV_GHOST_CENTERED ? view.Centre() : view.Position();
}

AvGhost * AvGhostCreateAtAgent(HModel model, u32 sequence, f32 seconds, u32 agent, u32 flags) {
    const CAvView * view = ManagerFindAgent(agent);
    const Coord3f position = view ? GetAnchor(*view, flags) : Coord3f{};
    if (view) ModelSetPositionDefault(model, position);
    return AvGhostCreate(model, sequence, seconds, position, flags);
}

AvGhost * AvGhostCreateFromFile(u32 fileId, u32 sequence, f32 seconds, const Coord3f & position, u32 flags) {
    const FilePath path(fileId);
    if (!(flags & AV_GHOST_LOAD_SYNC) && !ModelPreload(path)) return nullptr;
    const HModel model = ModelLoad(path, position);
    ModelSetCategory(model, MODEL_CATEGORY_AGENT);
    return CreateFromOwnedModel(model, sequence, seconds, position, flags);
}

void AvGhostEnd(AvGhost * ghost, f32 delay) {
    ghost->isEnding = true;
    AddTrigger(ghost, AV_TRIGGER_GHOST_END, delay);
}

void AvGhostShutdown() {
    while (AvGhost * ghost = s_ghosts.Head()) AvGhostDestroy(ghost);
}

// --- Properties ---------------------------------------------------------------------------------------

void AvGhostFollowAgent(AvGhost * ghost, u32 agent) {
    ghost->followedAgent = agent;
    ghost->attachKey = ModelGetAttachKey(ghost->model);
}
void AvGhostLinkAgents(AvGhost * ghost, u32 target) { ghost->beamTarget = target; }
void AvGhostFaceAgent(AvGhost * ghost, u32 facedAgent) { ghost->facedAgent = facedAgent; }
void AvGhostSetFacing(AvGhost * ghost, const Coord2f & facing) {
    ghost->facedAgent = 0;
    ghost->facing = facing;
    ghost->isTransformDirty = true;
}
void AvGhostSetScale(AvGhost * ghost, f32 scale) {
    if (scale > 0) ModelSetScale(ghost->model, scale);
}
void AvGhostSetTeamColor(AvGhost * ghost, u32 teamColor) { AvModelSetTeamColor(ghost->model, teamColor); }
void AvGhostPlaySequence(AvGhost * ghost, u32 sequence) {
    ModelSeqPlay(ghost->model, sequence, MODEL_PLAY_NO_RESTART);
}

AvGhost * AvGhostFindWaterEffect(u32 agent) {
    for (AvGhost * ghost : s_ghosts)
        if (ghost->followedAgent == agent && ghost->flags & AV_GHOST_WATER && !ghost->isEnding) return ghost;
    return nullptr;
}

void AvModelSetTeamColor(HModel model, u32 teamColor) {
    HandleOwner<HGrTexture> texture, fileTexture;
    if (teamColor && ModelGetBlitTexture(model, MODEL_BLIT_TEAM, texture.Out(), fileTexture.Out()))
        GrTextureAdjustColor(texture, ConstColorGetTeamShift(teamColor));
}

// --- Animation ----------------------------------------------------------------------------------------

static Coord3f GetAttachPointOrCentre(const CAvView & view, u32 key) {
    Coord3f point;
    return AvGetAttachPoint(view.Model(), key, &point) ? point : view.Centre();
}

static void FollowAgent(AvGhost * ghost) {
    const CAvView * const view = ManagerFindAgent(ghost->followedAgent);
    if (!view) return;  // the agent has disappeared; the ghost stays in place
    ghost->isTransformDirty = true;
    ghost->position = GetAnchor(*view, ghost->flags);
    if (ghost->attachKey && view->IsPosed()) {
        const CAvView * const beamTargetView =
            ghost->beamTarget ? ManagerFindAgent(ghost->beamTarget) : nullptr;
        if (beamTargetView && beamTargetView->IsPosed()) {
            const Coord3f beamStart = GetAttachPointOrCentre(*view, ghost->attachKey),
                          beamEnd = GetAttachPointOrCentre(*beamTargetView, ghost->attachKey);
            ModelSetParam(ghost->model, MODEL_PARAM_BEAM_START, {{beamStart.x, beamStart.y, beamStart.z, 0}});
            ModelSetParam(ghost->model, MODEL_PARAM_BEAM_END, {{beamEnd.x, beamEnd.y, beamEnd.z, 0}});
            ghost->position = view->Position();
        } else {
            Coord3f point;
            if (AvGetAttachPoint(view->Model(), ghost->attachKey, &point)) ghost->position = point;
        }
    }
    constexpr f32 ABOVE_WATER = 0.5f;
    if (ghost->flags & AV_GHOST_WATER) ghost->position.z = MapGetWaterHeight() - ABOVE_WATER;
}

static void UpdateFacing(AvGhost * ghost) {
    const CAvView * const facedView = ManagerFindAgent(ghost->facedAgent);
    const CAvView * const followedView =
        ghost->followedAgent ? ManagerFindAgent(ghost->followedAgent) : nullptr;
    if (!facedView && !followedView) return;
    ghost->isTransformDirty = true;
    if (!facedView) {
        ghost->facing = followedView->Facing();
        return;
    }
    const Coord2f offset = {facedView->Position().x - ghost->position.x,
                            facedView->Position().y - ghost->position.y};
    const f32 length = std::hypot(offset.x, offset.y);
    ghost->facing = length > 0 ? Coord2f{offset.x / length, offset.y / length} : Coord2f{1, 0};
}

void AvGhostAnimateAll(f32 seconds, TArray<HGrModel> * renderables) {
    for (AvGhost * ghost : s_ghosts) {
        if (ghost->followedAgent) FollowAgent(ghost);
        if (ghost->facedAgent) UpdateFacing(ghost);
        if (!ghost->facing.x && !ghost->facing.y) ghost->facing = {1, 0};
        if (std::exchange(ghost->isTransformDirty, false))
            ModelSetPositionForward(ghost->model, ghost->position, {ghost->facing.x, ghost->facing.y, 0});
        const bool isHidden = ghost->flags & AV_GHOST_INDICATOR && !AvIsShown();
        ModelAnimate(ghost->model, seconds, isHidden ? nullptr : renderables,
                     ghost->isFadingOut ? MODEL_ANIMATE_NO_PARTICLES : 0);
    }
}
