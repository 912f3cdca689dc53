/*
 * Draws the round map and turns mouse input, calls from outside and game events into lines, pings,
 * quest effects and flag orders. OnCreate builds the parts and registers the handlers. OnDraw sets
 * the disc and hands over the parts' models; UpdateLayers then updates these before each render.
 * The parts work from one CompassView, so its disc and centre must be set before they are updated.
 * A flag goes from selection to a drag, which starts on a later update, and then to its placement;
 * m_activeFlag holds its number until then.
 */
#include "qv/ui/game/compass/compass.h"
#include "base/archive/filepath.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/map.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclimap.h"
#include "qv/char/chcliquest.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/compass/compassagents.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/game/compass/compasscanvas.h"
#include "qv/ui/game/compass/compassflags.h"
#include "qv/ui/game/compass/compassmap.h"
#include "qv/ui/game/compass/compassmarkers.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <memory>

constexpr f32 HEIGHT_PER_WIDTH = 1.1f;  // the buttons extend below the disc
constexpr f32 DOUBLE_PRESS_SECONDS = 0.2f;
constexpr u32 DROP_ACCEPTED = 1;
constexpr u32 TIMER_DOUBLE_PRESS = 0, CHILD_QUEST_EFFECT = 0;

namespace {

enum QuestEffect : bool {
    NO_QUEST_EFFECT,
    PLAY_QUEST_EFFECT,
};

class CCompass final : public UiCtlInstance {
public:
    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnTick(const FrameMsgTick & tick) override { m_canvas->Update(tick.seconds); }
    void OnBeforeRender(const FrameMsgBeforeRender & frame) override {
        if (UpdateLayers(frame.seconds)) Redraw();
    }
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseMove(const FrameMsgMouseMove & mouse) override;
    void OnMouseUp(const FrameMsgMouseUp & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        if (!focus.hasFocus) SetHoveredButton({});
    }

    void ToggleFlag(u32 flag);
    u32 GetActiveFlag() const { return m_activeFlag; }
    // Both constants are 8: CompassFlagRemove reads it as all flags, SetActiveFlag as none. The
    // second call also ends the drag of a flag not yet placed.
    void ClearFlags() { CompassFlagRemove(COMPASS_ALL_FLAGS), SetActiveFlag(COMPASS_NO_FLAG); }
    void PlaceFlagAt(const Coord2f & point) { PlaceActiveFlag({point.x, point.y, 0}); }
    void PlaceFlagAtViewPoint(const Coord2f & point);
    void SetRoute(u32 count, const Coord2f * points) { m_canvas->SetRoute(count, points); }

private:
    void Redraw() { FrameContentClear(Id()); }
    bool UpdateLayers(f32 seconds);  // true: there are new or removed models, so the frame must be redrawn
    void FollowCamera(f32 seconds);

    // --- flags
    void SetActiveFlag(u32 flag);
    void SetHoveredButton(const CompassHit & hit);
    void PressButton(const CompassHit & hit);
    void PlaceActiveFlag(const MapPoint & point);
    void SetHoveredMarker(u32 marker);

    void OnHitTest(FrameMsgHitTestClient & hit);
    void OnDragMove(FrameMsgDragMove & drag);
    void OnDragEnd(FrameMsgDragEnd & drag);
    void OnDragOver(FrameMsgDragOver & drag);
    void OnDragTarget(FrameMsgDragTarget & drag);
    void OnDrop(FrameMsgDrop & drop);

