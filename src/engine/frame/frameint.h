// frameint.h - the record of a frame, and what the parts of the frame system ask of each other.
//
// Each part cares for a piece of every frame. This folder has the tree, the classes and messages, places, forms, and
// the tick that drives all; input/ has keys, mouse and what goes with them, draw/ has content, text and the drawing.
// Each declares its piece of the record and its hooks in a header of its own: frinput.h and frdraw.h.
//
// A frame whose number is free again is dead. Its memory stays until the next step of the event loop, so a Frame * is
// safe across any message: who goes on after one asks IsDead first. Handlers may destroy every frame but the one
// that the system itself is about to free.
//
// A walk over frames that sends messages copies what it walks (FrameChildren), and skips who died meanwhile.
#pragma once
#include "base/rtl/hash.h"
#include "engine/frame/draw/frdraw.h"
#include "engine/frame/frame.h"
#include "engine/frame/input/frinput.h"
#include <memory>
#include <vector>

enum FrameState : u32 {
    FRAME_STATE_SCROLLED = 0x1,       // has a scroll offset
    FRAME_STATE_OUTSIDE = 0x2,        // nothing of it lies within its parent
    FRAME_STATE_CREATED = 0x4,        //
    FRAME_STATE_DESTROYING = 0x8,     //
    FRAME_STATE_DISABLED = 0x10,      //
    FRAME_STATE_FOCUS = 0x20,         // of the keyboard
    FRAME_STATE_MOUSE_FOCUS = 0x40,   //
    FRAME_STATE_DROP_TARGET = 0x80,   //
    FRAME_STATE_HIDDEN = 0x200,       //
    FRAME_STATE_OWN_OPACITY = 0x400,  //
    FRAME_STATE_LAID_OUT = 0x800,     // at least once
    FRAME_STATE_NO_RENDER = 0x1000,   // custom drawing is off
    FRAME_STATE_SIZE_OWED = 0x2000,   // FrameMsgSize comes even without a change
    FRAME_STATE_HIDE_WITH_UI = 0x4000,
    FRAME_STATE_MOVING = 0x8000,
    FRAME_STATE_RESIZING = 0x10000,
    FRAME_STATE_TRANSPARENT = 0x20000,

    // Any of these hides a frame and all that lies in it.
    FRAME_STATES_INVISIBLE = FRAME_STATE_OUTSIDE | FRAME_STATE_HIDDEN | FRAME_STATE_TRANSPARENT,
};

struct FrameClass {
    FrameProc proc = nullptr;
    uptr param = 0;
    u32 flags = 0;
    bool isEnding = false;  // it was told to end
};

class FrameClasses {  // entries stay where they are: a running procedure holds the address of its word
public:
    u32 Count() const { return m_count; }
    FrameClass & operator[](u32 index) {
        Block * block = &m_first;
        for (; index >= BLOCK; index -= BLOCK) block = block->next.get();
        return block->classes[index];
    }
    FrameClass & Push();
    void Pop() { (*this)[--m_count] = {}; }

private:
    static constexpr u32 BLOCK = 4;
    struct Block {
        FrameClass classes[BLOCK];
        std::unique_ptr<Block> next;
    };
    Block m_first;
    u32 m_count = 0;
};

struct FrameForm;
struct FrameFormEntry;

struct FrameSubscription {
    Frame * frame = nullptr;      // null: a mark in a broadcast's walk
    const void * type = nullptr;  // FRAME_MSG_TYPE
    TLink typeLink;
    TLink frameLink;
};

struct FrameLayoutAnchor {  // a child that the frame places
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

    // What a destroy waits for: the frame's own creation, or that of one in it.
    bool isDead = false;
    bool isDying = false;  // its classes are going; nothing can be created in it any more
    bool isDoomed = false;

    // The tree
    Frame * parent = nullptr;  // of the root: none
    i32 depth = 0;
    u64 codeKey = 0;  // the parent's id, then the child code
    u64 nameKey = 0;  // ... the hash of the name
    TLink childLink;
    TLink depthLink;
    TLink popupLink;  // the last popup is the top one
    TLink overlayLink;
    THashLink codeLink;
    THashLink nameLink;
    TList<Frame, &Frame::childLink> children;  // in their own order
    TList<Frame, &Frame::depthLink> byDepth;   // the lowest first

    // Place and size, in screen coordinates
    FramePlacement placement;
    Rect2f outer = {};
    Rect2f client = {};
    Rect2f clip = {};     // what of the screen the frame can reach
    Rect2f visible = {};  // ... its content and children can
    Coord2f minSize = {};
    Coord2f maxSize = {};
    Coord2f scroll = {};
    TLink layoutLink;  // in the queue of those to lay out
    std::vector<FrameLayoutAnchor> anchors;

    // Forms
    const FrameForm * form = nullptr;            // applied to the frame
    const FrameFormEntry * formEntry = nullptr;  // its place in the parent's

    TList<FrameSubscription, &FrameSubscription::frameLink> subscriptions;

    FrameMousePart mouse;
    FrameTitle * title = nullptr;       // these three: when it has one
    FrameCursorArt * cursor = nullptr;  //
    FrameTip * tip = nullptr;           //
    FrameContentPart content;
    FrameCachePart cache;
    FrameTextPart text;

    bool IsDead() const { return isDead; }
    bool Has(u32 anyStyle) const { return (styles & anyStyle) != 0; }
    bool Is(u32 anyState) const { return (state & anyState) != 0; }
    // Where the ways up the tree end that ask whether a frame is enabled, and how opaque it is.
    bool IsOnTop() const { return Has(FRAME_STYLE_POPUP | FRAME_STYLE_OVERLAY); }
};

