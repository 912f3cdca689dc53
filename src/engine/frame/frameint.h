// frameint.h - the record of a frame, and the internal interfaces of the frame system.
//
// This folder has the frame tree, classes and messages, layout, forms, and the tick that drives everything. input/
// has keyboard, mouse, cursors, timers and tips, draw/ has content, text and rendering. Each part declares its
// members of the Frame record and its callbacks in its own header, frinput.h and frdraw.h.
//
// The memory of a destroyed frame stays valid until the next step of the event loop. So a Frame * can be kept while
// messages are sent, but check IsDestroyed afterwards: handlers may destroy any frame.
//
// Loops that send messages iterate over a copy of the frame list (FrameGetChildren), and skip destroyed frames.
#pragma once
#include "base/rtl/hash.h"
#include "engine/frame/draw/frdraw.h"
#include "engine/frame/frame.h"
#include "engine/frame/input/frinput.h"
#include <memory>
#include <vector>

enum FrameState : u32 {
    FRAME_STATE_SCROLLED = 0x1,       // has a scroll offset
    FRAME_STATE_OUTSIDE = 0x2,        // completely outside of its parent's visible area
    FRAME_STATE_CREATED = 0x4,        //
    FRAME_STATE_DESTROYING = 0x8,     //
    FRAME_STATE_DISABLED = 0x10,      //
    FRAME_STATE_FOCUS = 0x20,         // has the keyboard focus
    FRAME_STATE_MOUSE_FOCUS = 0x40,   // has the mouse focus
    FRAME_STATE_DROP_TARGET = 0x80,   // a drag is over it
    FRAME_STATE_HIDDEN = 0x200,       //
    FRAME_STATE_OWN_OPACITY = 0x400,  // receives FrameMsgOpacity
    FRAME_STATE_LAID_OUT = 0x800,     // has been laid out at least once
    FRAME_STATE_NO_RENDER = 0x1000,   // receives no FrameMsgRender
    FRAME_STATE_SEND_SIZE = 0x2000,   // the next layout sends FrameMsgSize even if the size is unchanged
    FRAME_STATE_HIDE_WITH_UI = 0x4000,
    FRAME_STATE_MOVING = 0x8000,
    FRAME_STATE_RESIZING = 0x10000,
    FRAME_STATE_TRANSPARENT = 0x20000,

    // Each of these hides a frame and its children.
    FRAME_STATES_INVISIBLE = FRAME_STATE_OUTSIDE | FRAME_STATE_HIDDEN | FRAME_STATE_TRANSPARENT,
};

struct FrameClass {
    FrameProc proc = nullptr;
    uptr param = 0;
    u32 flags = 0;
    bool isDestroying = false;  // FrameMsgDestroy has been sent
};

class FrameClasses {  // entries never move, because running procedures hold the address of `param`
public:
    u32 Count() const { return m_count; }
    FrameClass & operator[](u32 index) {
        Block * block = &m_first;
        for (; index >= CLASSES_PER_BLOCK; index -= CLASSES_PER_BLOCK) block = block->next.get();
        return block->classes[index];
    }
    FrameClass & Push();
    void Pop() { (*this)[--m_count] = {}; }

private:
    static constexpr u32 CLASSES_PER_BLOCK = 4;
    struct Block {
        FrameClass classes[CLASSES_PER_BLOCK];
        std::unique_ptr<Block> next;
    };
    Block m_first;
    u32 m_count = 0;
};

struct FrameForm;
struct FrameFormEntry;

struct FrameSubscription {
    Frame * frame = nullptr;      // null: position marker of a running broadcast
    const void * type = nullptr;  // FRAME_MSG_TYPE
    TLink typeLink;
    TLink frameLink;
};

struct FrameLayoutAnchor {  // a child that is laid out by its parent
    u32 childCode;
    FrameLayout flags;
    u32 siblingCode;
};

struct Frame {
    FrameId id = FRAME_NONE;
    u32 state = FRAME_STATE_HIDE_WITH_UI;
    u32 styles = 0;
    u32 childCode = 0;
    uptr userData = 0;
    FrameClasses classes;

