// Where frames lie. A queue holds those to lay out; a pass empties it once a picture. What a frame's new place
// changes for its children queues them in turn.
#include "base/rtl/log.h"
#include "engine/frame/frameint.h"
#include "engine/gr/view/grtrans.h"
#include <algorithm>
#include <cmath>

static constexpr f32 SAME = 0.1f;          // differences below are noise
static constexpr f32 NO_LIMIT = 100000;    // where a measure has none
static constexpr f32 PIXEL_SLACK = 0.01f;  // what sums of sizes are off
static constexpr Coord2f LEAST_SCREEN = {792, 536};
static constexpr f32 SMALL_DIAGONAL = 1280;
static constexpr f32 SMALL_SCREEN_SCALE = 0.9f;
static constexpr u32 MOST_ROUNDS = 100;

static TList<Frame, &Frame::layoutLink> s_queue;
static Coord2f s_root = {1024, 768};
static f32 s_pixel = 1;
static Coord2u s_screen;

// --- the screen

Coord2f FrameGetRootSize() { return s_root; }
f32 FrameGetPixelSize() { return s_pixel; }

void FrameSetScreenSize(Coord2u pixels) {
    const Coord2f size = {static_cast<f32>(pixels.x), static_cast<f32>(pixels.y)};
    f32 scale = FrameFontGetScale();
    f32 grow = 1;
    if (size.x < LEAST_SCREEN.x || size.y < LEAST_SCREEN.y) {
        const f32 part = std::min(size.y / LEAST_SCREEN.y, size.x / LEAST_SCREEN.x);
        if (part > 0) grow = 1 / part;
    } else if (size.x * size.x + size.y * size.y < SMALL_DIAGONAL * SMALL_DIAGONAL) {
        scale *= SMALL_SCREEN_SCALE;
    }
    s_pixel = 1 / scale;
    s_root = {size.x * grow * s_pixel, size.y * grow * s_pixel};
    if (pixels == s_screen) return;
    s_screen = pixels;
    FrameBroadcastSystem<FrameMsgScreenSize>();
}

f32 FrameRoundToPixel(f32 value) { return std::ceil(value / s_pixel - PIXEL_SLACK) * s_pixel; }

Rect2f FrameRoundToPixel(const Rect2f & rect) {
    return {FrameRoundToPixel(rect.x0), FrameRoundToPixel(rect.y0), FrameRoundToPixel(rect.x1),
            FrameRoundToPixel(rect.y1)};
}

static f32 RoundDown(f32 value) { return std::floor(value / s_pixel + PIXEL_SLACK) * s_pixel; }
static Rect2f RoundOutward(const Rect2f & rect) {
    return {RoundDown(rect.x0), RoundDown(rect.y0), FrameRoundToPixel(rect.x1), FrameRoundToPixel(rect.y1)};
}

static Rect2f ScreenRect() { return {0, 0, s_root.x, s_root.y}; }

// --- small geometry

static Coord2f SizeOf(const Rect2f & rect) { return {rect.x1 - rect.x0, rect.y1 - rect.y0}; }
static Coord2f Clamp(const Coord2f & size, const Coord2f & least) {
    return {std::max(size.x, least.x), std::max(size.y, least.y)};
}
static bool IsSame(f32 a, f32 b) { return std::fabs(a - b) <= SAME; }
static bool IsSame(const Coord2f & a, const Coord2f & b) { return IsSame(a.x, b.x) && IsSame(a.y, b.y); }
static bool IsSame(const Rect2f & a, const Rect2f & b) {
    return IsSame(a.x0, b.x0) && IsSame(a.y0, b.y0) && IsSame(a.x1, b.x1) && IsSame(a.y1, b.y1);
}
static Rect2f Meet(const Rect2f & a, const Rect2f & b) {  // what both cover
    const f32 x1 = std::min(a.x1, b.x1), y1 = std::min(a.y1, b.y1);
    return {std::min(std::max(a.x0, b.x0), x1), std::min(std::max(a.y0, b.y0), y1), x1, y1};
}
static Rect2f ShrinkBy(const Rect2f & rect, const FrameInsets & by) {
    const f32 x1 = rect.x1 - by.right, y1 = rect.y1 - by.top;
    return {std::min(rect.x0 + by.left, x1), std::min(rect.y0 + by.bottom, y1), x1, y1};
}

