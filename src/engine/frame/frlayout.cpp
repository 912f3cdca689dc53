// Anchored children: the frame lays them out itself, each at a point of the frame or beside a previous one.
//
// The points are the intersections of three columns and three rows (bands). Each point has a rectangle that grows
// with the children there. These rectangles determine how much space the frame needs.
#include "engine/frame/frameint.h"
#include <algorithm>

namespace {
// Places the anchored children of a frame in the order in which they were added, or measures how
// much room they need. For each anchor the code looks up the sibling it refers to, derives a size
// and a position per axis, and extends the rectangle of the point the child belongs to. A child
// can refer only to siblings placed before it in the same pass. Measuring and placing share this
// path, but measuring moves nothing and ends by combining the rectangles into a needed size.
// Coordinates have y pointing up, so the near row is the bottom one.
enum Band : u32 {  // index of a column or a row
    BAND_NEAR,     // left column or bottom row
    BAND_MIDDLE,
    BAND_FAR,
    BAND_COUNT,
};

struct PlacedChild {
    u32 childCode;
    Rect2f rect;
    FrameLayout anchorPoint;  // flags of the point that it belongs to
};

// The state of one pass. It lives on the stack of FrameApplyAnchors, so a nested layout of a child
// has its own.
struct AnchorLayout {
    Frame * frame;
    Coord2f available;
    bool isMeasuring;
    Rect2f anchorPointRects[BAND_COUNT][BAND_COUNT];  // [column][row]
    std::vector<PlacedChild> placedChildren;
};
}  // namespace

constexpr u32 BESIDE_X = FRAME_LAYOUT_RIGHT_OF | FRAME_LAYOUT_LEFT_OF;
constexpr u32 BESIDE_Y = FRAME_LAYOUT_ABOVE | FRAME_LAYOUT_BELOW;

static f32 GetWidth(const Rect2f & rect) { return rect.x1 - rect.x0; }
static f32 GetHeight(const Rect2f & rect) { return rect.y1 - rect.y0; }
static f32 GetSpacing() { return FrameTextStyleGetFontHeight(0); }

// Without a flag for either side the result is the middle, and the left flag wins if both are set.
// GetRow works alike, with the bottom flag winning.
static Band GetColumn(u32 flags) {
    return flags & FRAME_LAYOUT_LEFT ? BAND_NEAR : flags & FRAME_LAYOUT_RIGHT ? BAND_FAR : BAND_MIDDLE;
}
static Band GetRow(u32 flags) {
    return flags & FRAME_LAYOUT_BOTTOM ? BAND_NEAR : flags & FRAME_LAYOUT_TOP ? BAND_FAR : BAND_MIDDLE;
}

// Each rectangle starts without area at its own point, at 0, 100 and 200 for a width of 200.
// LayOutChild then extends it.
static void InitAnchorPointRects(AnchorLayout * layout) {
    for (u32 column = 0; column < BAND_COUNT; ++column)
        for (u32 row = 0; row < BAND_COUNT; ++row) {
            const f32 x = layout->available.x * static_cast<f32>(column) / 2;
            const f32 y = layout->available.y * static_cast<f32>(row) / 2;
            layout->anchorPointRects[column][row] = {x, y, x, y};
        }
}

// --- the sibling

static const PlacedChild * FindSibling(const AnchorLayout & layout, u32 childCode) {
    // Searched from the end, so if a child was anchored more than once, its latest place counts.
    // The result points into the vector and is valid until the next child is added.
    const auto match =
        std::find_if(layout.placedChildren.rbegin(), layout.placedChildren.rend(),
                     [&](const PlacedChild & placed) { return placed.childCode == childCode; });
    return match == layout.placedChildren.rend() ? nullptr : &*match;
}

// Returns the extent of the column and of the row of a point.
static Rect2f CalcBandRect(const AnchorLayout & layout, u32 flags) {
    const u32 column = GetColumn(flags), row = GetRow(flags);
    Rect2f band = layout.anchorPointRects[column][row];
    // The horizontal extent comes from all rows of the column, the vertical extent from all
    // columns of the row.
    for (u32 other = 0; other < BAND_COUNT; ++other) {
        band.x0 = std::min(band.x0, layout.anchorPointRects[column][other].x0);
        band.x1 = std::max(band.x1, layout.anchorPointRects[column][other].x1);
        band.y0 = std::min(band.y0, layout.anchorPointRects[other][row].y0);
        band.y1 = std::max(band.y1, layout.anchorPointRects[other][row].y1);
    }
    return band;
}

