// The manager of agent views: owns, updates and draws them.
#include "qv/agentview/avview.h"
#include "qv/agentview/char/avcharview.h"
#include <algorithm>

// Owns the views of agents, indexed by agent id, and also links each into a list for characters or
// for other types. ManagerAddView takes ownership of a view and ManagerDestroyView ends it. In a
// frame, ManagerUpdate advances the views and moves them in the spatial partition; ManagerAnimate
// then finds which are visible, animates them and hands their renderables to the caller. The name
// masks, the focus and the hide count are shared state here, and changing them updates the flags
// of the views affected.
static struct {
    TArray<CAvView *> views = {};  // by agent
    TList<CAvView, &CAvView::typeLink> chars = {};
    TList<CAvView, &CAvView::typeLink> others = {};
    TArray<HModel> pendingReleases = {};    // closed by the next update
    TArray<u32> newAgents = {};             // created since the last update
    TArray<HGrModel> viewRenderables = {};  // drawn in the last frame; own handles
    Partition partition = {};
    Coord3f focusPoint = {};
    u32 focusAgent = 0;
    u32 focusMarker = 0;
    AvMask alwaysNamedMask = 0;
    AvMask nearNamedMask = 0;
    u32 alertMemberCount = 0;
    i32 hideCount = 0;
    bool showsSkillNames = false;
    bool isForceOpaque = false;
    bool isObservingOther = false;
} s_manager;

// --- Start and shutdown -------------------------------------------------------------------------------

void ManagerInit() {
    constexpr u32 CELL_TILES = 8;
    const Rect2f map = MapGetRect();  // empty if the map's file is damaged
    // An empty map rectangle is replaced by a unit square, so the partition always gets a real
    // area.
    PartitionCreate(&s_manager.partition, MathRectIsEmpty(map) ? Rect2f{0, 0, 1, 1} : map, CELL_TILES);
    // The hide count and showsSkillNames are not reset here and keep their values.
    s_manager.focusPoint = {};
    s_manager.focusAgent = s_manager.focusMarker = 0;
    s_manager.alwaysNamedMask = s_manager.nearNamedMask = 0;
    s_manager.alertMemberCount = 0;
    s_manager.isForceOpaque = s_manager.isObservingOther = false;
}

static void FlushReleases() {
    for (const HModel model : s_manager.pendingReleases) HandleClose(model);
    s_manager.pendingReleases.Clear();
}
static void ReleaseRenderables() {
    for (const HGrModel renderable : s_manager.viewRenderables) HandleClose(renderable);
    s_manager.viewRenderables.Clear();
}

void ManagerShutdown() {
    // The count is read again on each pass because ManagerDestroyView trims the array. With views
    // at 1 and 2 only, destroying 1 leaves the count at 3; destroying 2 drops it to 0 and ends the
    // loop.
    for (u32 agent = 0; agent < s_manager.views.Count(); ++agent)
        if (CAvView * view = s_manager.views[agent]) ManagerDestroyView(view);
    // Comes after the views, so that models deferred during their destruction are closed too.
    FlushReleases();
    ReleaseRenderables();
    s_manager.views.SetCapacity(0);
}

// Takes over the handle: it stays open until the next ManagerUpdate or the shutdown, and the
// caller must not close it.
void ManagerDeferRelease(HModel model) { s_manager.pendingReleases.Add(model); }

CAvView * ManagerFindAgent(u32 agent) {
    return agent < s_manager.views.Count() ? s_manager.views[agent] : nullptr;
}
// One past the highest agent that has a view, as ManagerDestroyView removes empty slots at the
// end. Lower slots can still be empty.
u32 ManagerGetAgentEnd() { return s_manager.views.Count(); }
void ManagerEnumChars(TArray<u32> * agents) {
    for (const CAvView * view : s_manager.chars) agents->Add(view->Agent());
}
// The index is not checked. Valid ones lie in the range that AnimateViews stored in a view, and
// only until the next ManagerAnimate.
HGrModel ManagerGetRenderable(u32 index) { return s_manager.viewRenderables[index]; }

void ManagerAddView(CAvView * view) {
    const u32 agent = view->Agent();
    // A new view replaces the agent's old one. This must precede the size check below, since
    // destroying the old view can shrink the array.
    if (CAvView * previous = ManagerFindAgent(agent)) ManagerDestroyView(previous);
    if (agent >= s_manager.views.Count()) s_manager.views.SetCountZero(agent + 1);
    s_manager.views[agent] = view;
    (view->Type() == AV_TYPE_CHAR ? s_manager.chars : s_manager.others).LinkTail(view);
    PartitionUpdateCircle(&s_manager.partition, &view->partitionEntry,
                          {view->Position().x, view->Position().y}, view->Radius());
    // Needed here because the flags are otherwise computed only when a mask or the focus changes.
    ManagerRefreshMasks(view);
    s_manager.newAgents.Add(agent);
}

