// Layout: the position and size of frames. Frames that need a layout are in a queue, which is processed once per
// tick. If the rectangle of a frame changes, its children are queued, too.
#include "base/rtl/log.h"
#include "engine/frame/frameint.h"
#include "engine/gr/view/grtrans.h"
#include <algorithm>
#include <cmath>

// Turns placements, stored as distances from anchored edges of the parent, into rectangles in root
// coordinates with y pointing up. Setters change the placement and queue the frame;
// FrameLayoutPass then proposes a rectangle for it, applies it and places its anchored children.
// ApplyRect updates the outer, clip, client and visible rectangles in that order and reports what
// changed. A frame waits until its parent is laid out. Handlers called on the way may destroy the
// frame, so the layout steps check for that before they go on. Rounding, measuring and clipping
// depend on s_pixelSize and s_rootSize.
static constexpr f32 TOLERANCE = 0.1f;            // units; smaller changes are ignored
static constexpr f32 UNLIMITED = 100000;          // units; sent with FrameMsgMeasure
static constexpr f32 ROUNDING_TOLERANCE = 0.01f;  // pixels; for rounding errors
static constexpr Coord2f MIN_SCREEN = {792, 536};
static constexpr f32 SMALL_SCREEN_DIAGONAL = 1280;
static constexpr f32 SMALL_SCREEN_SCALE = 0.9f;
static constexpr u32 MAX_PASSES = 100;

static TList<Frame, &Frame::layoutLink> s_layoutQueue;
static Coord2f s_rootSize = {1024, 768};
static f32 s_pixelSize = 1;
static Coord2u s_screenPixels;

// --- screen size

Coord2f FrameGetRootSize() { return s_rootSize; }
f32 FrameGetPixelSize() { return s_pixelSize; }

void FrameSetScreenSize(Coord2u pixels) {
    const Coord2f size = {static_cast<f32>(pixels.x), static_cast<f32>(pixels.y)};
    f32 scale = FrameFontGetScale();
    f32 enlargement = 1;
    if (size.x < MIN_SCREEN.x || size.y < MIN_SCREEN.y) {
        // The axis that falls short the most decides. At scale 1, 640 x 480 pixels give the
        // fraction 640 / 792, so the root becomes 792 x 594 units and keeps the screen's
        // proportions. A size of zero must not reach the division.
        const f32 fraction = std::min(size.y / MIN_SCREEN.y, size.x / MIN_SCREEN.x);
        if (fraction > 0) enlargement = 1 / fraction;
    } else if (size.x * size.x + size.y * size.y < SMALL_SCREEN_DIAGONAL * SMALL_SCREEN_DIAGONAL) {
        // Squares are compared to avoid a root. 800 x 600 has a diagonal of 1000 and is scaled,
        // which makes the root about 889 x 667 units at font scale 1; 1024 x 768 has exactly 1280
        // and is not.
        scale *= SMALL_SCREEN_SCALE;
    }
    s_pixelSize = 1 / scale;
    s_rootSize = {size.x * enlargement * s_pixelSize, size.y * enlargement * s_pixelSize};
    // The units above are updated even for an unchanged number of pixels, because the font scale
    // is read anew in each call. The new size is stored before the broadcast, so a handler that
    // sets the same size again does not start another one.
    if (pixels == s_screenPixels) return;
    s_screenPixels = pixels;
    FrameBroadcastSystem<FrameMsgScreenSize>();
}

// Rounds up, except for a tiny excess from rounding errors: with a pixel size of 1, 10.004 stays
// 10 and 10.2 becomes 11.
f32 FrameRoundToPixel(f32 value) { return std::ceil(value / s_pixelSize - ROUNDING_TOLERANCE) * s_pixelSize; }

Rect2f FrameRoundToPixel(const Rect2f & rect) {
    return {FrameRoundToPixel(rect.x0), FrameRoundToPixel(rect.y0), FrameRoundToPixel(rect.x1),
            FrameRoundToPixel(rect.y1)};
}

static f32 RoundDownToPixel(f32 value) {
    return std::floor(value / s_pixelSize + ROUNDING_TOLERANCE) * s_pixelSize;
}
// Grows the rectangle to whole pixels, so that clipping does not cut off a partly covered one.
// With a pixel size of 1, 10.4 to 20.2 becomes 10 to 21.
static Rect2f RoundOutward(const Rect2f & rect) {
    return {RoundDownToPixel(rect.x0), RoundDownToPixel(rect.y0), FrameRoundToPixel(rect.x1),
            FrameRoundToPixel(rect.y1)};
}

