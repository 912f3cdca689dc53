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

constexpr f32 TALLER = 1.1f;        // than wide: buttons hang below the disc
constexpr f32 DOUBLE_PRESS = 0.2f;  // seconds
constexpr u32 TIMER_KEY = 0, CHILD_BURST = 0;

namespace {

class CCompass final : public UiCtlInstance {
public:
    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnTick(const FrameMsgTick & tick) override { m_canvas->Age(tick.seconds); }
    void OnBeforeRender(const FrameMsgBeforeRender & frame) override { Update(frame.seconds); }
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseMove(const FrameMsgMouseMove & mouse) override;
    void OnMouseUp(const FrameMsgMouseUp & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        if (!focus.hasFocus) Hover({});
    }

    void Command(u32 flag);
    u32 Active() const { return m_active; }
    void ClearFlags() { CompassFlagRemove(COMPASS_FLAGS), SetActive(COMPASS_FLAGS); }
    void PlaceFlag(const Coord2f & point) { Place({point.x, point.y, 0}); }
    void DropFlag(const Coord2f & point);
    void SetRoute(u32 count, const Coord2f * points) { m_canvas->SetRoute(count, points); }

private:
    void Repaint() { FrameContentClear(Id()); }
    void Update(f32 seconds);
    void FollowCamera(f32 seconds);

    // --- Flags
    void SetActive(u32 flag);  // COMPASS_FLAGS: none any more
    void Hover(const CompassHit & hit);
    void Press(const CompassHit & hit);
    void Place(const MapPoint & point);
    void HoverMarker(u32 marker);

    void OnHit(FrameMsgHitTestClient & hit);
    void OnDragMove(FrameMsgDragMove & drag);
    void OnDragEnd(FrameMsgDragEnd & drag);
    void OnDragOver(FrameMsgDragOver & drag);
    void OnDragTarget(FrameMsgDragTarget & drag);
    void OnDrop(FrameMsgDrop & drop);

    // --- What happens in the game
    void OnMarkers() { m_markers.Forget(); }
    void OnDrawn(const MinimapDrawn & drawn) {
        m_canvas->AddKnots(drawn.agent, drawn.path, drawn.count, drawn.knots);
    }
    void OnPinged(const MinimapPinged & ping) {
        m_canvas->AddPing({static_cast<f32>(ping.x) * 96, static_cast<f32>(ping.y) * 96}, ping.color);
    }
    void OnCalled(const CalledTargetChanged & call) {
        constexpr u32 RED = 0xFFFF0000;
        if (call.target && AvValidate(call.target)) m_canvas->AddPing({}, RED, call.target);
    }
    template <class Event>
    void OnFlag(const Event & flag) {
        const bool isPlaced = std::isfinite(flag.point.x) || std::isfinite(flag.point.y);
        if (isPlaced) SndPlay(FilePath(COMPASS_SOUND_FLAG), SND_TYPE_UI | SND_FLAG_NO_HANDLE);
        m_flags->ShowTip(Id(), m_view.Size());
        Repaint();
    }
    template <class Event>
    void OnQuest(const Event & quest) {
        ShowQuest(quest.marker, true);
    }
    void ShowQuest(const QuestMarker & marker, bool isNew);
    void ClearQuest();
    void OnQuestRemoved(const QuestRemoved & quest) {
        if (m_agents->Quest() == quest.quest) ClearQuest();
    }

    CompassView m_view;
    Coord2f m_look = {0, 1};  // of the camera, level
    MathSpring2 m_centre = {0.5f, {}, {}, {}};
    u32 m_active = COMPASS_FLAGS;
    u32 m_pending = COMPASS_FLAGS;  // a key was pressed: perhaps twice
    bool m_wantsDrag = false;
    u32 m_hotMarker = 0;
    CompassMarkers m_markers;

    std::unique_ptr<CompassMap> m_map;
    std::unique_ptr<CompassCanvas> m_canvas;
    std::unique_ptr<CompassAgents> m_agents;
    std::unique_ptr<CompassFlags> m_flags;
};

}  // namespace