    // --- game events
    void OnMarkersChanged() { m_markers.Invalidate(); }
    void OnLineDrawn(const MinimapDrawn & line) {
        m_canvas->AddKnots(line.agent, line.lineNumber, line.count, line.knots);
    }
    void OnPinged(const MinimapPinged & ping) {
        m_canvas->AddPing(
            {static_cast<f32>(ping.x) * KNOT_GRID_SIZE, static_cast<f32>(ping.y) * KNOT_GRID_SIZE},
            ping.color);
    }
    void OnTargetCalled(const CalledTargetChanged & call) {
        constexpr u32 RED = 0xFFFF0000;
        // The ping is tied to the agent and not to a point, so its position stays empty. A call
        // with target 0, or for an agent that is not valid, is ignored.
        if (call.target && AvValidate(call.target)) m_canvas->AddPing({}, RED, call.target);
    }
    template <class Event>
    void OnFlagMoved(const Event & flag) {
        const bool isPlaced = std::isfinite(flag.point.x) || std::isfinite(flag.point.y);
        if (isPlaced) SndPlay(FilePath(COMPASS_SOUND_FLAG), SND_TYPE_UI | SND_FLAG_NO_HANDLE);
        m_flags->RefreshTip(Id(), m_view.Size());
        Redraw();
    }
    template <class Event>
    void OnQuestChanged(const Event & quest) {
        ShowQuest(quest.marker, PLAY_QUEST_EFFECT);
    }
    void ShowQuest(const QuestMarker & marker, QuestEffect effect);
    void ClearQuest();
    void OnQuestRemoved(const QuestRemoved & quest) {
        if (m_agents->GetQuestId() == quest.quest) ClearQuest();
    }

    // Shared by the parts. OnDraw sets the disc, FollowCamera the centre and the top direction;
    // mouse positions are converted with the values of the last update.
    CompassView m_view;
    Coord2f m_lookDir = {0, 1};  // the camera's horizontal direction; unit vector
    MathSpring2 m_centre = {.smoothTime = 0.5f};
    u32 m_activeFlag = COMPASS_NO_FLAG;
    u32 m_pendingFlag = COMPASS_NO_FLAG;  // selected by a key; waits for a possible double press
    bool m_shouldStartDrag = false;
    u32 m_hoveredMarker = 0;
    CompassMarkers m_markers;

    std::unique_ptr<CompassMap> m_map;
    std::unique_ptr<CompassCanvas> m_canvas;
    std::unique_ptr<CompassAgents> m_agents;
    std::unique_ptr<CompassFlags> m_flags;
};

}  // namespace

// --- creation and drawing

void CCompass::OnCreate(FrameParam) {
    m_map = std::make_unique<CompassMap>();
    m_canvas = std::make_unique<CompassCanvas>(Id());
    m_agents = std::make_unique<CompassAgents>();
    m_flags = std::make_unique<CompassFlags>();
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
    FrameSubscribe<FrameMsgTick>(Id());
    FrameSubscribe<FrameMsgBeforeRender>(Id());

    Handle<FrameMsgHitTestClient>(&CCompass::OnHitTest);
    Handle<FrameMsgDragMove>(&CCompass::OnDragMove);
    Handle<FrameMsgDragEnd>(&CCompass::OnDragEnd);
    Handle<FrameMsgDragOver>(&CCompass::OnDragOver);
    Handle<FrameMsgDragTarget>(&CCompass::OnDragTarget);
    Handle<FrameMsgDrop>(&CCompass::OnDrop);

    Listen<ExploredChanged>(&CCompass::OnMarkersChanged);
    Listen<MarkerChanged>(&CCompass::OnMarkersChanged);
    Listen<MinimapDrawn>(&CCompass::OnLineDrawn);
    Listen<MinimapPinged>(&CCompass::OnPinged);
    Listen<CalledTargetChanged>(&CCompass::OnTargetCalled);
    Listen<HeroFlagMoved>(&CCompass::OnFlagMoved<HeroFlagMoved>);
    Listen<PartyFlagMoved>(&CCompass::OnFlagMoved<PartyFlagMoved>);
    Listen<HenchmanAdded>(&CCompass::Redraw);
    Listen<HenchmanRemoved>(&CCompass::Redraw);
    Listen<PartyHeroAdded>(&CCompass::Redraw);
    Listen<PartyHeroRemoved>(&CCompass::Redraw);
    Listen<PartyLeaderChanged>(&CCompass::Redraw);
    Listen<QuestAdded>(&CCompass::OnQuestChanged<QuestAdded>);
    Listen<QuestMarkerChanged>(&CCompass::OnQuestChanged<QuestMarkerChanged>);
    Listen<QuestActivated>(&CCompass::OnQuestChanged<QuestActivated>);
    Listen<QuestDone>(&CCompass::OnQuestChanged<QuestDone>);
    Listen<ActiveQuestCleared>(&CCompass::ClearQuest);
    Listen<QuestRemoved>(&CCompass::OnQuestRemoved);
    // A quest that was active before the window existed is shown without light or sound. This uses
    // m_agents, so it must stay after the creation of the parts.
    QuestMarker marker;
    if (CharCliQuestGetActive(&marker)) ShowQuest(marker, NO_QUEST_EFFECT);
}