static Rect2f GetScreenRect() { return {0, 0, s_rootSize.x, s_rootSize.y}; }

// --- rectangles

static Coord2f GetRectSize(const Rect2f & rect) { return {rect.x1 - rect.x0, rect.y1 - rect.y0}; }
static Coord2f ClampToMin(const Coord2f & size, const Coord2f & minSize) {
    return {std::max(size.x, minSize.x), std::max(size.y, minSize.y)};
}
static bool IsNearlyEqual(f32 a, f32 b) { return std::fabs(a - b) <= TOLERANCE; }
static bool IsNearlyEqual(const Coord2f & a, const Coord2f & b) {
    return IsNearlyEqual(a.x, b.x) && IsNearlyEqual(a.y, b.y);
}
static bool IsNearlyEqual(const Rect2f & a, const Rect2f & b) {
    return IsNearlyEqual(a.x0, b.x0) && IsNearlyEqual(a.y0, b.y0) && IsNearlyEqual(a.x1, b.x1) &&
           IsNearlyEqual(a.y1, b.y1);
}
// Rectangles that do not meet give an empty result instead of an inverted one: 0 to 10 and 20 to
// 30 give 10 to 10.
static Rect2f Intersect(const Rect2f & a, const Rect2f & b) {
    const f32 x1 = std::min(a.x1, b.x1), y1 = std::min(a.y1, b.y1);
    return {std::min(std::max(a.x0, b.x0), x1), std::min(std::max(a.y0, b.y0), y1), x1, y1};
}
// If the insets need more than the whole length, the result is empty. A rectangle from 0 to 10
// with 8 on the left and 5 on the right ends up as 5 to 5.
static Rect2f ApplyInsets(const Rect2f & rect, const FrameInsets & insets) {
    const f32 x1 = rect.x1 - insets.right, y1 = rect.y1 - insets.top;
    return {std::min(rect.x0 + insets.left, x1), std::min(rect.y0 + insets.bottom, y1), x1, y1};
}

// --- placements on one axis: the near edge is left or bottom, the far one right or top

namespace {
struct Span {
    f32 start;
    f32 end;
};
}  // namespace
struct PlacementAxis {
    bool isAnchoredNear;
    bool isAnchoredFar;
    f32 parentSize;  // the parent's client size
};

// The frame must have a parent; the callers check this or return early for the root.
static PlacementAxis GetAxisX(const Frame * frame, u32 anchors) {
    return {(anchors & FRAME_ANCHOR_LEFT) != 0, (anchors & FRAME_ANCHOR_RIGHT) != 0,
            frame->parent->client.x1 - frame->parent->client.x0};
}
static PlacementAxis GetAxisY(const Frame * frame, u32 anchors) {
    return {(anchors & FRAME_ANCHOR_BOTTOM) != 0, (anchors & FRAME_ANCHOR_TOP) != 0,
            frame->parent->client.y1 - frame->parent->client.y0};
}

// Returns the edges in the parent. stored: the placement's x0 and x1, or y0 and y1.
static Span PlacementToEdges(const PlacementAxis & axis, const Span & stored) {
    // What the two stored numbers mean depends on the anchors. In a parent of 200: without
    // anchors, {30, 50} are distances outwards from the middle and give 70 to 150; with both, {10,
    // 20} are distances from the two edges and give 10 to 180; with far only, {60, 20} are both
    // distances from the far edge and give 140 to 180.
    Span span = {axis.parentSize / 2 - stored.start, axis.parentSize / 2 + stored.end};
    if (axis.isAnchoredNear && axis.isAnchoredFar)
        span = {stored.start, axis.parentSize - stored.end};
    else if (axis.isAnchoredNear)
        span = stored;
    else if (axis.isAnchoredFar)
        span = {axis.parentSize - stored.start, axis.parentSize - stored.end};
    // Edges that cross, as in a parent that is too small for its insets, give a length of zero,
    // which the layout takes as a length still to be calculated.
    return {span.start, std::max(span.start, span.end)};
}

// Reverses PlacementToEdges. With a far anchor in a parent of 200, position 140 and size 40 are
// stored as {60, 20}.
static Span EdgesToPlacement(const PlacementAxis & axis, f32 position, f32 size) {
    const f32 end = position + size;
    if (axis.isAnchoredNear && axis.isAnchoredFar) return {position, axis.parentSize - end};
    if (axis.isAnchoredNear) return {position, end};
    if (axis.isAnchoredFar) return {axis.parentSize - position, axis.parentSize - end};
    return {axis.parentSize / 2 - position, end - axis.parentSize / 2};
}

