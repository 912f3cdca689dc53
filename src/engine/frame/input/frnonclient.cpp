// The non-client area of frames: title, close button, the caption that moves the frame, and the edges that resize it.
// Each frame defines the positions of these elements itself, with its answer to FrameMsgHitTest.
#include "engine/event/event.h"
#include "engine/frame/frameint.h"
#include "engine/text/text.h"
#include <algorithm>
#include <string>
#include <utility>

// --- titles and hotkey names

class FrameLabel {  // a coded text and its decoded form
public:
    // A pending decoding holds a raw pointer to this label, so it has to be cancelled before the
    // memory goes away.
    ~FrameLabel() { TextDecodeCancel(OnText, this); }

    void SetText(Frame * frame, const CodedChar * text);
    void DecodeText();
    const char16_t * Text() const { return m_text.c_str(); }

private:
    static void OnText(void * param, const char16_t * text);

    Frame * m_frame = nullptr;
    // Kept after decoding, so that DecodeText can run again from the same source when the language
    // changes.
    TextBuffer m_coded;
    std::u16string m_text;
};

struct FrameTitle {
    FrameLabel title;
    FrameLabel hotkey;
};

// Holds exactly the frames whose title is not null, each once. FrameTitlesOnLanguageChange relies
// on this, as it dereferences title without a check.
static std::vector<Frame *> s_framesWithTitle;

void FrameLabel::OnText(void * param, const char16_t * text) {
    auto * label = static_cast<FrameLabel *>(param);
    label->m_text = text;
    FrameContentInvalidate(label->m_frame, FrameLayerBit(FRAME_LAYER_TITLE));
}

void FrameLabel::DecodeText() {  // cancels the decoding of the previous text
    TextDecodeCancel(OnText, this);
    m_text.clear();
    if (!m_coded.IsEmpty()) TextDecode(m_coded.Data(), OnText, this);
}

void FrameLabel::SetText(Frame * frame, const CodedChar * text) {
    // Set before decoding starts, because OnText invalidates the title layer of this frame.
    m_frame = frame;
    TextBufferSet(&m_coded, text);
    DecodeText();
}

static FrameTitle * GetOrCreateTitle(FrameId id) {
    Frame * frame = FrameFromId(id);
    // A title created during teardown could miss FrameTitleOnDestroy and leave a dangling pointer
    // in s_framesWithTitle.
    if (!frame || frame->isTearingDown) return nullptr;
    if (!frame->title) {
        frame->title = new FrameTitle;
        s_framesWithTitle.push_back(frame);
    }
    return frame->title;
}

void FrameSetTitle(FrameId id, const CodedChar * codedText) {
    if (!VERIFY(codedText)) return;
    if (FrameTitle * title = GetOrCreateTitle(id)) title->title.SetText(FrameFind(id), codedText);
}

void FrameSetHotkey(FrameId id, const CodedChar * codedText) {
    if (!VERIFY(codedText)) return;
    if (FrameTitle * title = GetOrCreateTitle(id)) title->hotkey.SetText(FrameFind(id), codedText);
}

// Empty for an unknown frame, one without a title, or while the decoding is still pending. The
// pointer leads into the label's string, so don't keep it past the next text change or the frame's
// destruction.
const char16_t * FrameGetTitle(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame && frame->title ? frame->title->title.Text() : u"";
}

const char16_t * FrameGetHotkey(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame && frame->title ? frame->title->hotkey.Text() : u"";
}

void FrameTitlesOnLanguageChange() {  // the language does not affect hotkey names
    for (Frame * frame : s_framesWithTitle) frame->title->title.DecodeText();
}

void FrameTitleOnDestroy(Frame * frame) {
    if (!frame->title) return;
    std::erase(s_framesWithTitle, frame);
    // Deleting the title also cancels pending decodings of both labels, through their destructors.
    delete std::exchange(frame->title, nullptr);
}

// --- the frame under the pointer, and the drag of its caption or edges

