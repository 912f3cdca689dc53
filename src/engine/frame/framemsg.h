// framemsg.h - the messages that frames receive and send.
//
// A message is a struct with a number, ID. Handlers write their answers into the same struct, so its initial values
// are the defaults. A class procedure selects messages by their number, and then reads the struct:
//
//     void BtnProc(const FrameMsg & msg) {
//         switch (msg.id) {
//         case FrameMsgMouseDown::ID: Press(msg.frame, msg.Data<FrameMsgMouseDown>().point); break;
//         case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = {80, 20}; return;
//         }
//         FrameCallBaseProc(msg);
//     }
//
// Numbers below FRAME_MSG_EX are the frame system's, and are declared here. Each control numbers its own messages
// from there on, so different controls use the same numbers. If a message reaches the wrong kind of frame, the type
// check of FrameMsg::Data reports it and returns an empty struct.
//
// An event is a struct without a number. FrameBroadcast sends it to all frames that called FrameSubscribe for its
// type. A procedure tests for an event with msg.Is<GoldChanged>().
//
// Points and sizes are in interface units, y points up. Unless stated otherwise, points are relative to the lower
// left corner of the receiver's client area.
#pragma once
#include "base/os/input/osinput.h"
#include "base/rtl/rtlmath.h"
#include "engine/event/event.h"
#include "engine/gr/grhandle.h"

enum FrameId : u32 {
    FRAME_NONE = 0,
    FRAME_ROOT = 0,  // as a parent or a coordinate system: the whole screen
};

constexpr u32 FRAME_MSG_EX = 70;             // first number for controls and windows
constexpr u32 FRAME_MSG_EVENT = 0x10000000;  // FrameMsg::id of all events

struct FrameMsg;
using FrameProc = void (*)(const FrameMsg & msg);

// The address of this variable identifies the struct M, also across shared libraries.
template <class M>
inline constexpr char FRAME_MSG_TYPE = 0;

template <class M>
concept FrameHasId = requires { M::ID; };
template <class M>
constexpr u32 FrameMsgId() {
    if constexpr (FrameHasId<M>)
        return M::ID;
    else
        return FRAME_MSG_EVENT;
}

// The parameter of FrameCreate: a pointer whose type the new frame's procedure can check.
//
//     const auto * salvage = param.As<GmSalvage>();  // null if there is no parameter
//     if (!VERIFY(param.Is<GmSalvage>())) return;    // the parameter is required
//
// The pointer is only valid during the creation. Copy what is needed later.
struct FrameParam {
    const void * data = nullptr;
    const void * type = nullptr;  // FRAME_MSG_TYPE

    constexpr FrameParam(std::nullptr_t = nullptr) {}
    template <class T>
        requires std::is_object_v<T>
    constexpr FrameParam(const T * object) : data(object), type(&FRAME_MSG_TYPE<T>) {}

    explicit operator bool() const { return data; }
    template <class T>
    bool Is() const {
        return data && type == &FRAME_MSG_TYPE<T>;
    }
    template <class T>
    const T * As() const {
        return data && VERIFY(type == &FRAME_MSG_TYPE<T>) ? static_cast<const T *>(data) : nullptr;
    }
    template <class T>
    T ValueOr(const T & otherwise) const {  // the value, or `otherwise` if there is none
        const T * object = As<T>();
        return object ? *object : otherwise;
    }
};

struct FrameMsg {
    FrameId frame;
    u32 id;
    u32 styles;      // styles of the frame
    u32 classFlags;  // flags of the called class
    u32 classIndex;  // position in the frame's class stack; 0: the most basic class
    uptr * param;    // storage for the class's own state; null in FrameMsgClass... messages
    void * data;
    const void * type;

    template <class M>
    bool Is() const {
        return type == &FRAME_MSG_TYPE<M>;
    }
    template <class M>
    M * As() const {  // null if it is another message
        return Is<M>() ? static_cast<M *>(data) : nullptr;
    }
    template <class M>
    M & Data() const {
        if (VERIFY(Is<M>())) return *static_cast<M *>(data);
        static M none;
        return none = {};
    }
};

// --- Types used by several messages ---------------------------------------------------------------

struct FrameInsets {
    f32 left;
    f32 bottom;
    f32 right;
    f32 top;
    bool operator==(const FrameInsets &) const = default;
};