// The anchored edge stays where it is and the other one moves. With both anchors the length
// follows from the parent, so the size is ignored. Without anchors the middle of the frame stays:
// {30, 50} has its middle 10 beyond the parent's, and a size of 40 turns it into {10, 30}, which
// keeps that offset.
static void SetAxisSize(bool isAnchoredNear, bool isAnchoredFar, f32 size, f32 * start, f32 * end) {
    // Zero is kept, because it asks the layout to calculate the length.
    if (size < 0) size = 1;
    const f32 offset = (*end - *start) / 2;
    if (isAnchoredNear && isAnchoredFar) return;
    if (isAnchoredNear) {
        *end = *start + size;
    } else if (isAnchoredFar) {
        *start = *end + size;
    } else {  // both are distances from the middle of the parent
        *start = size / 2 - offset;
        *end = size / 2 + offset;
    }
}

// Relative to the corner of the parent's client area, without the scroll offset. This is the wish
// stored in the placement; the rectangle in use is frame->outer.
Rect2f FrameRequestedRect(const Frame * frame) {
    if (!frame->parent) return GetScreenRect();
    const FramePlacement & placement = frame->placement;
    const Span x = PlacementToEdges(GetAxisX(frame, placement.anchors), {placement.x0, placement.x1});
    const Span y = PlacementToEdges(GetAxisY(frame, placement.anchors), {placement.y0, placement.y1});
    return {x.start, y.start, x.end, y.end};
}

// --- requests for a new layout

void FrameQueueLayout(Frame * frame) {
    // A frame has one link for layout lists, so it is queued at most once. Queueing it again moves
    // it to the end.
    frame->layoutLink.Unlink();
    s_layoutQueue.LinkTail(frame);
}

// Converts with the parent's client size at the time of the call. From then on the distances from
// the anchors are fixed, so the frame follows its anchored edges when the parent is resized.
static void SetPlacement(Frame * frame, const Coord2f & position, const Coord2f & size,
                         FrameAnchors anchors) {
    if (!frame || !frame->parent) return;
    const Span x = EdgesToPlacement(GetAxisX(frame, anchors), position.x, size.x);
    const Span y = EdgesToPlacement(GetAxisY(frame, anchors), position.y, size.y);
    frame->placement = {anchors, x.start, y.start, x.end, y.end};
    FrameQueueLayout(frame);
}

void FrameSetRectAnchored(FrameId id, const Coord2f & position, const Coord2f & size, FrameAnchors anchors) {
    SetPlacement(FrameFromId(id), position, size, anchors);
}

void FrameSetRect(FrameId id, const Coord2f & position, const Coord2f & size) {
    SetPlacement(FrameFromId(id), position, size, FRAME_ANCHOR_LEFT | FRAME_ANCHOR_BOTTOM);
}

// Keeps the requested size, but replaces the anchors with left and bottom.
void FrameMove(FrameId id, const Coord2f & position) {
    constexpr FrameAnchors ANCHORS = FRAME_ANCHOR_LEFT | FRAME_ANCHOR_BOTTOM;
    Frame * frame = FrameFromId(id);
    if (!frame || !frame->parent) return;
    const Rect2f rect = FrameRequestedRect(frame);
    // Names above characters are moved in each tick, even if they stand still.
    if (frame->Is(FRAME_STATE_LAID_OUT) && frame->placement.anchors == ANCHORS && rect.x0 == position.x &&
        rect.y0 == position.y)
        return;
    SetPlacement(frame, position, GetRectSize(rect), ANCHORS);
}

void FrameSetPositionFromTop(Frame * frame, const Coord2f & position) {
    const Coord2f size = GetRectSize(FrameRequestedRect(frame));
    // Both y values are distances from the parent's top edge, the larger one for the frame's
    // bottom. At 10 from the top with a height of 30 they are 40 and 10.
    frame->placement = {FRAME_ANCHOR_LEFT | FRAME_ANCHOR_TOP, position.x, position.y + size.y,
                        position.x + size.x, position.y};
    FrameQueueLayout(frame);
}

// Reads the applied rectangle, so a position that was just set shows up only after the next
// layout.
Coord2f FrameGetPositionFromTop(const Frame * frame) {
    const Rect2f parent = frame->parent ? frame->parent->client : GetScreenRect();
    return {frame->outer.x0 - parent.x0, parent.y1 - frame->outer.y1};
}