static struct {
    // Null while no frame is tracked. The other fields describe this frame only.
    Frame * frame = nullptr;
    FrameElements elements = {};
    Coord2f pressPoint = {};  // in screen coordinates
    // Of the frame when the button was pressed, from its parent's top left corner.
    Coord2f startPosition = {};
    // 0 in a dimension that is automatic and that the pressed element does not move.
    Coord2f startSize = {};
    bool hasDragStarted = false;  // the pointer has moved far enough for a drag
    // The cursor last selected here, so that ShowElementCursor calls the system only on a change.
    FrameCursor cursor = FRAME_CURSOR_ARROW;
} s_tracking;

struct MovedEdges {  // the edges that an element moves
    i32 x;           // -1: left edge, 1: right edge
    i32 y;           // -1: lower edge, 1: upper edge
    FrameCursor cursor;
};

// The signs also serve as factors in ResizeFrame: at the top left corner, a motion of (-30, 20)
// makes the frame 30 wider and 20 higher.
static MovedEdges GetMovedEdges(FrameElement element) {
    // x and y: -1 for the left or lower edge, 1 for the right or upper one, 0 for none.
    switch (element) {
    case FRAME_ELEMENT_TOP_LEFT: return {-1, 1, FRAME_CURSOR_SIZE_NWSE};
    case FRAME_ELEMENT_TOP_RIGHT: return {1, 1, FRAME_CURSOR_SIZE_NESW};
    case FRAME_ELEMENT_BOTTOM_RIGHT: return {1, -1, FRAME_CURSOR_SIZE_NWSE};
    case FRAME_ELEMENT_BOTTOM_LEFT: return {-1, -1, FRAME_CURSOR_SIZE_NESW};
    case FRAME_ELEMENT_TOP: return {0, 1, FRAME_CURSOR_SIZE_HEIGHT};
    case FRAME_ELEMENT_RIGHT: return {1, 0, FRAME_CURSOR_SIZE_WIDTH};
    case FRAME_ELEMENT_BOTTOM: return {0, -1, FRAME_CURSOR_SIZE_HEIGHT};
    case FRAME_ELEMENT_LEFT: return {-1, 0, FRAME_CURSOR_SIZE_WIDTH};
    default: return {0, 0, FRAME_CURSOR_ARROW};
    }
}

static bool IsResizeElement(FrameElement element) {
    // Relies on the enum keeping all edges and corners together, with the top left corner first
    // and the left edge last.
    return element >= FRAME_ELEMENT_TOP_LEFT && element <= FRAME_ELEMENT_LEFT;
}

static void ShowElementCursor(FrameElement element) {
    const FrameCursor cursor = GetMovedEdges(element).cursor;
    if (std::exchange(s_tracking.cursor, cursor) != cursor) FrameSelectSystemCursor(cursor);
}

FrameElements FrameGetElements(const Frame * frame) {
    return frame && frame == s_tracking.frame ? s_tracking.elements : FrameElements{};
}

static void SetElementStates(FrameElement pressed, FrameElement hovered, bool isDoubleClick = false) {
    // Stored before the message is sent, so that a handler calling FrameGetElements already sees
    // the new state.
    const FrameElements old = std::exchange(s_tracking.elements, {pressed, hovered});
    if (!s_tracking.frame || (old.pressed == pressed && old.hovered == hovered)) return;
    // Marks both the element that lost the state and the one that gained it: a change from element
    // 2 to element 5 gives 1 << 2 | 1 << 5 = 36.
    const u32 changedPressed = old.pressed == pressed ? 0 : 1u << old.pressed | 1u << pressed;
    const u32 changedHovered = old.hovered == hovered ? 0 : 1u << old.hovered | 1u << hovered;
    FrameSend<FrameMsgElementState>(s_tracking.frame,
                                    {isDoubleClick, changedPressed | changedHovered, pressed, hovered});
}

