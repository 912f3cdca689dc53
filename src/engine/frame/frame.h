// frame.h - frames: every window, control and panel of the interface is a frame.
//
// A frame is a rectangle in a tree, identified by a FrameId. A stack of class procedures defines its behaviour, like
// a class hierarchy: FrameCreate gets the procedure of the top class, which names its base class, and so on. Each
// message goes to the top class, which passes what it does not handle to its base with FrameCallBaseProc.
// framemsg.h has the messages.
//
//     FrameId ok = FrameCreate(window, 0, CHILD_OK, CtlBtnProc, text, u"BtnOk");
//
// There are three ways to communicate, all synchronous: a message to one frame (FrameSend), a notification to the
// parent (FrameNotify), and a broadcast to all frames that subscribed to its type (FrameBroadcast).
//
// Any handler may create, hide or destroy any frame, even its own. The id of a destroyed frame is not reused before
// the next step of the event loop, so code that continues after a call of other handlers checks FrameIsValid. An id
// without a frame is an error in most calls: it is reported, and the call does nothing.
//
// Once per tick, the frame system lays out frames whose position or size changed, requests invalid content, and
// draws. An idle interface costs nothing but the drawing.
//
// Positions and sizes are in interface units. A unit is about one pixel; its size depends on the text size and the
// screen. y points up. Children and content are positioned from the lower left corner of the client area.
//
// All functions run on the thread of the interactive event context. FrameBroadcast and FrameSetKeyRemap also work
// before that context runs.
#pragma once
#include "engine/frame/framemsg.h"
#include "engine/gr/grtypes.h"
#include <vector>

template <class T>
class TArray;
enum class CodedChar : char16_t;  // a character of a coded string (engine/text/text.h)

// Combines flags of one type. Flags of another type do not compile.
#define FRAME_BITS(Type)                                                                                     \
    constexpr Type operator|(Type a, Type b) {                                                               \
        return static_cast<Type>(static_cast<u32>(a) | static_cast<u32>(b));                                 \
    }

// --- Creation and destruction ---------------------------------------------------------------------

// Styles. Classes define their own from FRAME_STYLE_EX on.
constexpr u32 FRAME_STYLE_NONE = 0;
constexpr u32 FRAME_STYLE_HIDDEN = 0x1;     // initial state only
constexpr u32 FRAME_STYLE_DISABLED = 0x2;   // initial state only
constexpr u32 FRAME_STYLE_EPHEMERAL = 0x8;  // a menu: closed by a click elsewhere, Escape or another menu
constexpr u32 FRAME_STYLE_MODAL = 0x10;     // blocks the input of all frames outside of it
constexpr u32 FRAME_STYLE_POPUP = 0x20;     // drawn above normal frames, and kept on the screen
constexpr u32 FRAME_STYLE_VIEWPORT = 0x40;  // clips its children, and receives FrameMsgRender to draw a scene
constexpr u32 FRAME_STYLE_FILL_PARENT = 0x80;
// The parent's layout is updated when the frame is created, destroyed or resized.
constexpr u32 FRAME_STYLE_RELAYOUT_PARENT = 0x100;
constexpr u32 FRAME_STYLE_SIZE_PARENT = 0x200;  // likewise the size of the parent
// For frames that determine the layout and the size of their parent.
constexpr u32 FRAME_STYLE_SIZED = FRAME_STYLE_RELAYOUT_PARENT | FRAME_STYLE_SIZE_PARENT;
constexpr u32 FRAME_STYLE_OVERLAY = 0x400;  // drawn above all popups
constexpr u32 FRAME_STYLE_EX = 0x1000;

// childCode identifies the frame in its parent, also in notifications. Forms position it by its name. Returns
// FRAME_NONE if a handler destroyed the frame during its creation, or if the parent is being destroyed.
FrameId FrameCreate(FrameId parent, u32 styles, u32 childCode, FrameProc proc,
                    FrameParam createParam = nullptr, const char16_t * name = nullptr);
void FrameDestroy(FrameId frame);  // also its children; a frame that is being created is destroyed afterwards
void FrameDestroyChildren(FrameId frame);
bool FrameClose(FrameId frame);  // false: FrameMsgClose or the parent's ChildClosing refused it

bool FrameIsValid(FrameId frame);  // returns false for any number that is no frame
bool FrameIsDestroying(FrameId frame);

// --- Classes --------------------------------------------------------------------------------------

void FrameCallBaseProc(const FrameMsg & msg);  // passes the message to the next lower class

