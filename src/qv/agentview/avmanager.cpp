// The manager: it owns the views, lets them live, and draws them.
#include "qv/agentview/avview.h"
#include "qv/agentview/char/avcharview.h"
#include <algorithm>

static struct {
    TArray<CAvView *> views = {};  // by agent
    TList<CAvView, &CAvView::typeLink> chars = {};
    TList<CAvView, &CAvView::typeLink> others = {};
    TArray<HModel> released = {};  // close with the next update
    TArray<u32> newcomers = {};    // whom none has dressed yet
    TArray<HGrModel> shapes = {};  // duplicates, until the next picture
    Partition partition = {};
    Coord3f focusPoint = {};
    u32 focusAgent = 0;
    u32 focusMarker = 0;
    AvMask named = 0;
    AvMask namedNear = 0;
    u32 alerts = 0;
    i32 hidden = 0;
    bool showsSkills = false;
    bool isOpaque = false;
    bool observesOther = false;
} s_manager;

// --- Life ---------------------------------------------------------------------------------------------

void ManagerInit() {
    constexpr u32 CELL_TILES = 8;
    const Rect2f map = MapGetRect();  // empty when its file is damaged
    PartitionCreate(&s_manager.partition, MathRectIsEmpty(map) ? Rect2f{0, 0, 1, 1} : map, CELL_TILES);
    s_manager.focusPoint = {};
    s_manager.focusAgent = s_manager.focusMarker = 0;
    s_manager.named = s_manager.namedNear = 0;
    s_manager.alerts = 0;
    s_manager.isOpaque = s_manager.observesOther = false;
}

static void FlushReleases() {
    for (const HModel model : s_manager.released) HandleClose(model);
    s_manager.released.Clear();
}
static void DropShapes() {
    for (const HGrModel shape : s_manager.shapes) HandleClose(shape);
    s_manager.shapes.Clear();
}

void ManagerShutdown() {
    for (u32 agent = 0; agent < s_manager.views.Count(); ++agent)
        if (CAvView * view = s_manager.views[agent]) ManagerDestroyView(view);
    FlushReleases();
    DropShapes();
    s_manager.views.SetAlloc(0);
}

void ManagerDeferRelease(HModel model) { s_manager.released.Add(model); }

CAvView * ManagerFindAgent(u32 agent) {
    return agent < s_manager.views.Count() ? s_manager.views[agent] : nullptr;
}
u32 ManagerGetAgentEnd() { return s_manager.views.Count(); }
void ManagerEnumChars(TArray<u32> * agents) {
    for (const CAvView * view : s_manager.chars) agents->Add(view->Agent());
}
HGrModel ManagerGetShape(u32 index) { return s_manager.shapes[index]; }

void ManagerAddView(CAvView * view) {
    const u32 agent = view->Agent();
    if (CAvView * previous = ManagerFindAgent(agent)) ManagerDestroyView(previous);
    if (agent >= s_manager.views.Count()) s_manager.views.SetCountZero(agent + 1);
    s_manager.views[agent] = view;
    (view->Type() == AV_TYPE_CHAR ? s_manager.chars : s_manager.others).LinkTail(view);
    PartitionUpdateCircle(&s_manager.partition, &view->partitionEntry,
                          {view->Position().x, view->Position().y}, view->Radius());
    ManagerRefreshMasks(view);
    s_manager.newcomers.Add(agent);
}

void ManagerDestroyView(CAvView * view) {
    const u32 agent = view->Agent();
    AvTargetForget(agent);
    AvSelectOnViewRemoved(agent, view->Type() == AV_TYPE_CHAR);
    view->OnRemove();
    AvItemPickup(agent);  // what waits for him waits no longer
    AvItemRevealBound(agent);
    s_manager.views[agent] = nullptr;
    while (!s_manager.views.IsEmpty() && !s_manager.views.Top()) s_manager.views.Pop();
    delete view;
}

// --- A frame ------------------------------------------------------------------------------------------

void ManagerUpdate(f32 seconds) {
    FlushReleases();
    s_manager.newcomers.Clear();
    AvCharUpdateAll(seconds);
    for (u32 agent = 0; agent < s_manager.views.Count(); ++agent) {  // some may go meanwhile
        if (CAvView * view = s_manager.views[agent]) view->Update(seconds);
        if (CAvView * view = ManagerFindAgent(agent))
            PartitionUpdateCircle(&s_manager.partition, &view->partitionEntry,
                                  {view->Position().x, view->Position().y}, view->Radius());
    }
}

static void AnimateList(const TList<CAvView, &CAvView::typeLink> & views, bool seesAll, f32 seconds) {
    const u32 query = s_manager.partition.query;
    for (CAvView * view : views) {
        const auto & seen = view->partitionEntry.seen;
        const u32 first = s_manager.shapes.Count();
        view->isSeen = seesAll || seen[0] == query || seen[1] == query;
        const bool isDrawn = view->Animate(!view->isSeen, seconds, &s_manager.shapes);
        view->firstShape = isDrawn ? first : 0;
        view->shapeCount = isDrawn ? s_manager.shapes.Count() - first : 0;
    }
}