void FrameSetWidth(FrameId id, f32 width) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    const u32 anchors = frame->placement.anchors;
    SetAxisSize((anchors & FRAME_ANCHOR_LEFT) != 0, (anchors & FRAME_ANCHOR_RIGHT) != 0, width,
                &frame->placement.x0, &frame->placement.x1);
    FrameQueueLayout(frame);
}

void FrameSetHeight(FrameId id, f32 height) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    const u32 anchors = frame->placement.anchors;
    SetAxisSize((anchors & FRAME_ANCHOR_BOTTOM) != 0, (anchors & FRAME_ANCHOR_TOP) != 0, height,
                &frame->placement.y0, &frame->placement.y1);
    FrameQueueLayout(frame);
}

void FrameSetSize(FrameId id, const Coord2f & size) {
    FrameSetWidth(id, size.x);
    FrameSetHeight(id, size.y);
}

static void SetSizeLimit(Frame * frame, Coord2f * sizeLimit, const Coord2f & size) {
    // Rounding comes before the comparison, so changes below one unit do not cause needless
    // layouts.
    const Coord2f rounded = {std::nearbyint(size.x), std::nearbyint(size.y)};
    if (*sizeLimit == rounded) return;
    *sizeLimit = rounded;
    FrameQueueLayout(frame);
}

void FrameSetMinSize(FrameId id, const Coord2f & size) {
    if (Frame * frame = FrameFromId(id)) SetSizeLimit(frame, &frame->minSize, size);
}

void FrameSetMaxSize(FrameId id, const Coord2f & size) {
    if (Frame * frame = FrameFromId(id)) SetSizeLimit(frame, &frame->maxSize, size);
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
    const Coord2f rounded = {std::nearbyint(offset.x), std::nearbyint(offset.y)};
    if (frame->Is(FRAME_STATE_SCROLLED) && frame->scrollOffset == rounded) return;
    // The first offset also turns on clipping to the client area in GetVisibleRect, so the frame
    // itself needs a layout. Later offsets only move the children.
    if (!frame->Is(FRAME_STATE_SCROLLED)) FrameQueueLayout(frame);
    frame->state |= FRAME_STATE_SCROLLED;
    frame->scrollOffset = rounded;
    for (Frame * child : frame->children) FrameQueueLayout(child);
    // The children shift under the mouse even if the mouse itself stands still.
    FrameMouseInvalidateHover();
}

static void InvalidateLayout(Frame * frame) {
    // Makes ApplyRect send FrameMsgSize even if the client size stays the same.
    frame->state |= FRAME_STATE_SEND_SIZE;
    FrameQueueLayout(frame);
}

void FrameInvalidateLayout(FrameId id) {
    if (Frame * frame = FrameFromId(id)) InvalidateLayout(frame);
}

// --- preferred sizes

Coord2f FrameGetEffectiveMinSize(const Frame * frame) {
    Coord2f size = frame->minSize;
    // Each axis is resolved separately: the frame's own minimum wins, and zero falls back to the
    // form.
    if (size.x && size.y) return size;
    const Coord2f formSize = FrameFormGetMinSize(frame);
    return {size.x ? size.x : formSize.x, size.y ? size.y : formSize.y};
}

// A limit of zero or less means that there is none. A positive one is raised to the minimum size,
// since the frame will not become smaller than that.
static f32 ToMeasureLimit(f32 limit, f32 minSize) { return limit > 0 ? std::max(limit, minSize) : UNLIMITED; }

// Asks three sources in turn: the frame's answer to FrameMsgMeasure, the design size from the
// form, and the space its anchored children need. Each source fills only the lengths that are
// still zero. Insets are taken off the limit first and added to the result: a limit of 200 with
// insets of 5 on both sides offers 190, and a measured 120 returns 130.
Coord2f FrameCalcSize(Frame * frame, const Coord2f & limit) {
    const Coord2f minSize = FrameGetEffectiveMinSize(frame);
    const FrameInsets insets = FrameSend<FrameMsgInsets>(frame).insets;
    const Coord2f border = {insets.left + insets.right, insets.bottom + insets.top};
    const Coord2f available = {std::max(0.0f, ToMeasureLimit(limit.x, minSize.x) - border.x),
                               std::max(0.0f, ToMeasureLimit(limit.y, minSize.y) - border.y)};
    Coord2f size = FrameSend<FrameMsgMeasure>(frame, {available, {}}).size;
    if (frame->IsDestroyed()) return {};
    if (!size.x || !size.y) {
        const Coord2f formSize = FrameFormGetDesignSize(frame);
        if (!size.x) size.x = std::min(available.x, formSize.x);
        if (!size.y) size.y = std::min(available.y, formSize.y);
    }
    if (!size.x || !size.y) {
        // Only measures here; the children are placed by LayOutFrame once the client area is
        // known.
        const Coord2f children = FrameApplyAnchors(frame, available, FRAME_MEASURE);
        if (frame->IsDestroyed()) return {};
        if (!size.x) size.x = children.x;
        if (!size.y) size.y = children.y;
    }
    return {size.x + border.x, size.y + border.y};
}