// --- Life and looks ---------------------------------------------------------------------------------

void CCompass::OnCreate(FrameParam) {
    m_map = std::make_unique<CompassMap>();
    m_canvas = std::make_unique<CompassCanvas>(Id());
    m_agents = std::make_unique<CompassAgents>();
    m_flags = std::make_unique<CompassFlags>();
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
    FrameSubscribe<FrameMsgTick>(Id());
    FrameSubscribe<FrameMsgBeforeRender>(Id());

    Handle<FrameMsgHitTestClient>(&CCompass::OnHit);
    Handle<FrameMsgDragMove>(&CCompass::OnDragMove);
    Handle<FrameMsgDragEnd>(&CCompass::OnDragEnd);
    Handle<FrameMsgDragOver>(&CCompass::OnDragOver);
    Handle<FrameMsgDragTarget>(&CCompass::OnDragTarget);
    Handle<FrameMsgDrop>(&CCompass::OnDrop);

    Listen<ExploredChanged>(&CCompass::OnMarkers);
    Listen<MarkerChanged>(&CCompass::OnMarkers);
    Listen<MinimapDrawn>(&CCompass::OnDrawn);
    Listen<MinimapPinged>(&CCompass::OnPinged);
    Listen<CalledTargetChanged>(&CCompass::OnCalled);
    Listen<HeroFlagMoved>(&CCompass::OnFlag<HeroFlagMoved>);
    Listen<PartyFlagMoved>(&CCompass::OnFlag<PartyFlagMoved>);
    Listen<HenchmanAdded>(&CCompass::Repaint);
    Listen<HenchmanRemoved>(&CCompass::Repaint);
    Listen<PartyHeroAdded>(&CCompass::Repaint);
    Listen<PartyHeroRemoved>(&CCompass::Repaint);
    Listen<PartyLeaderChanged>(&CCompass::Repaint);
    Listen<QuestAdded>(&CCompass::OnQuest<QuestAdded>);
    Listen<QuestMarkerChanged>(&CCompass::OnQuest<QuestMarkerChanged>);
    Listen<QuestActivated>(&CCompass::OnQuest<QuestActivated>);
    Listen<QuestDone>(&CCompass::OnQuest<QuestDone>);
    Listen<ActiveQuestCleared>(&CCompass::ClearQuest);
    Listen<QuestRemoved>(&CCompass::OnQuestRemoved);
    QuestMarker marker;
    if (CharCliQuestGetActive(&marker)) ShowQuest(marker, false);
}

void CCompass::OnMeasure(FrameMsgMeasure & measure) {
    const Coord2f limit = measure.limit;
    measure.size =
        limit.y < TALLER * limit.x ? Coord2f{limit.y / TALLER, limit.y} : Coord2f{limit.x, limit.x * TALLER};
}

void CCompass::OnDraw(const FrameMsgDraw & draw) {
    const f32 side = std::min(draw.size.y / TALLER, draw.size.x);
    m_view.disc = {0, draw.size.y - side, side, draw.size.y};
    if (draw.layers != FRAME_LAYERS_ALL) return Repaint();
    Update(0);  // first: new markers bring new pictures
    m_map->AddContent(Id());
    m_canvas->AddContent();
    m_agents->AddContent(Id());
    m_markers.AddContent(Id());
    m_flags->AddFlags(Id());
    if (CompassMayCommand()) m_flags->AddContent(Id(), side, m_active);
}

// --- A frame ----------------------------------------------------------------------------------------