// --- placements. Both axes follow one rule: `near` is left or bottom, `far` right or top.

namespace {
struct Span {
    f32 a;
    f32 b;
};
}  // namespace
struct Axis {
    bool isNear;
    bool isFar;
    f32 room;  // the parent's client size
};

static Axis AxisX(const Frame * frame, u32 anchors) {
    return {(anchors & FRAME_ANCHOR_LEFT) != 0, (anchors & FRAME_ANCHOR_RIGHT) != 0,
            frame->parent->client.x1 - frame->parent->client.x0};
}
static Axis AxisY(const Frame * frame, u32 anchors) {
    return {(anchors & FRAME_ANCHOR_BOTTOM) != 0, (anchors & FRAME_ANCHOR_TOP) != 0,
            frame->parent->client.y1 - frame->parent->client.y0};
}

static Span Unpack(const Axis & axis, const Span & stored) {
    Span span = {axis.room / 2 - stored.a, axis.room / 2 + stored.b};
    if (axis.isNear && axis.isFar)
        span = {stored.a, axis.room - stored.b};
    else if (axis.isNear)
        span = stored;
    else if (axis.isFar)
        span = {axis.room - stored.a, axis.room - stored.b};
    return {span.a, std::max(span.a, span.b)};
}

static Span Pack(const Axis & axis, f32 position, f32 size) {
    const f32 end = position + size;
    if (axis.isNear && axis.isFar) return {position, axis.room - end};
    if (axis.isNear) return {position, end};
    if (axis.isFar) return {axis.room - position, axis.room - end};
    return {axis.room / 2 - position, end - axis.room / 2};
}

static void Resize(bool isNear, bool isFar, f32 size, f32 * a, f32 * b) {
    if (size < 0) size = 1;
    const f32 offset = (*b - *a) / 2;
    if (isNear && isFar) return;
    if (isNear) {
        *b = *a + size;
    } else if (isFar) {
        *a = *b + size;
    } else {
        *a = size / 2 - offset;
        *b = size / 2 + offset;
    }
}

Rect2f FrameRequestedRect(const Frame * frame) {
    if (!frame->parent) return ScreenRect();
    const FramePlacement & placement = frame->placement;
    const Span x = Unpack(AxisX(frame, placement.anchors), {placement.x0, placement.x1});
    const Span y = Unpack(AxisY(frame, placement.anchors), {placement.y0, placement.y1});
    return {x.a, y.a, x.b, y.b};
}

// --- what others set

void FrameQueueLayout(Frame * frame) {
    frame->layoutLink.Unlink();
    s_queue.LinkTail(frame);
}

static void Place(Frame * frame, const Coord2f & position, const Coord2f & size, FrameAnchors anchors) {
    if (!frame || !frame->parent) return;
    const Span x = Pack(AxisX(frame, anchors), position.x, size.x);
    const Span y = Pack(AxisY(frame, anchors), position.y, size.y);
    frame->placement = {anchors, x.a, y.a, x.b, y.b};
    FrameQueueLayout(frame);
}

void FrameSetRectAnchored(FrameId id, const Coord2f & position, const Coord2f & size, FrameAnchors anchors) {
    Place(FrameFromId(id), position, size, anchors);
}

void FrameSetRect(FrameId id, const Coord2f & position, const Coord2f & size) {
    Place(FrameFromId(id), position, size, FRAME_ANCHOR_LEFT | FRAME_ANCHOR_BOTTOM);
}

void FrameMove(FrameId id, const Coord2f & position) {
    constexpr FrameAnchors ANCHORS = FRAME_ANCHOR_LEFT | FRAME_ANCHOR_BOTTOM;
    Frame * frame = FrameFromId(id);
    if (!frame || !frame->parent) return;
    const Rect2f rect = FrameRequestedRect(frame);
    // Names over people who stand are told their place in each picture.
    if (frame->Is(FRAME_STATE_LAID_OUT) && frame->placement.anchors == ANCHORS && rect.x0 == position.x &&
        rect.y0 == position.y)
        return;
    Place(frame, position, SizeOf(rect), ANCHORS);
}

