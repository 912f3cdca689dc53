// framemsg.h - what frames are told, and what they tell each other.
//
// A message is a struct with a number, ID. Whoever sends it fills in what he knows; whoever handles it writes
// his answer into the same struct, so an answer that nobody gives is the sender's default. A procedure tells
// messages apart by their number and takes the struct out:
//
//     void BtnProc(const FrameMsg & msg) {
//         switch (msg.id) {
//         case FrameMsgMouseDown::ID: Press(msg.frame, msg.Data<FrameMsgMouseDown>().point); break;
//         case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = {80, 20}; return;
//         }
//         FrameCallBaseProc(msg);
//     }
//
// Numbers below FRAME_MSG_EX are the frame system's and stand here. A control numbers its own from there on, so
// two controls may use one number for different things: a message that reaches the wrong kind of frame is noticed,
// and reads as empty.
//
// An event is a struct without a number. It is broadcast to whoever subscribed to its type (FrameBroadcast, FrameSubscribe);
// a procedure tells events apart by msg.Is<GoldChanged>().
//
// Points and sizes are in units of the interface, y upwards. Without another word, a point counts from the lower
// left corner of the client area of the frame that gets the message.
#pragma once
#include "base/os/input/osinput.h"
#include "base/rtl/rtlmath.h"
#include "engine/event/event.h"
#include "engine/gr/grhandle.h"

enum FrameId : u32 {
    FRAME_NONE = 0,
    FRAME_ROOT = 0,  // where a parent or a place is asked for, no frame stands for the whole screen
};

constexpr u32 FRAME_MSG_EX = 70;             // the first number of controls and windows
constexpr u32 FRAME_MSG_EVENT = 0x10000000;  // the number of all events

struct FrameMsg;
using FrameProc = void (*)(const FrameMsg & msg);

// Its address stands for the struct, in all libraries of the program.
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

// What a frame is made with: whoever creates it passes a pointer, and its procedure asks for what that points to.
//
//     const auto * salvage = param.As<GmSalvage>();  // null: nothing came
//     if (!VERIFY(param.Is<GmSalvage>())) return;    // it must come
//
// It is good until the frame is complete: who needs it longer copies it.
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
    T Or(const T & otherwise) const {  // what it points to, or this when nothing came
        const T * object = As<T>();
        return object ? *object : otherwise;
    }
};

struct FrameMsg {
    FrameId frame;
    u32 id;
    u32 styles;      // of the frame
    u32 classFlags;  // of the class that is called
    u32 classIndex;  // its place in the frame's stack, the most basic one is 0
    uptr * param;    // the class's own word: its state lives there. Null in FrameMsgClass...
    void * data;
    const void * type;

    template <class M>
    bool Is() const {
        return type == &FRAME_MSG_TYPE<M>;
    }
    template <class M>
    M * As() const {  // null: it is another one
        return Is<M>() ? static_cast<M *>(data) : nullptr;
    }
    template <class M>
    M & Data() const {
        if (VERIFY(Is<M>())) return *static_cast<M *>(data);
        static M none;
        return none = {};
    }
};

// --- Words that several messages use --------------------------------------------------------------

struct FrameInsets {
    f32 left;
    f32 bottom;
    f32 right;
    f32 top;
    bool operator==(const FrameInsets &) const = default;
};

enum FrameLayer : u32 {      // a frame is painted from the lowest to the highest
    FRAME_LAYER_BACKGROUND,  // 0 to 3 and 9 reach over the client area, to the frame's edge
    FRAME_LAYER_BACKGROUND_2,
    FRAME_LAYER_BACKGROUND_3,
    FRAME_LAYER_TITLE,
    FRAME_LAYER_FACE,  // 4 to 8 are cut at the client area
    FRAME_LAYER_IMAGE,
    FRAME_LAYER_TEXT,
    FRAME_LAYER_CARET,  // blinks, and is seen with the keyboard's focus alone
    FRAME_LAYER_OVERLAY,
    FRAME_LAYER_TOP,
    FRAME_CONTENT_LAYERS,
};
constexpr u32 FRAME_LAYERS_ALL = (1u << FRAME_CONTENT_LAYERS) - 1;
constexpr u32 FrameLayerBit(FrameLayer layer) { return 1u << layer; }

enum FrameElement : u32 {  // what of a frame lies under the pointer
    FRAME_ELEMENT_NONE,    // nothing: what is below gets the pointer
    FRAME_ELEMENT_CLIENT,
    FRAME_ELEMENT_CLOSE,
    FRAME_ELEMENT_TOP_LEFT = 4,  // from here to LEFT the frame is sized by it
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
    FRAME_BUTTONS,  // the others are keys
};

constexpr u32 FRAME_MODIFIER_ALT = 0x1;  // bit k: key k is down
constexpr u32 FRAME_MODIFIER_CTRL = 0x2;
constexpr u32 FRAME_MODIFIER_SHIFT = 0x4;