void ManagerAnimate(f32 seconds, TArray<HGrModel> * renderables) {
    constexpr u32 RADIUS = 7;  // cells around the eye
    const Coord3f & eye = AvGetCameraEye();
    const u32 level = s_manager.partition.level;
    const PartitionGrids grids = {
        {MapVisGetBits(MAP_VIEW_NORMAL, level), MapVisGetBits(MAP_VIEW_REFLECTION, level)},
        MapVisGetFirstChunk()};
    const bool seesAll = !grids.views[0] || !grids.views[1];  // no map says what is hidden
    DropShapes();
    for (u32 i = 0; i < s_manager.newcomers.Count();
         ++i)  // who has come since is seen in his clothes, and where he is now
        if (CAvView * view = ManagerFindAgent(s_manager.newcomers[i])) view->Update(0);
    s_manager.newcomers.Clear();
    if (!seesAll)
        PartitionQueryVisibleCells(&s_manager.partition, {eye.x, eye.y}, RADIUS, grids,
                                   [](PartitionEntry *, u32) {});
    AnimateList(s_manager.chars, seesAll, seconds);
    AnimateList(s_manager.others, seesAll, seconds);
    AvMannequinAnimateAll(&s_manager.shapes);
    for (HGrModel & shape : s_manager.shapes)
        shape = HandleDuplicate(shape);  // models may go before the next picture
    renderables->AddArray(s_manager.shapes.Data(), s_manager.shapes.Count());
}

// --- Who is meant -------------------------------------------------------------------------------------

void AvEnumAgents(AvMask mask, TArray<u32> * agents) {
    f32 penalty;
    for (CAvView * view : s_manager.views)
        if (view && view->Filter(mask, &penalty)) agents->Add(view->Agent());
}
void AvEnumAgentsInRect(const Rect2f & rect, AvMask mask, TArray<u32> * agents) {
    f32 penalty;
    PartitionQueryCells(s_manager.partition, PartitionGetCellRect(s_manager.partition, rect),
                        [&](PartitionEntry * entry) {
                            CAvView * view = PartitionOwner(entry, &CAvView::partitionEntry);
                            if (view->Filter(mask, &penalty)) agents->Add(view->Agent());
                        });
}

void ManagerRefreshMasks(CAvView * view) {
    f32 penalty;
    view->SetFlags(AV_FLAG_NAMED, s_manager.named && view->Filter(s_manager.named, &penalty));
    view->SetFlags(AV_FLAG_NAMED_NEAR, s_manager.namedNear && view->Filter(s_manager.namedNear, &penalty));
}
void ManagerRefreshAllMasks() {
    for (CAvView * view : s_manager.views)
        if (view) ManagerRefreshMasks(view);
}
void AvSetNameMask(AvMask mask) {
    if (std::exchange(s_manager.named, mask) != mask) ManagerRefreshAllMasks();
}
void AvSetDetailMask(AvMask mask) {
    if (std::exchange(s_manager.namedNear, mask) != mask) ManagerRefreshAllMasks();
}

// --- Hidden and shown ---------------------------------------------------------------------------------

static void SetHidden(bool isHidden) {
    for (CAvView * view : s_manager.views)
        if (view) view->SetFlags(AV_FLAG_HIDDEN, isHidden);
}
void AvHide() {
    if (!s_manager.hidden) {
        AvSelectSuspend(true);  // while they can still be told
        SetHidden(true);
    }
    ++s_manager.hidden;
}
void AvShow() {
    if (!VERIFY(s_manager.hidden) || --s_manager.hidden) return;
    SetHidden(false);
    AvSelectSuspend(false);
}
bool AvIsShown() { return !s_manager.hidden; }
bool ManagerIsForceOpaque() { return s_manager.isOpaque; }
void ManagerSetForceOpaque(bool isOn) { s_manager.isOpaque = isOn; }

// --- The focus ----------------------------------------------------------------------------------------

void ManagerSetFocusPoint(const Coord3f & point) { s_manager.focusPoint = point; }
Coord3f ManagerGetFocusPoint() { return s_manager.focusPoint; }
u32 AvGetFocusAgent() { return ManagerFindAgent(s_manager.focusAgent) ? s_manager.focusAgent : 0; }
u32 AvGetFocusMarker() { return s_manager.focusMarker; }
bool ManagerIsObservingOther() { return s_manager.observesOther; }

void ManagerSetFocus(u32 agent, u32 marker, bool isOther) {
    CAvView * const previous = ManagerFindAgent(s_manager.focusAgent);
    CAvView * const now = ManagerFindAgent(agent);
    AvCharSetFocus(s_manager.focusAgent, false);
    AvCharSetFocus(agent, true);
    s_manager.focusAgent = agent;
    s_manager.focusMarker = marker;
    s_manager.observesOther = isOther;
    for (CAvView * view : {previous, now})
        if (view) ManagerRefreshMasks(view);
    AvItemRefreshLabels();
}

// --- Fights of the player's side ----------------------------------------------------------------------

void ManagerAlertRaise() { ++s_manager.alerts; }
void ManagerAlertLower() {
    if (VERIFY(s_manager.alerts)) --s_manager.alerts;
}
bool ManagerIsAlert() { return s_manager.alerts; }

void AvSetSkillTextFlag(bool isOn) { s_manager.showsSkills = isOn; }
bool ManagerGetSkillTextFlag() { return s_manager.showsSkills; }