void CCompass::OnMeasure(FrameMsgMeasure & measure) {
    // Takes the largest size of the fixed shape that fits. A limit of 200 x 300 gives 200 x 220;
    // 200 x 110 gives 100 x 110, because 110 is less than 220.
    const Coord2f limit = measure.limit;
    measure.size = limit.y < HEIGHT_PER_WIDTH * limit.x ? Coord2f{limit.y / HEIGHT_PER_WIDTH, limit.y}
                                                        : Coord2f{limit.x, limit.x * HEIGHT_PER_WIDTH};
}

void CCompass::OnDraw(const FrameMsgDraw & draw) {
    const f32 discSize = std::min(draw.size.y / HEIGHT_PER_WIDTH, draw.size.x);
    m_view.disc = {0, draw.size.y - discSize, discSize, draw.size.y};
    if (draw.layers == FrameLayerBit(FRAME_LAYER_TITLE)) return;  // the compass does not show its title
    constexpr f32 NO_ELAPSED_SECONDS = 0;
    // Zero seconds bring the models up to date without advancing their animation. The result is
    // not needed, since the content is being rebuilt here anyway.
    UpdateLayers(NO_ELAPSED_SECONDS);  // Must be first, because new markers create new models.
    m_map->AddContent(Id());
    m_canvas->AddContent();
    m_agents->AddContent(Id());
    m_markers.AddContent(Id());
    m_flags->AddFlags(Id());
    if (CompassCanCommand()) m_flags->AddButtons(Id(), discSize, m_activeFlag);
}

// --- updates

void CCompass::FollowCamera(f32 seconds) {
    const u32 focus = AvGetFocusAgent();
    MapMarker marker;
    // The focus agent comes first, then the focus marker. With neither, the target keeps its last
    // value, so the map stays where it is.
    if (focus && AvValidate(focus)) {
        const Coord3f position = AvGetPosition(focus);
        m_centre.target = {position.x, position.y};
    } else if (AvGetFocusMarker() && CharCliMarkerGet(AvGetFocusMarker(), &marker)) {
        m_centre.target = {marker.point.x, marker.point.y};
    }
    if (MissionCliIsObserver())
        MathSmoothDamp2(&m_centre, seconds);
    else
        m_centre.value = m_centre.target;
    m_view.centre = m_centre.value;

    constexpr f32 MIN_HORIZONTAL_LENGTH = 0.0316f;
    const Coord3f lookDir = CamGetLookDir();
    const f32 length = std::hypot(lookDir.x, lookDir.y);
    // A camera that looks almost straight down has no useful horizontal direction, and dividing by
    // so short a length would make the map swing about. The last direction is kept instead.
    // Otherwise {0.3, 0.4}, with length 0.5, becomes {0.6, 0.8}.
    if (length > MIN_HORIZONTAL_LENGTH && std::isfinite(length))
        m_lookDir = {lookDir.x / length, lookDir.y / length};
    m_view.topDirection = PrefGetFlag(PREF_FLAG_COMPASS_LOCKED) ? Coord2f{0, 1} : m_lookDir;
}