// Adds a class on top of the frame's stack, without a procedure if `proc` is null. Returns the class index.
u32 FrameSubclass(FrameId frame, FrameProc proc, u32 classFlags = 0);
void FrameSetClassProc(FrameId frame, u32 classIndex, FrameProc proc, u32 classFlags = 0);
void FrameUnsubclass(FrameId frame, u32 classIndex);  // the top class only; sends no FrameMsgDestroy
void FrameSubclassFlags(FrameId frame, FrameProc proc, u32 set, u32 clear = 0);
bool FrameHasClass(FrameId frame, FrameProc proc);

// Reserved bit of the class flags: the class receives messages.
constexpr u32 FRAME_CLASS_DISPATCHABLE = 0x80000000;

// --- Messages -------------------------------------------------------------------------------------

void FrameSendRaw(FrameId frame, u32 id, void * data, const void * type);
void FrameBroadcastRaw(u32 id, void * data, const void * type);

template <class M>
void FrameSend(FrameId frame, M && msg) {
    using Msg = std::remove_cvref_t<M>;
    static_assert(FrameMsgId<Msg>() >= FRAME_MSG_EX, "only the frame system sends its own messages");
    FrameSendRaw(frame, FrameMsgId<Msg>(), const_cast<Msg *>(&msg), &FRAME_MSG_TYPE<Msg>);
}
// Sends a message and returns it with the answers:
//     return FrameQuery<CtlSliderMsgMetrics>(slider).thumbSize;
//     return FrameQuery(page, CtlPageMsgMetrics{.isTabRowHidden = true}).height;
template <class M>
M FrameQuery(FrameId frame, M msg = {}) {
    FrameSend(frame, msg);
    return msg;
}
template <class M>
void FrameBroadcast(M && msg) {
    using Msg = std::remove_cvref_t<M>;
    static_assert(!FrameHasId<Msg>,
                  "an event has no number, and only the frame system broadcasts its messages");
    FrameBroadcastRaw(FRAME_MSG_EVENT, const_cast<Msg *>(&msg), &FRAME_MSG_TYPE<Msg>);
}
template <class M>
M FrameQueryAll(M msg = {}) {
    FrameBroadcast(msg);
    return msg;
}
// Sends the current message, of any type, to another frame.
void FrameForward(FrameId frame, const FrameMsg & msg);

// Notifies the parent. Any struct can be a notification. The parent's answers are in it afterwards.
void FrameNotifyRaw(FrameId frame, void * data, const void * type);
template <class N>
    requires std::is_class_v<std::remove_cvref_t<N>>
void FrameNotify(FrameId frame, N && notification) {
    using Notification = std::remove_cvref_t<N>;
    FrameNotifyRaw(frame, const_cast<Notification *>(&notification), &FRAME_MSG_TYPE<Notification>);
}
// Passes a child's notification on to the frame's parent, as if the frame had sent it.
void FrameForwardNotify(FrameId frame, const FrameNotifyMsg & notify);

void FrameSubscribeType(FrameId frame, const void * type);
void FrameUnsubscribeType(FrameId frame, const void * type);
template <class M>
void FrameSubscribe(FrameId frame) {  // no effect if already subscribed; ends with the frame
    FrameSubscribeType(frame, &FRAME_MSG_TYPE<M>);
}
template <class M>
void FrameUnsubscribe(FrameId frame) {
    FrameUnsubscribeType(frame, &FRAME_MSG_TYPE<M>);
}

// --- The tree -------------------------------------------------------------------------------------

enum FrameRelative : u32 {
    FRAME_FIRST_BY_DEPTH,  // lowest depth
    FRAME_FIRST,           // in creation order, or as set by FrameSetSiblingOrder
    FRAME_NEXT_BY_DEPTH,
    FRAME_LAST,
    FRAME_PREV_BY_DEPTH,
    FRAME_NEXT,
    FRAME_PREV,
    FRAME_LAST_BY_DEPTH,
};

enum FrameOrder : u32 {
    FRAME_ORDER_AFTER,   // after the sibling; FRAME_NONE: first
    FRAME_ORDER_BEFORE,  // before the sibling; FRAME_NONE: last
};

// Returns the oldest child with this code, or FRAME_NONE.
FrameId FrameGetChild(FrameId parent, u32 childCode);
FrameId FrameGetParent(FrameId frame);
FrameId FrameGetRelative(FrameId parent, FrameRelative relative, FrameId child = FRAME_NONE);
u32 FrameGetChildId(FrameId frame);                       // returns the child code
std::vector<FrameId> FrameGetChildren(FrameId parent);    // in sibling order
bool FrameIsDescendant(FrameId ancestor, FrameId frame);  // true if both are the same
// Siblings with a higher depth are drawn above. The constants are relative to those whose depth was never set.
constexpr i32 FRAME_DEPTH_BELOW = -1, FRAME_DEPTH_ABOVE = 1;
void FrameSetDepth(FrameId frame, i32 depth);
void FrameActivate(FrameId frame);  // brings its popup to the front
// Sets the order of the children in lists. The drawing order depends on the depth alone.
void FrameSetSiblingOrder(FrameId frame, FrameOrder order, FrameId sibling);

