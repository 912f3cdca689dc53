// Whom the mouse is for: the frame under the pointer, and while a button is down, the frame that was pressed. A press
// or a turn of the wheel elsewhere closes an open menu. What is dragged looks for a target under the pointer until it is
// dropped.
#include "engine/event/event.h"
#include "engine/event/evtinput.h"
#include "engine/frame/frameint.h"
#include "engine/frame/input/frdrag.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

static constexpr u32 FIRST_EXTRA_BUTTON = FRAME_BUTTONS;
static constexpr u32 KEY_OF_BUTTON = 107;  // and its number

struct Press {
    Frame * frame;
    u32 button;
};

struct Drag {
    Frame * source = nullptr;  // none: nothing is dragged
    Frame * target = nullptr;
    u32 type = 0;
    uptr data = 0;
    std::vector<u64> copy;  // what `data` points to
    u32 button = 0;
    bool dropsAtPress = false;
    bool passesWindows = false;
    u32 result = 0;
};

static Frame * s_focus;      // the client area under the pointer
static Frame * s_tracked;    // the frame under the pointer: its edges and caption may be used
static Frame * s_ephemeral;  // the innermost open menu
static std::vector<Press> s_presses;
static Frame * s_lastPressed;  // or none: it has gone
static u32 s_pressCount;
static Drag s_drag;
static EventMouse s_mouse;  // as it was last
static bool s_isHoverStale;

constexpr f32 NOWHERE = std::numeric_limits<f32>::infinity();

// The buttons beyond the third are keys here: holding one changes nothing for the others.
static EventMouse Read(const void * data) {
    EventMouse event = *static_cast<const EventMouse *>(data);
    event.buttons &= (1u << FRAME_BUTTONS) - 1;
    return event;
}

static Coord2f PointOf(const EventMouse & event) {
    const Coord2f root = FrameGetRootSize();
    return {event.x * root.x, event.y * root.y};
}

Coord2f FrameGetPointer() { return std::isfinite(s_mouse.x) ? PointOf(s_mouse) : Coord2f{}; }

// While the mouse is captured its events are over nothing, and the pointer stays where it was.
static void Remember(const EventMouse & event) {
    const Coord2f place = std::isfinite(event.x) ? Coord2f{event.x, event.y} : Coord2f{s_mouse.x, s_mouse.y};
    s_mouse = event;
    s_mouse.x = place.x;
    s_mouse.y = place.y;
}

// --- what lies under the pointer

struct Hit {
    Frame * frame = nullptr;
    FrameElement element = FRAME_ELEMENT_NONE;
};

static bool Contains(const Rect2f & rect, const Coord2f & point) {
    return point.x >= rect.x0 && point.x < rect.x1 && point.y >= rect.y0 && point.y < rect.y1;
}

// The frame has the last word: art may lie around it, and holes in it.
static FrameElement HitFrame(Frame * frame, const Coord2f & point) {
    if (!Contains(FrameGetClip(frame, FRAME_CLIP_OUTER), point)) return FRAME_ELEMENT_NONE;
    const Rect2f & outer = frame->outer;
    FrameElement element = Contains(outer, point) ? FRAME_ELEMENT_CLIENT : FRAME_ELEMENT_NONE;
    element = FrameSend<FrameMsgHitTest>(frame, {{point.x - outer.x0, point.y - outer.y0},
                                                 {outer.x1 - outer.x0, outer.y1 - outer.y0},
                                                 element})
                  .element;
    if (element != FRAME_ELEMENT_CLIENT || frame->IsDead()) return element;
    const Rect2f & client = frame->client;
    return FrameSend<FrameMsgHitTestClient>(frame, {{point.x - client.x0, point.y - client.y0},
                                                    {client.x1 - client.x0, client.y1 - client.y0},
                                                    element})
        .element;
}

// What is let go over a window does not lie on the ground behind it, and a turn of the wheel over a menu moves nothing
// behind that, also where they have no use for either.
static bool Covers(const Frame * frame, u32 flags) {
    if (!frame->mouse.flags) return false;
    if (flags == FRAME_MOUSE_WHEEL) return frame->Has(FRAME_STYLE_EPHEMERAL);
    return flags == FRAME_MOUSE_DROP && frame->IsOnTop() && !s_drag.passesWindows;
}