static Rect2f GetSiblingRect(const AnchorLayout & layout, const PlacedChild * sibling, u32 flags) {
    if (!sibling) return {};
    Rect2f rect = sibling->rect;
    // Without this flag the child goes next to the sibling itself. With it, the facing side moves
    // out to the edge of the whole column or row: if the sibling ends at 80 but its column at 120,
    // a child to the right starts from 120.
    if (!(flags & FRAME_LAYOUT_BESIDE_BAND)) return rect;
    const Rect2f band = CalcBandRect(layout, sibling->anchorPoint);
    if (flags & FRAME_LAYOUT_RIGHT_OF) rect.x1 = band.x1;
    if (flags & FRAME_LAYOUT_LEFT_OF) rect.x0 = band.x0;
    if (flags & FRAME_LAYOUT_ABOVE) rect.y1 = band.y1;
    if (flags & FRAME_LAYOUT_BELOW) rect.y0 = band.y0;
    return rect;
}

// --- one axis

// How a child is positioned on one axis: beside its sibling (isAfter, isBefore), or aligned with the sibling's edge
// or centre.
struct AxisRule {
    // After means towards larger coordinates: to the right, or above.
    bool isAfter;
    bool isBefore;
    bool alignNear;
    bool alignCentre;
    bool alignFar;
    bool isAnchored;
    f32 spacing;
    f32 siblingStart;
    f32 siblingEnd;
    f32 available;
};

static AxisRule MakeRuleX(const AnchorLayout & layout, u32 flags, const Rect2f & sibling, f32 spacing) {
    return {.isAfter = (flags & FRAME_LAYOUT_RIGHT_OF) != 0,
            .isBefore = (flags & FRAME_LAYOUT_LEFT_OF) != 0,
            .alignNear = (flags & FRAME_LAYOUT_LEFT) != 0,
            .alignCentre = (flags & FRAME_LAYOUT_CENTRE) != 0,
            .alignFar = (flags & FRAME_LAYOUT_RIGHT) != 0,
            .isAnchored = (flags & FRAME_LAYOUT_ANCHORED) != 0,
            .spacing = spacing,
            .siblingStart = sibling.x0,
            .siblingEnd = sibling.x1,
            .available = layout.available.x};
}
// Above counts as after because y grows upwards. The centre flag is shared by both axes.
static AxisRule MakeRuleY(const AnchorLayout & layout, u32 flags, const Rect2f & sibling, f32 spacing) {
    return {.isAfter = (flags & FRAME_LAYOUT_ABOVE) != 0,
            .isBefore = (flags & FRAME_LAYOUT_BELOW) != 0,
            .alignNear = (flags & FRAME_LAYOUT_BOTTOM) != 0,
            .alignCentre = (flags & FRAME_LAYOUT_CENTRE) != 0,
            .alignFar = (flags & FRAME_LAYOUT_TOP) != 0,
            .isAnchored = (flags & FRAME_LAYOUT_ANCHORED) != 0,
            .spacing = spacing,
            .siblingStart = sibling.y0,
            .siblingEnd = sibling.y1,
            .available = layout.available.y};
}

// Room for the child at the place where CalcPosition will put it; both test the cases in the same
// order and must be changed together. With 200 available, a sibling from 50 to 80 and spacing 10,
// the room is 110 after it, 40 before it, 150 aligned near, 130 centred and 80 aligned far.
static f32 CalcAvailableSize(const AxisRule & rule) {
    const f32 middle = (rule.siblingStart + rule.siblingEnd) / 2;
    f32 available = rule.available;
    if (rule.isAnchored)
        return available;
    else if (rule.isAfter)
        available = rule.available - rule.siblingEnd - rule.spacing;
    else if (rule.isBefore)
        available = rule.siblingStart - rule.spacing;
    else if (rule.alignNear)
        available = rule.available - rule.siblingStart;
    else if (rule.alignCentre)
        available = 2 * std::min(middle, rule.available - middle);
    else if (rule.alignFar)
        available = rule.siblingEnd;
    // The minimum matters if a sibling sticks out of the frame. The result can be negative if the
    // sibling leaves no room; CalcChildSize limits the final size to 0.
    return std::min(available, rule.available);
}

static f32 AlignToBand(Band band, f32 available, f32 size) {
    // For 200 available and size 60, the three bands give 0, 70 and 140.
    return (available - size) * static_cast<f32>(band) / 2;
}