// --- State ----------------------------------------------------------------------------------------

bool FrameEnable(FrameId frame, bool enable);  // returns the new state
bool FrameShow(FrameId frame, bool show);      // returns the new state
bool FrameIsEnabled(FrameId frame);            // ignores its parents
bool FrameIsEnabledInTree(FrameId frame);      // also checks its parents, up to the next popup
bool FrameIsShown(FrameId frame);              // ignores its parents
bool FrameIsVisible(FrameId frame);            // also checks its parents

constexpr u32 FRAME_ALL_STYLES = ~0u;
u32 FrameTestStyles(FrameId frame, u32 mask);     // returns the frame's styles that are in the mask
void FrameSetUserData(FrameId frame, uptr data);  // any value, for the owner of the frame
uptr FrameGetUserData(FrameId frame);
void FrameSetHideWithUi(FrameId frame, bool hide);  // with FrameShowUi; default: true

// --- Position and size ----------------------------------------------------------------------------

// The parent's edges that a frame keeps its distance to. With both edges of an axis the frame stretches, with none it
// keeps its distance to the centre.
enum FrameAnchors : u32 {
    FRAME_ANCHOR_NONE = 0,
    FRAME_ANCHOR_FORM = 0x1,  // positioned by the parent's form
    FRAME_ANCHOR_LEFT = 0x2,
    FRAME_ANCHOR_BOTTOM = 0x4,
    FRAME_ANCHOR_RIGHT = 0x8,
    FRAME_ANCHOR_TOP = 0x10,
};
FRAME_BITS(FrameAnchors)

// What x0 and x1 store depends on the anchors (y0 and y1 likewise, with bottom for left and top for right):
//     left and right   distance of each edge from the same edge of the parent
//     left             both edges, measured from the parent's left edge
//     right            both edges, measured leftwards from the parent's right edge
//     none             how far the frame extends to the left and to the right of the parent's centre
struct FramePlacement {
    u32 anchors = FRAME_ANCHOR_FORM;  // FrameAnchors, as a number for the preferences
    f32 x0 = 0;
    f32 y0 = 0;
    f32 x1 = 0;
    f32 y1 = 0;
};

struct FrameGeometry {
    Coord2f position;  // in the parent's client area
    Coord2f size;
    Coord2f parentSize;
    FrameAnchors anchors;
};

// A width or height of 0 is taken from the form, else from FrameMsgMeasure, else from the anchored children.
void FrameSetRect(FrameId frame, const Coord2f & position, const Coord2f & size);
void FrameSetRectAnchored(FrameId frame, const Coord2f & position, const Coord2f & size,
                          FrameAnchors anchors);
void FrameMove(FrameId frame, const Coord2f & position);
void FrameSetSize(FrameId frame, const Coord2f & size);
void FrameSetWidth(FrameId frame, f32 width);
void FrameSetHeight(FrameId frame, f32 height);
void FrameSetMinSize(FrameId frame, const Coord2f & size);  // rounded; 0: the form's
// Limits resizing by the player. Rounded; 0: unlimited.
void FrameSetMaxSize(FrameId frame, const Coord2f & size);

FramePlacement FrameGetPosition(FrameId frame);
void FrameSetPosition(FrameId frame, const FramePlacement & placement);

FrameGeometry FrameGetGeometry(FrameId frame);  // values of the last layout
// Preferred size. A limit of 0: unlimited.
Coord2f FrameCalcSize(FrameId frame, const Coord2f & limit = {0, 0});
void FrameRecalcSize(FrameId frame);        // call when the size of the content has changed
void FrameInvalidateLayout(FrameId frame);  // sends FrameMsgSize again
void FrameRelayout(FrameId frame);          // FrameRecalcSize and FrameInvalidateLayout
void FrameSetScrollOffset(FrameId frame, const Coord2f & offset);  // moves all children

Coord2f FrameMapPoint(FrameId from, const Coord2f & point, FrameId to);
// Converts a point of a viewport, -1 to 1 on each axis, to units in the client area.
Coord2f FrameMapScreenPoint(FrameId frame, const Coord2f & point);

f32 FrameGetPixelSize();           // in units
f32 FrameRoundToPixel(f32 value);  // rounds up
Rect2f FrameRoundToPixel(const Rect2f & rect);

// Call it in FrameMsgRender; valid until the next frame is rendered. type: EGrPerspectiveType.
void FrameSetPerspective(FrameId frame, f32 fov, f32 zFar, u32 type);

// --- Margins: laying out children one by one ---------------------------------------------------------