Coord2f FrameCalcSize(FrameId id, const Coord2f & limit) {
    Frame * frame = FrameFromId(id);
    return frame ? FrameCalcSize(frame, limit) : Coord2f{};
}

static void RecalcSize(Frame * frame) {
    // Ancestors come first. This calls RecalcSize for the parent and so climbs as long as each
    // frame has FRAME_STYLE_SIZE_PARENT, and ends at the root at the latest.
    FrameInvalidateParentLayout(frame);
    if (frame->IsDestroyed()) return;
    FrameNotify<ChildResized>(frame);
    if (frame->IsDestroyed() || !frame->parent) return;
    const Coord2f requested = GetRectSize(FrameRequestedRect(frame));
    const Coord2f formSize = FrameFormGetControlSize(frame, GetRectSize(frame->parent->client));
    // A frame is laid out again only if neither its placement nor the form fixes one of its
    // lengths, because then its content decides.
    if ((!requested.x && !formSize.x) || (!requested.y && !formSize.y)) FrameQueueLayout(frame);
}

void FrameInvalidateParentLayout(Frame * frame) {
    Frame * parent = frame->parent;
    if (!parent) return;
    if (frame->Has(FRAME_STYLE_SIZE_PARENT)) RecalcSize(parent);
    // RecalcSize has run handlers by now, which may have destroyed the parent.
    if (frame->Has(FRAME_STYLE_RELAYOUT_PARENT) && !parent->IsDestroyed()) InvalidateLayout(parent);
}

void FrameRecalcSize(FrameId id) {
    if (Frame * frame = FrameFromId(id)) RecalcSize(frame);
}

// Goes further than FrameRecalcSize: the frame is queued even if its size is fixed, and it gets
// FrameMsgSize in any case.
void FrameRelayout(FrameId id) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    RecalcSize(frame);
    if (!frame->IsDestroyed()) InvalidateLayout(frame);
}

// --- layout of a frame

static Coord2f CalcProposedSize(Frame * frame) {
    const Coord2f parent = GetRectSize(frame->parent->client);
    Coord2f size = GetRectSize(FrameRequestedRect(frame));
    // A length of zero in the placement is filled from the form, and if that has none either, from
    // the preferred size.
    if (!size.x || !size.y) {
        const Coord2f formSize = FrameFormGetControlSize(frame, parent);
        if (!size.x) size.x = formSize.x;
        if (!size.y) size.y = formSize.y;
    }
    if (!size.x || !size.y) {
        // A known length is passed on as the limit, so that the other is measured to match it,
        // such as the height of text at a given width. An unknown one is limited by the root.
        const Coord2f limit = {size.x ? size.x : s_rootSize.x, size.y ? size.y : s_rootSize.y};
        const Coord2f preferred = FrameCalcSize(frame, limit);
        if (!size.x) size.x = preferred.x;
        if (!size.y) size.y = preferred.y;
    }
    // The minimum comes last and so overrides an explicitly requested size, too.
    return ClampToMin(size, FrameGetEffectiveMinSize(frame));
}

static Coord2f CalcProposedOffset(const Frame * frame, const Coord2f & size) {
    if (FrameIsTip(frame)) return FrameGetTipPosition(size);  // its text may have been decoded since
    const FramePlacement & placement = frame->placement;
    const Coord2f parent = GetRectSize(frame->parent->client);
    if (placement.anchors & FRAME_ANCHOR_FORM) {
        if (!frame->formEntry) return {};
        const Coord2f position = FrameFormGetControlPosition(frame, parent, size);
        // The form counts from the top and the layout from the bottom. In a parent of 200, a
        // control of height 30 at 10 from the top starts at 160.
        return {position.x, parent.y - position.y - size.y};
    }
    const Rect2f requested = FrameRequestedRect(frame);
    // A frame anchored at the top without a height is stored as a single line. It hangs down from
    // there: at 150 with a calculated height of 40 it starts at 110.
    const bool growsDown = (placement.anchors & FRAME_ANCHOR_TOP) && requested.y0 == requested.y1;
    return {requested.x0, growsDown ? requested.y0 - size.y : requested.y0};
}