void FrameSetPositionFromTop(Frame * frame, const Coord2f & position) {
    const Coord2f size = SizeOf(FrameRequestedRect(frame));
    frame->placement = {FRAME_ANCHOR_LEFT | FRAME_ANCHOR_TOP, position.x, position.y + size.y,
                        position.x + size.x, position.y};
    FrameQueueLayout(frame);
}

Coord2f FrameGetPositionFromTop(const Frame * frame) {
    const Rect2f parent = frame->parent ? frame->parent->client : ScreenRect();
    return {frame->outer.x0 - parent.x0, parent.y1 - frame->outer.y1};
}

void FrameSetWidth(FrameId id, f32 width) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    const u32 anchors = frame->placement.anchors;
    Resize((anchors & FRAME_ANCHOR_LEFT) != 0, (anchors & FRAME_ANCHOR_RIGHT) != 0, width,
           &frame->placement.x0, &frame->placement.x1);
    FrameQueueLayout(frame);
}

void FrameSetHeight(FrameId id, f32 height) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    const u32 anchors = frame->placement.anchors;
    Resize((anchors & FRAME_ANCHOR_BOTTOM) != 0, (anchors & FRAME_ANCHOR_TOP) != 0, height,
           &frame->placement.y0, &frame->placement.y1);
    FrameQueueLayout(frame);
}

void FrameSetSize(FrameId id, const Coord2f & size) {
    FrameSetWidth(id, size.x);
    FrameSetHeight(id, size.y);
}

static void SetBound(Frame * frame, Coord2f * bound, const Coord2f & size) {
    const Coord2f whole = {std::nearbyint(size.x), std::nearbyint(size.y)};
    if (*bound == whole) return;
    *bound = whole;
    FrameQueueLayout(frame);
}

void FrameSetMinSize(FrameId id, const Coord2f & size) {
    if (Frame * frame = FrameFromId(id)) SetBound(frame, &frame->minSize, size);
}

void FrameSetMaxSize(FrameId id, const Coord2f & size) {
    if (Frame * frame = FrameFromId(id)) SetBound(frame, &frame->maxSize, size);
}

FramePlacement FrameGetPosition(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame ? frame->placement : FramePlacement{};
}

void FrameSetPosition(FrameId id, const FramePlacement & placement) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    frame->placement = placement;
    FrameQueueLayout(frame);
}

void FrameSetScrollOffset(FrameId id, const Coord2f & offset) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    const Coord2f whole = {std::nearbyint(offset.x), std::nearbyint(offset.y)};
    if (frame->Is(FRAME_STATE_SCROLLED) && frame->scroll == whole) return;
    if (!frame->Is(FRAME_STATE_SCROLLED)) FrameQueueLayout(frame);
    frame->state |= FRAME_STATE_SCROLLED;
    frame->scroll = whole;
    for (Frame * child : frame->children) FrameQueueLayout(child);
    FrameMouseInvalidateHover();
}

static void Invalidate(Frame * frame) {
    frame->state |= FRAME_STATE_SIZE_OWED;
    FrameQueueLayout(frame);
}

void FrameInvalidateLayout(FrameId id) {
    if (Frame * frame = FrameFromId(id)) Invalidate(frame);
}

// --- sizes

Coord2f FrameGetEffectiveMinSize(const Frame * frame) {
    Coord2f size = frame->minSize;
    if (size.x && size.y) return size;
    const Coord2f design = FrameFormGetMinSize(frame);
    return {size.x ? size.x : design.x, size.y ? size.y : design.y};
}

static f32 LimitOf(f32 limit, f32 least) { return limit > 0 ? std::max(limit, least) : NO_LIMIT; }

Coord2f FrameMeasure(Frame * frame, const Coord2f & limit) {
    const Coord2f least = FrameGetEffectiveMinSize(frame);
    const FrameInsets insets = FrameSend<FrameMsgInsets>(frame).insets;
    const Coord2f border = {insets.left + insets.right, insets.bottom + insets.top};
    const Coord2f room = {std::max(0.0f, LimitOf(limit.x, least.x) - border.x),
                          std::max(0.0f, LimitOf(limit.y, least.y) - border.y)};
    Coord2f size = FrameSend<FrameMsgMeasure>(frame, {room, {}}).size;
    if (frame->IsDead()) return {};
    if (!size.x || !size.y) {
        const Coord2f design = FrameFormGetSize(frame);
        if (!size.x) size.x = std::min(room.x, design.x);
        if (!size.y) size.y = std::min(room.y, design.y);
    }
    if (!size.x || !size.y) {
        const Coord2f children = FrameApplyAnchors(frame, room, true);
        if (frame->IsDead()) return {};
        if (!size.x) size.x = children.x;
        if (!size.y) size.y = children.y;
    }
    return {size.x + border.x, size.y + border.y};
}