// margins: the free space inside of the margins. Each child can take its width or height away from it.
enum FrameMargins : u32 {
    FRAME_MARGIN_BOTTOM = 0x1,
    FRAME_MARGIN_CENTRE = 0x2,  // on each axis without another position flag
    FRAME_MARGIN_LEFT = 0x4,
    FRAME_MARGIN_RIGHT = 0x8,
    FRAME_MARGIN_TOP = 0x10,
    FRAME_MARGIN_EDGES = 0x1D,
    FRAME_MARGIN_FILL_WIDTH = 0x20,
    FRAME_MARGIN_FILL_HEIGHT = 0x40,
    FRAME_MARGIN_CONSUME_WIDTH = 0x80,  // removes the child's width from the free space
    FRAME_MARGIN_CONSUME_HEIGHT = 0x100,
};
FRAME_BITS(FrameMargins)

struct FrameMarginsParams {
    enum Input : u32 {
        WIDTH_IS = 0x1,
        WIDTH_AT_MOST = 0x2,
        WIDTH_AT_LEAST = 0x4,
        HEIGHT_IS = 0x8,
        HEIGHT_AT_MOST = 0x10,
        HEIGHT_AT_LEAST = 0x20,
        INPUT_ILLEGAL_BIT_FIRST = 0x40,
    };
    u32 inputMask = 0;
    Coord2f childSize = {};
    // Results
    Coord2f position = {};
    Coord2f size = {};
};

// For functions that either lay out frames, or only compute the size that they need.
enum FrameLayoutMode : bool {
    FRAME_MEASURE,
    FRAME_PLACE,
};

void FrameMarginsPlace(FrameId frame, FrameMargins flags, Rect2f * margins,
                       FrameMarginsParams * params = nullptr);
// Like FrameMarginsPlace, but does not move the frame. Adds its size to `occupied`.
void FrameMarginsMeasure(FrameId frame, FrameMargins flags, Rect2f * margins, Coord2f * occupied,
                         FrameMarginsParams * params = nullptr);
void FrameMarginsInset(f32 distance, FrameMargins edges, Rect2f * margins);
void FrameMarginsAddSpace(f32 distance, FrameMargins edges, Rect2f * margins, Coord2f * occupied);

// --- Anchored children: laid out by the frame itself ----------------------------------------------------
//
// For example, text fields lay out their scroll bars this way. Windows use forms, or FrameMsgSize.

enum FrameLayout : u32 {
    FRAME_LAYOUT_ABOVE = 0x1,  // relative to the sibling
    FRAME_LAYOUT_RIGHT_OF = 0x2,
    FRAME_LAYOUT_LEFT_OF = 0x4,
    FRAME_LAYOUT_BELOW = 0x8,
    FRAME_LAYOUT_BESIDE_BAND = 0x10,  // beside the sibling's whole column or row
    FRAME_LAYOUT_SPACED = 0x20,       // with a gap of one line height
    FRAME_LAYOUT_BOTTOM = 0x40,       // at the bottom of the frame, or aligned with the sibling's bottom edge
    FRAME_LAYOUT_CENTRE = 0x80,
    FRAME_LAYOUT_LEFT = 0x100,
    FRAME_LAYOUT_RIGHT = 0x200,
    FRAME_LAYOUT_TOP = 0x400,
    FRAME_LAYOUT_ANCHORED = 0x800,  // at a corner, edge or the centre of the frame, not beside a sibling
    FRAME_LAYOUT_FILL_WIDTH = 0x10000,
    FRAME_LAYOUT_FILL_HEIGHT = 0x20000,
    FRAME_LAYOUT_NO_MEASURE_HEIGHT = 0x40000,  // ignored in the frame's own size
    FRAME_LAYOUT_NO_MEASURE_WIDTH = 0x80000,
    // Limits for the height beside a sibling, and for the width above or below one:
    // the same as the sibling's, at most, or at least.
    FRAME_LAYOUT_MATCH_SIBLING = 0x100000,
    FRAME_LAYOUT_MAX_SIBLING = 0x200000,
    FRAME_LAYOUT_MIN_SIBLING = 0x400000,
    FRAME_LAYOUT_SKIP_HIDDEN = 0x4000000,  // takes no space while hidden
};
FRAME_BITS(FrameLayout)

constexpr u32 FRAME_PREVIOUS_ANCHOR = ~0u;  // siblingCode of the child that was anchored last
void FrameAnchorChild(FrameId frame, u32 childCode, FrameLayout flags,
                      u32 siblingCode = FRAME_PREVIOUS_ANCHOR);

// --- Forms ----------------------------------------------------------------------------------------