static Hit FindHit(const EventMouse & event, u32 flags) {
    if (!std::isfinite(event.x) || !std::isfinite(event.y)) return {};
    const Coord2f point = PointOf(event);
    const FrameDrawList list = FrameCacheGetDrawList();
    const Frame * tip = FrameGetTip();
    for (u32 index = list.count; index--;) {
        Frame * frame = list.frames[index];
        const bool isWanted = (frame->mouse.flags & flags) == flags;
        if ((isWanted || Covers(frame, flags)) && !(tip && FrameIsDescendant(tip, frame))) {
            const FrameElement element = HitFrame(frame, point);
            if (FrameCacheGetVersion() != list.version) return {};  // the handler changed what is seen
            if (element != FRAME_ELEMENT_NONE) return isWanted ? Hit{frame, element} : Hit{};
        }
        if (frame->Has(FRAME_STYLE_MODAL)) return {};
    }
    return {};
}

// --- telling frames

static Coord2f LocalPoint(const Frame * frame, const Coord2f & point) {
    const Rect2f & client = frame->client;
    const Coord2f local = {point.x - client.x0, point.y - client.y0};
    const Coord2f size = {client.x1 - client.x0, client.y1 - client.y0};
    if (!frame->Has(FRAME_STYLE_VIEWPORT) || MathRectIsEmpty(client)) return local;
    return {2 * local.x / size.x - 1, 2 * local.y / size.y - 1};
}

static FrameMouse Describe(const Frame * frame, const EventMouse & event, bool isInside) {
    return {event.button,
            event.doubleClick != 0,
            LocalPoint(frame, PointOf(event)),
            isInside,
            frame->mouse.buttons,
            event.modifiers,
            0};
}

// Once to each frame on which a button is held, as long as no modal frame came between.
template <class M, class Describer>
static void TellPressed(Describer describe) {
    FrameList pressed;
    for (const Press & press : s_presses)
        if (std::find(pressed.begin(), pressed.end(), press.frame) == pressed.end())
            pressed.push_back(press.frame);
    for (Frame * frame : pressed)
        if (!frame->IsDead() && !FrameIsCovered(frame)) FrameSend<M>(frame, {describe(frame)});
}

static void GiveFocus(Frame * frame) {
    Frame * before = s_focus;
    if (frame == before) return;
    FrameTransferFocus<FrameMsgMouseFocus>(&s_focus, frame, FRAME_STATE_MOUSE_FOCUS);
    FrameBroadcastSystem<FrameMsgMouseFocusMoved>(
        {s_focus ? s_focus->id : FRAME_NONE, before && !before->IsDead() ? before->id : FRAME_NONE});
    FrameCursorShowOf(s_focus);
}

static void Track(Frame * frame) {
    if (frame == s_tracked) return;
    s_tracked = frame;
    FrameTrack(frame);
}

static Frame * IfEnabled(Frame * frame) {
    return frame && !frame->IsDead() && FrameIsEnabledInTree(frame) ? frame : nullptr;
}

// --- dragging

static FrameDrag DescribeDrag(const Frame * receiver) {
    return {LocalPoint(receiver, FrameGetPointer()),
            s_drag.type,
            s_drag.data,
            s_drag.result,
            s_mouse.modifiers,
            s_mouse.doubleClick != 0};
}

static void AskTarget() {
    s_drag.result = 0;
    if (s_drag.target)
        s_drag.result = FrameSend<FrameMsgDragOver>(s_drag.target, {DescribeDrag(s_drag.target)}).result;
}

static void EndDrag() {
    Frame * source = std::exchange(s_drag.source, nullptr);
    if (!source) return;
    const std::vector<u64> data = std::move(s_drag.copy);  // the source may look at it once more
    const u32 result = s_drag.result;
    FrameSend<FrameMsgDragEnd>(source, {DescribeDrag(source)});
    if (s_drag.source) return;  // it drags the next thing already
    s_drag.result = result;
    FrameDragImageDestroy();
    FrameTransferFocus<FrameMsgDragTarget>(&s_drag.target, nullptr, FRAME_STATE_DROP_TARGET);
    s_isHoverStale = true;
}

static void CancelDrag() {
    s_drag.result = 0;
    EndDrag();
}