Coord2f FrameCalcSize(FrameId id, const Coord2f & limit) {
    Frame * frame = FrameFromId(id);
    return frame ? FrameMeasure(frame, limit) : Coord2f{};
}

static void Recalc(Frame * frame) {
    FrameQueueParent(frame);
    if (frame->IsDead()) return;
    FrameNotify<ChildResized>(frame);
    if (frame->IsDead() || !frame->parent) return;
    const Coord2f requested = SizeOf(FrameRequestedRect(frame));
    const Coord2f design = FrameFormGetControlSize(frame, SizeOf(frame->parent->client));
    if ((!requested.x && !design.x) || (!requested.y && !design.y)) FrameQueueLayout(frame);
}

void FrameQueueParent(Frame * frame) {
    Frame * parent = frame->parent;
    if (!parent) return;
    if (frame->Has(FRAME_STYLE_SIZE_PARENT)) Recalc(parent);
    if (frame->Has(FRAME_STYLE_RELAYOUT_PARENT) && !parent->IsDead()) Invalidate(parent);
}

void FrameRecalcSize(FrameId id) {
    if (Frame * frame = FrameFromId(id)) Recalc(frame);
}

void FrameRelayout(FrameId id) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    Recalc(frame);
    if (!frame->IsDead()) Invalidate(frame);
}

// --- the layout of one frame

static Coord2f ProposedSize(Frame * frame) {
    const Coord2f parent = SizeOf(frame->parent->client);
    Coord2f size = SizeOf(FrameRequestedRect(frame));
    if (!size.x || !size.y) {
        const Coord2f design = FrameFormGetControlSize(frame, parent);
        if (!size.x) size.x = design.x;
        if (!size.y) size.y = design.y;
    }
    if (!size.x || !size.y) {
        const Coord2f limit = {size.x ? size.x : s_root.x, size.y ? size.y : s_root.y};
        const Coord2f wanted = FrameMeasure(frame, limit);
        if (!size.x) size.x = wanted.x;
        if (!size.y) size.y = wanted.y;
    }
    return Clamp(size, FrameGetEffectiveMinSize(frame));
}

static Coord2f ProposedOffset(const Frame * frame, const Coord2f & size) {
    if (FrameIsTip(frame)) return FrameGetTipPosition(size);  // its words may have come since
    const FramePlacement & placement = frame->placement;
    const Coord2f parent = SizeOf(frame->parent->client);
    if (placement.anchors & FRAME_ANCHOR_FORM) {
        if (!frame->formEntry) return {};
        const Coord2f position = FrameFormGetControlPosition(frame, parent, size);
        return {position.x, parent.y - position.y - size.y};
    }
    const Rect2f requested = FrameRequestedRect(frame);
    const bool growsDown = (placement.anchors & FRAME_ANCHOR_TOP) && requested.y0 == requested.y1;
    return {requested.x0, growsDown ? requested.y0 - size.y : requested.y0};
}

static Rect2f ProposedRect(Frame * frame) {
    const Frame * parent = frame->parent;
    if (!parent) return ScreenRect();
    if (frame->Has(FRAME_STYLE_FILL_PARENT)) return parent->client;
    const Coord2f size = ProposedSize(frame);
    if (frame->IsDead()) return {};
    Coord2f position = {(s_root.x - size.x) / 2, (s_root.y - size.y) / 2};
    if (!frame->Has(FRAME_STYLE_MODAL) || !frame->Has(FRAME_STYLE_POPUP)) {
        const Coord2f offset = ProposedOffset(frame, size);
        position = {parent->client.x0 + parent->scroll.x + offset.x,
                    parent->client.y0 + parent->scroll.y + offset.y};
    }
    return MathRectFromPosSize(position, size);
}

static Rect2f KeepOnScreen(Rect2f rect) {
    const f32 x = rect.x0 < 0 ? -rect.x0 : std::min(0.0f, s_root.x - rect.x1);
    const f32 y = rect.y0 < 0 ? -rect.y0 : std::min(0.0f, s_root.y - rect.y1);
    return Meet(MathRectAdd(rect, {x, y, x, y}), ScreenRect());
}