enum FrameLayer : u32 {      // in drawing order
    FRAME_LAYER_BACKGROUND,  // layers 0 to 3 and 9 cover the whole frame, also outside of the client area
    FRAME_LAYER_BACKGROUND_2,
    FRAME_LAYER_BACKGROUND_3,
    FRAME_LAYER_TITLE,
    FRAME_LAYER_FACE,  // layers 4 to 8 are clipped to the client area
    FRAME_LAYER_IMAGE,
    FRAME_LAYER_TEXT,
    FRAME_LAYER_CARET,  // blinks; only visible in the frame with the keyboard focus
    FRAME_LAYER_OVERLAY,
    FRAME_LAYER_TOP,
    FRAME_CONTENT_LAYERS,
};
constexpr u32 FRAME_LAYERS_ALL = (1u << FRAME_CONTENT_LAYERS) - 1;
constexpr u32 FrameLayerBit(FrameLayer layer) { return 1u << layer; }

enum FrameElement : u32 {  // part of a frame under the pointer
    FRAME_ELEMENT_NONE,    // lets the pointer through to the frames below
    FRAME_ELEMENT_CLIENT,
    FRAME_ELEMENT_CLOSE,
    FRAME_ELEMENT_TOP_LEFT = 4,  // up to FRAME_ELEMENT_LEFT: resize the frame
    FRAME_ELEMENT_TOP_RIGHT,
    FRAME_ELEMENT_BOTTOM_RIGHT,
    FRAME_ELEMENT_BOTTOM_LEFT,
    FRAME_ELEMENT_TOP,
    FRAME_ELEMENT_RIGHT,
    FRAME_ELEMENT_BOTTOM,
    FRAME_ELEMENT_LEFT,
    FRAME_ELEMENT_CAPTION,  // moves the frame
};

enum FrameButton : u32 {
    FRAME_BUTTON_LEFT,
    FRAME_BUTTON_MIDDLE,
    FRAME_BUTTON_RIGHT,
    FRAME_BUTTONS,  // further buttons are sent as keys
};

constexpr u32 FRAME_MODIFIER_ALT = 0x1;  // bit n: OsKey n is down
constexpr u32 FRAME_MODIFIER_CTRL = 0x2;
constexpr u32 FRAME_MODIFIER_SHIFT = 0x4;

struct FrameKey {
    u32 key;  // an OsKey, or the action that the player has bound to it
    bool isRepeat;
    u32 modifiers;
};

struct FrameMouse {
    u32 button;          // FrameButton
    bool isDoubleClick;  // second press of a double click
    Coord2f point;       // -1 to 1 on each axis in frames with FRAME_STYLE_VIEWPORT
    bool isInside;       // the pointer is over this frame
    u32 buttons;         // buttons that were pressed on this frame; bit n: button n
    u32 modifiers;
    i32 wheel;  // 120 per step; positive: away from the player
};

struct FrameDrag {
    Coord2f point;
    u32 type;    // agreed between source and targets; defines the type of `data`
    uptr data;   // pointer to a copy, or any value
    u32 result;  // from the target; 0: refused
    u32 modifiers;
    bool isDoubleClick;
};

struct FrameNotifyMsg {  // a notification to the parent; any struct can be one
    FrameId frame;       // the sender
    u32 childCode;       // child code of the sender
    const void * type;
    void * data;
    bool isFromSystem = false;  // sent by the frame system (see below); cannot be forwarded

    template <class N>
    bool Is() const {
        return type == &FRAME_MSG_TYPE<N>;
    }
    template <class N>
    N * As() const {  // null if it is another notification; the parent writes its answers into it
        return Is<N>() ? static_cast<N *>(data) : nullptr;
    }
};

// --- Creation and destruction ---------------------------------------------------------------------

struct FrameMsgClassQuery {  // asks a procedure for its base class; sent before the frame exists
    static constexpr u32 ID = 4;
    FrameId parent;
    u32 * styles;            // can be changed
    FrameParam createParam;  // from FrameCreate
    // Answers
    FrameProc baseProc;  // null: no base class
    u32 baseFlags;
    FrameParam baseParam;  // default: createParam
};
struct FrameMsgClassInit {  // before the first frame with this procedure: initialise shared resources
    static constexpr u32 ID = 5;
};
struct FrameMsgClassShutdown {  // after the last frame of the program was destroyed
    static constexpr u32 ID = 6;
};
struct FrameMsgCreate {  // sent to each class, starting with the most basic; not passed to base classes
    static constexpr u32 ID = 9;
    FrameParam param;
};
struct FrameMsgCreated {  // all classes are complete, and the parent was notified
    static constexpr u32 ID = 10;
};
struct FrameMsgDestroy {  // sent to each class, starting with the top class; not passed to base classes
    static constexpr u32 ID = 11;
};
struct FrameMsgClose {  // sent by FrameClose
    static constexpr u32 ID = 7;
    bool isRefused;
};
struct FrameMsgEnable {
    static constexpr u32 ID = 12;
    bool isEnabled;
};
struct FrameMsgShow {
    static constexpr u32 ID = 50;
    bool isShown;
};
struct FrameMsgActivate {  // this popup came to the front, or another one replaced it there
    static constexpr u32 ID = 2;
    bool isActive;
};
struct FrameMsgTimer {
    static constexpr u32 ID = 55;
    u32 code;
    f32 seconds;  // elapsed since the timer was set
};