bool CCompass::UpdateLayers(f32 seconds) {
    // The request is cleared as it is read, so one selection starts one drag. Starting it here
    // keeps the new drag out of OnDrop, where the old one is still being handled.
    if (std::exchange(m_shouldStartDrag, false)) {
        FrameDragStart(Id(), {.type = COMPASS_DRAG, .dropsAtPress = true});
        Redraw();
    }
    // Without a disc of positive width, positions cannot be converted. The negated test also
    // catches NaN.
    if (!(m_view.disc.x1 > m_view.disc.x0)) return false;
    // The order matters: the view first, since the parts below convert positions with it; markers
    // before flags, which take them as input; agents before the quest effect, which follows their
    // quest point.
    FollowCamera(seconds);
    m_canvas->UpdateModels(m_view);
    m_map->Update(m_view, seconds);
    m_agents->Update(m_view, m_lookDir, PrefGetFlag(PREF_FLAG_COMPASS_LOCKED), seconds);
    const bool hasNewModels = m_markers.Update(m_view);
    m_flags->Update(m_view, m_markers);
    if (const FrameId questEffect = Child(CHILD_QUEST_EFFECT)) {
        const Coord2f & questPoint = m_agents->GetQuestFramePoint();
        const Coord2f size = FrameGetGeometry(questEffect).size;
        // The burst is a child frame and must follow the marker. With size 65 and the quest at
        // (100, 100), its corner goes to (67.5, 67.5).
        FrameMove(questEffect, {questPoint.x - size.x / 2, questPoint.y - size.y / 2});
    }
    return hasNewModels;
}

void CCompass::ShowQuest(const QuestMarker & marker, QuestEffect effect) {
    constexpr f32 EFFECT_SIZE = 65;
    QuestMarker activeQuest;
    // While a quest is active, events about other quests are ignored. With no active quest, the
    // quest of the event is shown.
    if (CharCliQuestGetActive(&activeQuest) && activeQuest.quest != marker.quest) return;
    if (!std::isfinite(marker.point.x) || !std::isfinite(marker.point.y)) return ClearQuest();
    // A new quest is followed by its activation: one effect for both.
    const bool hasEffect = Child(CHILD_QUEST_EFFECT) && m_agents->GetQuestId() == marker.quest;
    // Must come after hasEffect, because SetQuest overwrites the id compared there.
    m_agents->SetQuest(marker.quest, {marker.point.x, marker.point.y});
    if (effect == NO_QUEST_EFFECT || hasEffect) return;
    DestroyChild(CHILD_QUEST_EFFECT);
    const FrameId questEffect =
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_QUEST_EFFECT, CompassQuestEffectProc, &EFFECT_SIZE);
    FrameSetDepth(questEffect, FRAME_DEPTH_ABOVE);
    FrameSetSize(questEffect, {EFFECT_SIZE, EFFECT_SIZE});
    SndPlay(FilePath(COMPASS_SOUND_QUEST), SND_TYPE_UI | SND_FLAG_NO_HANDLE);
}
void CCompass::ClearQuest() {
    m_agents->ClearQuest();
    DestroyChild(CHILD_QUEST_EFFECT);
}

// --- flags

void CCompass::SetActiveFlag(u32 flag) {
    // From none to 3 requests a drag; from 3 to 5 keeps the running drag, or the request if it has
    // not started yet; from 3 to none cancels it. The new value is stored before FrameDragCancel,
    // so that OnDragEnd finds no flag to reset.
    const u32 previous = std::exchange(m_activeFlag, flag);
    if (flag >= COMPASS_FLAG_COUNT && previous < COMPASS_FLAG_COUNT) FrameDragCancel();
    m_shouldStartDrag = flag < COMPASS_FLAG_COUNT && (previous >= COMPASS_FLAG_COUNT || m_shouldStartDrag);
    Redraw();
}

void CCompass::PlaceActiveFlag(const MapPoint & point) {
    if (m_activeFlag >= COMPASS_FLAG_COUNT) return;
    CompassFlagPlace(m_activeFlag, point);
    SetActiveFlag(COMPASS_NO_FLAG);
}