static void Drop() {
    AskTarget();
    if (s_drag.result && s_drag.target)
        s_drag.result = FrameSend<FrameMsgDrop>(s_drag.target, {DescribeDrag(s_drag.target)}).result;
    EndDrag();
}

// True: this press or release ended the drag.
static bool DropsNow(const EventMouse & event, bool isTaken) {
    if (!s_drag.source || event.button != s_drag.button) return false;
    const bool isHeld = event.buttons >> s_drag.button & 1;
    if (isHeld != s_drag.dropsAtPress) return false;
    isTaken ? CancelDrag() : Drop();
    return true;
}

void FrameDragStart(FrameId id, const FrameDragDesc & desc) {
    Frame * source = FrameFromId(id);
    if (!source || source->isDying || !VERIFY(!desc.bytes || desc.data)) return;
    CancelDrag();
    if (source->isDying) return;  // with the previous drag
    s_drag.type = desc.type;
    s_drag.data = reinterpret_cast<uptr>(desc.data);
    if (desc.bytes) {
        s_drag.copy.resize((desc.bytes + sizeof(u64) - 1) / sizeof(u64));
        MemCopy(s_drag.copy.data(), desc.data, desc.bytes);
        s_drag.data = reinterpret_cast<uptr>(s_drag.copy.data());
    }
    s_drag.button = desc.button;
    s_drag.dropsAtPress = desc.dropsAtPress;
    s_drag.passesWindows = false;
    s_drag.result = ~0u;
    s_drag.source = source;
    GiveFocus(source);
    s_isHoverStale = true;
    FrameMouseUpdateHover();
}

void FrameDragIgnoreWindows() {
    s_drag.passesWindows = true;
    s_isHoverStale = true;
}

void FrameDragCancel() { CancelDrag(); }

// --- the pointer moves

static void HoverDrag() {
    const Hit hit = FindHit(s_mouse, FRAME_MOUSE_DROP);
    FrameTipShowOf(hit.frame);
    if (!s_drag.source) return;
    FrameTransferFocus<FrameMsgDragTarget>(&s_drag.target, IfEnabled(hit.frame), FRAME_STATE_DROP_TARGET);
    AskTarget();
    if (s_drag.source) FrameSend<FrameMsgDragMove>(s_drag.source, {DescribeDrag(s_drag.source)});
}

static void Hover() {
    const Hit hit = FindHit(s_mouse, FRAME_MOUSE_HOVER);
    FrameTipShowOf(hit.frame);
    Frame * frame = IfEnabled(hit.frame);
    if (s_mouse.buttons) {
        TellPressed<FrameMsgMouseMove>(
            [&](Frame * pressed) { return Describe(pressed, s_mouse, pressed == frame); });
    } else {
        Track(frame);
        GiveFocus(hit.element == FRAME_ELEMENT_CLIENT ? frame : nullptr);
        if (s_focus) FrameSend<FrameMsgMouseMove>(s_focus, {Describe(s_focus, s_mouse, true)});
    }
    if (s_tracked) FrameTrackMove(s_mouse, s_tracked == frame ? hit.element : FRAME_ELEMENT_NONE);
}

void FrameMouseInvalidateHover() { s_isHoverStale = true; }

void FrameMouseUpdateHover() {
    if (!std::exchange(s_isHoverStale, false)) return;
    if (s_drag.source)
        HoverDrag();
    else
        Hover();
}

static void OnMove(const EventHdr *, const void * data) {
    s_mouse = Read(data);
    FrameCursorMove();
    s_isHoverStale = true;
    FrameMouseUpdateHover();
}

static void OnDrag(const EventHdr *, const void * data) {  // the pointer stands; the motion counts
    const auto & event = *static_cast<const EventMouse *>(data);
    TellPressed<FrameMsgMouseDrag>([&](Frame * frame) {
        FrameMouse mouse = Describe(frame, event, false);
        mouse.point = PointOf(event);
        return mouse;
    });
}

static void OnLeave(const EventHdr *, const void *) {
    const bool isBusy = s_mouse.buttons || s_drag.source;  // who holds something goes on outside
    if (!isBusy) s_mouse.x = s_mouse.y = NOWHERE;
    GiveFocus(nullptr);
    s_isHoverStale = true;  // tip and close box go with the pointer
}