static Rect2f CalcProposedRect(Frame * frame) {
    const Frame * parent = frame->parent;
    if (!parent) return GetScreenRect();
    // Ignores the placement, the minimum size and the parent's scroll offset.
    if (frame->Has(FRAME_STYLE_FILL_PARENT)) return parent->client;
    const Coord2f size = CalcProposedSize(frame);
    if (frame->IsDestroyed()) return {};
    Coord2f position = {(s_rootSize.x - size.x) / 2, (s_rootSize.y - size.y) / 2};
    // A modal popup keeps the centre of the screen, whatever its placement says. Other frames are
    // offset from the parent's client corner and move with its scroll offset.
    if (!frame->Has(FRAME_STYLE_MODAL) || !frame->Has(FRAME_STYLE_POPUP)) {
        const Coord2f offset = CalcProposedOffset(frame, size);
        position = {parent->client.x0 + parent->scrollOffset.x + offset.x,
                    parent->client.y0 + parent->scrollOffset.y + offset.y};
    }
    return MathRectFromPosSize(position, size);
}

// Moves the rectangle before cutting it, so that only one larger than the screen loses anything.
// On a root 1024 wide, 1000 to 1100 moves to 924 to 1024, while -10 to 1100 moves to 0 to 1110 and
// is cut at 1024.
static Rect2f KeepOnScreen(Rect2f rect) {
    const f32 shiftX = rect.x0 < 0 ? -rect.x0 : std::min(0.0f, s_rootSize.x - rect.x1);
    const f32 shiftY = rect.y0 < 0 ? -rect.y0 : std::min(0.0f, s_rootSize.y - rect.y1);
    return Intersect(MathRectAdd(rect, {shiftX, shiftY, shiftX, shiftY}), GetScreenRect());
}

// Popups and overlays may extend beyond their parent, so only the screen clips them.
static Rect2f GetOuterClip(const Frame * frame) {
    return frame->IsPopupOrOverlay() || !frame->parent ? GetScreenRect()
                                                       : RoundOutward(frame->parent->visibleRect);
}

static Rect2f GetVisibleRect(const Frame * frame) {
    const Rect2f parentVisible =
        frame->IsPopupOrOverlay() || !frame->parent ? GetScreenRect() : frame->parent->visibleRect;
    // Without either of these, a frame does not clip its children, and they can show outside its
    // client area.
    const bool isClipped = frame->Has(FRAME_STYLE_VIEWPORT) || frame->Is(FRAME_STATE_SCROLLED);
    return isClipped ? Intersect(frame->client, parentVisible) : parentVisible;
}

// A change within the tolerance is not stored, so slow movement adds up against the old value
// until it counts: after 10, 10.06 is ignored and 10.12 is stored.
template <class T>
static bool SetIfChanged(T * stored, const T & value) {  // returns whether the value has changed
    if (IsNearlyEqual(*stored, value)) return false;
    *stored = value;
    return true;
}

// The frame must have a parent.
static void SendMoved(Frame * frame) {
    const Rect2f & parent = frame->parent->client;
    FrameSend<FrameMsgMoved>(frame, {{frame->outer.x0 - parent.x0, frame->outer.y0 - parent.y0},
                                     GetRectSize(frame->outer),
                                     GetRectSize(parent)});
}

// The outer rectangle is sent relative to the client corner. With a left inset of 5, its x0 is -5.
static void SendSize(Frame * frame) {
    const Rect2f & client = frame->client;
    FrameSend<FrameMsgSize>(
        frame,
        {GetRectSize(client), MathRectAdd(frame->outer, {-client.x0, -client.y0, -client.x0, -client.y0})});
}