static f32 CalcPosition(const AxisRule & rule, Band band, f32 size) {
    if (rule.isAnchored) return AlignToBand(band, rule.available, size);
    if (rule.isAfter) return rule.siblingEnd + rule.spacing;
    if (rule.isBefore) return rule.siblingStart - size - rule.spacing;
    if (rule.alignNear) return rule.siblingStart;
    if (rule.alignCentre) return (rule.siblingStart + rule.siblingEnd - size) / 2;
    if (rule.alignFar) return rule.siblingEnd - size;
    // Reached if no flag concerns this axis. A child that is just to the right of a sibling thus
    // gets its height position from the row of the sibling's point, not from the sibling's own
    // rectangle.
    return AlignToBand(band, rule.available, size);
}

// --- one child

static Coord2f CalcChildSize(const AnchorLayout & layout, u32 flags, Frame * child, const Rect2f & sibling,
                             f32 spacing) {
    if ((flags & FRAME_LAYOUT_SKIP_HIDDEN) && child->Is(FRAME_STATES_INVISIBLE)) return {};
    Coord2f available = {CalcAvailableSize(MakeRuleX(layout, flags, sibling, spacing)),
                         CalcAvailableSize(MakeRuleY(layout, flags, sibling, spacing))};
    if (child->IsPopupOrOverlay()) available = {1, 1};
    Coord2f size = {};
    const bool isBesideX = (flags & BESIDE_X) != 0, isBesideY = (flags & BESIDE_Y) != 0;
    // Not while measuring: a child that takes all available room would make the frame appear to
    // need all of it.
    if (!layout.isMeasuring && (flags & FRAME_LAYOUT_FILL_WIDTH)) size.x = available.x;
    if (!layout.isMeasuring && (flags & FRAME_LAYOUT_FILL_HEIGHT)) size.y = available.y;
    // These flags concern the other axis: a child beside its sibling on x is limited by the
    // sibling's height, one above or below it by the width.
    if (flags & FRAME_LAYOUT_MAX_SIBLING) {
        if (isBesideX) available.y = std::min(available.y, GetHeight(sibling));
        if (isBesideY) available.x = std::min(available.x, GetWidth(sibling));
    }
    const Coord2f minSize = {flags & FRAME_LAYOUT_MIN_SIBLING && isBesideY ? GetWidth(sibling) : 0,
                             flags & FRAME_LAYOUT_MIN_SIBLING && isBesideX ? GetHeight(sibling) : 0};
    // The minimum is applied after the maximum, so it wins if they conflict.
    available = {std::max(available.x, minSize.x), std::max(available.y, minSize.y)};
    // Replaces a size that the fill flags may have set.
    if ((flags & FRAME_LAYOUT_MATCH_SIBLING) && isBesideX) size.y = GetHeight(sibling);
    if ((flags & FRAME_LAYOUT_MATCH_SIBLING) && isBesideY) size.x = GetWidth(sibling);
    // Zero means still undecided. A known dimension is passed as the available one, so the child
    // measures the other dimension for the extent it will really have.
    if (!size.x || !size.y) {
        const Coord2f measured =
            FrameCalcSize(child, {size.x ? size.x : available.x, size.y ? size.y : available.y});
        size = {size.x ? size.x : measured.x, size.y ? size.y : measured.y};
        child->styles |= FRAME_STYLE_SIZED;
    }
    size = {std::max(size.x, minSize.x), std::max(size.y, minSize.y)};
    // Cleared after measuring, so the child still gets its proper height for its width but adds no
    // width to what the frame needs.
    if (layout.isMeasuring && (flags & FRAME_LAYOUT_NO_MEASURE_WIDTH)) size.x = 0;
    if (layout.isMeasuring && (flags & FRAME_LAYOUT_NO_MEASURE_HEIGHT)) size.y = 0;
    return {std::max(size.x, 0.0f), std::max(size.y, 0.0f)};
}

// The start takes precedence: a child of size 250 in 200 goes to 0 and sticks out at the far end.
static f32 ClampToParent(f32 position, f32 available, f32 size) {
    return std::max(0.0f, std::min(position, available - size));
}