// --- Notifications --------------------------------------------------------------------------------

struct FrameMsgNotify {  // sent to the notifying frame, before its parent receives the notification
    static constexpr u32 ID = 47;
    FrameNotifyMsg notify;
    bool isHandled;  // true: not sent to the parent
};
struct FrameMsgChildNotify {  // sent to the parent of the sender
    static constexpr u32 ID = 46;
    FrameNotifyMsg notify;
};

// Notifications from the frame system, for each child.
struct ChildClosing {  // sent by FrameClose
    bool isRefused = false;
};
struct ChildCreated {};
struct ChildDestroying {};
struct ChildResized {};  // the size of its content changed
struct ChildPressed {    // a mouse button was pressed on it
    const FrameMouse & mouse;
};

// --- Position and size ----------------------------------------------------------------------------

struct FrameMsgInsets {  // asks for the distance between the frame's edges and its client area
    static constexpr u32 ID = 19;
    FrameInsets insets;
};
// Asks for the size of the content. A side that stays 0 is taken from the form, else from the anchored children.
struct FrameMsgMeasure {
    static constexpr u32 ID = 52;
    Coord2f limit;
    Coord2f size;
};
struct FrameMsgSize {  // the size of the client area changed: lay out the children
    static constexpr u32 ID = 51;
    Coord2f size;
    Rect2f outerRect;
};
struct FrameMsgMoved {
    static constexpr u32 ID = 48;
    Coord2f position;  // in the parent's client area
    Coord2f size;
    Coord2f parentSize;
};
struct FrameMsgMoveBegin {  // the player begins to drag the frame by its caption
    static constexpr u32 ID = 56;
};
struct FrameMsgMoveEnd {
    static constexpr u32 ID = 57;
};
struct FrameMsgResizeBegin {  // the player begins to drag an edge or a corner
    static constexpr u32 ID = 58;
};
struct FrameMsgResizeEnd {
    static constexpr u32 ID = 59;
};

// --- Drawing --------------------------------------------------------------------------------------

struct FrameMsgDraw {  // asks for the content of invalid layers: add it with FrameContentAdd...
    static constexpr u32 ID = 8;
    u32 layers;         // bit n: FrameLayer n
    Coord2f size;       // size of the client area
    Rect2f clientRect;  // {0, 0, size}
    Rect2f outerRect;   // the whole frame
    FrameElement pressedElement;
    FrameElement hoveredElement;

    bool Has(FrameLayer layer) const { return (layers & FrameLayerBit(layer)) != 0; }
};
struct FrameMsgContentRequest {  // asks for one part of a control; skins answer it instead of the control
    static constexpr u32 ID = 1;
    u32 part;  // defined by the control; 0: the background
    uptr value;
    Rect2f rect;
    FrameLayer layer;
    HGrModel * model;  // null, or receives a handle that the sender closes
};
struct FrameMsgRender {  // sent to frames with FRAME_STYLE_VIEWPORT: draw the scene now, the viewport is set
    static constexpr u32 ID = 49;
    f32 seconds;
    Rect2f viewport;  // 0 to 1 on the screen
};
struct FrameMsgOpacity {  // sent to frames that handle their opacity themselves (FrameSetHandlesOpacity)
    static constexpr u32 ID = 33;
    f32 opacity;
};
struct FrameMsgTextStyle {
    static constexpr u32 ID = 53;
};
struct FrameMsgDecodedText {  // result of FrameDecodeText
    static constexpr u32 ID = 54;
    uptr param;
    const char16_t * text;  // only valid in the handler
};

// --- Keys and text --------------------------------------------------------------------------------

