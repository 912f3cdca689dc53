// Finds the frame for each mouse event: the one under the pointer, or while a button is held, the one that was
// pressed. A press or a turn of the wheel outside of an open menu closes it. Drag and drop: the source is dragged
// over targets until the button is released.
#include "engine/event/event.h"
#include "engine/event/evtinput.h"
#include "engine/frame/frameint.h"
#include "engine/frame/input/frdrag.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

static constexpr u32 FIRST_EXTRA_BUTTON = FRAME_BUTTONS;
static constexpr u32 MOUSE_BUTTON_KEY = 107;  // OsKey of a mouse button, minus the button's number

struct ButtonPress {
    Frame * frame;
    u32 button;
};

struct DragState {
    Frame * source = nullptr;  // null: no drag
    Frame * target = nullptr;
    u32 type = 0;
    uptr data = 0;
    std::vector<u64> dataCopy;  // storage for `data`
    u32 button = 0;
    bool dropsAtPress = false;
    bool ignoresWindows = false;
    u32 result = 0;
};

static Frame * s_mouseFocus;      // the frame whose client area is under the pointer
static Frame * s_nonClientFocus;  // the frame under the pointer, including its edges and caption
static Frame * s_openMenu;        // the innermost open menu, or null
static std::vector<ButtonPress> s_presses;
static Frame * s_lastPressedFrame;  // null if it has been destroyed
static u32 s_pressCount;
static DragState s_drag;
static EventMouse s_lastMouse;  // the last mouse event
static bool s_isHoverDirty;

// Position when the pointer has left the window.
constexpr f32 OUTSIDE = std::numeric_limits<f32>::infinity();

// Extra buttons are handled as keys, so they are removed from the state of the mouse buttons.
static EventMouse ReadMouseEvent(const void * data) {
    EventMouse event = *static_cast<const EventMouse *>(data);
    event.buttons &= (1u << FRAME_BUTTONS) - 1;
    return event;
}

static Coord2f ToScreenPoint(const EventMouse & event) {
    const Coord2f root = FrameGetRootSize();
    return {event.x * root.x, event.y * root.y};
}

Coord2f FrameGetPointer() { return std::isfinite(s_lastMouse.x) ? ToScreenPoint(s_lastMouse) : Coord2f{}; }

// While the mouse is captured, events have no position. The pointer keeps the last one.
static void StoreMouseEvent(const EventMouse & event) {
    const Coord2f position =
        std::isfinite(event.x) ? Coord2f{event.x, event.y} : Coord2f{s_lastMouse.x, s_lastMouse.y};
    s_lastMouse = event;
    s_lastMouse.x = position.x;
    s_lastMouse.y = position.y;
}

// --- hit test

struct Hit {
    Frame * frame = nullptr;
    FrameElement element = FRAME_ELEMENT_NONE;
};

static bool ContainsPoint(const Rect2f & rect, const Coord2f & point) {
    return point.x >= rect.x0 && point.x < rect.x1 && point.y >= rect.y0 && point.y < rect.y1;
}

// Frames can change the result: some have holes, or art outside of their rectangle.
static FrameElement HitFrame(Frame * frame, const Coord2f & point) {
    if (!ContainsPoint(FrameGetClip(frame, FRAME_CLIP_OUTER), point)) return FRAME_ELEMENT_NONE;
    const Rect2f & outer = frame->outer;
    FrameElement element = ContainsPoint(outer, point) ? FRAME_ELEMENT_CLIENT : FRAME_ELEMENT_NONE;
    element = FrameSend<FrameMsgHitTest>(frame, {{point.x - outer.x0, point.y - outer.y0},
                                                 {outer.x1 - outer.x0, outer.y1 - outer.y0},
                                                 element})
                  .element;
    if (element != FRAME_ELEMENT_CLIENT || frame->IsDestroyed()) return element;
    const Rect2f & client = frame->client;
    return FrameSend<FrameMsgHitTestClient>(frame, {{point.x - client.x0, point.y - client.y0},
                                                    {client.x1 - client.x0, client.y1 - client.y0},
                                                    element})
        .element;
}