static void LayOutChild(AnchorLayout * layout, const FrameLayoutAnchor & anchor) {
    const u32 flags = anchor.flags;
    Frame * child = FrameFindChild(layout->frame, anchor.childCode);
    // Popups and overlays add nothing to the needed size. They aren't recorded either, so an
    // anchor that refers to one finds no sibling in this pass.
    if (layout->isMeasuring && child && child->IsPopupOrOverlay()) return;
    const PlacedChild * sibling = FindSibling(*layout, anchor.siblingCode);
    const Rect2f siblingRect = GetSiblingRect(*layout, sibling, flags);
    // An anchored child belongs to its own point, another one to the point of its sibling. With
    // neither, the empty flags select the centre of the frame.
    const FrameLayout anchorPoint = flags & FRAME_LAYOUT_ANCHORED ? anchor.flags
                                    : sibling                     ? sibling->anchorPoint
                                                                  : FrameLayout{};
    const f32 spacing = flags & FRAME_LAYOUT_SPACED ? GetSpacing() : 0;
    // An anchor without a child gets size zero but is still recorded below, so later anchors can
    // refer to it.
    const Coord2f size = child ? CalcChildSize(*layout, flags, child, siblingRect, spacing) : Coord2f{};
    // Measuring can run code that destroys frames. If this frame is gone, FrameApplyAnchors stops
    // as well; if just the child is gone, its place stays reserved and no rectangle is set.
    if (layout->frame->IsDestroyed()) return;
    if (child && child->IsDestroyed()) child = nullptr;

    Coord2f position = {
        CalcPosition(MakeRuleX(*layout, flags, siblingRect, spacing), GetColumn(anchorPoint), size.x),
        CalcPosition(MakeRuleY(*layout, flags, siblingRect, spacing), GetRow(anchorPoint), size.y)};
    if (!child || !child->Has(FRAME_STYLE_POPUP))
        position = {ClampToParent(position.x, layout->available.x, size.x),
                    ClampToParent(position.y, layout->available.y, size.y)};
    const Rect2f rect = MathRectFromPosSize(position, size);
    Rect2f & pointRect = layout->anchorPointRects[GetColumn(anchorPoint)][GetRow(anchorPoint)];
    pointRect = {std::min(pointRect.x0, rect.x0), std::min(pointRect.y0, rect.y0),
                 std::max(pointRect.x1, rect.x1), std::max(pointRect.y1, rect.y1)};
    layout->placedChildren.push_back({anchor.childCode, rect, anchorPoint});
    // Comes last, when the layout is already up to date, and is skipped while measuring.
    if (child && !layout->isMeasuring) FrameSetRect(child->id, position, size);
}

// --- size of all children

namespace {
// isUsed is false while the point's rectangle is empty; CombineBands then adds no spacing for it.
struct Extent {
    f32 size;
    bool isUsed;
};
}  // namespace

static Extent GetExtentX(const AnchorLayout & layout, u32 column, u32 row) {
    const Rect2f & rect = layout.anchorPointRects[column][row];
    // The middle column must stay centred, so its larger half counts twice: with 200 available and
    // a rectangle from 80 to 150, the size is 2 * 50 = 100.
    const f32 middle = layout.available.x / 2;
    const f32 size =
        column == BAND_MIDDLE ? 2 * std::max(middle - rect.x0, rect.x1 - middle) : GetWidth(rect);
    return {size, !MathRectIsEmpty(rect)};
}
static Extent GetExtentY(const AnchorLayout & layout, u32 column, u32 row) {
    const Rect2f & rect = layout.anchorPointRects[column][row];
    const f32 middle = layout.available.y / 2;
    const f32 size = row == BAND_MIDDLE ? 2 * std::max(middle - rect.y0, rect.y1 - middle) : GetHeight(rect);
    return {size, !MathRectIsEmpty(rect)};
}

// A used middle band needs the larger side on both of its sides to stay centred. With near 50,
// middle 100, far 30 and spacing 10 this is 100 + 2 * 50 + 2 * 10 = 220. Without the middle it is
// 50 + 30 + 10 = 90, and a single side needs no spacing.
static f32 CombineBands(const Extent & near, const Extent & middle, const Extent & far) {
    const f32 sides = static_cast<f32>(near.isUsed + far.isUsed);
    if (middle.isUsed) return middle.size + 2 * std::max(near.size, far.size) + sides * GetSpacing();
    return sides ? near.size + far.size + (sides - 1) * GetSpacing() : 0;
}