static void CloseMenuUnless(const Frame * hit) {
    if (s_ephemeral && !(hit && (FrameIsDescendant(s_ephemeral, hit) || hit == s_ephemeral->parent)))
        FrameDestroyRecord(s_ephemeral);
}

static void OnWheel(const EventHdr *, const void * data) {
    const auto & event = *static_cast<const EventMouse *>(data);
    Frame * frame = IfEnabled(FindHit(event, FRAME_MOUSE_WHEEL).frame);
    if (!frame) return;
    CloseMenuUnless(frame);  // the page would take along what has opened it
    if (frame->IsDead()) return;
    FrameMouse mouse = Describe(frame, event, true);
    mouse.wheel = static_cast<i32>(std::exchange(mouse.button, 0));
    FrameSend<FrameMsgMouseWheel>(frame, {mouse});
}

// --- presses

static void PressOn(Frame * frame, const EventMouse & event) {
    const u32 bit = 1u << event.button;
    if (!(frame->mouse.buttons & bit)) s_presses.push_back({frame, event.button});
    frame->mouse.buttons |= bit;
    const FrameMouse mouse = Describe(frame, event, true);
    FrameSend<FrameMsgMouseDown>(frame, {mouse});
    if (!frame->IsDead()) FrameNotify(frame, ChildPressed{mouse});
}

bool FrameTakeOverMousePress(FrameId id, u32 button) {
    Frame * const frame = FrameFind(id);
    const auto press = std::ranges::find(s_presses, button, &Press::button);
    const bool isOthers = press != s_presses.end() && press->frame != frame;
    if (!frame || isOthers || !(s_mouse.buttons >> button & 1)) return false;
    EventMouse event = s_mouse;
    event.button = button;
    event.doubleClick = 0;
    PressOn(frame, event);
    return true;
}

// Two clicks on two frames are no double click, however near they lie. Nor is the second one meant for what has come to
// the place of a frame that the first one has closed, or for what that one has opened: true then.
static bool IsLeftOver(Frame * hit, EventMouse * event) {
    if (!std::isfinite(event->x)) return false;  // somebody holds the mouse: that is no other frame
    const Frame * const first = std::exchange(s_lastPressed, hit);
    const u32 before = s_pressCount++;
    const bool isNew = hit && hit->mouse.pressesBefore == before;
    if (!event->doubleClick || first == hit) return false;
    event->doubleClick = 0;
    return isNew || !first || !FrameIsVisible(first);
}

static void OnPress(const EventHdr *, const void * data) {
    EventMouse event = Read(data);
    if (event.button >= FIRST_EXTRA_BUTTON)
        return FramePressKey({event.button + KEY_OF_BUTTON, 0, event.modifiers});
    Remember(event);
    if (DropsNow(event, false)) return;
    const Hit hit = FindHit(event, 1u << event.button);
    if (IsLeftOver(hit.frame, &event)) return;
    if (hit.frame) FrameActivateRecord(hit.frame);
    CloseMenuUnless(hit.frame);
    Frame * frame = IfEnabled(hit.frame);
    const bool isOnlyOne = event.buttons == 1u << event.button;
    if (isOnlyOne) {
        Track(frame);
        GiveFocus(hit.element == FRAME_ELEMENT_CLIENT ? frame : nullptr);
    } else if (s_focus && FrameIsCovered(s_focus)) {
        GiveFocus(nullptr);
    } else if (!s_focus && !s_presses.empty() && !FrameIsCovered(s_presses[0].frame)) {
        GiveFocus(s_presses[0].frame);  // it has lost it since, or inherited the press
    }
    if (s_focus) PressOn(s_focus, event);
    if (s_tracked) FrameTrackPress(event, s_tracked == frame ? hit.element : FRAME_ELEMENT_NONE);
}

static void OnRelease(const EventHdr *, const void * data) {
    EventMouse event = Read(data);
    const bool isTaken = std::exchange(event.doubleClick, 0u) == EVENT_MOUSE_CAPTURE_LOST;
    if (event.button >= FIRST_EXTRA_BUTTON)
        return FrameReleaseKey({event.button + KEY_OF_BUTTON, 0, event.modifiers});
    Remember(event);
    DropsNow(event, isTaken);
    const Hit hit = isTaken ? Hit{} : FindHit(event, 1u << event.button);
    if (s_tracked) FrameTrackRelease(event, s_tracked == hit.frame ? hit.element : FRAME_ELEMENT_NONE);
    for (;;) {
        const auto at = std::find_if(s_presses.begin(), s_presses.end(),
                                     [&](const Press & press) { return press.button == event.button; });
        if (at == s_presses.end()) break;
        Frame * frame = at->frame;
        s_presses.erase(at);
        frame->mouse.buttons &= ~(1u << event.button);
        FrameSend<FrameMsgMouseUp>(frame, {Describe(frame, event, frame == hit.frame)});
    }
    s_isHoverStale = true;
}