void CCompass::PlaceFlagAtViewPoint(const Coord2f & point) {
    if (m_activeFlag >= COMPASS_FLAG_COUNT) return;
    const Coord3f rayStart = GrTransformViewToWorldPoint(point.x, point.y, GR_NEAR_PLANE);
    const Coord3f direction = GrTransformViewToWorldPoint(point.x, point.y, GR_FAR_PLANE) - rayStart;
    Coord3f hitPoint;
    u32 plane;
    // The hit also supplies the map plane, which a position on the compass cannot. If there is no
    // map or the ray misses it, the selection is given up.
    if (MapIsCreated() && MapQueryRayHit(rayStart, MathNormalizeCopy(direction), &hitPoint, &plane))
        PlaceActiveFlag({hitPoint.x, hitPoint.y, plane});
    else
        SetActiveFlag(COMPASS_NO_FLAG);
}

// Pressing a flag's key activates it after a short delay; pressing it twice removes the flag.
void CCompass::ToggleFlag(u32 flag) {
    if (!CompassCanCommand()) return;
    // Each press first cancels the wait of the one before. Pressing 3 and then 5 within 0.2
    // seconds leaves only 5 pending, if 5 is available.
    FrameKillTimer(Id(), TIMER_DOUBLE_PRESS);
    const u32 pending = std::exchange(m_pendingFlag, COMPASS_NO_FLAG);
    // Must precede the comparison with pending, which is also COMPASS_NO_FLAG when no key is
    // waiting.
    if (flag >= COMPASS_FLAG_COUNT) return SetActiveFlag(COMPASS_NO_FLAG);
    if (!CompassFlagIsAvailable(flag)) return;
    if (flag == pending) {
        // A double press for a flag that is not placed removes nothing, and does not activate the
        // flag either.
        if (!CompassFlagIsPlaced(flag)) return;
        CompassFlagRemove(flag);
        return SetActiveFlag(COMPASS_NO_FLAG);
    }
    m_pendingFlag = flag;
    FrameSetTimer(Id(), TIMER_DOUBLE_PRESS, DOUBLE_PRESS_SECONDS);
}
void CCompass::OnTimer(const FrameMsgTimer &) {
    const u32 flag = std::exchange(m_pendingFlag, COMPASS_NO_FLAG);
    SetActiveFlag(flag == m_activeFlag ? COMPASS_NO_FLAG : flag);
}

void CCompass::SetHoveredButton(const CompassHit & hit) {
    if (!CompassCanCommand() || !m_flags->SetHovered(hit)) return;
    m_flags->RefreshTip(Id(), m_view.Size());
    Redraw();
}

void CCompass::PressButton(const CompassHit & hit) {
    m_pendingFlag = COMPASS_NO_FLAG;
    // A click overrules a key that is still waiting. If the timer ran on, OnTimer would find
    // nothing pending and deactivate the flag chosen here.
    FrameKillTimer(Id(), TIMER_DOUBLE_PRESS);
    if (hit.isClearButton) CompassFlagRemove(COMPASS_ALL_FLAGS);
    const bool isSelected = hit.buttonFlag < COMPASS_FLAG_COUNT && CompassFlagIsAvailable(hit.buttonFlag);
    // With flag 3 active, its own button turns it off, and the button of 5 switches to 5. A hit on
    // no button, or on an unavailable one, also leaves no flag active.
    SetActiveFlag(isSelected && hit.buttonFlag != m_activeFlag ? hit.buttonFlag : COMPASS_NO_FLAG);
}

// --- mouse

void CCompass::OnHitTest(FrameMsgHitTestClient & hit) {
    // The frame is a rectangle, but only the ring of buttons, the disc and the markers take the
    // mouse. A marker counts even where it lies outside the disc.
    const bool isOnButtons = CompassCanCommand() && m_flags->HitTest(hit.point, m_view.Size()).isOnRing;
    if (!isOnButtons && !m_view.Contains(hit.point) && !m_markers.FindAtFramePoint(m_view, hit.point))
        hit.element = FRAME_ELEMENT_NONE;
}