template <class BeginMsg>
static void StartDrag(u32 state) {
    // ResizeFrame and MoveFrame call this on every motion, but only the first call of a drag sets
    // the state and sends the message.
    if (std::exchange(s_tracking.hasDragStarted, true)) return;
    FrameSetStates(s_tracking.frame, state);
    FrameSend<BeginMsg>(s_tracking.frame);
}

template <class EndMsg>
static void FinishDrag(u32 state) {
    // A press that never became a drag sends no end message, so begin and end messages stay
    // paired.
    if (!std::exchange(s_tracking.hasDragStarted, false)) return;
    FrameClearStates(s_tracking.frame, state);
    FrameSend<EndMsg>(s_tracking.frame);
}

static void FinishPress() {
    // Reads the pressed element, so callers must run this before SetElementStates clears it.
    if (IsResizeElement(s_tracking.elements.pressed))
        FinishDrag<FrameMsgResizeEnd>(FRAME_STATE_RESIZING);
    else if (s_tracking.elements.pressed == FRAME_ELEMENT_CAPTION)
        FinishDrag<FrameMsgMoveEnd>(FRAME_STATE_MOVING);
}

void FrameNonClientTrack(Frame * frame) {
    if (s_tracking.frame) {
        // The old frame gets its end and state messages while it is still the tracked one, since
        // both calls send to s_tracking.frame.
        FinishPress();
        SetElementStates(FRAME_ELEMENT_NONE, FRAME_ELEMENT_NONE);
    }
    s_tracking.frame = frame;
    s_tracking.elements = {};
    if (!frame) ShowElementCursor(FRAME_ELEMENT_NONE);
}

// Clamped, because frames must stay on the screen even if the pointer leaves the window.
static Coord2f ToScreenPoint(const EventMouse & mouse) {
    const Coord2f root = FrameGetRootSize();
    return {std::clamp(mouse.x, 0.0f, 1.0f) * root.x, std::clamp(mouse.y, 0.0f, 1.0f) * root.y};
}

void FrameNonClientPress(const EventMouse & mouse, FrameElement element) {
    // The left button must be the only one held; a press while another button is down is ignored.
    if (mouse.buttons != 1u << FRAME_BUTTON_LEFT) return;
    const Frame * frame = s_tracking.frame;
    s_tracking.pressPoint = ToScreenPoint(mouse);
    s_tracking.hasDragStarted = false;
    if (element != FRAME_ELEMENT_CLOSE && element != FRAME_ELEMENT_CAPTION && !IsResizeElement(element))
        return;
    // Position and size are taken once per press. Each later motion is measured from them, so
    // limits applied on the way do not add up.
    s_tracking.startPosition = FrameGetPositionFromTop(frame);
    s_tracking.startSize = {frame->outer.x1 - frame->outer.x0, frame->outer.y1 - frame->outer.y0};
    // If the frame's width or height is automatic (0), it stays so unless the player changes it.
    const MovedEdges edges = GetMovedEdges(element);
    // For example, dragging the upper edge of a frame with automatic width leaves edges.x at 0, so
    // FrameSetSize receives width 0 and not the current width.
    if (IsResizeElement(element) && !edges.x && frame->placement.x0 == frame->placement.x1)
        s_tracking.startSize.x = 0;
    if (IsResizeElement(element) && !edges.y && frame->placement.y0 == frame->placement.y1)
        s_tracking.startSize.y = 0;
    ShowElementCursor(element);
    SetElementStates(element, element, mouse.doubleClick != 0);
}

static f32 LimitSize(f32 size, f32 minSize, f32 maxSize) {
    constexpr f32 MIN_FRAME_SIZE = 10;
    size = std::max(size, MIN_FRAME_SIZE);
    if (maxSize) size = std::min(size, maxSize);
    // The minimum comes last and so wins over a smaller maximum: size 300 with maximum 200 and
    // minimum 250 gives 250. A maximum of 0 means no limit.
    return std::max(size, minSize);
}