void CCompass::FollowCamera(f32 seconds) {
    const u32 focus = AvGetFocusAgent();
    MapMarker marker;
    if (focus && AvValidate(focus)) {
        const Coord3f at = AvGetPosition(focus);
        m_centre.target = {at.x, at.y};
    } else if (AvGetFocusMarker() && CharCliMarkerGet(AvGetFocusMarker(), &marker)) {
        m_centre.target = {marker.point.x, marker.point.y};
    }
    if (MissionCliIsObserver())
        MathSmoothDamp2(&m_centre, seconds);
    else
        m_centre.value = m_centre.target;
    m_view.centre = m_centre.value;

    constexpr f32 STEEP = 0.0316f;
    const Coord3f look = CamGetLookDir();
    const f32 length = std::hypot(look.x, look.y);
    if (length > STEEP && std::isfinite(length)) m_look = {look.x / length, look.y / length};
    m_view.direction = PrefGetFlag(PREF_FLAG_COMPASS_LOCKED) ? Coord2f{0, 1} : m_look;
}

void CCompass::Update(f32 seconds) {
    if (std::exchange(m_wantsDrag, false)) {
        FrameDragStart(Id(), {.type = COMPASS_DRAG, .dropsAtPress = true});
        Repaint();
    }
    if (!(m_view.disc.x1 > m_view.disc.x0)) return;
    FollowCamera(seconds);
    m_canvas->Show(m_view);
    m_map->Update(m_view, seconds);
    m_agents->Update(m_view, m_look, PrefGetFlag(PREF_FLAG_COMPASS_LOCKED), seconds);
    if (m_markers.Update(m_view)) Repaint();
    m_flags->Update(m_view, m_markers);
    if (const FrameId burst = Child(CHILD_BURST)) {
        const Coord2f & at = m_agents->QuestPoint();
        const Coord2f size = FrameGetGeometry(burst).size;
        FrameMove(burst, {at.x - size.x / 2, at.y - size.y / 2});
    }
}

void CCompass::ShowQuest(const QuestMarker & marker, bool isNew) {
    constexpr f32 SIZE = 65;
    QuestMarker active;
    if (CharCliQuestGetActive(&active) && active.quest != marker.quest) return;
    if (!std::isfinite(marker.point.x) || !std::isfinite(marker.point.y)) return ClearQuest();
    // A new quest is told first, and then that it is the active one: that is one piece of news.
    const bool shines = Child(CHILD_BURST) && m_agents->Quest() == marker.quest;
    m_agents->SetQuest(marker.quest, {marker.point.x, marker.point.y});
    if (!isNew || shines) return;
    DestroyChild(CHILD_BURST);
    const FrameId burst = FrameCreate(Id(), 0, CHILD_BURST, CompassQuestEffectProc, &SIZE);
    FrameSetDepth(burst, 1);
    FrameSetSize(burst, {SIZE, SIZE});
    SndPlay(FilePath(COMPASS_SOUND_QUEST), SND_TYPE_UI | SND_FLAG_NO_HANDLE);
}
void CCompass::ClearQuest() {
    m_agents->ClearQuest();
    DestroyChild(CHILD_BURST);
}

// --- Flags ------------------------------------------------------------------------------------------

void CCompass::SetActive(u32 flag) {
    const u32 previous = std::exchange(m_active, flag);
    if (flag >= COMPASS_FLAGS && previous < COMPASS_FLAGS) FrameDragCancel();
    m_wantsDrag = flag < COMPASS_FLAGS && (previous >= COMPASS_FLAGS || m_wantsDrag);
    Repaint();
}

void CCompass::Place(const MapPoint & point) {
    if (m_active >= COMPASS_FLAGS) return;
    CompassFlagPlace(m_active, point);
    SetActive(COMPASS_FLAGS);
}

void CCompass::DropFlag(const Coord2f & point) {
    if (m_active >= COMPASS_FLAGS) return;
    const Coord3f from = GrTransformViewToWorldPoint(point.x, point.y, false);
    const Coord3f way = GrTransformViewToWorldPoint(point.x, point.y, true) - from;
    Coord3f ground;
    u32 plane;
    if (MapIsCreated() && MapQueryRayHit(from, MathNormalizeCopy(way), &ground, &plane))
        Place({ground.x, ground.y, plane});
    else
        SetActive(COMPASS_FLAGS);
}