static Rect2f OuterClip(const Frame * frame) {
    return frame->IsOnTop() || !frame->parent ? ScreenRect() : RoundOutward(frame->parent->visible);
}

static Rect2f VisibleRect(const Frame * frame) {
    const Rect2f around = frame->IsOnTop() || !frame->parent ? ScreenRect() : frame->parent->visible;
    const bool cuts = frame->Has(FRAME_STYLE_VIEWPORT) || frame->Is(FRAME_STATE_SCROLLED);
    return cuts ? Meet(frame->client, around) : around;
}

template <class T>
static bool Store(T * stored, const T & value) {  // true: it is another one
    if (IsSame(*stored, value)) return false;
    *stored = value;
    return true;
}

static void TellMoved(Frame * frame) {
    const Rect2f & parent = frame->parent->client;
    FrameSend<FrameMsgMoved>(
        frame,
        {{frame->outer.x0 - parent.x0, frame->outer.y0 - parent.y0}, SizeOf(frame->outer), SizeOf(parent)});
}

static void TellSize(Frame * frame) {
    const Rect2f & client = frame->client;
    FrameSend<FrameMsgSize>(
        frame, {SizeOf(client), MathRectAdd(frame->outer, {-client.x0, -client.y0, -client.x0, -client.y0})});
}

static void Apply(Frame * frame, Rect2f rect) {
    if (!VERIFY(MathRectIsValid(rect))) return;
    if (frame->Has(FRAME_STYLE_POPUP)) rect = KeepOnScreen(rect);
    const Rect2f outerBefore = frame->outer, clientBefore = frame->client;
    const bool isOuterNew = Store(&frame->outer, rect);
    const Rect2f clip = OuterClip(frame);
    const bool isClipNew = Store(&frame->clip, clip);
    const Rect2f inside = {std::max(rect.x0, clip.x0), std::max(rect.y0, clip.y0), std::min(rect.x1, clip.x1),
                           std::min(rect.y1, clip.y1)};
    const u32 outside = MathRectIsEmpty(inside) ? u32{FRAME_STATE_OUTSIDE} : 0;
    FrameChangeState(frame, outside, FRAME_STATE_OUTSIDE);
    if (frame->IsDead()) return;
    const FrameInsets insets = FrameSend<FrameMsgInsets>(frame).insets;
    if (frame->IsDead()) return;
    const bool isClientNew = Store(&frame->client, ShrinkBy(frame->outer, insets));
    const bool isVisibleNew = Store(&frame->visible, VisibleRect(frame));

    // Layers are drawn from the client area's corner: they are built anew when that moves within the frame.
    const Coord2f corner = {frame->client.x0 - frame->outer.x0, frame->client.y0 - frame->outer.y0};
    const Coord2f cornerBefore = {clientBefore.x0 - outerBefore.x0, clientBefore.y0 - outerBefore.y0};
    const bool isClientSizeNew = !IsSame(SizeOf(clientBefore), SizeOf(frame->client));
    if (isClientSizeNew || !IsSame(SizeOf(outerBefore), SizeOf(frame->outer)) ||
        !IsSame(corner, cornerBefore))
        FrameContentOnLayout(frame, FRAME_LAYOUT_RESIZED);
    else if (isOuterNew || isClientNew || isVisibleNew || isClipNew)
        FrameContentOnLayout(frame, FRAME_LAYOUT_MOVED);

    if (isClientNew || isVisibleNew)
        for (Frame * child : frame->children) FrameQueueLayout(child);
    if (isClientSizeNew || frame->Is(FRAME_STATE_SIZE_OWED)) {
        frame->state &= ~FRAME_STATE_SIZE_OWED;
        TellSize(frame);
        if (frame->IsDead()) return;
    }
    if ((isOuterNew || !frame->Is(FRAME_STATE_LAID_OUT)) && frame->parent) TellMoved(frame);
}

static void LayOut(Frame * frame) {
    // It comes again when its parent has its place.
    if (frame->parent && !frame->parent->Is(FRAME_STATE_LAID_OUT)) return;
    const Rect2f rect = ProposedRect(frame);
    if (frame->IsDead()) return;
    Apply(frame, rect);
    if (frame->IsDead()) return;
    FrameApplyAnchors(frame, SizeOf(frame->client), false);
    if (frame->IsDead()) return;
    frame->state |= FRAME_STATE_LAID_OUT;
}