// A form is the design of a window: the layout of its children, and how they adapt to the window's size. Profiles
// define forms. Each section is a form, each key the name of a child (see FrameCreate):
//
//     [Gold]
//     DefSize = 200, 80
//     BtnOk = 10, 50, 80, 20, LT        ; x, y from the top, width, height, edges, minimum width and height
//
// Forms can also be tables in the code. A form applies to the children that exist when it is set.
enum FrameFormBits : u32 {
    FRAME_FORM_BOTTOM = 0x1,
    FRAME_FORM_LEFT = 0x2,
    FRAME_FORM_RIGHT = 0x4,
    FRAME_FORM_TOP = 0x8,
    FRAME_FORM_SCREEN = 0x10,  // relative to the screen instead of the parent
};
FRAME_BITS(FrameFormBits)

struct FrameFormControl {
    u32 childCode;
    i32 x;
    i32 y;  // distance from the top
    u32 width;
    u32 height;
    FrameFormBits edges;
    u32 minWidth = 0;
    u32 minHeight = 0;
};

bool FrameLoadForms(const char16_t * filename);
bool FrameHasForm(const char16_t * formName);
void FrameSetForm(FrameId frame, const char16_t * formName);  // FRAME_ROOT: for top-level frames
void FrameSetFormFromTable(FrameId frame, const char16_t * formName, Coord2u size, u32 count,
                           const FrameFormControl * controls);  // ignored if the form exists

// --- Content --------------------------------------------------------------------------------------

// Call these functions in FrameMsgDraw or FrameMsgContentRequest, and only for requested layers. Rectangles are
// aligned to pixels. `model` receives a handle, which the caller closes.

struct FrameUvRect {  // part of a texture, 0 to 1, y points down
    Coord2f position = {0, 0};
    Coord2f size = {1, 1};
};
struct FrameArt {  // image file; width and height are powers of two, and width >= height
    const char16_t * filename;
    Coord2u dims;
    GrTexOp texOp = GR_TEXOP_BLEND_ALPHA;
    u32 texFlags = 0;
};
struct FrameArtRegion {  // pixels, y points down
    Coord2u position;
    Coord2u size;
};

void FrameContentAddArt(FrameId frame, const Rect2f & rect, const FrameArt & art,
                        const FrameArtRegion & region, FrameLayer layer, HGrModel * model = nullptr);
// Nine-slice scaling: the borders keep their size, with one unit per pixel; the rest is stretched.
void FrameContentAddArtSliced(FrameId frame, const Rect2f & rect, const FrameArt & art,
                              const FrameInsets & borders, FrameLayer layer, HGrModel * model = nullptr);
void FrameContentAddArtSlicedThirds(FrameId frame, const Rect2f & rect, const FrameArt & art,
                                    FrameLayer layer, HGrModel * model = nullptr);
void FrameContentAddMaterial(FrameId frame, const Rect2f & rect, HGrMaterial material,
                             const FrameUvRect & uvRect, FrameLayer layer, HGrModel * model = nullptr);
void FrameContentAddColor(FrameId frame, const Rect2f & rect, u32 color, FrameLayer layer,
                          HGrModel * model = nullptr);  // ARGB
void FrameContentAddOutline(FrameId frame, const Rect2f & rect, u32 color, u32 dashes, FrameLayer layer);
// Adds a reference to each model.
void FrameContentAddModels(FrameId frame, u32 count, const HGrModel * models, FrameLayer layer);

void FrameContentClear(FrameId frame);  // invalidates all layers
void FrameContentClearLayers(FrameId frame, u32 layerMask);
// Restarts the blinking with a visible caret, so that the player sees it move.
void FrameShowCaret(FrameId frame);

// Requests a part of a control from the frame's classes, so that skins can draw it (FrameMsgContentRequest).
void FrameContentRequest(FrameId frame, u32 part, uptr value, const Rect2f & rect, FrameLayer layer,
                         HGrModel * model = nullptr);
// For parts that do not need a value.
inline void FrameContentRequest(FrameId frame, u32 part, const Rect2f & rect, FrameLayer layer,
                                HGrModel * model = nullptr) {
    FrameContentRequest(frame, part, 0, rect, layer, model);
}
// Default base class: fills each requested part with one colour.
void FrameDefProc(const FrameMsg & msg);

enum FrameFade : u32 {
    FRAME_FADE_PLAIN = 0,
    FRAME_FADE_DESTROY = 0x1,      // destroys the frame at the end
    FRAME_FADE_FOCUS = 0x2,        // sets the keyboard focus at the end
    FRAME_FADE_FROM_SOURCE = 0x4,  // starts from `source` instead of the current opacity
};
FRAME_BITS(FrameFade)