struct FrameKey {
    u32 key;  // an OsKey, or what the player's key map makes of it
    bool isRepeat;
    u32 modifiers;
};

struct FrameMouse {
    u32 button;     // a FrameButton
    bool isDouble;  // the second press of a double click
    Coord2f point;  // -1 to 1 each way for a frame with FRAME_STYLE_VIEWPORT
    bool isInside;  // the pointer is over this frame
    u32 buttons;    // what is held on this frame, a bit each
    u32 modifiers;
    i32 wheel;  // steps of 120, away from the player is positive
};

struct FrameDrag {
    Coord2f point;
    u32 type;    // source and targets agree on it, and on the data
    uptr data;   // a pointer to the copied data, or the source's own word
    u32 result;  // the target's answer, 0 refuses
    u32 modifiers;
    bool isDouble;
};

struct FrameNotifyMsg {  // what a frame tells its parent is a struct, as a message is
    FrameId frame;       // who tells it
    u32 childCode;       // its code, by which its parent knows it
    const void * type;
    void * data;
    bool isFromSystem = false;  // the frame system's own, below: nobody passes it on

    template <class N>
    bool Is() const {
        return type == &FRAME_MSG_TYPE<N>;
    }
    template <class N>
    N * As() const {  // null: it is another one. The parent writes his answers into it
        return Is<N>() ? static_cast<N *>(data) : nullptr;
    }
};

// --- A frame's life -------------------------------------------------------------------------------

struct FrameMsgClassQuery {  // a procedure names the class that it stands on. No frame is there yet
    static constexpr u32 ID = 4;
    FrameId parent;
    u32 * styles;            // may be changed
    FrameParam createParam;  // as given to FrameCreate
    FrameProc baseProc;      // from here on the answer; none without a base
    u32 baseFlags;
    FrameParam baseParam;  // createParam unless it is changed
};
struct FrameMsgClassInit {  // the first frame of a class is on its way: make what all of them share
    static constexpr u32 ID = 5;
};
struct FrameMsgClassShutdown {  // the last frame of all is gone
    static constexpr u32 ID = 6;
};
struct FrameMsgCreate {  // to each class, the most basic one first. Never passed on
    static constexpr u32 ID = 9;
    FrameParam param;
};
struct FrameMsgCreated {  // all classes are there, and the parent knows
    static constexpr u32 ID = 10;
};
struct FrameMsgDestroy {  // to each class, the top one first. Never passed on
    static constexpr u32 ID = 11;
};
struct FrameMsgClose {  // may the frame close?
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
struct FrameMsgActivate {  // a popup came to the front, or another one did
    static constexpr u32 ID = 2;
    bool isActive;
};
struct FrameMsgTimer {
    static constexpr u32 ID = 55;
    u32 code;
    f32 seconds;  // since it was set
};

// --- Notifications --------------------------------------------------------------------------------

struct FrameMsgNotify {  // a frame notifies: its own classes hear of it first
    static constexpr u32 ID = 47;
    FrameNotifyMsg notify;
    bool isHandled;  // then the parent does not hear of it
};
struct FrameMsgChildNotify {  // a child notifies
    static constexpr u32 ID = 46;
    FrameNotifyMsg notify;
};

// What the frame system itself tells of every child.
struct ChildClosing {  // it wants to close
    bool isRefused = false;
};
struct ChildCreated {};
struct ChildDestroying {};
struct ChildResized {};  // its content has another size
struct ChildPressed {    // by a button of the mouse
    const FrameMouse & mouse;
};

// --- Place and size -------------------------------------------------------------------------------

struct FrameMsgInsets {  // how far the client area lies within the frame
    static constexpr u32 ID = 19;
    FrameInsets insets;
};
// How large is the content? What stays 0 is taken from the form, then from the children.
struct FrameMsgMeasure {
    static constexpr u32 ID = 52;
    Coord2f limit;
    Coord2f size;
};
struct FrameMsgSize {  // the client area has another size: place the children
    static constexpr u32 ID = 51;
    Coord2f size;
    Rect2f outer;
};
struct FrameMsgMoved {
    static constexpr u32 ID = 48;
    Coord2f position;  // in the parent's client area
    Coord2f size;
    Coord2f parentSize;
};
struct FrameMsgMoveBegin {  // the player drags the frame by its caption
    static constexpr u32 ID = 56;
};
struct FrameMsgMoveEnd {
    static constexpr u32 ID = 57;
};
struct FrameMsgResizeBegin {  // ... by an edge
    static constexpr u32 ID = 58;
};
struct FrameMsgResizeEnd {
    static constexpr u32 ID = 59;
};

// --- Painting -------------------------------------------------------------------------------------

struct FrameMsgDraw {  // fill the layers that are asked for, with FrameContentAdd...
    static constexpr u32 ID = 8;
    u32 layers;     // a bit each
    Coord2f size;   // of the client area
    Rect2f client;  // {0, 0, size}
    Rect2f outer;   // the whole frame
    FrameElement pressedElement;
    FrameElement hoveredElement;