// Some frames block input that they do not use themselves. An item that is dropped on a window must not land on the
// ground behind it, and the wheel must not scroll the page behind an open menu.
static bool BlocksInput(const Frame * frame, u32 flags) {
    if (!frame->mouse.flags) return false;
    if (flags == FRAME_MOUSE_WHEEL) return frame->Has(FRAME_STYLE_EPHEMERAL);
    return flags == FRAME_MOUSE_DROP && frame->IsPopupOrOverlay() && !s_drag.ignoresWindows;
}

static Hit FindHit(const EventMouse & event, u32 flags) {
    if (!std::isfinite(event.x) || !std::isfinite(event.y)) return {};
    const Coord2f point = ToScreenPoint(event);
    const FrameDrawList list = FrameCacheGetDrawList();
    const Frame * tip = FrameGetTip();
    for (u32 index = list.count; index--;) {
        Frame * frame = list.frames[index];
        const bool accepts = (frame->mouse.flags & flags) == flags;
        if ((accepts || BlocksInput(frame, flags)) && !(tip && FrameIsDescendant(tip, frame))) {
            const FrameElement element = HitFrame(frame, point);
            // A handler has changed the visible frames.
            if (FrameCacheGetVersion() != list.version) return {};
            if (element != FRAME_ELEMENT_NONE) return accepts ? Hit{frame, element} : Hit{};
        }
        if (frame->Has(FRAME_STYLE_MODAL)) return {};
    }
    return {};
}

// --- messages to frames

static Coord2f ToLocalPoint(const Frame * frame, const Coord2f & point) {
    const Rect2f & client = frame->client;
    const Coord2f local = {point.x - client.x0, point.y - client.y0};
    const Coord2f size = {client.x1 - client.x0, client.y1 - client.y0};
    if (!frame->Has(FRAME_STYLE_VIEWPORT) || MathRectIsEmpty(client)) return local;
    return {2 * local.x / size.x - 1, 2 * local.y / size.y - 1};
}

enum PointerPlace : bool {
    POINTER_OUTSIDE,
    POINTER_INSIDE,
};
static FrameMouse MakeMouse(const Frame * frame, const EventMouse & event, PointerPlace place) {
    return {.button = event.button,
            .isDoubleClick = event.doubleClick != 0,
            .point = ToLocalPoint(frame, ToScreenPoint(event)),
            .isInside = place == POINTER_INSIDE,
            .buttons = frame->mouse.buttons,
            .modifiers = event.modifiers,
            .wheel = 0};
}

// Sends one message to each frame with a held button, unless a modal frame is above it.
template <class M, class MakeMouseProc>
static void SendToPressedFrames(MakeMouseProc makeMouse) {
    FrameList pressed;
    for (const ButtonPress & press : s_presses)
        if (std::find(pressed.begin(), pressed.end(), press.frame) == pressed.end())
            pressed.push_back(press.frame);
    for (Frame * frame : pressed)
        if (!frame->IsDestroyed() && !FrameIsBlockedByModal(frame)) FrameSend<M>(frame, {makeMouse(frame)});
}

static void SetMouseFocus(Frame * frame) {
    Frame * oldFocus = s_mouseFocus;
    if (frame == oldFocus) return;
    FrameTransferFocus<FrameMsgMouseFocus>(&s_mouseFocus, frame, FRAME_STATE_MOUSE_FOCUS);
    FrameBroadcastSystem<FrameMsgMouseFocusMoved>(
        {s_mouseFocus ? s_mouseFocus->id : FRAME_NONE,
         oldFocus && !oldFocus->IsDestroyed() ? oldFocus->id : FRAME_NONE});
    FrameCursorShowFor(s_mouseFocus);
}

static void SetNonClientFocus(Frame * frame) {
    if (frame == s_nonClientFocus) return;
    s_nonClientFocus = frame;
    FrameNonClientTrack(frame);
}