static void ApplyRect(Frame * frame, Rect2f rect) {
    if (!VERIFY(MathRectIsValid(rect))) return;
    if (frame->Has(FRAME_STYLE_POPUP)) rect = KeepOnScreen(rect);
    // SetIfChanged overwrites both below, and the old values are needed to tell a resize from a
    // move.
    const Rect2f oldOuter = frame->outer, oldClient = frame->client;
    const bool isOuterChanged = SetIfChanged(&frame->outer, rect);
    const Rect2f clip = GetOuterClip(frame);
    const bool isClipChanged = SetIfChanged(&frame->clip, clip);
    const Rect2f visiblePart = {std::max(rect.x0, clip.x0), std::max(rect.y0, clip.y0),
                                std::min(rect.x1, clip.x1), std::min(rect.y1, clip.y1)};
    const u32 outside = MathRectIsEmpty(visiblePart) ? u32{FRAME_STATE_OUTSIDE} : 0;
    FrameChangeState(frame, outside, FRAME_STATE_OUTSIDE);
    if (frame->IsDestroyed()) return;
    const FrameInsets insets = FrameSend<FrameMsgInsets>(frame).insets;
    if (frame->IsDestroyed()) return;
    const bool isClientChanged = SetIfChanged(&frame->client, ApplyInsets(frame->outer, insets));
    // Reads the client rectangle that was just updated, so it must come after it.
    const bool isVisibleChanged = SetIfChanged(&frame->visibleRect, GetVisibleRect(frame));

    // The origin of the layers is the corner of the client area. If it moves within the frame, they are rebuilt.
    const Coord2f corner = {frame->client.x0 - frame->outer.x0, frame->client.y0 - frame->outer.y0};
    const Coord2f oldCorner = {oldClient.x0 - oldOuter.x0, oldClient.y0 - oldOuter.y0};
    const bool isClientSizeChanged = !IsNearlyEqual(GetRectSize(oldClient), GetRectSize(frame->client));
    if (isClientSizeChanged || !IsNearlyEqual(GetRectSize(oldOuter), GetRectSize(frame->outer)) ||
        !IsNearlyEqual(corner, oldCorner))
        FrameContentOnLayout(frame, FRAME_LAYOUT_RESIZED);
    else if (isOuterChanged || isClientChanged || isVisibleChanged || isClipChanged)
        FrameContentOnLayout(frame, FRAME_LAYOUT_MOVED);

    // The position and clipping of children derive from these two rectangles.
    if (isClientChanged || isVisibleChanged)
        for (Frame * child : frame->children) FrameQueueLayout(child);
    if (isClientSizeChanged || frame->Is(FRAME_STATE_SEND_SIZE)) {
        // Cleared before sending, so that a handler can ask for another FrameMsgSize.
        frame->state &= ~FRAME_STATE_SEND_SIZE;
        SendSize(frame);
        if (frame->IsDestroyed()) return;
    }
    // FRAME_STATE_LAID_OUT is still missing during the first layout, so the frame hears its
    // position at least once, even if the rectangle did not change.
    if ((isOuterChanged || !frame->Is(FRAME_STATE_LAID_OUT)) && frame->parent) SendMoved(frame);
}

static void LayOutFrame(Frame * frame) {
    // The parent's layout will queue the frame again.
    if (frame->parent && !frame->parent->Is(FRAME_STATE_LAID_OUT)) return;
    const Rect2f rect = CalcProposedRect(frame);
    if (frame->IsDestroyed()) return;
    ApplyRect(frame, rect);
    if (frame->IsDestroyed()) return;
    // Needs the client area from ApplyRect, since the children are placed inside it.
    FrameApplyAnchors(frame, GetRectSize(frame->client), FRAME_PLACE);
    if (frame->IsDestroyed()) return;
    // Children queued by ApplyRect come up in the next pass. They would be turned away above if
    // this were not set by then.
    frame->state |= FRAME_STATE_LAID_OUT;
}

// Each pass lays out the frames that were queued when it began. The number of passes is limited, because frames can
// keep queueing each other; the rest follows in the next tick.
void FrameLayoutPass() {
    for (u32 pass = 0; !s_layoutQueue.IsEmpty(); ++pass) {
        if (pass == MAX_PASSES) {
            LogMsgAt(LOG_NOTICE, __FILE__, __LINE__, "Frame: the layout does not settle");
            return;
        }
        // FrameQueueLayout unlinks a frame from whichever list it is in. A frame still waiting
        // here that is queued again therefore moves to the next pass and is not laid out twice.
        TList<Frame, &Frame::layoutLink> frames;
        frames.Splice(s_layoutQueue);
        while (Frame * frame = frames.PopHead()) LayOutFrame(frame);
    }
}