void ManagerDestroyView(CAvView * view) {
    const u32 agent = view->Agent();
    // The calls from here to the item functions run while the view is still registered, so
    // ManagerFindAgent still returns it to them.
    AvTargetForget(agent);
    AvSelectOnViewRemoved(agent, view->Type() == AV_TYPE_CHAR);
    view->OnRemove();
    AvItemPickup(agent);  // items that wait for this agent
    AvItemRevealBound(agent);
    // Empty slots at the end are then dropped: with views at 2 and 5, removing 5 leaves a count of
    // 3.
    s_manager.views[agent] = nullptr;
    while (!s_manager.views.IsEmpty() && !s_manager.views.Top()) s_manager.views.Pop();
    delete view;
}

// --- Frame --------------------------------------------------------------------------------------------

void ManagerUpdate(f32 seconds) {
    FlushReleases();
    // The loop below updates these views anyway. Agents added during the loop are listed anew, and
    // ManagerAnimate gives them their first update.
    s_manager.newAgents.Clear();
    AvCharUpdateAll(seconds);
    for (u32 agent = 0; agent < s_manager.views.Count(); ++agent) {  // an update can destroy views
        if (CAvView * view = s_manager.views[agent]) view->Update(seconds);
        // Looked up again because the update may have destroyed this view or shortened the array.
        if (CAvView * view = ManagerFindAgent(agent))
            PartitionUpdateCircle(&s_manager.partition, &view->partitionEntry,
                                  {view->Position().x, view->Position().y}, view->Radius());
    }
}

static void AnimateViews(const TList<CAvView, &CAvView::typeLink> & views, bool isAllVisible, f32 seconds) {
    const u32 query = s_manager.partition.query;
    for (CAvView * view : views) {
        const auto & lastSeenQueries = view->partitionEntry.lastQueries;
        const u32 firstRenderable = s_manager.viewRenderables.Count();
        // The partition keeps one stamp for the normal view and one for the reflection. A view
        // counts as visible if either stamp is from the latest query.
        view->isVisible = isAllVisible || lastSeenQueries[0] == query || lastSeenQueries[1] == query;
        // Views out of sight are called as well, with the first argument true.
        const bool isDrawn = view->Animate(!view->isVisible, seconds, &s_manager.viewRenderables);
        // If the list grows from 10 to 13 entries, the view gets first index 10 and count 3. A
        // view that is not drawn gets 0 and 0.
        view->firstRenderable = isDrawn ? firstRenderable : 0;
        view->renderableCount = isDrawn ? s_manager.viewRenderables.Count() - firstRenderable : 0;
    }
}

void ManagerAnimate(f32 seconds, TArray<HGrModel> * renderables) {
    constexpr u32 VIEW_RADIUS_CELLS = 7;  // around the camera
    const Coord3f & eye = AvGetCameraEye();
    const u32 level = s_manager.partition.gridLevel;
    const PartitionGrids grids = {
        {MapVisGetBits(MAP_VIEW_NORMAL, level), MapVisGetBits(MAP_VIEW_REFLECTION, level)},
        MapVisGetFirstChunk()};
    const bool isAllVisible = !grids.views[0] || !grids.views[1];  // the map has no visibility data
    ReleaseRenderables();
    // New views need their equipment and position in their first frame.
    for (u32 i = 0; i < s_manager.newAgents.Count(); ++i)
        if (CAvView * view = ManagerFindAgent(s_manager.newAgents[i])) view->Update(0);
    s_manager.newAgents.Clear();
    // The callback does nothing because the result is read from the stamps in the entries. The
    // query must therefore run before AnimateViews, and after new views have their position.
    if (!isAllVisible)
        PartitionQueryVisibleCells(&s_manager.partition, {eye.x, eye.y}, VIEW_RADIUS_CELLS, grids,
                                   [](PartitionEntry *, u32) {});
    AnimateViews(s_manager.chars, isAllVisible, seconds);
    AnimateViews(s_manager.others, isAllVisible, seconds);
    AvMannequinAnimateAll(&s_manager.viewRenderables);
    // Handles are replaced in place, so the index ranges stored in the views stay valid.
    for (HGrModel & renderable : s_manager.viewRenderables)
        renderable = HandleDuplicate(renderable);  // models may be released before the next frame
    // The caller gets the same handles that are kept here; the next ManagerAnimate closes them.
    renderables->AddArray(s_manager.viewRenderables.Data(), s_manager.viewRenderables.Count());
}

// --- Queries and masks --------------------------------------------------------------------------------