static Frame * GetEnabledOrNull(Frame * frame) {
    return frame && !frame->IsDestroyed() && FrameIsEnabledInTree(frame) ? frame : nullptr;
}

// --- drag and drop

static FrameDrag MakeDrag(const Frame * receiver) {
    return {.point = ToLocalPoint(receiver, FrameGetPointer()),
            .type = s_drag.type,
            .data = s_drag.data,
            .result = s_drag.result,
            .modifiers = s_lastMouse.modifiers,
            .isDoubleClick = s_lastMouse.doubleClick != 0};
}

static void QueryDropTarget() {
    s_drag.result = 0;
    if (s_drag.target)
        s_drag.result = FrameSend<FrameMsgDragOver>(s_drag.target, {MakeDrag(s_drag.target)}).result;
}

static void EndDrag() {
    Frame * source = std::exchange(s_drag.source, nullptr);
    if (!source) return;
    const std::vector<u64> data = std::move(s_drag.dataCopy);  // the data must stay valid for FrameMsgDragEnd
    const u32 result = s_drag.result;
    FrameSend<FrameMsgDragEnd>(source, {MakeDrag(source)});
    if (s_drag.source) return;  // its handler has started another drag
    s_drag.result = result;
    FrameDragImageDestroy();
    FrameTransferFocus<FrameMsgDragTarget>(&s_drag.target, nullptr, FRAME_STATE_DROP_TARGET);
    s_isHoverDirty = true;
}

static void CancelDrag() {
    s_drag.result = 0;
    EndDrag();
}

static void DropOnTarget() {
    QueryDropTarget();
    if (s_drag.result && s_drag.target)
        s_drag.result = FrameSend<FrameMsgDrop>(s_drag.target, {MakeDrag(s_drag.target)}).result;
    EndDrag();
}

// Drops if this press or release ends the drag. Returns whether it did.
static bool HandleDrop(const EventMouse & event, bool isCaptureLost = false) {
    if (!s_drag.source || event.button != s_drag.button) return false;
    const bool isHeld = event.buttons >> s_drag.button & 1;
    if (isHeld != s_drag.dropsAtPress) return false;
    isCaptureLost ? CancelDrag() : DropOnTarget();
    return true;
}

void FrameDragStart(FrameId id, const FrameDragDesc & desc) {
    Frame * source = FrameFromId(id);
    if (!source || source->isTearingDown || !VERIFY(!desc.bytes || desc.data)) return;
    CancelDrag();
    if (source->isTearingDown) return;  // the handler of the previous drag's end has destroyed it
    s_drag.type = desc.type;
    s_drag.data = reinterpret_cast<uptr>(desc.data);
    if (desc.bytes) {
        s_drag.dataCopy.resize((desc.bytes + sizeof(u64) - 1) / sizeof(u64));
        MemCopy(s_drag.dataCopy.data(), desc.data, desc.bytes);
        s_drag.data = reinterpret_cast<uptr>(s_drag.dataCopy.data());
    }
    s_drag.button = desc.button;
    s_drag.dropsAtPress = desc.dropsAtPress;
    s_drag.ignoresWindows = false;
    s_drag.result = ~0u;
    s_drag.source = source;
    SetMouseFocus(source);
    s_isHoverDirty = true;
    FrameMouseUpdateHover();
}

void FrameDragIgnoreWindows() {
    s_drag.ignoresWindows = true;
    s_isHoverDirty = true;
}

void FrameDragCancel() { CancelDrag(); }

// --- movement of the pointer

static void UpdateDragTarget() {
    const Hit hit = FindHit(s_lastMouse, FRAME_MOUSE_DROP);
    FrameTipShowFor(hit.frame);
    if (!s_drag.source) return;
    FrameTransferFocus<FrameMsgDragTarget>(&s_drag.target, GetEnabledOrNull(hit.frame),
                                           FRAME_STATE_DROP_TARGET);
    QueryDropTarget();
    if (s_drag.source) FrameSend<FrameMsgDragMove>(s_drag.source, {MakeDrag(s_drag.source)});
}