f32 FrameGetOpacity(FrameId frame);
// 0 to 1; also applies to the children. A running fade continues from this value.
void FrameSetOpacity(FrameId frame, f32 opacity);
void FrameFadeOpacity(FrameId frame, f32 source, f32 target, f32 seconds, FrameFade flags = FRAME_FADE_PLAIN);
// true: the frame receives FrameMsgOpacity. By default, the frame system fades its models.
void FrameSetHandlesOpacity(FrameId frame, bool handlesOpacity);
void FrameSetCustomDraw(FrameId frame, bool on);  // enables FrameMsgRender

// --- Text -----------------------------------------------------------------------------------------

constexpr u32 FRAME_TEXT_STYLE_DEFAULT = ~0u;  // the style of the frame

enum FrameTextLayoutFlags : u32 {
    FRAME_TEXT_PLAIN = 0,  // from the top left, with line breaks
    FRAME_TEXT_CENTRE = 0x1,
    FRAME_TEXT_RIGHT = 0x2,
    FRAME_TEXT_MIDDLE = 0x4,
    FRAME_TEXT_BOTTOM = 0x8,
    FRAME_TEXT_SINGLE_LINE = 0x10,
};
FRAME_BITS(FrameTextLayoutFlags)

struct FrameText {
    const char16_t * text;
    u32 chars = ~0u;  // ~0u: up to the terminator
    Rect2f rect = {};
    FrameTextLayoutFlags layout = FRAME_TEXT_PLAIN;
    u32 style = FRAME_TEXT_STYLE_DEFAULT;
    u32 fontFlags = 0;  // GR_FONT_..., combined with those of the style
    u32 color = 0;      // ARGB; 0: the style's
};

struct FrameTextLine {
    const char16_t * text;
    u32 chars;          // visible characters
    u32 consumedChars;  // including spaces at the line break
    Rect2f rect;
};
struct FrameTextLayoutParams {  // optional results
    Rect2f * bounds = nullptr;
    u32 * chars = nullptr;                    // number of characters in all lines
    TArray<FrameTextLine> * lines = nullptr;  // new lines are appended
    // Where the text begins, and after the call where it ends: {right, down} from the rectangle's top left corner.
    Coord2f * pen = nullptr;
};

void FrameContentAddText(FrameId frame, const FrameText & text, FrameLayer layer = FRAME_LAYER_TEXT,
                         TArray<HGrModel> * models = nullptr);
Coord2f FrameMeasureText(FrameId frame, const FrameText & text);
// Returns one model per line instead of adding them to the frame. The caller closes them.
void FrameTextLayout(FrameId frame, const FrameText & text, FrameTextLayoutParams * params,
                     TArray<HGrModel> * models);

void FrameSetTextStyle(FrameId frame, u32 style);  // default: the parent's
f32 FrameGetFontHeight(FrameId frame);
f32 FrameTextStyleGetFontHeight(u32 style);
bool FrameTextCanBreakBetween(char16_t previous, char16_t next);  // at spaces, and beside most CJK characters

// Sends FrameMsgDecodedText with the text in the player's language, immediately if it is available. Cancels a pending
// request with the same param.
void FrameDecodeText(FrameId frame, const CodedChar * text, uptr param = 0);
void FrameCancelDecode(FrameId frame, uptr param);

void FrameSetTitle(FrameId frame, const CodedChar * text);
const char16_t * FrameGetTitle(FrameId frame);               // empty until it is decoded
void FrameSetHotkey(FrameId frame, const CodedChar * text);  // name of the key that opens the window
const char16_t * FrameGetHotkey(FrameId frame);

// --- Image lists: many small images of the same size on few textures ----------------------------------------

HANDLE_TYPE(HFrameImageList);

struct FrameImageKind {
    GrFormat format = GR_FORMAT_ARGB8888;  // texture format
    GrTexOp texOp = GR_TEXOP_BLEND_ALPHA;
    u32 texFlags = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_ALPHA;
};

HFrameImageList FrameImageListCreate(const FrameImageKind & kind, Coord2u imageDims);
HFrameImageList FrameImageListCreateFromArt(const FrameImageKind & kind, Coord2u imageDims, Coord2u artDims,
                                            const char16_t * filename, u32 count);
void FrameImageListAddLayer(HFrameImageList list, const FrameImageKind & kind);  // two layers at most
Coord2u FrameImageListGetDims(HFrameImageList list);
u32 FrameImageListAlloc(HFrameImageList list);
void FrameImageListFreeImage(HFrameImageList list, u32 image);

enum FrameImageBlt : u32 {
    FRAME_IMAGE_BLT_PLAIN = 0,
    FRAME_IMAGE_BLT_BLEND = 0x1,
    FRAME_IMAGE_BLT_LAYER_2 = 0x2,
};
FRAME_BITS(FrameImageBlt)
void FrameImageListCopy(HFrameImageList dest, u32 destImage, HFrameImageList source, u32 sourceImage,
                        FrameImageBlt flags = FRAME_IMAGE_BLT_PLAIN);