static void ResizeFrame(const Coord2f & motion) {
    Frame * frame = s_tracking.frame;
    const MovedEdges edges = GetMovedEdges(s_tracking.elements.pressed);
    Coord2f size = s_tracking.startSize, position = s_tracking.startPosition;
    const Coord2f minSize = FrameGetEffectiveMinSize(frame), maxSize = frame->maxSize;
    // A dimension that is not dragged skips LimitSize, which would turn an automatic 0 into 10.
    if (edges.x) size.x = LimitSize(size.x + static_cast<f32>(edges.x) * motion.x, minSize.x, maxSize.x);
    if (edges.y) size.y = LimitSize(size.y + static_cast<f32>(edges.y) * motion.y, minSize.y, maxSize.y);
    // Shifts by the limited size change, so that the opposite edge stays in place. With x 50,
    // width 100, minimum 40 and motion 80, the width becomes 40 and x 110; the right edge remains
    // at 150.
    if (edges.x < 0) position.x -= size.x - s_tracking.startSize.x;
    if (edges.y > 0) position.y -= size.y - s_tracking.startSize.y;
    StartDrag<FrameMsgResizeBegin>(FRAME_STATE_RESIZING);
    // The handler of the begin message may have changed the tracked frame, and the old pointer may
    // then no longer be valid.
    if (s_tracking.frame != frame) return;
    FrameSetPositionFromTop(frame, position);
    FrameSetSize(frame->id, size);
}

static void MoveFrame(const Coord2f & motion) {
    Frame * frame = s_tracking.frame;
    StartDrag<FrameMsgMoveBegin>(FRAME_STATE_MOVING);
    if (s_tracking.frame != frame) return;
    // Pointer y grows upwards but the position counts down from the top, hence the minus: from y
    // 100, a motion of 30 up gives 70.
    FrameSetPositionFromTop(frame,
                            {s_tracking.startPosition.x + motion.x, s_tracking.startPosition.y - motion.y});
}

void FrameNonClientMove(const EventMouse & mouse, FrameElement element) {
    constexpr f32 MIN_DRAG_DISTANCE_SQUARED = 16;
    const FrameElement pressed = s_tracking.elements.pressed;
    const Coord2f point = ToScreenPoint(mouse);
    const Coord2f motion = {point.x - s_tracking.pressPoint.x, point.y - s_tracking.pressPoint.y};
    const bool isDragged = IsResizeElement(pressed) || pressed == FRAME_ELEMENT_CAPTION;
    if (isDragged) {
        // The distance matters only until the drag starts; afterwards the pointer may return to
        // the press point. A motion of (3, 2) gives 13 and is ignored, (4, 1) gives 17 and starts
        // the drag.
        if (!s_tracking.hasDragStarted &&
            motion.x * motion.x + motion.y * motion.y <= MIN_DRAG_DISTANCE_SQUARED)
            return;
        if (IsResizeElement(pressed))
            ResizeFrame(motion);
        else
            MoveFrame(motion);
        return;
    }
    // While an element is pressed, its cursor stays, even if the pointer moves over another one.
    if (!pressed) ShowElementCursor(element);
    SetElementStates(pressed, element);
}

void FrameNonClientRelease(const EventMouse & mouse, FrameElement element) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    Frame * frame = s_tracking.frame;
    // Closing needs both press and release on the close button. Evaluated before FinishPress,
    // whose handlers can change the tracking.
    const bool closes = s_tracking.elements.pressed == FRAME_ELEMENT_CLOSE && element == FRAME_ELEMENT_CLOSE;
    FinishPress();
    // The frame is compared again after FrameClose, because closing can change the tracked frame
    // even when the call returns false.
    if (s_tracking.frame != frame || (closes && FrameClose(frame->id)) || s_tracking.frame != frame) return;
    ShowElementCursor(element);
    SetElementStates(FRAME_ELEMENT_NONE, element);
}
