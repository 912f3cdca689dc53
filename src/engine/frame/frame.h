// frame.h - frames: what every window, control and panel of the interface is made of.
//
// A frame is a rectangle in one tree, known by a small number. What it does is told by a stack of class
// procedures, which is the frames' way of inheriting: FrameCreate gets the top one, which names the class that it
// stands on, and so on down. A message reaches the top class; what a class does not do itself it passes down with
// FrameCallBaseProc. framemsg.h has the messages.
//
//     FrameId ok = FrameCreate(window, 0, CHILD_OK, CtlBtnProc, text, u"BtnOk");
//
// Frames talk in three ways, all of them at once and on this thread: a message to one frame (FrameSend), a
// notification that a frame raises about itself and its parent hears (FrameNotify), and a broadcast to all frames
// that subscribed to its type (FrameBroadcast).
//
// Any handler may create, hide or destroy any frame, also its own. The number of a destroyed frame stays unused
// until the next step of the event loop: who calls others and goes on asks FrameIsValid. Most calls with a number
// that names no frame are a fault of the caller, and do nothing.
//
// Once a picture, the frame system lays out what changed place or size, asks for the content that changed, and
// draws. An interface at rest costs nothing but the drawing.
//
// Units: the interface has units of its own, one or a little more a pixel, so that it looks alike on all screens.
// y grows upwards. A frame's children and content are placed from the lower left corner of its client area.
//
// Everything here runs on the thread of the interactive event context; FrameBroadcast and FrameSetKeyRemap also
// work before it runs.
#pragma once
#include "engine/frame/framemsg.h"
#include "engine/gr/grtypes.h"
#include <vector>

template <class T>
class TArray;
enum class CodedChar : char16_t;  // of a coded string (engine/text/text.h)

// Flags of one kind go together with |, and no other kind can take their place.
#define FRAME_BITS(Type)                                                                                     \
    constexpr Type operator|(Type a, Type b) {                                                               \
        return static_cast<Type>(static_cast<u32>(a) | static_cast<u32>(b));                                 \
    }

// --- Life -----------------------------------------------------------------------------------------

// Styles. The bits from FRAME_STYLE_EX on belong to the classes.
constexpr u32 FRAME_STYLE_HIDDEN = 0x1;  // these two hold at the start
constexpr u32 FRAME_STYLE_DISABLED = 0x2;
constexpr u32 FRAME_STYLE_EPHEMERAL = 0x8;  // a menu: goes with a click elsewhere, Escape, or the next menu
constexpr u32 FRAME_STYLE_MODAL = 0x10;     // while it is there, nothing outside of it gets input
constexpr u32 FRAME_STYLE_POPUP = 0x20;     // above the other frames, and kept on the screen
constexpr u32 FRAME_STYLE_VIEWPORT = 0x40;  // cuts its children, and draws a scene: FrameMsgRender
constexpr u32 FRAME_STYLE_FILL_PARENT = 0x80;
// When it comes, goes or changes size, the parent lays out again.
constexpr u32 FRAME_STYLE_RELAYOUT_PARENT = 0x100;
constexpr u32 FRAME_STYLE_SIZE_PARENT = 0x200;  // ... the parent's size is found anew
// Both: what most parts of a window have.
constexpr u32 FRAME_STYLE_SIZED = FRAME_STYLE_RELAYOUT_PARENT | FRAME_STYLE_SIZE_PARENT;
constexpr u32 FRAME_STYLE_OVERLAY = 0x400;  // above every popup
constexpr u32 FRAME_STYLE_EX = 0x1000;

// childCode: by which the parent finds it, and knows it in notifications. name: by which forms place it. Gives
// none when the frame was destroyed again before it was complete, or its parent is on its way out.
FrameId FrameCreate(FrameId parent, u32 styles, u32 childCode, FrameProc proc,
                    FrameParam createParam = nullptr, const char16_t * name = nullptr);
void FrameDestroy(FrameId frame);  // with all in it; one that is being created goes when it is complete
void FrameDestroyChildren(FrameId frame);
bool FrameClose(FrameId frame);  // asks it and its parent first; true when it is gone