// sourceLevel: mip level of the source, each half as large as the previous one.
void FrameImageListBlt(HFrameImageList list, u32 image, HGrTexture source, Coord2u sourcePosition = {0, 0},
                       FrameImageBlt flags = FRAME_IMAGE_BLT_PLAIN, u32 sourceLevel = 0);
void FrameImageListBltRect(HFrameImageList list, u32 image, Coord2u offset, HGrTexture source,
                           const FrameArtRegion & region, FrameImageBlt flags = FRAME_IMAGE_BLT_PLAIN,
                           u32 sourceLevel = 0);

// The caller closes the returned handle. uvRect: position of the image in the texture.
HGrMaterial FrameImageListGetTexture(HFrameImageList list, u32 image, FrameUvRect * uvRect);
HGrTexture FrameImageListCopyToTexture(HFrameImageList list, u32 image, FrameUvRect * uvRect);

void FrameContentAddImage(FrameId frame, const Rect2f & rect, HFrameImageList list, u32 image,
                          FrameLayer layer, HGrModel * model = nullptr);

// --- Keys -----------------------------------------------------------------------------------------

// A key press goes to the frame with the keyboard focus, or to a frame that has registered for the key.
enum FrameKeyBits : u32 {
    FRAME_KEY_PLAIN = 0,
    FRAME_KEY_PRIORITY = 0x1,  // before the focused frame
    FRAME_KEY_ALT = 0x2,       // only with Alt; without this flag, only without Alt
    FRAME_KEY_ANY_MODIFIERS = 0x4,
    FRAME_KEY_CTRL = 0x8,
    FRAME_KEY_REPEAT = 0x10,  // also receives repeated presses
    FRAME_KEY_SHIFT = 0x20,
};
FRAME_BITS(FrameKeyBits)

bool FrameSetFocus(FrameId frame);  // FRAME_NONE: no focus. Returns false if it has not changed
FrameId FrameGetFocus();
bool FrameHasFocus(FrameId frame);

// key: an OsKey or a game action.
void FrameRegisterKey(FrameId frame, u32 key, FrameKeyBits flags = FRAME_KEY_PLAIN);
void FrameUnregisterKey(FrameId frame, u32 key, FrameKeyBits flags = FRAME_KEY_PLAIN);
void FrameUnregisterKeys(FrameId frame);
// Registers for all typed characters. They no longer reach the focused frame.
void FrameRegisterChars(FrameId frame, FrameKeyBits flags = FRAME_KEY_PLAIN);
void FrameUnregisterChars(FrameId frame);

// The player's key bindings: for each OsKey the action that frames receive instead.
void FrameSetKeyRemap(u32 count, const u32 * keyMap);
void FrameGetKeyRemap(u32 count, u32 * keyMap);
// Enumerates the OsKeys that are mapped to `key`. *enumIndex starts at 0.
bool FrameKeyRemapEnum(u32 key, u32 * enumIndex, u32 * osKey);

// --- The mouse ------------------------------------------------------------------------------------

enum FrameMouseBits : u32 {
    FRAME_MOUSE_NONE = 0,
    FRAME_MOUSE_LEFT = 0x1,  // bit n: button n. Default: LEFT and HOVER
    FRAME_MOUSE_MIDDLE = 0x2,
    FRAME_MOUSE_RIGHT = 0x4,
    FRAME_MOUSE_DROP = 0x8,  // accepts drops
    FRAME_MOUSE_HOVER = 0x10,
    FRAME_MOUSE_WHEEL = 0x20,
    FRAME_MOUSE_ALL = ~0u,
};
FRAME_BITS(FrameMouseBits)

void FrameSetMouseFlags(FrameId frame, FrameMouseBits set, FrameMouseBits clear = FRAME_MOUSE_NONE);
void FrameIgnoreMouse(FrameId frame);  // clears all flags: input goes to the frames below
FrameId FrameGetMouseFocus();
bool FrameHasMouseFocus(FrameId frame);

struct FrameDragDesc {
    u32 type = 0;
    const void * data = nullptr;
    u32 bytes = 0;  // copied; 0: `data` is passed on as it is
    FrameButton button = FRAME_BUTTON_LEFT;
    bool dropsAtPress = false;  // drops when the button is pressed, not when it is released
};
void FrameDragStart(FrameId source, const FrameDragDesc & drag);
void FrameDragCancel();
FrameId FrameDragImageCreate(u32 styles, FrameProc proc, FrameParam createParam, const Coord2f & size,
                             const Coord2f & hotSpot);  // follows the pointer
void FrameDragImageDestroy();

// --- Cursors --------------------------------------------------------------------------------------