// A key once chooses a flag, a moment later; twice takes it away.
void CCompass::Command(u32 flag) {
    if (!CompassMayCommand()) return;
    FrameKillTimer(Id(), TIMER_KEY);
    const u32 pending = std::exchange(m_pending, COMPASS_FLAGS);
    if (flag >= COMPASS_FLAGS) return SetActive(COMPASS_FLAGS);
    if (!CompassFlagIsAvailable(flag)) return;
    if (flag == pending) {
        if (!CompassFlagIsPlaced(flag)) return;
        CompassFlagRemove(flag);
        return SetActive(COMPASS_FLAGS);
    }
    m_pending = flag;
    FrameSetTimer(Id(), TIMER_KEY, DOUBLE_PRESS);
}
void CCompass::OnTimer(const FrameMsgTimer &) {
    const u32 flag = std::exchange(m_pending, COMPASS_FLAGS);
    SetActive(flag == m_active ? COMPASS_FLAGS : flag);
}

void CCompass::Hover(const CompassHit & hit) {
    if (!CompassMayCommand() || !m_flags->SetHovered(hit)) return;
    m_flags->ShowTip(Id(), m_view.Size());
    Repaint();
}

void CCompass::Press(const CompassHit & hit) {
    m_pending = COMPASS_FLAGS;
    FrameKillTimer(Id(), TIMER_KEY);
    if (hit.isClear) CompassFlagRemove(COMPASS_FLAGS);
    const bool isChosen = hit.button < COMPASS_FLAGS && CompassFlagIsAvailable(hit.button);
    SetActive(isChosen && hit.button != m_active ? hit.button : COMPASS_FLAGS);
}

// --- The mouse --------------------------------------------------------------------------------------

void CCompass::OnHit(FrameMsgHitTestClient & hit) {
    const bool isOnButtons = CompassMayCommand() && m_flags->Find(hit.point, m_view.Size()).isRing;
    if (!isOnButtons && !m_view.Contains(hit.point) && !m_markers.FindAt(m_view, hit.point))
        hit.element = FRAME_ELEMENT_NONE;
}

static bool IsPlace(const Coord2f & point) { return std::isfinite(point.x) && std::isfinite(point.y); }

void CCompass::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT || !IsPlace(mouse.point)) return;
    const bool isOnButtons = CompassMayCommand() && m_flags->Find(mouse.point, m_view.Size()).isRing;
    if (!isOnButtons && m_view.Contains(mouse.point)) m_canvas->Begin(m_view.Place(mouse.point));
}
void CCompass::OnMouseMove(const FrameMsgMouseMove & mouse) {
    if (!IsPlace(mouse.point)) return;
    if (m_canvas->IsDrawing()) return m_canvas->Go(m_view.Place(mouse.point));
    Hover(m_flags->Find(mouse.point, m_view.Size()));
}
void CCompass::OnMouseUp(const FrameMsgMouseUp & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT || !IsPlace(mouse.point)) return;
    if (m_canvas->IsDrawing()) return m_canvas->End(m_view.Place(mouse.point));
    if (CompassMayCommand()) Press(m_flags->Find(mouse.point, m_view.Size()));
}

// --- A flag at the pointer --------------------------------------------------------------------------

void CCompass::OnDragMove(FrameMsgDragMove & drag) {
    constexpr Coord2i FOOT = {8, 30};
    if (drag.type != COMPASS_DRAG) return;
    const u32 hero = m_active - 1;
    const SkinArt & art = m_active == 0 || m_active >= COMPASS_FLAGS ? COMPASS_CURSOR_PARTY
                          : hero < ArrayLength(COMPASS_CURSOR_HERO)  ? COMPASS_CURSOR_HERO[hero]
                                                                     : COMPASS_CURSOR_HERO[0];
    FrameSetCursorFile(Id(), FilePath(art.file), FOOT);
    if (!drag.result) FrameCursorBlendFile(Id(), FilePath(SKIN_CURSOR_REFUSED.file));
}
void CCompass::OnDragEnd(FrameMsgDragEnd & drag) {
    if (drag.type != COMPASS_DRAG) return;
    FrameClearCursor(Id());
    HoverMarker(0);
    if (!drag.result && m_active < COMPASS_FLAGS) {
        m_active = COMPASS_FLAGS;
        Repaint();
    }
}
void CCompass::OnDragTarget(FrameMsgDragTarget &) { HoverMarker(0); }