bool FrameIsValid(FrameId frame);  // any number may be asked about
bool FrameIsDestroying(FrameId frame);

// --- Classes --------------------------------------------------------------------------------------

void FrameCallBaseProc(const FrameMsg & msg);  // hands the message to the class below

// A further class on top of a frame; null for none yet. Gives its index.
u32 FrameSubclass(FrameId frame, FrameProc proc, u32 classFlags = 0);
void FrameSetClassProc(FrameId frame, u32 classIndex, FrameProc proc, u32 classFlags = 0);
void FrameUnsubclass(FrameId frame, u32 classIndex);  // the top one; it is not told
void FrameSubclassFlags(FrameId frame, FrameProc proc, u32 set, u32 clear);
bool FrameHasClass(FrameId frame, FrameProc proc);

constexpr u32 FRAME_CLASS_DISPATCHABLE = 0x80000000;  // the system's own bit among the class flags

// --- Messages -------------------------------------------------------------------------------------

void FrameSendRaw(FrameId frame, u32 id, void * data, const void * type);
void FrameBroadcastRaw(u32 id, void * data, const void * type);

template <class M>
void FrameSend(FrameId frame, M && msg) {
    using Msg = std::remove_cvref_t<M>;
    static_assert(FrameMsgId<Msg>() >= FRAME_MSG_EX, "only the frame system sends its own messages");
    FrameSendRaw(frame, FrameMsgId<Msg>(), const_cast<Msg *>(&msg), &FRAME_MSG_TYPE<Msg>);
}
// Answers are in the struct:
//     return FrameQuery<PsGetSelection>(page).selection;
//     return FrameQuery(list, GetItemData{{index, 0}}).value.data;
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
// The message at hand, whatever it is, to another frame.
void FrameForward(FrameId frame, const FrameMsg & msg);

// To the parent. Whatever struct it is, it needs no number; answers are in it, as in a message.
void FrameNotifyRaw(FrameId frame, void * data, const void * type);
template <class N>
    requires std::is_class_v<std::remove_cvref_t<N>>
void FrameNotify(FrameId frame, N && notification) {
    using Notification = std::remove_cvref_t<N>;
    FrameNotifyRaw(frame, const_cast<Notification *>(&notification), &FRAME_MSG_TYPE<Notification>);
}
// What a child tells, as if it were the frame's.
void FrameForwardNotify(FrameId frame, const FrameNotifyMsg & notify);

void FrameSubscribeType(FrameId frame, const void * type);
void FrameUnsubscribeType(FrameId frame, const void * type);
template <class M>
void FrameSubscribe(FrameId frame) {  // once is enough; a frame's subscriptions go with it
    FrameSubscribeType(frame, &FRAME_MSG_TYPE<M>);
}
template <class M>
void FrameUnsubscribe(FrameId frame) {
    FrameUnsubscribeType(frame, &FRAME_MSG_TYPE<M>);
}

// --- The tree -------------------------------------------------------------------------------------

enum FrameRelative : u32 {
    FRAME_FIRST_BY_DEPTH,  // the lowest
    FRAME_FIRST,           // in the order of the children
    FRAME_NEXT_BY_DEPTH,
    FRAME_LAST,
    FRAME_PREV_BY_DEPTH,
    FRAME_NEXT,
    FRAME_PREV,
    FRAME_LAST_BY_DEPTH,
};

enum FrameOrder : u32 {
    FRAME_ORDER_AFTER,   // the sibling; without one, at the front
    FRAME_ORDER_BEFORE,  // without one, at the end
};

FrameId FrameGetChild(FrameId parent, u32 childCode);  // the oldest one with this code, or none
FrameId FrameGetParent(FrameId frame);
FrameId FrameGetRelative(FrameId parent, FrameRelative relative, FrameId child = FRAME_NONE);
u32 FrameGetChildId(FrameId frame);                       // its child code
std::vector<FrameId> FrameGetChildren(FrameId parent);    // in their order
bool FrameIsDescendant(FrameId ancestor, FrameId frame);  // a frame lies in itself too
void FrameSetDepth(FrameId frame, i32 depth);             // among its siblings: the higher one lies above
void FrameSetSiblingOrder(FrameId frame, FrameOrder order, FrameId sibling);  // among the children
void FrameActivate(FrameId frame);  // brings the popup that it lies in to the front