    bool isDestroyed = false;
    bool isTearingDown = false;     // its classes are being destroyed; it accepts no new children
    bool isDestroyPending = false;  // will be destroyed when it and its children are completely created

    // The tree
    Frame * parent = nullptr;  // null: the root
    i32 depth = 0;
    u64 codeKey = 0;  // parent's id << 32 | child code
    u64 nameKey = 0;  // parent's id << 32 | hash of the name
    TLink childLink;
    TLink depthLink;
    TLink popupLink;  // in s_popups, if it is a popup
    TLink overlayLink;
    THashLink codeLink;
    THashLink nameLink;
    TList<Frame, &Frame::childLink> children;         // in sibling order
    TList<Frame, &Frame::depthLink> childrenByDepth;  // lowest depth first

    // Position and size, in screen coordinates
    FramePlacement placement;
    Rect2f outer = {};
    Rect2f client = {};
    Rect2f clip = {};         // visible part of the screen for the frame itself
    Rect2f visibleRect = {};  // visible part of the screen for its content and children
    Coord2f minSize = {};
    Coord2f maxSize = {};
    Coord2f scrollOffset = {};
    TLink layoutLink;  // link in the queue of frames that need a layout
    std::vector<FrameLayoutAnchor> anchors;

    // The form for its children, and its own entry in the parent's form
    const FrameForm * form = nullptr;
    const FrameFormEntry * formEntry = nullptr;

    TList<FrameSubscription, &FrameSubscription::frameLink> subscriptions;

    FrameMousePart mouse;
    FrameTitle * title = nullptr;       // null if the frame has no title
    FrameCursorArt * cursor = nullptr;  // null if the frame has no cursor of its own
    FrameTip * tip = nullptr;           // null if the frame has no tip
    FrameContentPart content;
    FrameCachePart cache;
    FrameTextPart text;

    bool IsDestroyed() const { return isDestroyed; }
    bool Has(u32 anyStyle) const { return (styles & anyStyle) != 0; }
    bool Is(u32 anyState) const { return (state & anyState) != 0; }
    // True for popups and overlays. They do not inherit opacity or the disabled state from their parents.
    bool IsPopupOrOverlay() const { return Has(FRAME_STYLE_POPUP | FRAME_STYLE_OVERLAY); }
};

// --- Frames and messages --------------------------------------------------------------------------

Frame * FrameFind(FrameId frame);    // null if the id has no frame
Frame * FrameFromId(FrameId frame);  // the same, and reports an error
Frame * FrameRoot();                 // null before FrameInit
Frame * FrameFromIdOrRoot(FrameId frame);

// Sends a message to the top class that accepts messages.
void FrameDispatch(Frame * frame, u32 id, void * data, const void * type);

// Sends one of the frame system's messages, and returns it with the answers.
template <class M>
M FrameSend(Frame * frame, M msg = {}) {
    FrameDispatch(frame, M::ID, &msg, &FRAME_MSG_TYPE<M>);
    return msg;
}
template <class M>
void FrameBroadcastSystem(M msg = {}) {
    FrameBroadcastRaw(M::ID, &msg, &FRAME_MSG_TYPE<M>);
}
void FrameNotifyParent(Frame * frame, FrameNotifyMsg notify);
template <class N>
N FrameNotify(Frame * frame, N notification = {}) {
    FrameNotifyParent(frame, {FRAME_NONE, 0, &FRAME_MSG_TYPE<N>, &notification, true});
    return notification;
}

// state = (set | (state & ~clear)) ^ toggle. Notifies the parts of the frame system, which may send messages.
void FrameChangeState(Frame * frame, u32 set, u32 clear, u32 toggle = 0);
inline void FrameSetStates(Frame * frame, u32 states) { FrameChangeState(frame, states, 0); }
inline void FrameClearStates(Frame * frame, u32 states) { FrameChangeState(frame, 0, states); }
inline void FrameToggleStates(Frame * frame, u32 states) { FrameChangeState(frame, 0, 0, states); }