void CCompass::OnDragOver(FrameMsgDragOver & drag) {
    if (drag.type != COMPASS_DRAG) return;
    drag.result = 1;
    Hover(m_flags->Find(drag.point, m_view.Size()));
    HoverMarker(m_markers.FindAt(m_view, drag.point));
}

// Its name opens towards the middle of the screen.
void CCompass::HoverMarker(u32 number) {
    constexpr f32 ASIDE = 12;
    MapMarker marker;
    if (std::exchange(m_hotMarker, number) == number) return;
    m_markers.SetHovered(number);
    FrameClearTip(Id());
    if (!number || !CharCliMarkerGet(number, &marker) || !marker.name) return;
    const Coord2f origin = FrameMapPoint(Id(), {0, 0}, FRAME_ROOT), root = FrameGetGeometry(FRAME_ROOT).size;
    const bool isLeft = origin.x < root.x / 2, isLow = origin.y < root.y / 2;
    const Coord2f at =
        m_view.Point(CompassPullIn(m_view.Offset({marker.point.x, marker.point.y}), COMPASS_RADIUS));
    UiTipSet(Id(), marker.name);
    FrameSetTipPlacement(Id(), FRAME_TIP_BOTTOM | FRAME_TIP_LEFT,
                         (isLow ? FRAME_TIP_BOTTOM : FRAME_TIP_TOP) |
                             (isLeft ? FRAME_TIP_LEFT : FRAME_TIP_RIGHT),
                         {at.x + (isLeft ? ASIDE : -ASIDE), at.y + (isLow ? ASIDE : -ASIDE)});
}

void CCompass::OnDrop(FrameMsgDrop & drop) {
    if (drop.type != COMPASS_DRAG) return;
    drop.result = 1;
    const CompassHit hit = CompassMayCommand() ? m_flags->Find(drop.point, m_view.Size()) : CompassHit{};
    const u32 active = m_active;
    if (hit.isClear || drop.isDouble) {
        CompassFlagRemove(hit.isClear ? COMPASS_FLAGS : hit.button);
        return SetActive(COMPASS_FLAGS);
    }
    if (hit.button < COMPASS_FLAGS) {  // another one; the drag that ended begins anew
        m_active = COMPASS_FLAGS;
        return SetActive(hit.button != active && CompassFlagIsAvailable(hit.button) ? hit.button
                                                                                    : COMPASS_FLAGS);
    }
    MapMarker marker;
    if (CharCliMarkerGet(m_markers.FindAt(m_view, drop.point), &marker)) return Place(marker.point);
    if (!m_view.Contains(drop.point)) return SetActive(COMPASS_FLAGS);
    const Coord2f place = m_view.Place(drop.point);
    Place({place.x, place.y, 0});
}

void CompassProc(const FrameMsg & msg) { UiCtlInstanceProc<CCompass>(msg); }
void CompassToggleFlag(FrameId compass, u32 flag) { CtlCall(compass, &CCompass::Command, flag); }
u32 CompassGetActiveFlag(FrameId compass) { return CtlCallOr(COMPASS_FLAGS, compass, &CCompass::Active); }
void CompassClearFlags(FrameId compass) { CtlCall(compass, &CCompass::ClearFlags); }
void CompassPlaceFlag(FrameId compass, const Coord2f & point) {
    CtlCall(compass, &CCompass::PlaceFlag, point);
}
void CompassDropFlag(FrameId compass, const Coord2f & point) { CtlCall(compass, &CCompass::DropFlag, point); }
void CompassSetRoute(FrameId compass, u32 count, const Coord2f * points) {
    CtlCall(compass, &CCompass::SetRoute, count, points);
}