// --- State ----------------------------------------------------------------------------------------

bool FrameEnable(FrameId frame, bool enable);  // both give the state that holds now
bool FrameShow(FrameId frame, bool show);
bool FrameIsEnabled(FrameId frame);        // itself
bool FrameIsEnabledInTree(FrameId frame);  // and all that it lies in, up to a popup
bool FrameIsShown(FrameId frame);          // itself
bool FrameIsVisible(FrameId frame);        // and all that it lies in

u32 FrameTestStyles(FrameId frame, u32 mask);
void FrameSetUserData(FrameId frame, uptr data);  // one word for whoever owns the frame
uptr FrameGetUserData(FrameId frame);
void FrameSetHideWithUi(FrameId frame, bool hide);  // with FrameShowUi; true at the start

// --- Place and size -------------------------------------------------------------------------------

// Which edges of the parent a frame keeps its distance to. With both of an axis it stretches, with neither it
// keeps its distance to the middle.
enum FrameAnchors : u32 {
    FRAME_ANCHOR_NONE = 0,
    FRAME_ANCHOR_FORM = 0x1,  // where its form puts it
    FRAME_ANCHOR_LEFT = 0x2,
    FRAME_ANCHOR_BOTTOM = 0x4,
    FRAME_ANCHOR_RIGHT = 0x8,
    FRAME_ANCHOR_TOP = 0x10,
};
FRAME_BITS(FrameAnchors)