void FrameRelayoutAll() {
    FrameList frames;
    if (FrameRoot()) frames.push_back(FrameRoot());
    // The list grows while it is walked, so an index is used, which stays valid when the vector
    // reallocates. Parents come before their children.
    for (usize index = 0; index < frames.size(); ++index) {
        Frame * frame = frames[index];
        // Without this state, children wait for their parent. The emptied rectangles make
        // ApplyRect see a change and report it.
        frame->state &= ~FRAME_STATE_LAID_OUT;
        frame->outer = frame->client = frame->visibleRect = {};
        FrameQueueLayout(frame);
        for (Frame * child : frame->children) frames.push_back(child);
    }
}

// --- queries

FrameGeometry FrameGetGeometry(FrameId id) {
    const Frame * frame = FrameFromIdOrRoot(id);
    if (!frame) return {};
    const Rect2f parent = frame->parent ? frame->parent->client : GetScreenRect();
    return {{frame->outer.x0 - parent.x0, frame->outer.y0 - parent.y0},
            GetRectSize(frame->outer),
            GetRectSize(parent),
            static_cast<FrameAnchors>(frame->placement.anchors)};
}

// Client rectangles share the root's coordinates, so the distance between their corners is enough.
// From a client corner at 100 to one at 30, x = 5 becomes 75.
Coord2f FrameMapPoint(FrameId fromId, const Coord2f & point, FrameId toId) {
    const Frame * from = FrameFromIdOrRoot(fromId);
    const Frame * to = FrameFromIdOrRoot(toId);
    if (!from || !to || !VERIFY(from != to)) return {};
    return {point.x + from->client.x0 - to->client.x0, point.y + from->client.y0 - to->client.y0};
}

// Maps the range -1 to 1 to the client area: in a width of 200, 0 becomes 100.
Coord2f FrameMapScreenPoint(FrameId id, const Coord2f & point) {
    const Frame * frame = FrameFromId(id);
    if (!frame) return {};
    const Coord2f size = GetRectSize(frame->client);
    return {(point.x + 1) / 2 * size.x, (point.y + 1) / 2 * size.y};
}

// --- transforms for rendering

Rect2f FrameGetClip(const Frame * frame, FrameClip clip) {
    return clip == FRAME_CLIP_OUTER ? GetOuterClip(frame) : RoundOutward(frame->visibleRect);
}

static f32 SnapToPixel(f32 value) { return std::nearbyint(value / s_pixelSize) * s_pixelSize; }

// Saves the camera and view transforms and replaces them, so each call needs a FramePopTransforms.
// The camera covers the clip rectangle, and the view puts the origin at the client corner.
void FramePushTransforms(const Frame * frame, FrameClip clip) {
    const Rect2f clipRect = FrameGetClip(frame, clip);
    GrTransformPush(GR_TRANSFORM_CAMERA);
    GrTransformPush(GR_TRANSFORM_VIEW);
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    // An empty rectangle would leave the projection without an extent.
    GrTransformOrtho(GR_TRANSFORM_CAMERA, MathRectIsEmpty(clipRect) ? GetScreenRect() : clipRect, 1);
    // Snapped to whole pixels, so that the content does not begin between two of them.
    GrTransformTranslate(GR_TRANSFORM_VIEW,
                         {SnapToPixel(frame->client.x0), SnapToPixel(frame->client.y0), 0});
}

void FramePopTransforms() {
    // Reverse order of the pushes.
    GrTransformPop(GR_TRANSFORM_VIEW);
    GrTransformPop(GR_TRANSFORM_CAMERA);
}

void FrameSetPerspective(FrameId id, f32 fov, f32 zFar, u32 type) {
    constexpr f32 DESIGN_ASPECT = 4.0f / 3;
    const Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(fov > 0 && zFar > 0 && type <= GR_PERSPECTIVE_VERTICAL)) return;
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    // The camera is already reset here, and the division by the height below is avoided.
    if (MathRectIsEmpty(frame->visibleRect)) return;
    const auto perspective = static_cast<EGrPerspectiveType>(type);
    const Coord2f size = GetRectSize(frame->visibleRect);
    // The conversion uses a fixed aspect ratio, so the resulting angle does not depend on the
    // frame's shape. That enters only through the aspect ratio of the visible part below.
    if (perspective != GR_PERSPECTIVE_DIAGONAL)
        fov = GrTransformConvertFov(fov, DESIGN_ASPECT, GR_PERSPECTIVE_DIAGONAL, perspective);
    GrTransformPerspective(GR_TRANSFORM_CAMERA, fov, zFar, size.x / size.y, perspective);
}