static void UpdateMouseFocus() {
    const Hit hit = FindHit(s_lastMouse, FRAME_MOUSE_HOVER);
    FrameTipShowFor(hit.frame);
    Frame * frame = GetEnabledOrNull(hit.frame);
    if (s_lastMouse.buttons) {
        SendToPressedFrames<FrameMsgMouseMove>([&](Frame * pressed) {
            return MakeMouse(pressed, s_lastMouse, pressed == frame ? POINTER_INSIDE : POINTER_OUTSIDE);
        });
    } else {
        SetNonClientFocus(frame);
        SetMouseFocus(hit.element == FRAME_ELEMENT_CLIENT ? frame : nullptr);
        if (s_mouseFocus)
            FrameSend<FrameMsgMouseMove>(s_mouseFocus,
                                         {MakeMouse(s_mouseFocus, s_lastMouse, POINTER_INSIDE)});
    }
    if (s_nonClientFocus)
        FrameNonClientMove(s_lastMouse, s_nonClientFocus == frame ? hit.element : FRAME_ELEMENT_NONE);
}

void FrameMouseInvalidateHover() { s_isHoverDirty = true; }

void FrameMouseUpdateHover() {
    if (!std::exchange(s_isHoverDirty, false)) return;
    if (s_drag.source)
        UpdateDragTarget();
    else
        UpdateMouseFocus();
}

static void OnMove(const EventHdr *, const void * data) {
    s_lastMouse = ReadMouseEvent(data);
    FrameDragImageMove();
    s_isHoverDirty = true;
    FrameMouseUpdateHover();
}

static void OnRelativeMotion(const EventHdr *, const void * data) {  // the mouse is captured
    const auto & event = *static_cast<const EventMouse *>(data);
    SendToPressedFrames<FrameMsgMouseDrag>([&](Frame * frame) {
        FrameMouse mouse = MakeMouse(frame, event, POINTER_OUTSIDE);
        mouse.point = ToScreenPoint(event);
        return mouse;
    });
}

static void OnLeave(const EventHdr *, const void *) {
    // Drags and held buttons continue outside of the window.
    const bool isBusy = s_lastMouse.buttons || s_drag.source;
    if (!isBusy) s_lastMouse.x = s_lastMouse.y = OUTSIDE;
    SetMouseFocus(nullptr);
    s_isHoverDirty = true;  // hides the tip and the hover effects
}

static void CloseMenuIfOutside(const Frame * hit) {
    if (s_openMenu && !(hit && (FrameIsDescendant(s_openMenu, hit) || hit == s_openMenu->parent)))
        FrameDestroy(s_openMenu);
}

static void OnWheel(const EventHdr *, const void * data) {
    const auto & event = *static_cast<const EventMouse *>(data);
    Frame * frame = GetEnabledOrNull(FindHit(event, FRAME_MOUSE_WHEEL).frame);
    if (!frame) return;
    CloseMenuIfOutside(frame);  // before it scrolls, because the menu would stay behind
    if (frame->IsDestroyed()) return;
    FrameMouse mouse = MakeMouse(frame, event, POINTER_INSIDE);
    mouse.wheel = static_cast<i32>(std::exchange(mouse.button, 0));
    FrameSend<FrameMsgMouseWheel>(frame, {mouse});
}

// --- buttons

static void SendMouseDown(Frame * frame, const EventMouse & event) {
    const u32 bit = 1u << event.button;
    if (!(frame->mouse.buttons & bit)) s_presses.push_back({frame, event.button});
    frame->mouse.buttons |= bit;
    const FrameMouse mouse = MakeMouse(frame, event, POINTER_INSIDE);
    FrameSend<FrameMsgMouseDown>(frame, {mouse});
    if (!frame->IsDestroyed()) FrameNotify(frame, ChildPressed{mouse});
}