// As it is stored, {x0, x1} of an axis are: both edges' distances inward when it stretches; the left and right edge
// from the left, or from the right, both leftward; the reach to the left and to the right of the middle.
struct FramePlacement {
    u32 anchors = FRAME_ANCHOR_FORM;  // FrameAnchors; a number, as preferences keep it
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

// A size of 0 is found: in the form, by FrameMsgMeasure, or from the anchored children.
void FrameSetRect(FrameId frame, const Coord2f & position, const Coord2f & size);
void FrameSetRectAnchored(FrameId frame, const Coord2f & position, const Coord2f & size,
                          FrameAnchors anchors);
void FrameMove(FrameId frame, const Coord2f & position);
void FrameSetSize(FrameId frame, const Coord2f & size);
void FrameSetWidth(FrameId frame, f32 width);
void FrameSetHeight(FrameId frame, f32 height);
void FrameSetMinSize(FrameId frame, const Coord2f & size);  // in whole units; 0: the form's
void FrameSetMaxSize(FrameId frame, const Coord2f & size);  // for the player's hand; 0: none

FramePlacement FrameGetPosition(FrameId frame);
void FrameSetPosition(FrameId frame, const FramePlacement & placement);

FrameGeometry FrameGetGeometry(FrameId frame);                     // as it was last laid out
Coord2f FrameCalcSize(FrameId frame, const Coord2f & limit);       // the size that it wants; limit 0: none
void FrameRecalcSize(FrameId frame);                               // its content has another size
void FrameInvalidateLayout(FrameId frame);                         // it gets FrameMsgSize again
void FrameRelayout(FrameId frame);                                 // both
void FrameSetScrollOffset(FrameId frame, const Coord2f & offset);  // shifts the children

Coord2f FrameMapPoint(FrameId from, const Coord2f & point, FrameId to);
// From -1 to 1 each way into its client area.
Coord2f FrameMapScreenPoint(FrameId frame, const Coord2f & point);

f32 FrameGetPixelSize();           // in units
f32 FrameRoundToPixel(f32 value);  // up
Rect2f FrameRoundToPixel(const Rect2f & rect);

// In FrameMsgRender, and until the next frame draws. type: an EGrPerspectiveType.
void FrameSetPerspective(FrameId frame, f32 fov, f32 zFar, u32 type);

// --- Placing children one after the other ------------------------------------------------------------

// A rectangle of free space shrinks as children take their part of it.
enum FrameMargins : u32 {
    FRAME_MARGIN_BOTTOM = 0x1,
    FRAME_MARGIN_CENTRE = 0x2,  // on each axis without another bit
    FRAME_MARGIN_LEFT = 0x4,
    FRAME_MARGIN_RIGHT = 0x8,
    FRAME_MARGIN_TOP = 0x10,
    FRAME_MARGIN_EDGES = 0x1D,
    FRAME_MARGIN_FILL_WIDTH = 0x20,
    FRAME_MARGIN_FILL_HEIGHT = 0x40,
    FRAME_MARGIN_USE_WIDTH = 0x80,  // the free space loses it
    FRAME_MARGIN_USE_HEIGHT = 0x100,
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
    Coord2f given = {};
    Coord2f position = {};  // from here on the answer
    Coord2f size = {};
};

void FrameMarginsPlace(FrameId frame, FrameMargins flags, Rect2f * margins,
                       FrameMarginsParams * params = nullptr);
// The same without moving the frame; `occupied` grows by what it takes.
void FrameMarginsMeasure(FrameId frame, FrameMargins flags, Rect2f * margins, Coord2f * occupied,
                         FrameMarginsParams * params = nullptr);
void FrameMarginsInset(f32 distance, FrameMargins edges, Rect2f * margins);
void FrameMarginsAddSpace(f32 distance, FrameMargins edges, Rect2f * margins, Coord2f * occupied);

// --- Children that the frame keeps in order itself -----------------------------------------------------
//
// Text fields keep their scroll bar so. Windows place their children by forms, or when their size changes.

enum FrameLayout : u32 {
    FRAME_LAYOUT_ABOVE = 0x1,  // of the sibling
    FRAME_LAYOUT_RIGHT_OF = 0x2,
    FRAME_LAYOUT_LEFT_OF = 0x4,
    FRAME_LAYOUT_BELOW = 0x8,
    FRAME_LAYOUT_BESIDE_BAND = 0x10,  // of the sibling's whole column or row
    FRAME_LAYOUT_SPACED = 0x20,       // a line's height away
    FRAME_LAYOUT_BOTTOM = 0x40,       // of the frame; beside a sibling, level with its edge
    FRAME_LAYOUT_CENTRE = 0x80,
    FRAME_LAYOUT_LEFT = 0x100,
    FRAME_LAYOUT_RIGHT = 0x200,
    FRAME_LAYOUT_TOP = 0x400,
    FRAME_LAYOUT_ANCHORED = 0x800,  // at a point of the frame, not beside a sibling
    FRAME_LAYOUT_FILL_WIDTH = 0x10000,
    FRAME_LAYOUT_FILL_HEIGHT = 0x20000,
    FRAME_LAYOUT_NO_MEASURE_HEIGHT = 0x40000,  // does not count for the frame's own size
    FRAME_LAYOUT_NO_MEASURE_WIDTH = 0x80000,
    // As high as the sibling beside it, as wide as the one above or below.
    FRAME_LAYOUT_MATCH_SIBLING = 0x100000,
    FRAME_LAYOUT_MAX_SIBLING = 0x200000,   // ... at most
    FRAME_LAYOUT_MIN_SIBLING = 0x400000,   // ... at least
    FRAME_LAYOUT_SKIP_HIDDEN = 0x4000000,  // takes no room while it is hidden
};
FRAME_BITS(FrameLayout)

constexpr u32 FRAME_PREVIOUS_ANCHOR = ~0u;  // as the sibling: the one anchored before
void FrameAnchorChild(FrameId frame, u32 childCode, FrameLayout flags,
                      u32 siblingCode = FRAME_PREVIOUS_ANCHOR);

// --- Forms ----------------------------------------------------------------------------------------

// A form is the design of a window: where each child lies, and what it does when the window is larger. Forms come
// from profiles, whose sections are forms and whose keys are the names that children were created with:
//
//     [Gold]
//     DefSize = 200, 80
//     BtnOk = 10, 50, 80, 20, LT        ; x, y from the top, width, height, edges, least width, least height
//
// or from tables. A form meets the children that are there when it is set.
enum FrameFormBits : u32 {
    FRAME_FORM_BOTTOM = 0x1,
    FRAME_FORM_LEFT = 0x2,
    FRAME_FORM_RIGHT = 0x4,
    FRAME_FORM_TOP = 0x8,
    FRAME_FORM_SCREEN = 0x10,  // of the screen in place of the parent
};
FRAME_BITS(FrameFormBits)

struct FrameFormControl {
    u32 childCode;
    i32 x;
    i32 y;  // downwards
    u32 width;
    u32 height;
    FrameFormBits edges;
    u32 minWidth = 0;
    u32 minHeight = 0;
};

bool FrameLoadForms(const char16_t * filename);
bool FrameHasForm(const char16_t * formName);
void FrameSetForm(FrameId frame, const char16_t * formName);  // FRAME_ROOT: the screen's own
void FrameSetFormFromTable(FrameId frame, const char16_t * formName, Coord2u size, u32 count,
                           const FrameFormControl * controls);  // unless there is one of this name

// --- Content --------------------------------------------------------------------------------------

// In FrameMsgDraw or FrameMsgContentRequest, and only to layers that are asked for. Rectangles move to whole pixels. Who
// passes `model` gets a handle of his own, and closes it.

struct FrameUvRect {  // a part of a texture, from 0 to 1, y downwards
    Coord2f position = {0, 0};
    Coord2f size = {1, 1};
};
struct FrameArt {  // a picture in a file, its sides powers of two, at least as wide as high
    const char16_t * filename;
    Coord2u dims;
    GrTexOp texOp = GR_TEXOP_BLEND_ALPHA;
    u32 texFlags = 0;
};
struct FrameArtRegion {  // in pixels, y downwards
    Coord2u position;
    Coord2u size;
};

void FrameContentAddArt(FrameId frame, const Rect2f & rect, const FrameArt & art,
                        const FrameArtRegion & region, FrameLayer layer, HGrModel * model = nullptr);
// Nine slices: the borders keep their size, one unit a pixel; what is between them is stretched.
void FrameContentAddArtSliced(FrameId frame, const Rect2f & rect, const FrameArt & art,
                              const FrameInsets & borders, FrameLayer layer, HGrModel * model = nullptr);
void FrameContentAddArtSlicedThirds(FrameId frame, const Rect2f & rect, const FrameArt & art,
                                    FrameLayer layer, HGrModel * model = nullptr);
void FrameContentAddMaterial(FrameId frame, const Rect2f & rect, HGrMaterial material,
                             const FrameUvRect & texels, FrameLayer layer, HGrModel * model = nullptr);
void FrameContentAddColor(FrameId frame, const Rect2f & rect, u32 color, FrameLayer layer,
                          HGrModel * model = nullptr);  // ARGB
void FrameContentAddOutline(FrameId frame, const Rect2f & rect, u32 color, u32 dashes, FrameLayer layer);
// Shares them.
void FrameContentAddModels(FrameId frame, u32 count, const HGrModel * models, FrameLayer layer);

void FrameContentClear(FrameId frame);  // all layers are painted anew
void FrameContentClearLayers(FrameId frame, u32 layers);
void FrameShowCaret(FrameId frame);  // it blinks from now on: a caret that moves is seen

// Asks the frame's classes to paint a part.
void FrameContentRequest(FrameId frame, u32 kind, uptr value, const Rect2f & rect, FrameLayer layer,
                         HGrModel * model = nullptr);
// A class to stand on: paints every part that it is asked for in one colour.
void FrameDefProc(const FrameMsg & msg);

enum FrameFade : u32 {
    FRAME_FADE_PLAIN = 0,
    FRAME_FADE_DESTROY = 0x1,      // the frame, at the end
    FRAME_FADE_FOCUS = 0x2,        // it gets the keyboard at the end
    FRAME_FADE_FROM_SOURCE = 0x4,  // begins there at once, in place of where it is
};
FRAME_BITS(FrameFade)

f32 FrameGetOpacity(FrameId frame);
// 0 to 1; of its children too. A running fade goes on from there.
void FrameSetOpacity(FrameId frame, f32 opacity);
void FrameFadeOpacity(FrameId frame, f32 source, f32 target, f32 seconds, FrameFade flags = FRAME_FADE_PLAIN);
void FrameSetOwnOpacity(FrameId frame, bool own);  // it gets FrameMsgOpacity and cares for its models
void FrameSetCustomDraw(FrameId frame, bool on);   // whether it gets FrameMsgRender

// --- Text -----------------------------------------------------------------------------------------

constexpr u32 FRAME_TEXT_STYLE_DEFAULT = ~0u;  // the frame's own

enum FrameTextLayoutFlags : u32 {
    FRAME_TEXT_PLAIN = 0,  // from the top left, in as many lines as fit
    FRAME_TEXT_CENTRE = 0x1,
    FRAME_TEXT_RIGHT = 0x2,
    FRAME_TEXT_MIDDLE = 0x4,
    FRAME_TEXT_BOTTOM = 0x8,
    FRAME_TEXT_SINGLE_LINE = 0x10,
};
FRAME_BITS(FrameTextLayoutFlags)

struct FrameText {
    const char16_t * text;
    u32 chars = ~0u;  // up to the terminator
    Rect2f rect = {};
    FrameTextLayoutFlags layout = FRAME_TEXT_PLAIN;
    u32 style = FRAME_TEXT_STYLE_DEFAULT;
    u32 fontFlags = 0;  // GR_FONT_..., with those of the style
    u32 color = 0;      // ARGB; 0: the style's
};

struct FrameTextLine {
    const char16_t * text;
    u32 chars;     // drawn
    u32 consumed;  // with the blanks behind them
    Rect2f rect;
};
struct FrameTextLayoutParams {  // what else is wanted; each may be null
    Rect2f * bounds = nullptr;
    u32 * chars = nullptr;                    // laid out, of all lines
    TArray<FrameTextLine> * lines = nullptr;  // appended
    Coord2f * pen = nullptr;  // {right, down} of the rectangle's top left corner: where to go on
};

void FrameContentAddText(FrameId frame, const FrameText & text, FrameLayer layer = FRAME_LAYER_TEXT,
                         TArray<HGrModel> * models = nullptr);
Coord2f FrameMeasureText(FrameId frame, const FrameText & text);
// A model a line, for whoever places them himself; he closes them.
void FrameTextLayout(FrameId frame, const FrameText & text, FrameTextLayoutParams * params,
                     TArray<HGrModel> * models);

void FrameSetTextStyle(FrameId frame, u32 style);  // a new frame has its parent's
f32 FrameGetFontHeight(FrameId frame);
f32 FrameTextStyleGetFontHeight(u32 style);
bool FrameTextCanBeginLine(char16_t sign);  // a full stop cannot

// Coded text in the player's language comes as FrameMsgDecodedText, at once when it is known. A second request with the same
// param takes the place of the first.
void FrameDecodeText(FrameId frame, const CodedChar * text, uptr param = 0);
void FrameCancelDecode(FrameId frame, uptr param);

void FrameSetTitle(FrameId frame, const CodedChar * text);
const char16_t * FrameGetTitle(FrameId frame);               // empty until it is decoded
void FrameSetHotkey(FrameId frame, const CodedChar * text);  // the name of the key that opens it
const char16_t * FrameGetHotkey(FrameId frame);

// --- Image lists: many small pictures of one size on few textures ------------------------------------------

HANDLE_TYPE(HFrameImageList);

struct FrameImageKind {
    GrFormat format = GR_FORMAT_ARGB8888;  // of the textures
    GrTexOp texOp = GR_TEXOP_BLEND_ALPHA;
    u32 texFlags = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_ALPHA;
};

HFrameImageList FrameImageListCreate(const FrameImageKind & kind, Coord2u imageDims);
HFrameImageList FrameImageListCreateFromArt(const FrameImageKind & kind, Coord2u imageDims, Coord2u artDims,
                                            const char16_t * filename, u32 count);
void FrameImageListAddLayer(HFrameImageList list, const FrameImageKind & kind);  // a second one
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
// sourceLevel: a smaller version of the source, each level half as large as the one before.
void FrameImageListBlt(HFrameImageList list, u32 image, HGrTexture source, Coord2u sourcePosition = {0, 0},
                       FrameImageBlt flags = FRAME_IMAGE_BLT_PLAIN, u32 sourceLevel = 0);
void FrameImageListBltRect(HFrameImageList list, u32 image, Coord2u offset, HGrTexture source,
                           const FrameArtRegion & region, FrameImageBlt flags = FRAME_IMAGE_BLT_PLAIN,
                           u32 sourceLevel = 0);

// The caller closes what these give. texels: where the image lies in it.
HGrMaterial FrameImageListGetTexture(HFrameImageList list, u32 image, FrameUvRect * texels);
HGrTexture FrameImageListCopyToTexture(HFrameImageList list, u32 image, FrameUvRect * texels);

void FrameContentAddImage(FrameId frame, const Rect2f & rect, HFrameImageList list, u32 image,
                          FrameLayer layer, HGrModel * model = nullptr);

// --- Keys -----------------------------------------------------------------------------------------

// A key goes to the frame with the focus, unless a frame that registered for it comes first.
enum FrameKeyBits : u32 {
    FRAME_KEY_PLAIN = 0,
    FRAME_KEY_PRIORITY = 0x1,  // before the focus
    FRAME_KEY_ALT = 0x2,       // held; without it, not held
    FRAME_KEY_ANY_MODIFIERS = 0x4,
    FRAME_KEY_CTRL = 0x8,
    FRAME_KEY_REPEAT = 0x10,  // also while it stays down
    FRAME_KEY_SHIFT = 0x20,
};
FRAME_BITS(FrameKeyBits)

bool FrameSetFocus(FrameId frame);  // or none; false when it could not be
FrameId FrameGetFocus();
bool FrameHasFocus(FrameId frame);

// An OsKey or a game action.
void FrameRegisterKey(FrameId frame, u32 key, FrameKeyBits flags = FRAME_KEY_PLAIN);
void FrameUnregisterKey(FrameId frame, u32 key, FrameKeyBits flags = FRAME_KEY_PLAIN);
void FrameUnregisterKeys(FrameId frame);
// All typed text, before the focus.
void FrameRegisterChars(FrameId frame, FrameKeyBits flags = FRAME_KEY_PLAIN);
void FrameUnregisterChars(FrameId frame);

// The player's key map: one entry an OsKey, what frames see in its place.
void FrameSetKeyRemap(u32 count, const u32 * keyMap);
void FrameGetKeyRemap(u32 count, u32 * keyMap);
// The keys that are this one; index 0 at first.
bool FrameKeyRemapEnum(u32 key, u32 * enumIndex, u32 * osKey);

// --- The mouse ------------------------------------------------------------------------------------

enum FrameMouseBits : u32 {
    FRAME_MOUSE_NONE = 0,
    FRAME_MOUSE_LEFT = 0x1,  // bit k: button k. This one and HOVER hold at the start
    FRAME_MOUSE_MIDDLE = 0x2,
    FRAME_MOUSE_RIGHT = 0x4,
    FRAME_MOUSE_DROP = 0x8,  // things can be dropped on it
    FRAME_MOUSE_HOVER = 0x10,
    FRAME_MOUSE_WHEEL = 0x20,
    FRAME_MOUSE_ALL = ~0u,
};
FRAME_BITS(FrameMouseBits)

void FrameSetMouseFlags(FrameId frame, FrameMouseBits set, FrameMouseBits clear);
void FrameIgnoreMouse(FrameId frame);  // clears all: the pointer meets what lies below
FrameId FrameGetMouseFocus();
bool FrameHasMouseFocus(FrameId frame);

struct FrameDragDesc {
    u32 type = 0;
    const void * data = nullptr;
    u32 bytes = 0;  // copied; 0: `data` is a word of the caller's own
    FrameButton button = FRAME_BUTTON_LEFT;
    bool dropsAtPress = false;  // of the button, in place of its release
};
void FrameDragStart(FrameId source, const FrameDragDesc & drag);
void FrameDragCancel();
FrameId FrameDragImageCreate(u32 styles, FrameProc proc, FrameParam createParam, const Coord2f & size,
                             const Coord2f & hotSpot);  // a frame that follows the pointer
void FrameDragImageDestroy();

// --- Cursors --------------------------------------------------------------------------------------

enum FrameCursor : u32 {
    FRAME_CURSOR_ARROW,
    FRAME_CURSOR_HAND,
    FRAME_CURSOR_SIZE_WIDTH,
    FRAME_CURSOR_SIZE_HEIGHT,
    FRAME_CURSOR_SIZE_NESW,  // from the lower left to the upper right
    FRAME_CURSOR_SIZE_NWSE,
    FRAME_CURSORS,
};

// Pictures of 32 x 32; the hot spot counts in pixels from the top left.
void FrameSetSystemCursorFile(FrameCursor cursor, const char16_t * filename, Coord2i hotSpot);
void FrameSetCursor(FrameId frame, FrameCursor cursor);  // while the pointer is over the frame
void FrameSetCursorFile(FrameId frame, const char16_t * filename, Coord2i hotSpot);  // at once
void FrameCursorBlendFile(FrameId frame, const char16_t * filename);  // a picture over its cursor
void FrameCursorBlendTexture(FrameId frame, HGrTexture texture);
void FrameClearCursor(FrameId frame);
void FrameShowCursor(bool show);  // counts: who hides it shows it again

// --- Timers and tips ------------------------------------------------------------------------------

// Once: FrameMsgTimer. A frame has one timer of each code.
void FrameSetTimer(FrameId frame, u32 timerCode, f32 seconds);
void FrameKillTimer(FrameId frame, u32 timerCode);

// A tip is a frame that is made when the pointer rests on its owner. The createParam is copied, unless it has no
// size.
enum FrameTipAnchor : u32 {  // a corner, an edge, or the middle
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
                          const Coord2f & offset = {0,
                                                    0});  // at first the tip stands on the owner's top right
void FrameClearTip(FrameId owner);
bool FrameHasTip(FrameId owner);

// --- The whole interface --------------------------------------------------------------------------

void FrameInit(HGrDevice device);  // makes the root and takes the input; within the interactive event context
void FrameShutdown();

bool FrameShowUi(bool show);  // counts: who hides the interface shows it again. Gives whether it is shown
bool FrameIsUiShown();

constexpr u32 FRAME_LANGUAGE_KEEP_FONTS = 0x1;
constexpr u32 FRAME_LANGUAGE_TEMPORARY = 0x2;        // the player holds a key to see it
void FrameSetLanguage(u32 language, u32 flags = 0);  // after TextSetLanguage

void FrameSetTextSize(i32 sizeClass);  // -1 to 2; everything grows with the text
i32 FrameGetTextSize();

// Fonts and text styles, from the game's tables. A font is a set of glyph files a language and size class.
struct FrameCharRange {
    u32 first;
    u32 last;
    u32 lineHeight = 0;  // that its letters were made for; 0: the font's
};
struct FrameFontDesc {
    u32 language;   // 0 serves those without fonts of their own
    u32 sizeClass;  // from 0
    u32 font;
    u32 flags;                           // GR_FONT_...
    Coord2u cell;                        // pixels
    u32 fileCount;                       // 0: the built-in font
    const char16_t * const * filenames;  // null entries: no file for this range
    const FrameCharRange * ranges;
};
void FrameFontRegister(const FrameFontDesc & font);
struct FrameFont {
    HGrFont handle;  // the frame system's own: good until the language or the text size changes
    f32 height;      // of a line
    u32 fontFlags;
};
FrameFont FrameFontGet(u32 font);  // for a number that is not there, the nearest one below
f32 FrameFontGetScale();           // of this size class and language, 1 for the usual one

struct FrameTextStyle {
    u32 font = 0;
    u32 fontFlags = 0;
    u32 color = 0xFFFFFFFF;          // ARGB
    const char16_t * tag = nullptr;  // by which marked-up text knows it
};
void FrameTextStyleRegister(u32 style, const FrameTextStyle & data);
u32 FrameTextStyleFind(const char16_t * tag);  // FRAME_TEXT_STYLE_DEFAULT: none
const FrameTextStyle & FrameTextStyleGet(u32 style);
