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
    u32 agent = 0;  // that it follows
    u32 attachKey = 0;
    u32 beamTo = 0;  // these two: other agents
    u32 looksAt = 0;
    bool isMoved = true;  // its model must hear of it
    bool isDying = false;
    bool isEnding = false;  // a water effect that is none any more
    TList<AvTrigger, &AvTrigger::ownerLink> triggers;
    TLink link;
    AvGhost ** keeper = nullptr;
};

static TList<AvGhost, &AvGhost::link> s_ghosts;

// --- Life ---------------------------------------------------------------------------------------------

void AvGhostSetWeakPointer(AvGhost * ghost, AvGhost ** keeper) {
    ghost->keeper = keeper;
    *keeper = ghost;
}
void AvGhostDestroy(AvGhost * ghost) {
    if (ghost->keeper) *ghost->keeper = nullptr;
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
    if (trigger->type == AV_TRIGGER_GHOST_GONE) return AvGhostDestroy(ghost);
    const f32 left = ModelStopEmitters(ghost->model, true);
    if (!(left > 0)) return AvGhostDestroy(ghost);
    ghost->isDying = true;
    AddTrigger(ghost, AV_TRIGGER_GHOST_GONE, left);
}

static AvGhost * Create(HModel ownModel, u32 sequence, f32 seconds, const Coord3f & position, u32 flags) {
    VERIFY(!(flags & AV_GHOST_CENTERED) || !(flags & AV_GHOST_WATER));
    auto * ghost = new AvGhost{flags, ownModel, position};
    u32 count, first = 0;
    if (!ModelSeqGetRange(ownModel, sequence, &count, &first)) first = 0;
    if (seconds == 0) {
        seconds = ModelSeqGetInfo(ownModel, first).seconds;
        ModelSeqPlayIndex(ownModel, first, MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
    } else {
        ModelSeqPlayIndex(ownModel, first, MODEL_PLAY_NO_BLEND);
    }
    if (seconds != AV_GHOST_FOREVER) AddTrigger(ghost, AV_TRIGGER_GHOST_END, seconds);
    s_ghosts.LinkTail(ghost);
    return ghost;
}

AvGhost * AvGhostCreate(HModel model, u32 sequence, f32 seconds, const Coord3f & position, u32 flags) {
    return Create(HandleDuplicate(model), sequence, seconds, position, flags);
}

static Coord3f PlaceAt(const CAvView & view, u32 flags) {
    return flags & AV_GHOST_CENTERED ? view.Middle() : view.Position();
}

AvGhost * AvGhostCreateAtAgent(HModel model, u32 sequence, f32 seconds, u32 agent, u32 flags) {
    const CAvView * view = ManagerFindAgent(agent);
    const Coord3f position = view ? PlaceAt(*view, flags) : Coord3f{};
    if (view) ModelSetPositionDefault(model, position);
    return AvGhostCreate(model, sequence, seconds, position, flags);
}

AvGhost * AvGhostCreateFromFile(u32 fileId, u32 sequence, f32 seconds, const Coord3f & position, u32 flags) {
    const FilePath path(fileId);
    if (!(flags & AV_GHOST_LOAD_SYNC) && !ModelPreload(path)) return nullptr;
    const HModel model = ModelLoad(path, position, 0);
    ModelSetCategory(model, MODEL_CATEGORY_AGENT);
    return Create(model, sequence, seconds, position, flags);
}

void AvGhostEnd(AvGhost * ghost, f32 delay) {
    ghost->isEnding = true;
    AddTrigger(ghost, AV_TRIGGER_GHOST_END, delay);
}

void AvGhostShutdown() {
    while (AvGhost * ghost = s_ghosts.Head()) AvGhostDestroy(ghost);
}

// --- What it does -------------------------------------------------------------------------------------

void AvGhostFollowAgent(AvGhost * ghost, u32 agent) {
    ghost->agent = agent;
    ghost->attachKey = ModelGetAttachKey(ghost->model);
}
void AvGhostLinkAgents(AvGhost * ghost, u32 other) { ghost->beamTo = other; }
void AvGhostFaceAgent(AvGhost * ghost, u32 other) { ghost->looksAt = other; }
void AvGhostSetFacing(AvGhost * ghost, const Coord2f & facing) {
    ghost->looksAt = 0;
    ghost->facing = facing;
    ghost->isMoved = true;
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
        if (ghost->agent == agent && ghost->flags & AV_GHOST_WATER && !ghost->isEnding) return ghost;
    return nullptr;
}

void AvModelSetTeamColor(HModel model, u32 teamColor) {
    HandleOwner<HGrTexture> own, file;
    if (teamColor && ModelGetBlitTexture(model, MODEL_BLIT_TEAM, own.Out(), file.Out()))
        GrTextureAdjustColor(own, ConstColorGetTeamShift(teamColor));
}

// --- A frame ------------------------------------------------------------------------------------------

static Coord3f PointOf(const CAvView & view, u32 key) {
    Coord3f point;
    return AvGetAttachPoint(view.Model(), key, &point) ? point : view.Middle();
}

static void Follow(AvGhost * ghost) {
    const CAvView * const view = ManagerFindAgent(ghost->agent);
    if (!view) return;  // it stays where it was
    ghost->isMoved = true;
    ghost->position = PlaceAt(*view, ghost->flags);
    if (ghost->attachKey && view->IsPosed()) {
        const CAvView * const other = ghost->beamTo ? ManagerFindAgent(ghost->beamTo) : nullptr;
        if (other && other->IsPosed()) {
            const Coord3f from = PointOf(*view, ghost->attachKey), to = PointOf(*other, ghost->attachKey);
            ModelSetParam(ghost->model, MODEL_PARAM_BEAM_START, {{from.x, from.y, from.z, 0}});
            ModelSetParam(ghost->model, MODEL_PARAM_BEAM_END, {{to.x, to.y, to.z, 0}});
            ghost->position = view->Position();
        } else {
            Coord3f point;
            if (AvGetAttachPoint(view->Model(), ghost->attachKey, &point)) ghost->position = point;
        }
    }
    constexpr f32 ABOVE_WATER = 0.5f;
    if (ghost->flags & AV_GHOST_WATER) ghost->position.z = MapGetWaterHeight() - ABOVE_WATER;
}

static void Turn(AvGhost * ghost) {
    const CAvView * const other = ManagerFindAgent(ghost->looksAt);
    const CAvView * const own = ghost->agent ? ManagerFindAgent(ghost->agent) : nullptr;
    if (!other && !own) return;
    ghost->isMoved = true;
    if (!other) {
        ghost->facing = own->Facing();
        return;
    }
    const Coord2f away = {other->Position().x - ghost->position.x, other->Position().y - ghost->position.y};
    const f32 length = std::hypot(away.x, away.y);
    ghost->facing = length > 0 ? Coord2f{away.x / length, away.y / length} : Coord2f{1, 0};
}

void AvGhostAnimateAll(f32 seconds, TArray<HGrModel> * renderables) {
    for (AvGhost * ghost : s_ghosts) {
        if (ghost->agent) Follow(ghost);
        if (ghost->looksAt) Turn(ghost);
        if (!ghost->facing.x && !ghost->facing.y) ghost->facing = {1, 0};
        if (std::exchange(ghost->isMoved, false))
            ModelSetPositionForward(ghost->model, ghost->position, {ghost->facing.x, ghost->facing.y, 0});
        const bool isHidden = ghost->flags & AV_GHOST_INDICATOR && !AvIsShown();
        ModelAnimate(ghost->model, seconds, isHidden ? nullptr : renderables,
                     ghost->isDying ? MODEL_ANIMATE_NO_PARTICLES : 0);
    }
}