bool FrameTakeOverMousePress(FrameId id, u32 button) {
    Frame * const frame = FrameFind(id);
    const auto press = std::ranges::find(s_presses, button, &ButtonPress::button);
    const bool isPressedElsewhere = press != s_presses.end() && press->frame != frame;
    if (!frame || isPressedElsewhere || !(s_lastMouse.buttons >> button & 1)) return false;
    EventMouse event = s_lastMouse;
    event.button = button;
    event.doubleClick = 0;
    SendMouseDown(frame, event);
    return true;
}

// Presses on two different frames are no double click, so the flag is cleared. Returns true if the press must be
// ignored: the first press has closed its frame or opened the one that is now under the pointer, so the player has
// not seen what the second one would hit.
static bool FilterUnintendedDoubleClick(Frame * hit, EventMouse * event) {
    if (!std::isfinite(event->x)) return false;  // captured: no frame is under the pointer
    const Frame * const firstPressedFrame = std::exchange(s_lastPressedFrame, hit);
    const u32 previousPressCount = s_pressCount++;
    const bool isCreatedSinceLastPress = hit && hit->mouse.pressCountAtCreation == previousPressCount;
    if (!event->doubleClick || firstPressedFrame == hit) return false;
    event->doubleClick = 0;
    return isCreatedSinceLastPress || !firstPressedFrame || !FrameIsVisible(firstPressedFrame);
}

static void OnPress(const EventHdr *, const void * data) {
    EventMouse event = ReadMouseEvent(data);
    if (event.button >= FIRST_EXTRA_BUTTON)
        return FramePressKey({event.button + MOUSE_BUTTON_KEY, 0, event.modifiers});
    StoreMouseEvent(event);
    if (HandleDrop(event)) return;
    const Hit hit = FindHit(event, 1u << event.button);
    if (FilterUnintendedDoubleClick(hit.frame, &event)) return;
    if (hit.frame) FrameActivate(hit.frame);
    CloseMenuIfOutside(hit.frame);
    Frame * frame = GetEnabledOrNull(hit.frame);
    const bool isOnlyButton = event.buttons == 1u << event.button;
    if (isOnlyButton) {
        SetNonClientFocus(frame);
        SetMouseFocus(hit.element == FRAME_ELEMENT_CLIENT ? frame : nullptr);
    } else if (s_mouseFocus && FrameIsBlockedByModal(s_mouseFocus)) {
        SetMouseFocus(nullptr);
    } else if (!s_mouseFocus && !s_presses.empty() && !FrameIsBlockedByModal(s_presses[0].frame)) {
        // It got the press from another frame, or was blocked by a modal frame until now.
        SetMouseFocus(s_presses[0].frame);
    }
    if (s_mouseFocus) SendMouseDown(s_mouseFocus, event);
    if (s_nonClientFocus)
        FrameNonClientPress(event, s_nonClientFocus == frame ? hit.element : FRAME_ELEMENT_NONE);
}

static void OnRelease(const EventHdr *, const void * data) {
    EventMouse event = ReadMouseEvent(data);
    const bool isCaptureLost = std::exchange(event.doubleClick, 0u) == EVENT_MOUSE_CAPTURE_LOST;
    if (event.button >= FIRST_EXTRA_BUTTON)
        return FrameReleaseKey({event.button + MOUSE_BUTTON_KEY, 0, event.modifiers});
    StoreMouseEvent(event);
    HandleDrop(event, isCaptureLost);
    const Hit hit = isCaptureLost ? Hit{} : FindHit(event, 1u << event.button);
    if (s_nonClientFocus)
        FrameNonClientRelease(event, s_nonClientFocus == hit.frame ? hit.element : FRAME_ELEMENT_NONE);
    for (;;) {
        const auto press =
            std::find_if(s_presses.begin(), s_presses.end(),
                         [&](const ButtonPress & candidate) { return candidate.button == event.button; });
        if (press == s_presses.end()) break;
        Frame * frame = press->frame;
        s_presses.erase(press);
        frame->mouse.buttons &= ~(1u << event.button);
        FrameSend<FrameMsgMouseUp>(
            frame, {MakeMouse(frame, event, frame == hit.frame ? POINTER_INSIDE : POINTER_OUTSIDE)});
    }
    s_isHoverDirty = true;
}