// A round lays out who was queued when it began. Frames that queue each other for ever go on with the next picture.
void FrameLayoutPass() {
    for (u32 round = 0; !s_queue.IsEmpty(); ++round) {
        if (round == MOST_ROUNDS) {
            LogMsgAt(LOG_NOTICE, __FILE__, __LINE__, "Frame: the layout does not settle");
            return;
        }
        TList<Frame, &Frame::layoutLink> due;
        due.Splice(s_queue);
        while (Frame * frame = due.PopHead()) LayOut(frame);
    }
}

void FrameRelayoutAll() {
    FrameList frames;
    if (FrameRoot()) frames.push_back(FrameRoot());
    for (usize index = 0; index < frames.size(); ++index) {
        Frame * frame = frames[index];
        frame->state &= ~FRAME_STATE_LAID_OUT;
        frame->outer = frame->client = frame->visible = {};
        FrameQueueLayout(frame);
        for (Frame * child : frame->children) frames.push_back(child);
    }
}

// --- what others ask

FrameGeometry FrameGetGeometry(FrameId id) {
    const Frame * frame = FrameFromIdOrRoot(id);
    if (!frame) return {};
    const Rect2f parent = frame->parent ? frame->parent->client : ScreenRect();
    return {{frame->outer.x0 - parent.x0, frame->outer.y0 - parent.y0},
            SizeOf(frame->outer),
            SizeOf(parent),
            static_cast<FrameAnchors>(frame->placement.anchors)};
}

Coord2f FrameMapPoint(FrameId fromId, const Coord2f & point, FrameId toId) {
    const Frame * from = FrameFromIdOrRoot(fromId);
    const Frame * to = FrameFromIdOrRoot(toId);
    if (!from || !to || !VERIFY(from != to)) return {};
    return {point.x + from->client.x0 - to->client.x0, point.y + from->client.y0 - to->client.y0};
}

Coord2f FrameMapScreenPoint(FrameId id, const Coord2f & point) {
    const Frame * frame = FrameFromId(id);
    if (!frame) return {};
    const Coord2f size = SizeOf(frame->client);
    return {(point.x + 1) / 2 * size.x, (point.y + 1) / 2 * size.y};
}

// --- how it is drawn

Rect2f FrameGetClip(const Frame * frame, FrameClip clip) {
    return clip == FRAME_CLIP_OUTER ? OuterClip(frame) : RoundOutward(frame->visible);
}

static f32 SnapToPixel(f32 value) { return std::nearbyint(value / s_pixel) * s_pixel; }

void FramePushTransforms(const Frame * frame, FrameClip which) {
    const Rect2f clip = FrameGetClip(frame, which);
    GrTransformPush(GR_TRANSFORM_CAMERA);
    GrTransformPush(GR_TRANSFORM_VIEW);
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformOrtho(GR_TRANSFORM_CAMERA, MathRectIsEmpty(clip) ? ScreenRect() : clip, 1);
    GrTransformTranslate(GR_TRANSFORM_VIEW,
                         {SnapToPixel(frame->client.x0), SnapToPixel(frame->client.y0), 0});
}

void FramePopTransforms() {
    GrTransformPop(GR_TRANSFORM_VIEW);
    GrTransformPop(GR_TRANSFORM_CAMERA);
}

void FrameSetPerspective(FrameId id, f32 fov, f32 zFar, u32 type) {
    constexpr f32 DESIGN_ASPECT = 4.0f / 3;
    const Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(fov > 0 && zFar > 0 && type <= GR_PERSPECTIVE_VERTICAL)) return;
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    if (MathRectIsEmpty(frame->visible)) return;
    const auto to = static_cast<EGrPerspectiveType>(type);
    const Coord2f size = SizeOf(frame->visible);
    if (to != GR_PERSPECTIVE_DIAGONAL)
        fov = GrTransformConvertFov(fov, DESIGN_ASPECT, GR_PERSPECTIVE_DIAGONAL, to);
    GrTransformPerspective(GR_TRANSFORM_CAMERA, fov, zFar, size.x / size.y, to);
}