enum FrameCursor : u32 {
    FRAME_CURSOR_ARROW,
    FRAME_CURSOR_HAND,
    FRAME_CURSOR_SIZE_WIDTH,
    FRAME_CURSOR_SIZE_HEIGHT,
    FRAME_CURSOR_SIZE_NESW,  // lower left to upper right
    FRAME_CURSOR_SIZE_NWSE,
    FRAME_CURSORS,
};

// Cursor images have 32 x 32 pixels. The hot spot is measured from the top left.
void FrameSetSystemCursorFile(FrameCursor cursor, const char16_t * filename, Coord2i hotSpot);
void FrameSetCursor(FrameId frame, FrameCursor cursor);  // shown while the pointer is over the frame
void FrameSetCursorFile(FrameId frame, const char16_t * filename, Coord2i hotSpot);  // also shown immediately
// Draws an image over the frame's cursor.
void FrameCursorBlendFile(FrameId frame, const char16_t * filename);
void FrameCursorBlendTexture(FrameId frame, HGrTexture texture);
void FrameClearCursor(FrameId frame);
void FrameShowCursor(bool show);  // counted: each call with false needs one with true

// --- Timers and tips ------------------------------------------------------------------------------

// Sends FrameMsgTimer once. Replaces the frame's timer with the same code.
constexpr f32 FRAME_NEXT_TICK = 0;
void FrameSetTimer(FrameId frame, u32 timerCode, f32 seconds);
void FrameKillTimer(FrameId frame, u32 timerCode);

// A tip is a frame that exists while the pointer is over its owner. With createBytes, createParam is copied; else it
// must stay valid.
enum FrameTipAnchor : u32 {  // a corner, an edge, or the centre
    FRAME_TIP_CENTRE = 0,
    FRAME_TIP_BOTTOM = 0x1,
    FRAME_TIP_LEFT = 0x2,
    FRAME_TIP_RIGHT = 0x4,
    FRAME_TIP_TOP = 0x8,
};
FRAME_BITS(FrameTipAnchor)

void FrameSetTip(FrameId owner, u32 styles, FrameProc proc, FrameParam createParam = nullptr,
                 u32 createBytes = 0);
void FrameSetTipPlacement(FrameId owner, FrameTipAnchor ownerAnchor, FrameTipAnchor tipAnchor,
                          const Coord2f & offset = {0, 0});  // default: at the owner's top right corner
void FrameClearTip(FrameId owner);
bool FrameHasTip(FrameId owner);

// --- The whole interface --------------------------------------------------------------------------

// Creates the root and registers the event handlers. Call it in the interactive event context.
void FrameInit(HGrDevice device);
void FrameShutdown();

bool FrameShowUi(bool show);  // counted like FrameShowCursor; returns whether the interface is shown
bool FrameIsUiShown();

constexpr u32 FRAME_LANGUAGE_KEEP_FONTS = 0x1;
constexpr u32 FRAME_LANGUAGE_TEMPORARY = 0x2;        // while the player holds a key
void FrameSetLanguage(u32 language, u32 flags = 0);  // call TextSetLanguage first

void FrameSetTextSize(i32 sizeClass);  // -1 to 2; scales the whole interface
i32 FrameGetTextSize();

// Fonts and text styles come from the game's tables. A font has glyph files for each language and size class.
struct FrameCharRange {
    u32 first;
    u32 last;
    u32 lineHeight = 0;  // line height that the glyphs were made for; 0: the font's
};
struct FrameFontDesc {
    u32 language;   // 0: for all languages without their own fonts
    u32 sizeClass;  // 0: the smallest
    u32 font;
    u32 flags;                           // GR_FONT_...
    Coord2u cell;                        // glyph cell in pixels
    u32 fileCount;                       // 0: the built-in font
    const char16_t * const * filenames;  // null: no file for this range
    const FrameCharRange * ranges;
};
void FrameFontRegister(const FrameFontDesc & font);
struct FrameFont {
    HGrFont handle;  // owned by the frame system; valid until the language or the text size changes
    f32 height;      // line height
    u32 fontFlags;
};
FrameFont FrameFontGet(u32 font);  // if the font does not exist, returns the next lower number
f32 FrameFontGetScale();           // scale of the current language and size class; 1: default

struct FrameTextStyle {
    u32 font = 0;
    u32 fontFlags = 0;
    u32 color = 0xFFFFFFFF;          // ARGB
    const char16_t * tag = nullptr;  // name in marked-up text
};
void FrameTextStyleRegister(u32 style, const FrameTextStyle & data);
u32 FrameTextStyleFind(const char16_t * tag);  // returns FRAME_TEXT_STYLE_DEFAULT if there is none
const FrameTextStyle & FrameTextStyleGet(u32 style);
