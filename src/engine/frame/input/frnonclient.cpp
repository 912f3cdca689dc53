// What lies around a frame's client area: its title, the button that closes it, the caption that moves it, and the
// edges that size it. Frames say themselves where these are, when they are asked what lies under the pointer.
#include "engine/event/event.h"
#include "engine/frame/frameint.h"
#include "engine/text/text.h"
#include <algorithm>
#include <string>
#include <utility>

// --- titles and the names of hot keys

class FrameLabel {  // a coded text and what it reads
public:
    ~FrameLabel() { TextDecodeCancel(OnText, this); }

    void Set(Frame * frame, const CodedChar * text);
    void Decode();
    const char16_t * Read() const { return m_text.c_str(); }

private:
    static void OnText(void * param, const char16_t * text);

    Frame * m_frame = nullptr;
    TextBuffer m_coded;
    std::u16string m_text;
};

struct FrameTitle {
    FrameLabel title;
    FrameLabel hotkey;
};

static std::vector<Frame *> s_titled;

void FrameLabel::OnText(void * param, const char16_t * text) {
    auto * label = static_cast<FrameLabel *>(param);
    label->m_text = text;
    FrameContentInvalidate(label->m_frame, FrameLayerBit(FRAME_LAYER_TITLE));
}

void FrameLabel::Decode() {  // a previous text that is still on its way does not come any more
    TextDecodeCancel(OnText, this);
    m_text.clear();
    if (!m_coded.IsEmpty()) TextDecode(m_coded.Data(), OnText, this);
}

void FrameLabel::Set(Frame * frame, const CodedChar * text) {
    m_frame = frame;
    TextBufferSet(&m_coded, text);
    Decode();
}

static FrameTitle * Titled(FrameId id) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isDying) return nullptr;
    if (!frame->title) {
        frame->title = new FrameTitle;
        s_titled.push_back(frame);
    }
    return frame->title;
}

void FrameSetTitle(FrameId id, const CodedChar * codedText) {
    if (!VERIFY(codedText)) return;
    if (FrameTitle * title = Titled(id)) title->title.Set(FrameFind(id), codedText);
}

void FrameSetHotkey(FrameId id, const CodedChar * codedText) {
    if (!VERIFY(codedText)) return;
    if (FrameTitle * title = Titled(id)) title->hotkey.Set(FrameFind(id), codedText);
}

const char16_t * FrameGetTitle(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame && frame->title ? frame->title->title.Read() : u"";
}

const char16_t * FrameGetHotkey(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame && frame->title ? frame->title->hotkey.Read() : u"";
}

void FrameTitlesOnLanguage() {  // keys keep the names that they were given
    for (Frame * frame : s_titled) frame->title->title.Decode();
}

void FrameTitleOnDestroy(Frame * frame) {
    if (!frame->title) return;
    std::erase(s_titled, frame);
    delete std::exchange(frame->title, nullptr);
}

// --- the frame under the pointer, and what of it is pressed

static struct {
    Frame * frame = nullptr;
    FrameElements elements = {};
    Coord2f press = {};     // on the screen
    Coord2f position = {};  // of the frame, from its parent's top
    Coord2f size = {};
    bool hasStarted = false;  // the pointer went far enough
    FrameCursor cursor = FRAME_CURSOR_ARROW;
} s_track;

struct Edges {  // what a resizing element moves
    i32 x;      // -1 the left edge, 1 the right one
    i32 y;      // -1 the lower edge, 1 the upper one
    FrameCursor cursor;
};