struct FrameMsgFocus {  // gained or lost the keyboard focus
    static constexpr u32 ID = 31;
    bool hasFocus;
};
struct FrameMsgKeyDown {
    static constexpr u32 ID = 30;
    FrameKey key;
};
struct FrameMsgKeyUp {  // sent to the frame that received the press
    static constexpr u32 ID = 32;
    FrameKey key;
};
struct FrameMsgChar {
    static constexpr u32 ID = 3;
    char16_t character;
    bool isRepeat;
    u32 modifiers;
};
struct FrameMsgInputLanguage {
    static constexpr u32 ID = 25;
    EventInputLanguage input;
};
struct FrameMsgCandidates {  // the input method's candidates; osinput.h describes the format
    static constexpr u32 ID = 22;
    const ImeCandidateList * list;
};
struct FrameMsgCandidatesClose {
    static constexpr u32 ID = 23;
};
struct FrameMsgCandidatesOpen {
    static constexpr u32 ID = 24;
    const ImeCandidateList * list;
};
struct FrameMsgReadingClose {
    static constexpr u32 ID = 26;
};
struct FrameMsgReading {
    static constexpr u32 ID = 27;
    const ImeReadingString * reading;
};
struct FrameMsgImeReserved {
    static constexpr u32 ID = 28;
    EventWords words;
};
struct FrameMsgComposition {
    static constexpr u32 ID = 29;
    ImeComposition composition;
    const char16_t * text;
    u32 chars;
    const u8 * runs;  // can be null
    u32 runBytes;
};

// --- The mouse ------------------------------------------------------------------------------------

struct FrameMsgHitTest {  // asks for the element at a point
    static constexpr u32 ID = 21;
    Coord2f point;         // from the frame's lower left corner
    Coord2f size;          // size of the whole frame
    FrameElement element;  // default: CLIENT inside of the frame, else NONE
};
struct FrameMsgHitTestClient {  // sent after FrameMsgHitTest returned CLIENT; NONE lets the pointer through
    static constexpr u32 ID = 20;
    Coord2f point;
    Coord2f size;
    FrameElement element;
};
struct FrameMsgMouseFocus {  // the pointer entered or left the client area
    static constexpr u32 ID = 35;
    bool hasFocus;
};
struct FrameMsgMouseDown : FrameMouse {
    static constexpr u32 ID = 34;
};
struct FrameMsgMouseUp : FrameMouse {  // sent to the frame that received the press
    static constexpr u32 ID = 44;
};
struct FrameMsgMouseMove : FrameMouse {
    static constexpr u32 ID = 42;
};
struct FrameMsgMouseDrag : FrameMouse {  // while the mouse is captured; `point` is the relative motion
    static constexpr u32 ID = 43;
};
struct FrameMsgMouseWheel : FrameMouse {
    static constexpr u32 ID = 45;
};
struct FrameMsgElementState {  // the pressed element or the element under the pointer changed
    static constexpr u32 ID = 41;
    bool isDoubleClick;  // second press of a double click
    u32 changed;         // bit n: FrameElement n
    FrameElement pressedElement;
    FrameElement hoveredElement;
};
struct FrameMsgDragMove : FrameDrag {  // sent to the source
    static constexpr u32 ID = 37;
};
struct FrameMsgDragEnd : FrameDrag {  // sent to the source; result 0: not dropped
    static constexpr u32 ID = 36;
};
struct FrameMsgDragTarget {  // a drag entered or left the frame
    static constexpr u32 ID = 39;
    bool isTarget;
};
struct FrameMsgDragOver : FrameDrag {  // asks the target whether it accepts the drop
    static constexpr u32 ID = 40;
};
struct FrameMsgDrop : FrameDrag {
    static constexpr u32 ID = 38;
};

// --- Broadcasts of the frame system ----------------------------------------------------------------

struct FrameMsgTick {  // once per tick, before the layout
    static constexpr u32 ID = 60;
    f32 seconds;  // smoothed, for animations
    f32 rawSeconds;
    EventTickResult * result;
};
struct FrameMsgTime {  // before the events of this step
    static constexpr u32 ID = 61;
    f32 seconds;
    f32 rawSeconds;
};
struct FrameMsgImeStatus {  // the state of the input method changed
    static constexpr u32 ID = 62;
    u32 oldStatus;
    u32 newStatus;
};
struct FrameMsgKeyRemap {  // the player's key bindings changed
    static constexpr u32 ID = 63;
};
struct FrameMsgLanguage {
    static constexpr u32 ID = 64;
    u32 language;
    bool isTemporary;  // while the player holds a key
};
struct FrameMsgMouseFocusMoved {
    static constexpr u32 ID = 65;
    FrameId newFrame;
    FrameId oldFrame;  // FRAME_NONE: there was none, or it is destroyed
};
struct FrameMsgAppEvent {  // EVENT_APP; can be sent from any thread
    static constexpr u32 ID = 66;
    u32 code;
    bool duringPlayback;
    u32 bytes;
    const void * data;
};
struct FrameMsgBeforeRender {
    static constexpr u32 ID = 67;
    f32 seconds;
};
struct FrameMsgAfterRender {
    static constexpr u32 ID = 68;
};
struct FrameMsgScreenSize {
    static constexpr u32 ID = 69;
};