static bool IsValidPoint(const Coord2f & point) { return std::isfinite(point.x) && std::isfinite(point.y); }

void CCompass::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT || !IsValidPoint(mouse.point)) return;
    const bool isOnButtons = CompassCanCommand() && m_flags->HitTest(mouse.point, m_view.Size()).isOnRing;
    // Where the ring and the disc overlap, the button wins. It acts on release, so nothing is done
    // for it here.
    if (!isOnButtons && m_view.Contains(mouse.point)) m_canvas->BeginLine(m_view.FrameToWorld(mouse.point));
}
void CCompass::OnMouseMove(const FrameMsgMouseMove & mouse) {
    if (!IsValidPoint(mouse.point)) return;
    // While a line is being drawn the buttons do not react. The pen may leave the disc, as the
    // point is not tested again.
    if (m_canvas->IsDrawing()) return m_canvas->MovePen(m_view.FrameToWorld(mouse.point));
    SetHoveredButton(m_flags->HitTest(mouse.point, m_view.Size()));
}
void CCompass::OnMouseUp(const FrameMsgMouseUp & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT || !IsValidPoint(mouse.point)) return;
    // Ending a line uses up the release, so a line that stops over a button does not press it.
    if (m_canvas->IsDrawing()) return m_canvas->EndLine(m_view.FrameToWorld(mouse.point));
    if (CompassCanCommand()) PressButton(m_flags->HitTest(mouse.point, m_view.Size()));
}

// --- dragging a flag

void CCompass::OnDragMove(FrameMsgDragMove & drag) {
    constexpr Coord2i HOT_SPOT = {8, 30};
    if (drag.type != COMPASS_DRAG) return;
    // Flag 1 is index 0. For the party flag the subtraction wraps round, but that flag is tested
    // before the index is used. Flags 4 to 7 give 3 to 6, past the three cursors, and take the
    // first.
    const u32 hero = m_activeFlag - 1;
    const SkinArt & art = m_activeFlag == COMPASS_PARTY_FLAG || m_activeFlag >= COMPASS_FLAG_COUNT
                              ? COMPASS_CURSOR_PARTY
                          : hero < ArrayLength(COMPASS_CURSOR_HERO) ? COMPASS_CURSOR_HERO[hero]
                                                                    : COMPASS_CURSOR_HERO[0];
    FrameSetCursorFile(Id(), FilePath(art.file), HOT_SPOT);
    if (!drag.result) FrameCursorBlendFile(Id(), FilePath(SKIN_CURSOR_REFUSED.file));
}
void CCompass::OnDragEnd(FrameMsgDragEnd & drag) {
    if (drag.type != COMPASS_DRAG) return;
    FrameClearCursor(Id());
    SetHoveredMarker(0);
    // Nothing accepted the flag. The drag is already over, so the number is reset directly;
    // SetActiveFlag would try to cancel a drag.
    if (!drag.result && m_activeFlag < COMPASS_FLAG_COUNT) {
        m_activeFlag = COMPASS_NO_FLAG;
        Redraw();
    }
}
void CCompass::OnDragTarget(FrameMsgDragTarget &) { SetHoveredMarker(0); }

void CCompass::OnDragOver(FrameMsgDragOver & drag) {
    if (drag.type != COMPASS_DRAG) return;
    drag.result = DROP_ACCEPTED;
    SetHoveredButton(m_flags->HitTest(drag.point, m_view.Size()));
    SetHoveredMarker(m_markers.FindAtFramePoint(m_view, drag.point));
}