// Moves a focus (keyboard, mouse or drop target) from its holder to another frame, and notifies both. Returns false
// if the frame already has it, is being destroyed, or if a handler gave the focus to another frame.
template <class M>
bool FrameTransferFocus(Frame ** holder, Frame * frame, u32 state) {
    if (*holder == frame || (frame && frame->isTearingDown)) return false;
    if (Frame * oldHolder = std::exchange(*holder, nullptr)) {
        FrameClearStates(oldHolder, state);
        FrameSend<M>(oldHolder, {false});
        if (*holder || (frame && frame->isTearingDown)) return false;
    }
    *holder = frame;
    if (!frame) return true;
    FrameSetStates(frame, state);
    FrameSend<M>(frame, {true});
    return true;
}
void FrameMakeRoot();
void FrameDestroy(Frame * frame);
void FrameRecycleIds();  // frees destroyed frames; invalidates their Frame pointers

// --- The tree -------------------------------------------------------------------------------------

using FrameList = std::vector<Frame *>;
FrameList FrameGetChildren(const Frame * frame);
void FrameGetPopups(FrameList * list);  // returns popup frames, the bottom one first
void FrameGetOverlays(FrameList * list);
Frame * FrameFindChild(const Frame * parent, u32 childCode);
Frame * FrameFindNamedChild(const Frame * parent, u32 nameHash);
bool FrameIsDescendant(const Frame * ancestor, const Frame * frame);
bool FrameIsVisible(const Frame * frame);
bool FrameIsEnabledInTree(const Frame * frame);
void FrameActivate(Frame * frame);

void FrameLinkIntoTree(Frame * frame, Frame * parent, u32 childCode, const char16_t * name);
// Called when the classes exist. Adds popups and overlays to their lists, and activates popups.
void FrameAddPopup(Frame * frame);
void FrameRemovePopup(Frame * frame);  // before its destruction; activates the popup below
void FrameUnlinkFromTree(Frame * frame);

// --- Layout ---------------------------------------------------------------------------------------

void FrameSetScreenSize(Coord2u pixels);  // resizes the root, and broadcasts FrameMsgScreenSize
Coord2f FrameGetRootSize();
void FrameRelayoutAll();
void FrameLayoutPass();
void FrameQueueLayout(Frame * frame);
// After a frame was created, destroyed or resized: updates its parent as requested by FRAME_STYLE_..._PARENT.
void FrameInvalidateParentLayout(Frame * frame);
Coord2f FrameCalcSize(Frame * frame, const Coord2f & limit);
Rect2f FrameRequestedRect(const Frame * frame);  // in the parent's client area

// Offset from the parent's top left corner, y points down. Used when the player moves or resizes a frame.
Coord2f FrameGetPositionFromTop(const Frame * frame);
void FrameSetPositionFromTop(Frame * frame, const Coord2f & position);
Coord2f FrameGetEffectiveMinSize(const Frame * frame);  // its own minimum, else the form's

// A frame's layers are clipped to one of two rectangles. Both are in screen coordinates, aligned to pixels.
enum FrameClip : u32 {
    FRAME_CLIP_OUTER,  // the visible area of the parent
    FRAME_CLIP_CLIENT,
};
Rect2f FrameGetClip(const Frame * frame, FrameClip clip);
// Pushes a camera transform that maps the clip rectangle to the viewport, and a view transform with the origin at the
// corner of the client area.
void FramePushTransforms(const Frame * frame, FrameClip clip);
void FramePopTransforms();

// Lays out the anchored children. FRAME_MEASURE: only returns the size that they need.
Coord2f FrameApplyAnchors(Frame * frame, const Coord2f & size, FrameLayoutMode mode);

// --- Forms ----------------------------------------------------------------------------------------

Coord2f FrameFormGetDesignSize(const Frame * frame);  // 0 if it has no form
Coord2f FrameFormGetMinSize(const Frame * frame);
Coord2f FrameFormGetControlSize(const Frame * frame, const Coord2f & parentSize);
// Offset from the parent's top left corner, y points down.
Coord2f FrameFormGetControlPosition(const Frame * frame, const Coord2f & parentSize, const Coord2f & size);

// --- Screenshots of a playback ----------------------------------------------------------------------

void FrameCaptureBegin(HGrDevice device);
void FrameCaptureSaveImage();
void FrameCaptureEnd();