// --- menus

void FrameMouseOnClassStack(Frame * frame) {
    frame->mouse.pressesBefore = s_pressCount;
    s_isHoverStale = true;
    if (frame->Has(FRAME_STYLE_MODAL)) {  // lets go of what it has come up over
        GiveFocus(nullptr);
        Track(nullptr);
    }
    if (!frame->Has(FRAME_STYLE_EPHEMERAL)) return;
    if (s_ephemeral && !FrameIsDescendant(s_ephemeral, frame)) FrameDestroyRecord(s_ephemeral);
    s_ephemeral = frame;
}

bool FrameMouseEscape() {
    if (s_drag.source) {
        CancelDrag();
        return true;
    }
    if (!s_ephemeral) return false;
    FrameDestroyRecord(s_ephemeral);
    return true;
}

// --- what becomes of a frame

static void LoseFrame(Frame * frame) {
    while (frame->mouse.buttons) {
        const u32 button = MathLowBitPos(frame->mouse.buttons);
        std::erase_if(s_presses,
                      [&](const Press & press) { return press.frame == frame && press.button == button; });
        frame->mouse.buttons &= frame->mouse.buttons - 1;
        EventMouse event = s_mouse;
        event.button = button;
        FrameSend<FrameMsgMouseUp>(frame, {Describe(frame, event, false)});
    }
    if (s_drag.source == frame) CancelDrag();
    if (s_drag.target == frame)
        FrameTransferFocus<FrameMsgDragTarget>(&s_drag.target, nullptr, FRAME_STATE_DROP_TARGET);
    if (s_focus == frame) GiveFocus(nullptr);
    if (s_tracked == frame) Track(nullptr);
}

void FrameMouseOnState(Frame * frame, u32 changed) {
    if ((changed & FRAME_STATE_DISABLED) && frame->Is(FRAME_STATE_DISABLED)) LoseFrame(frame);
}

void FrameMouseOnDestroy(Frame * frame) {
    s_isHoverStale = true;
    LoseFrame(frame);
    if (s_lastPressed == frame) s_lastPressed = nullptr;
    if (s_ephemeral != frame) return;
    s_ephemeral = frame->parent;
    while (s_ephemeral && !s_ephemeral->Has(FRAME_STYLE_EPHEMERAL)) s_ephemeral = s_ephemeral->parent;
}

void FrameSetMouseFlags(FrameId id, FrameMouseBits set, FrameMouseBits clear) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    frame->mouse.flags = static_cast<FrameMouseBits>(set | (frame->mouse.flags & ~u32{clear}));
    s_isHoverStale = true;
}

void FrameIgnoreMouse(FrameId id) { FrameSetMouseFlags(id, FRAME_MOUSE_NONE, FRAME_MOUSE_ALL); }

FrameId FrameGetMouseFocus() { return s_focus ? s_focus->id : FRAME_NONE; }

static constexpr struct {
    u32 id;
    EventHandlerProc handler;
} HANDLERS[] = {
    {EVENT_MOUSE_DRAG, OnDrag}, {EVENT_MOUSE_DOWN, OnPress}, {EVENT_MOUSE_LEAVE, OnLeave},
    {EVENT_MOUSE_MOVE, OnMove}, {EVENT_MOUSE_UP, OnRelease}, {EVENT_MOUSE_WHEEL, OnWheel},
};

void FrameMouseInit() {
    for (const auto & entry : HANDLERS) EventSetHandler(entry.id, entry.handler);
    s_mouse = {};
    s_mouse.x = s_mouse.y = NOWHERE;
    s_lastPressed = nullptr;
}

void FrameMouseShutdown() {
    for (const auto & entry : HANDLERS) EventRemoveHandler(entry.id, entry.handler);
}