void CCompass::SetHoveredMarker(u32 markerId) {
    constexpr f32 TIP_OFFSET = 12;
    MapMarker marker;
    // Dragging calls this again and again; for an unchanged marker the tip is left alone.
    if (std::exchange(m_hoveredMarker, markerId) == markerId) return;
    m_markers.SetHovered(markerId);
    FrameClearTip(Id());
    if (!markerId || !CharCliMarkerGet(markerId, &marker) || !marker.name) return;
    const Coord2f origin = FrameMapPoint(Id(), {0, 0}, FRAME_ROOT), root = FrameGetGeometry(FRAME_ROOT).size;
    // The tip with the marker's name opens towards the centre of the screen.
    const bool isLeft = origin.x < root.x / 2, isLower = origin.y < root.y / 2;
    const Coord2f framePoint = m_view.OffsetToFrame(
        CompassClampOffset(m_view.WorldToOffset({marker.point.x, marker.point.y}), COMPASS_RADIUS));
    UiTipSet(Id(), marker.name);
    // With the compass at the top right of the screen, the tip's top right corner is put 12 to the
    // left of the marker and 12 below it, so the tip extends down and left.
    FrameSetTipPlacement(Id(), FRAME_TIP_BOTTOM | FRAME_TIP_LEFT,
                         (isLower ? FRAME_TIP_BOTTOM : FRAME_TIP_TOP) |
                             (isLeft ? FRAME_TIP_LEFT : FRAME_TIP_RIGHT),
                         {framePoint.x + (isLeft ? TIP_OFFSET : -TIP_OFFSET),
                          framePoint.y + (isLower ? TIP_OFFSET : -TIP_OFFSET)});
}

void CCompass::OnDrop(FrameMsgDrop & drop) {
    if (drop.type != COMPASS_DRAG) return;
    drop.result = DROP_ACCEPTED;
    const CompassHit hit = CompassCanCommand() ? m_flags->HitTest(drop.point, m_view.Size()) : CompassHit{};
    const u32 draggedFlag = m_activeFlag;
    if (hit.isClearButton || drop.isDoubleClick) {
        CompassFlagRemove(hit.isClearButton ? COMPASS_ALL_FLAGS : hit.buttonFlag);
        return SetActiveFlag(COMPASS_NO_FLAG);
    }
    if (hit.buttonFlag < COMPASS_FLAG_COUNT) {  // Restarts the drag for another flag.
        // SetActiveFlag then sees a change from none. Dropping flag 2 on the button of 5 requests
        // a new drag for 5; dropping it on its own button leaves no flag, without cancelling the
        // drag that is just ending.
        m_activeFlag = COMPASS_NO_FLAG;
        return SetActiveFlag(hit.buttonFlag != draggedFlag && CompassFlagIsAvailable(hit.buttonFlag)
                                 ? hit.buttonFlag
                                 : COMPASS_NO_FLAG);
    }
    MapMarker marker;
    // A marker takes the flag at its own position and plane. This comes before the test of the
    // disc, so that markers outside it can be used too.
    if (CharCliMarkerGet(m_markers.FindAtFramePoint(m_view, drop.point), &marker))
        return PlaceActiveFlag(marker.point);
    if (!m_view.Contains(drop.point)) return SetActiveFlag(COMPASS_NO_FLAG);
    const Coord2f position = m_view.FrameToWorld(drop.point);
    constexpr u32 GROUND_PLANE = 0;
    PlaceActiveFlag({position.x, position.y, GROUND_PLANE});
}

void CompassProc(const FrameMsg & msg) { UiCtlInstanceProc<CCompass>(msg); }
void CompassToggleFlag(FrameId compass, u32 flag) { CtlCall(compass, &CCompass::ToggleFlag, flag); }
u32 CompassGetActiveFlag(FrameId compass) {
    // The fallback cannot be 0, because 0 is the party's flag.
    return CtlCallOr(COMPASS_NO_FLAG, compass, &CCompass::GetActiveFlag);
}
void CompassClearFlags(FrameId compass) { CtlCall(compass, &CCompass::ClearFlags); }
void CompassPlaceFlag(FrameId compass, const Coord2f & point) {
    CtlCall(compass, &CCompass::PlaceFlagAt, point);
}
void CompassDropFlag(FrameId compass, const Coord2f & point) {
    CtlCall(compass, &CCompass::PlaceFlagAtViewPoint, point);
}
void CompassSetRoute(FrameId compass, u32 count, const Coord2f * points) {
    CtlCall(compass, &CCompass::SetRoute, count, points);
}