static Edges EdgesOf(FrameElement element) {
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

static bool Resizes(FrameElement element) {
    return element >= FRAME_ELEMENT_TOP_LEFT && element <= FRAME_ELEMENT_LEFT;
}

static void ShowCursorOf(FrameElement element) {
    const FrameCursor cursor = EdgesOf(element).cursor;
    if (std::exchange(s_track.cursor, cursor) != cursor) FrameSelectSystemCursor(cursor);
}

FrameElements FrameGetElements(const Frame * frame) {
    return frame && frame == s_track.frame ? s_track.elements : FrameElements{};
}

static void SetElements(FrameElement pressed, FrameElement hovered, bool isDouble = false) {
    const FrameElements old = std::exchange(s_track.elements, {pressed, hovered});
    if (!s_track.frame || (old.pressed == pressed && old.hovered == hovered)) return;
    const u32 changedPressed = old.pressed == pressed ? 0 : 1u << old.pressed | 1u << pressed;
    const u32 changedHovered = old.hovered == hovered ? 0 : 1u << old.hovered | 1u << hovered;
    FrameSend<FrameMsgElementState>(s_track.frame,
                                    {isDouble, changedPressed | changedHovered, pressed, hovered});
}

template <class Begin>
static void Start(u32 state) {
    if (std::exchange(s_track.hasStarted, true)) return;
    FrameChangeState(s_track.frame, state, 0);
    FrameSend<Begin>(s_track.frame);
}

template <class End>
static void Finish(u32 state) {
    if (!std::exchange(s_track.hasStarted, false)) return;
    FrameChangeState(s_track.frame, 0, state);
    FrameSend<End>(s_track.frame);
}

static void EndPress() {
    if (Resizes(s_track.elements.pressed))
        Finish<FrameMsgResizeEnd>(FRAME_STATE_RESIZING);
    else if (s_track.elements.pressed == FRAME_ELEMENT_CAPTION)
        Finish<FrameMsgMoveEnd>(FRAME_STATE_MOVING);
}

void FrameTrack(Frame * frame) {
    if (s_track.frame) {
        EndPress();
        SetElements(FRAME_ELEMENT_NONE, FRAME_ELEMENT_NONE);
    }
    s_track.frame = frame;
    s_track.elements = {};
    if (!frame) ShowCursorOf(FRAME_ELEMENT_NONE);
}

static Coord2f OnScreen(const EventMouse & mouse) {  // the pointer may leave the window, a frame may not
    const Coord2f root = FrameGetRootSize();
    return {std::clamp(mouse.x, 0.0f, 1.0f) * root.x, std::clamp(mouse.y, 0.0f, 1.0f) * root.y};
}

void FrameTrackPress(const EventMouse & mouse, FrameElement element) {
    if (mouse.buttons != 1u << FRAME_BUTTON_LEFT) return;
    const Frame * frame = s_track.frame;
    s_track.press = OnScreen(mouse);
    s_track.hasStarted = false;
    if (element != FRAME_ELEMENT_CLOSE && element != FRAME_ELEMENT_CAPTION && !Resizes(element)) return;
    s_track.position = FrameGetPositionFromTop(frame);
    s_track.size = {frame->outer.x1 - frame->outer.x0, frame->outer.y1 - frame->outer.y0};
    // A side that was never given a size keeps finding its own.
    const Edges edges = EdgesOf(element);
    if (Resizes(element) && !edges.x && frame->placement.x0 == frame->placement.x1) s_track.size.x = 0;
    if (Resizes(element) && !edges.y && frame->placement.y0 == frame->placement.y1) s_track.size.y = 0;
    ShowCursorOf(element);
    SetElements(element, element, mouse.doubleClick != 0);
}

static f32 Bound(f32 size, f32 least, f32 most) {
    constexpr f32 LEAST = 10;
    size = std::max(size, LEAST);
    if (most) size = std::min(size, most);
    return std::max(size, least);
}

static void Resize(const Coord2f & motion) {
    Frame * frame = s_track.frame;
    const Edges edges = EdgesOf(s_track.elements.pressed);
    Coord2f size = s_track.size, position = s_track.position;
    const Coord2f least = FrameGetEffectiveMinSize(frame), most = frame->maxSize;
    if (edges.x) size.x = Bound(size.x + static_cast<f32>(edges.x) * motion.x, least.x, most.x);
    if (edges.y) size.y = Bound(size.y + static_cast<f32>(edges.y) * motion.y, least.y, most.y);
    if (edges.x < 0) position.x -= size.x - s_track.size.x;
    if (edges.y > 0) position.y -= size.y - s_track.size.y;
    Start<FrameMsgResizeBegin>(FRAME_STATE_RESIZING);
    if (s_track.frame != frame) return;
    FrameSetPositionFromTop(frame, position);
    FrameSetSize(frame->id, size);
}

static void MoveFrame(const Coord2f & motion) {
    Frame * frame = s_track.frame;
    Start<FrameMsgMoveBegin>(FRAME_STATE_MOVING);
    if (s_track.frame != frame) return;
    FrameSetPositionFromTop(frame, {s_track.position.x + motion.x, s_track.position.y - motion.y});
}

void FrameTrackMove(const EventMouse & mouse, FrameElement element) {
    constexpr f32 FAR_ENOUGH_SQ = 16;
    const FrameElement pressed = s_track.elements.pressed;
    const Coord2f point = OnScreen(mouse);
    const Coord2f motion = {point.x - s_track.press.x, point.y - s_track.press.y};
    const bool isDragged = Resizes(pressed) || pressed == FRAME_ELEMENT_CAPTION;
    if (isDragged) {
        if (!s_track.hasStarted && motion.x * motion.x + motion.y * motion.y <= FAR_ENOUGH_SQ) return;
        if (Resizes(pressed))
            Resize(motion);
        else
            MoveFrame(motion);
        return;
    }
    if (!pressed) ShowCursorOf(element);
    SetElements(pressed, element);
}

void FrameTrackRelease(const EventMouse & mouse, FrameElement element) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    Frame * frame = s_track.frame;
    const bool closes = s_track.elements.pressed == FRAME_ELEMENT_CLOSE && element == FRAME_ELEMENT_CLOSE;
    EndPress();
    if (s_track.frame != frame || (closes && FrameClose(frame->id)) || s_track.frame != frame) return;
    ShowCursorOf(element);
    SetElements(FRAME_ELEMENT_NONE, element);
}