// --- Frames and messages --------------------------------------------------------------------------

Frame * FrameFind(FrameId frame);    // null when it names none
Frame * FrameFromId(FrameId frame);  // ... which is then reported
Frame * FrameRoot();                 // null before FrameInit
Frame * FrameFromIdOrRoot(FrameId frame);

// To the top class that takes messages.
void FrameDispatch(Frame * frame, u32 id, void * data, const void * type);

// The system's own messages. Gives the struct, with the answers.
template <class M>
M FrameSend(Frame * frame, M msg = {}) {
    FrameDispatch(frame, M::ID, &msg, &FRAME_MSG_TYPE<M>);
    return msg;
}
template <class M>
void FrameBroadcastSystem(M msg = {}) {
    FrameBroadcastRaw(M::ID, &msg, &FRAME_MSG_TYPE<M>);
}
void FrameNotifyFrom(Frame * frame, FrameNotifyMsg notify);
template <class N>
N FrameNotify(Frame * frame, N notification = {}) {
    FrameNotifyFrom(frame, {FRAME_NONE, 0, &FRAME_MSG_TYPE<N>, &notification, true});
    return notification;
}

// state = (set | (state & ~clear)) ^ toggle; the parts hear what changed, and may send messages.
void FrameChangeState(Frame * frame, u32 set, u32 clear, u32 toggle = 0);

// One frame at a time has the keys, and each place under the pointer. It hears when it gets it and when it loses it.
// False: the frame has it already, or dies, or a handler gave it to another one.
template <class M>
bool FrameTransferFocus(Frame ** place, Frame * frame, u32 state) {
    if (*place == frame || (frame && frame->isDying)) return false;
    if (Frame * before = std::exchange(*place, nullptr)) {
        FrameChangeState(before, 0, state);
        FrameSend<M>(before, {false});
        if (*place || (frame && frame->isDying)) return false;
    }
    *place = frame;
    if (!frame) return true;
    FrameChangeState(frame, state, 0);
    FrameSend<M>(frame, {true});
    return true;
}
void FrameMakeRoot();
void FrameDestroyRecord(Frame * frame);  // FrameDestroy
void FrameRecycleIds();                  // the dead are freed; nobody holds a Frame * any more

// --- The tree -------------------------------------------------------------------------------------

using FrameList = std::vector<Frame *>;
FrameList FrameGetChildren(const Frame * frame);
void FrameGetPopups(FrameList * list);  // from the bottom up
void FrameGetOverlays(FrameList * list);
Frame * FrameFindChild(const Frame * parent, u32 childCode);
Frame * FrameFindNamedChild(const Frame * parent, u32 nameHash);
bool FrameIsDescendant(const Frame * ancestor, const Frame * frame);
bool FrameIsVisible(const Frame * frame);        // FrameIsVisible
bool FrameIsEnabledInTree(const Frame * frame);  // FrameIsEnabledInTree
void FrameActivateRecord(Frame * frame);

void FrameLinkIntoTree(Frame * frame, Frame * parent, u32 childCode, const char16_t * name);
void FrameRaiseNew(Frame * frame);  // its classes are there: a popup comes up
void FrameLower(Frame * frame);     // it goes: the popup below comes up
void FrameUnlinkFromTree(Frame * frame);

// --- Places ---------------------------------------------------------------------------------------

void FrameSetScreenSize(Coord2u pixels);  // sizes the root, and says so
Coord2f FrameGetRootSize();
void FrameRelayoutAll();
void FrameLayoutPass();
void FrameQueueLayout(Frame * frame);
void FrameQueueParent(Frame * frame);  // what FRAME_STYLE_..._PARENT ask for when it comes and goes
Coord2f FrameMeasure(Frame * frame, const Coord2f & limit);  // FrameCalcSize
Rect2f FrameRequestedRect(const Frame * frame);              // in the parent's client area

// From the parent's top left corner, downwards: how windows are dragged.
Coord2f FrameGetPositionFromTop(const Frame * frame);
void FrameSetPositionFromTop(Frame * frame, const Coord2f & position);
Coord2f FrameGetEffectiveMinSize(const Frame * frame);  // its own, else the form's

// Layers are drawn from the client area's corner, cut at one of two rectangles, in screen coordinates and whole
// pixels.
enum FrameClip : u32 {
    FRAME_CLIP_OUTER,  // what the parent leaves of the frame
    FRAME_CLIP_CLIENT,
};
Rect2f FrameGetClip(const Frame * frame, FrameClip clip);
// The clip rectangle fills the viewport, and the view stands at the client area's corner. Pushes both transforms.
void FramePushTransforms(const Frame * frame, FrameClip clip);
void FramePopTransforms();

// Gives the size that they need.
Coord2f FrameApplyAnchors(Frame * frame, const Coord2f & size, bool measure);

// --- Forms ----------------------------------------------------------------------------------------

Coord2f FrameFormGetSize(const Frame * frame);  // that its own form was designed for; 0 without one
Coord2f FrameFormGetMinSize(const Frame * frame);
Coord2f FrameFormGetControlSize(const Frame * frame, const Coord2f & parentSize);
// From the parent's top left corner, downwards.
Coord2f FrameFormGetControlPosition(const Frame * frame, const Coord2f & parentSize, const Coord2f & size);

// --- Pictures of a playback -------------------------------------------------------------------------

void FrameCaptureBegin(HGrDevice device);
void FrameCaptureTake();
void FrameCaptureEnd();