void AvEnumAgents(AvMask mask, TArray<u32> * agents) {
    f32 unusedPenalty;
    for (CAvView * view : s_manager.views)
        if (view && view->Filter(mask, &unusedPenalty)) agents->Add(view->Agent());
}
void AvEnumAgentsInRect(const Rect2f & rect, AvMask mask, TArray<u32> * agents) {
    f32 unusedPenalty;
    // Works by whole cells, with no test against the rectangle itself, so agents slightly outside
    // it can be reported.
    PartitionQueryCells(s_manager.partition, PartitionGetCellRect(s_manager.partition, rect),
                        [&](PartitionEntry * entry) {
                            CAvView * view = PartitionOwner(entry, &CAvView::partitionEntry);
                            if (view->Filter(mask, &unusedPenalty)) agents->Add(view->Agent());
                        });
}

// A mask of zero clears its flag without asking the filter.
void ManagerRefreshMasks(CAvView * view) {
    f32 unusedPenalty;
    view->SetFlags(AV_FLAG_NAME_ALWAYS,
                   s_manager.alwaysNamedMask && view->Filter(s_manager.alwaysNamedMask, &unusedPenalty));
    view->SetFlags(AV_FLAG_NAME_NEAR,
                   s_manager.nearNamedMask && view->Filter(s_manager.nearNamedMask, &unusedPenalty));
}
void ManagerRefreshAllMasks() {
    for (CAvView * view : s_manager.views)
        if (view) ManagerRefreshMasks(view);
}
void AvSetNameMask(AvMask mask) {
    // The new mask must be stored before the refresh, which reads it from s_manager. Setting the
    // same mask again costs nothing.
    if (std::exchange(s_manager.alwaysNamedMask, mask) != mask) ManagerRefreshAllMasks();
}
void AvSetDetailMask(AvMask mask) {
    if (std::exchange(s_manager.nearNamedMask, mask) != mask) ManagerRefreshAllMasks();
}

// --- Visibility ---------------------------------------------------------------------------------------

static void SetAllHidden(bool isHidden) {
    for (CAvView * view : s_manager.views)
        if (view) view->SetFlags(AV_FLAG_HIDDEN, isHidden);
}
void AvHide() {
    // Calls nest: after two calls of AvHide, only the second AvShow brings the views back.
    if (!s_manager.hideCount) {
        AvSelectSuspend(true);  // first: hidden views ignore changes of the selection
        SetAllHidden(true);
    }
    ++s_manager.hideCount;
}
void AvShow() {
    // A call without a matching AvHide changes nothing.
    if (!VERIFY(s_manager.hideCount) || --s_manager.hideCount) return;
    // Reverses the order of AvHide, so the views are shown again before the selection resumes.
    SetAllHidden(false);
    AvSelectSuspend(false);
}
bool AvIsShown() { return !s_manager.hideCount; }
bool ManagerIsForceOpaque() { return s_manager.isForceOpaque; }
void ManagerSetForceOpaque(bool isOn) { s_manager.isForceOpaque = isOn; }

// --- Focus --------------------------------------------------------------------------------------------

void ManagerSetFocusPoint(const Coord3f & point) { s_manager.focusPoint = point; }
Coord3f ManagerGetFocusPoint() { return s_manager.focusPoint; }
// The stored id outlives the view: the result is 0 while the agent has none, and the id again once
// it gets one.
u32 AvGetFocusAgent() { return ManagerFindAgent(s_manager.focusAgent) ? s_manager.focusAgent : 0; }
u32 AvGetFocusMarker() { return s_manager.focusMarker; }
bool ManagerIsObservingOther() { return s_manager.isObservingOther; }

void ManagerSetFocus(const AvFocus & focus) {
    CAvView * const oldView = ManagerFindAgent(s_manager.focusAgent);
    CAvView * const newView = ManagerFindAgent(focus.agent);
    // Switched off before on, so that an agent that keeps the focus ends with it on.
    AvCharSetFocus(s_manager.focusAgent, false);
    AvCharSetFocus(focus.agent, true);
    s_manager.focusAgent = focus.agent;
    s_manager.focusMarker = focus.marker;
    s_manager.isObservingOther = focus.isObservingOther;
    // Runs after the new focus is stored, so filters that depend on it see the new state. Other
    // views keep their flags.
    for (CAvView * view : {oldView, newView})
        if (view) ManagerRefreshMasks(view);
    AvItemRefreshLabels();
}

// --- Combat of the player's party ---------------------------------------------------------------------

void ManagerAlertRaise() { ++s_manager.alertMemberCount; }
void ManagerAlertLower() {
    // The check keeps the unsigned count from wrapping below zero, which would leave the alert on.
    if (VERIFY(s_manager.alertMemberCount)) --s_manager.alertMemberCount;
}
bool ManagerIsAlert() { return s_manager.alertMemberCount; }

void AvSetSkillTextFlag(bool isOn) { s_manager.showsSkillNames = isOn; }
bool ManagerGetSkillTextFlag() { return s_manager.showsSkillNames; }