// Size of two children side by side. If one of them is centred, the same space is needed on its other side.
static f32 CombineSiblings(bool isMiddle, f32 size, bool isOtherMiddle, f32 otherSize, f32 spacing) {
    // Size 40 in the middle beside 30 with spacing 5 needs 2 * 35 + 40 = 110. This case also
    // applies if both are in the middle.
    if (isMiddle) return 2 * (otherSize + spacing) + size;
    if (isOtherMiddle) return 2 * (size + spacing) + otherSize;
    return size + otherSize + spacing;
}

static Coord2f CalcNeededSize(const AnchorLayout & layout) {
    Coord2f needed = {};
    // A row is as wide as its three columns together, and the widest row decides; the same goes
    // for the height of the columns.
    for (u32 band = 0; band < BAND_COUNT; ++band) {
        needed.x = std::max(needed.x, CombineBands(GetExtentX(layout, BAND_NEAR, band),
                                                   GetExtentX(layout, BAND_MIDDLE, band),
                                                   GetExtentX(layout, BAND_FAR, band)));
        needed.y = std::max(needed.y, CombineBands(GetExtentY(layout, band, BAND_NEAR),
                                                   GetExtentY(layout, band, BAND_MIDDLE),
                                                   GetExtentY(layout, band, BAND_FAR)));
    }
    // An anchored child with a beside flag has a point of its own, perhaps in another row or
    // column than its sibling. The loop above may not add up such a pair, so its combined size is
    // checked here.
    for (const FrameLayoutAnchor & anchor : layout.frame->anchors) {
        if (!(anchor.flags & FRAME_LAYOUT_ANCHORED) || !(anchor.flags & (BESIDE_X | BESIDE_Y))) continue;
        const PlacedChild * sibling = FindSibling(layout, anchor.siblingCode);
        if (!sibling) continue;
        const u32 column = GetColumn(anchor.flags), row = GetRow(anchor.flags);
        const u32 otherColumn = GetColumn(sibling->anchorPoint), otherRow = GetRow(sibling->anchorPoint);
        const f32 spacing = anchor.flags & FRAME_LAYOUT_SPACED ? GetSpacing() : 0;
        const Extent x = GetExtentX(layout, column, row), otherX = GetExtentX(layout, otherColumn, otherRow);
        const Extent y = GetExtentY(layout, column, row), otherY = GetExtentY(layout, otherColumn, otherRow);
        if (anchor.flags & BESIDE_X)
            needed.x = std::max(needed.x, CombineSiblings(column == BAND_MIDDLE, x.size,
                                                          otherColumn == BAND_MIDDLE, otherX.size, spacing));
        if (anchor.flags & BESIDE_Y)
            needed.y = std::max(needed.y, CombineSiblings(row == BAND_MIDDLE, y.size, otherRow == BAND_MIDDLE,
                                                          otherY.size, spacing));
    }
    return needed;
}

// Returns the needed size when measuring. After placing the children, or if there are no anchors
// or the frame was destroyed, it returns zero.
Coord2f FrameApplyAnchors(Frame * frame, const Coord2f & size, FrameLayoutMode mode) {
    if (frame->anchors.empty()) return {};
    AnchorLayout layout = {.frame = frame,
                           .available = size,
                           .isMeasuring = mode == FRAME_MEASURE,
                           .anchorPointRects = {},
                           .placedChildren = {}};
    InitAnchorPointRects(&layout);
    for (usize index = 0; index < frame->anchors.size(); ++index) {  // measuring a child may add anchors
        // A copy, since the vector may be reallocated when anchors are added during the call.
        const FrameLayoutAnchor anchor = frame->anchors[index];
        LayOutChild(&layout, anchor);
        if (frame->IsDestroyed()) return {};
    }
    return layout.isMeasuring ? CalcNeededSize(layout) : Coord2f{};
}

void FrameAnchorChild(FrameId id, u32 childCode, FrameLayout flags, u32 siblingCode) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    // The first child has nothing to refer to, so it is tied to a point of the frame whatever
    // flags were passed.
    if (frame->anchors.empty())
        flags = flags | FRAME_LAYOUT_ANCHORED;
    else if (siblingCode == FRAME_PREVIOUS_ANCHOR)
        siblingCode = frame->anchors.back().childCode;
    // FRAME_PREVIOUS_ANCHOR has been replaced by the child code of the last anchor, because
    // LayOutChild looks up siblings by code.
    frame->anchors.push_back({childCode, flags, siblingCode});
    FrameRecalcSize(id);
    // Recalculating the size may have destroyed the frame.
    if (!frame->IsDestroyed()) FrameQueueLayout(frame);
}