    bool Has(FrameLayer layer) const { return (layers & FrameLayerBit(layer)) != 0; }
};
struct FrameMsgContentRequest {  // paint one part of a control: a skin answers before the control does
    static constexpr u32 ID = 1;
    u32 kind;  // of the control; 0 is its ground
    uptr value;
    Rect2f rect;
    FrameLayer layer;
    HGrModel * model;  // null, or who asks keeps the model too
};
struct FrameMsgRender {  // FRAME_STYLE_VIEWPORT: draw the scene now; the device's viewport is set
    static constexpr u32 ID = 49;
    f32 seconds;
    Rect2f viewport;  // 0 to 1 of the screen
};
struct FrameMsgOpacity {  // to frames that asked to care for their opacity
    static constexpr u32 ID = 33;
    f32 opacity;
};
struct FrameMsgTextStyle {
    static constexpr u32 ID = 53;
};
struct FrameMsgDecodedText {  // what FrameDecodeText was asked for
    static constexpr u32 ID = 54;
    uptr param;
    const char16_t * text;  // until the handler returns
};

// --- Keys and text --------------------------------------------------------------------------------

struct FrameMsgFocus {  // of the keyboard
    static constexpr u32 ID = 31;
    bool hasFocus;
};
struct FrameMsgKeyDown {
    static constexpr u32 ID = 30;
    FrameKey key;
};
struct FrameMsgKeyUp {  // to whom the key went down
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
struct FrameMsgCandidates {  // the input method's list, packed as osinput.h tells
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
    const u8 * runs;  // null: none
    u32 runBytes;
};

// --- The mouse ------------------------------------------------------------------------------------

struct FrameMsgHitTest {  // what lies at this point? `element` says what the system thinks
    static constexpr u32 ID = 21;
    Coord2f point;  // from the frame's own corner
    Coord2f size;   // of the whole frame
    FrameElement element;
};
struct FrameMsgHitTestClient {  // asked when it is the client area; NONE lets the pointer through
    static constexpr u32 ID = 20;
    Coord2f point;
    Coord2f size;
    FrameElement element;
};
struct FrameMsgMouseFocus {  // the pointer came over the client area, or left it
    static constexpr u32 ID = 35;
    bool hasFocus;
};
struct FrameMsgMouseDown : FrameMouse {
    static constexpr u32 ID = 34;
};
struct FrameMsgMouseUp : FrameMouse {  // to whom the button went down
    static constexpr u32 ID = 44;
};
struct FrameMsgMouseMove : FrameMouse {
    static constexpr u32 ID = 42;
};
struct FrameMsgMouseDrag : FrameMouse {  // the mouse is captured: `point` is its motion
    static constexpr u32 ID = 43;
};
struct FrameMsgMouseWheel : FrameMouse {
    static constexpr u32 ID = 45;
};
struct FrameMsgElementState {  // what is pressed or under the pointer changed
    static constexpr u32 ID = 41;
    bool isDouble;  // The second press of a double click.
    u32 changed;    // Bit n: FrameElement n.
    FrameElement pressedElement;
    FrameElement hoveredElement;
};
struct FrameMsgDragMove : FrameDrag {  // to the source
    static constexpr u32 ID = 37;
};
struct FrameMsgDragEnd : FrameDrag {  // to the source; with a result it was dropped
    static constexpr u32 ID = 36;
};
struct FrameMsgDragTarget {  // a drag came over the frame, or left it
    static constexpr u32 ID = 39;
    bool isTarget;
};
struct FrameMsgDragOver : FrameDrag {  // to the target: would it take that?
    static constexpr u32 ID = 40;
};
struct FrameMsgDrop : FrameDrag {
    static constexpr u32 ID = 38;
};

// --- Broadcasts: to frames that subscribed ----------------------------------------------------------

struct FrameMsgTick {  // once a picture, before anything is laid out
    static constexpr u32 ID = 60;
    f32 seconds;  // smoothed
    f32 rawSeconds;
    EventTickResult * result;
};
struct FrameMsgTime {  // time went on; events of this step are still to come
    static constexpr u32 ID = 61;
    f32 seconds;
    f32 rawSeconds;
};
struct FrameMsgImeStatus {  // the input method was switched
    static constexpr u32 ID = 62;
    u32 before;
    u32 now;
};
struct FrameMsgKeyRemap {  // keys mean something else
    static constexpr u32 ID = 63;
};
struct FrameMsgLanguage {
    static constexpr u32 ID = 64;
    u32 language;
    bool isTemporary;  // the player holds a key to see it
};
struct FrameMsgMouseFocusMoved {
    static constexpr u32 ID = 65;
    FrameId now;
    FrameId before;  // none when it is gone
};
struct FrameMsgAppEvent {  // EVENT_APP, from any thread
    static constexpr u32 ID = 66;
    u32 code;
    bool always;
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