// --- menus

void FrameMouseOnClassStackBuilt(Frame * frame) {
    frame->mouse.pressCountAtCreation = s_pressCount;
    s_isHoverDirty = true;
    if (frame->Has(FRAME_STYLE_MODAL)) {  // releases what was under the pointer before
        SetMouseFocus(nullptr);
        SetNonClientFocus(nullptr);
    }
    if (!frame->Has(FRAME_STYLE_EPHEMERAL)) return;
    if (s_openMenu && !FrameIsDescendant(s_openMenu, frame)) FrameDestroy(s_openMenu);
    s_openMenu = frame;
}

bool FrameCancelDragOrMenu() {
    if (s_drag.source) {
        CancelDrag();
        return true;
    }
    if (!s_openMenu) return false;
    FrameDestroy(s_openMenu);
    return true;
}

// --- state changes and destruction

static void ReleaseMouseFromFrame(Frame * frame) {
    while (frame->mouse.buttons) {
        const u32 button = MathLowBitPos(frame->mouse.buttons);
        std::erase_if(s_presses, [&](const ButtonPress & press) {
            return press.frame == frame && press.button == button;
        });
        frame->mouse.buttons &= frame->mouse.buttons - 1;
        EventMouse event = s_lastMouse;
        event.button = button;
        FrameSend<FrameMsgMouseUp>(frame, {MakeMouse(frame, event, POINTER_OUTSIDE)});
    }
    if (s_drag.source == frame) CancelDrag();
    if (s_drag.target == frame)
        FrameTransferFocus<FrameMsgDragTarget>(&s_drag.target, nullptr, FRAME_STATE_DROP_TARGET);
    if (s_mouseFocus == frame) SetMouseFocus(nullptr);
    if (s_nonClientFocus == frame) SetNonClientFocus(nullptr);
}

void FrameMouseOnStateChange(Frame * frame, u32 changedStates) {
    if ((changedStates & FRAME_STATE_DISABLED) && frame->Is(FRAME_STATE_DISABLED))
        ReleaseMouseFromFrame(frame);
}

void FrameMouseOnDestroy(Frame * frame) {
    s_isHoverDirty = true;
    ReleaseMouseFromFrame(frame);
    if (s_lastPressedFrame == frame) s_lastPressedFrame = nullptr;
    if (s_openMenu != frame) return;
    s_openMenu = frame->parent;
    while (s_openMenu && !s_openMenu->Has(FRAME_STYLE_EPHEMERAL)) s_openMenu = s_openMenu->parent;
}

void FrameSetMouseFlags(FrameId id, FrameMouseBits set, FrameMouseBits clear) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    frame->mouse.flags = static_cast<FrameMouseBits>(set | (frame->mouse.flags & ~u32{clear}));
    s_isHoverDirty = true;
}

void FrameIgnoreMouse(FrameId id) { FrameSetMouseFlags(id, FRAME_MOUSE_NONE, FRAME_MOUSE_ALL); }

FrameId FrameGetMouseFocus() { return s_mouseFocus ? s_mouseFocus->id : FRAME_NONE; }

static constexpr struct {
    u32 id;
    EventHandlerProc handler;
} HANDLERS[] = {
    {EVENT_MOUSE_DRAG, OnRelativeMotion}, {EVENT_MOUSE_DOWN, OnPress}, {EVENT_MOUSE_LEAVE, OnLeave},
    {EVENT_MOUSE_MOVE, OnMove},           {EVENT_MOUSE_UP, OnRelease}, {EVENT_MOUSE_WHEEL, OnWheel},
};

void FrameMouseInit() {
    for (const auto & entry : HANDLERS) EventSetHandler(entry.id, entry.handler);
    s_lastMouse = {};
    s_lastMouse.x = s_lastMouse.y = OUTSIDE;
    s_lastPressedFrame = nullptr;
}

void FrameMouseShutdown() {
    for (const auto & entry : HANDLERS) EventRemoveHandler(entry.id, entry.handler);
}
