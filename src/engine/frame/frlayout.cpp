// Children that a frame places itself, each at a point of the frame or beside one placed before.
//
// There are nine points: three columns in three rows. What is put at a point widens the point's rectangle, and from
// these follows the size that a frame needs for its children.
#include "engine/frame/frameint.h"
#include <algorithm>

namespace {
enum Place : u32 {  // a column or a row
    PLACE_NEAR,     // left or bottom
    PLACE_MIDDLE,
    PLACE_FAR,
    PLACES,
};

struct Placed {
    u32 childCode;
    Rect2f rect;
    FrameLayout point;  // the flags that chose it
};

struct Layout {
    Frame * frame;
    Coord2f room;
    bool isMeasure;
    Rect2f points[PLACES][PLACES];  // by column and row
    std::vector<Placed> placed;
};
}  // namespace

constexpr u32 BESIDE_X = FRAME_LAYOUT_RIGHT_OF | FRAME_LAYOUT_LEFT_OF;
constexpr u32 BESIDE_Y = FRAME_LAYOUT_ABOVE | FRAME_LAYOUT_BELOW;

static f32 Width(const Rect2f & rect) { return rect.x1 - rect.x0; }
static f32 Height(const Rect2f & rect) { return rect.y1 - rect.y0; }
static f32 Spacing() { return FrameTextStyleGetFontHeight(0); }

static Place Column(u32 flags) {
    return flags & FRAME_LAYOUT_LEFT ? PLACE_NEAR : flags & FRAME_LAYOUT_RIGHT ? PLACE_FAR : PLACE_MIDDLE;
}
static Place Row(u32 flags) {
    return flags & FRAME_LAYOUT_BOTTOM ? PLACE_NEAR : flags & FRAME_LAYOUT_TOP ? PLACE_FAR : PLACE_MIDDLE;
}

static void Begin(Layout * layout) {
    for (u32 column = 0; column < PLACES; ++column)
        for (u32 row = 0; row < PLACES; ++row) {
            const f32 x = layout->room.x * static_cast<f32>(column) / 2;
            const f32 y = layout->room.y * static_cast<f32>(row) / 2;
            layout->points[column][row] = {x, y, x, y};
        }
}

// --- the sibling

static const Placed * FindSibling(const Layout & layout, u32 childCode) {
    const auto at = std::find_if(layout.placed.rbegin(), layout.placed.rend(),
                                 [&](const Placed & placed) { return placed.childCode == childCode; });
    return at == layout.placed.rend() ? nullptr : &*at;
}

// How far the column or row of a point reaches.
static Rect2f Band(const Layout & layout, u32 flags) {
    const u32 column = Column(flags), row = Row(flags);
    Rect2f band = layout.points[column][row];
    for (u32 other = 0; other < PLACES; ++other) {
        band.x0 = std::min(band.x0, layout.points[column][other].x0);
        band.x1 = std::max(band.x1, layout.points[column][other].x1);
        band.y0 = std::min(band.y0, layout.points[other][row].y0);
        band.y1 = std::max(band.y1, layout.points[other][row].y1);
    }
    return band;
}

static Rect2f SiblingRect(const Layout & layout, const Placed * sibling, u32 flags) {
    if (!sibling) return {};
    Rect2f rect = sibling->rect;
    if (!(flags & FRAME_LAYOUT_BESIDE_BAND)) return rect;
    const Rect2f band = Band(layout, sibling->point);
    if (flags & FRAME_LAYOUT_RIGHT_OF) rect.x1 = band.x1;
    if (flags & FRAME_LAYOUT_LEFT_OF) rect.x0 = band.x0;
    if (flags & FRAME_LAYOUT_ABOVE) rect.y1 = band.y1;
    if (flags & FRAME_LAYOUT_BELOW) rect.y0 = band.y0;
    return rect;
}

// --- one axis at a time. `after` and `before` are beside the sibling, the rest is level with it.

struct AxisRule {
    bool after;
    bool before;
    bool near;
    bool centre;
    bool far;
    bool isAnchored;
    f32 spacing;
    f32 a;  // the sibling's edges
    f32 b;
    f32 room;
};

static AxisRule RuleX(const Layout & layout, u32 flags, const Rect2f & sibling, f32 spacing) {
    return {(flags & FRAME_LAYOUT_RIGHT_OF) != 0,
            (flags & FRAME_LAYOUT_LEFT_OF) != 0,
            (flags & FRAME_LAYOUT_LEFT) != 0,
            (flags & FRAME_LAYOUT_CENTRE) != 0,
            (flags & FRAME_LAYOUT_RIGHT) != 0,
            (flags & FRAME_LAYOUT_ANCHORED) != 0,
            spacing,
            sibling.x0,
            sibling.x1,
            layout.room.x};
}
static AxisRule RuleY(const Layout & layout, u32 flags, const Rect2f & sibling, f32 spacing) {
    return {(flags & FRAME_LAYOUT_ABOVE) != 0,
            (flags & FRAME_LAYOUT_BELOW) != 0,
            (flags & FRAME_LAYOUT_BOTTOM) != 0,
            (flags & FRAME_LAYOUT_CENTRE) != 0,
            (flags & FRAME_LAYOUT_TOP) != 0,
            (flags & FRAME_LAYOUT_ANCHORED) != 0,
            spacing,
            sibling.y0,
            sibling.y1,
            layout.room.y};
}

static f32 RoomOf(const AxisRule & rule) {
    const f32 middle = (rule.a + rule.b) / 2;
    f32 room = rule.room;
    if (rule.isAnchored)
        return room;
    else if (rule.after)
        room = rule.room - rule.b - rule.spacing;
    else if (rule.before)
        room = rule.a - rule.spacing;
    else if (rule.near)
        room = rule.room - rule.a;
    else if (rule.centre)
        room = 2 * std::min(middle, rule.room - middle);
    else if (rule.far)
        room = rule.b;
    return std::min(room, rule.room);
}

static f32 AtPoint(Place place, f32 room, f32 size) { return (room - size) * static_cast<f32>(place) / 2; }

static f32 PositionOf(const AxisRule & rule, Place point, f32 size) {
    if (rule.isAnchored) return AtPoint(point, rule.room, size);
    if (rule.after) return rule.b + rule.spacing;
    if (rule.before) return rule.a - size - rule.spacing;
    if (rule.near) return rule.a;
    if (rule.centre) return (rule.a + rule.b - size) / 2;
    if (rule.far) return rule.b - size;
    return AtPoint(point, rule.room, size);
}

// --- one child

static Coord2f SizeOf(const Layout & layout, u32 flags, Frame * child, const Rect2f & sibling, f32 spacing) {
    if ((flags & FRAME_LAYOUT_SKIP_HIDDEN) && child->Is(FRAME_STATES_INVISIBLE)) return {};
    Coord2f room = {RoomOf(RuleX(layout, flags, sibling, spacing)),
                    RoomOf(RuleY(layout, flags, sibling, spacing))};
    if (child->IsOnTop()) room = {1, 1};
    Coord2f size = {};
    const bool isBesideX = (flags & BESIDE_X) != 0, isBesideY = (flags & BESIDE_Y) != 0;
    if (!layout.isMeasure && (flags & FRAME_LAYOUT_FILL_WIDTH)) size.x = room.x;
    if (!layout.isMeasure && (flags & FRAME_LAYOUT_FILL_HEIGHT)) size.y = room.y;
    if (flags & FRAME_LAYOUT_MAX_SIBLING) {
        if (isBesideX) room.y = std::min(room.y, Height(sibling));
        if (isBesideY) room.x = std::min(room.x, Width(sibling));
    }
    const Coord2f least = {flags & FRAME_LAYOUT_MIN_SIBLING && isBesideY ? Width(sibling) : 0,
                           flags & FRAME_LAYOUT_MIN_SIBLING && isBesideX ? Height(sibling) : 0};
    room = {std::max(room.x, least.x), std::max(room.y, least.y)};
    if ((flags & FRAME_LAYOUT_MATCH_SIBLING) && isBesideX) size.y = Height(sibling);
    if ((flags & FRAME_LAYOUT_MATCH_SIBLING) && isBesideY) size.x = Width(sibling);
    if (!size.x || !size.y) {
        const Coord2f wanted = FrameMeasure(child, {size.x ? size.x : room.x, size.y ? size.y : room.y});
        size = {size.x ? size.x : wanted.x, size.y ? size.y : wanted.y};
        child->styles |= FRAME_STYLE_SIZED;
    }
    size = {std::max(size.x, least.x), std::max(size.y, least.y)};
    if (layout.isMeasure && (flags & FRAME_LAYOUT_NO_MEASURE_WIDTH)) size.x = 0;
    if (layout.isMeasure && (flags & FRAME_LAYOUT_NO_MEASURE_HEIGHT)) size.y = 0;
    return {std::max(size.x, 0.0f), std::max(size.y, 0.0f)};
}

static f32 KeepInside(f32 position, f32 room, f32 size) {
    return std::max(0.0f, std::min(position, room - size));
}

static void PlaceChild(Layout * layout, const FrameLayoutAnchor & anchor) {
    const u32 flags = anchor.flags;
    Frame * child = FrameFindChild(layout->frame, anchor.childCode);
    if (layout->isMeasure && child && child->IsOnTop()) return;
    const Placed * sibling = FindSibling(*layout, anchor.siblingCode);
    const Rect2f beside = SiblingRect(*layout, sibling, flags);
    const FrameLayout point = flags & FRAME_LAYOUT_ANCHORED ? anchor.flags
                              : sibling                     ? sibling->point
                                                            : FrameLayout{};
    const f32 spacing = flags & FRAME_LAYOUT_SPACED ? Spacing() : 0;
    const Coord2f size = child ? SizeOf(*layout, flags, child, beside, spacing) : Coord2f{};
    if (layout->frame->IsDead()) return;
    if (child && child->IsDead()) child = nullptr;

    Coord2f position = {PositionOf(RuleX(*layout, flags, beside, spacing), Column(point), size.x),
                        PositionOf(RuleY(*layout, flags, beside, spacing), Row(point), size.y)};
    if (!child || !child->Has(FRAME_STYLE_POPUP))
        position = {KeepInside(position.x, layout->room.x, size.x),
                    KeepInside(position.y, layout->room.y, size.y)};
    const Rect2f rect = MathRectFromPosSize(position, size);
    Rect2f & cover = layout->points[Column(point)][Row(point)];
    cover = {std::min(cover.x0, rect.x0), std::min(cover.y0, rect.y0), std::max(cover.x1, rect.x1),
             std::max(cover.y1, rect.y1)};
    layout->placed.push_back({anchor.childCode, rect, point});
    if (child && !layout->isMeasure) FrameSetRect(child->id, position, size);
}

// --- the size that all need

namespace {
struct Cell {
    f32 size;
    bool isTaken;
};
}  // namespace

static Cell CellX(const Layout & layout, u32 column, u32 row) {
    const Rect2f & rect = layout.points[column][row];
    const f32 middle = layout.room.x / 2;
    const f32 size = column == PLACE_MIDDLE ? 2 * std::max(middle - rect.x0, rect.x1 - middle) : Width(rect);
    return {size, !MathRectIsEmpty(rect)};
}
static Cell CellY(const Layout & layout, u32 column, u32 row) {
    const Rect2f & rect = layout.points[column][row];
    const f32 middle = layout.room.y / 2;
    const f32 size = row == PLACE_MIDDLE ? 2 * std::max(middle - rect.y0, rect.y1 - middle) : Height(rect);
    return {size, !MathRectIsEmpty(rect)};
}

static f32 LineOf(const Cell & near, const Cell & middle, const Cell & far) {
    const f32 sides = static_cast<f32>(near.isTaken + far.isTaken);
    if (middle.isTaken) return middle.size + 2 * std::max(near.size, far.size) + sides * Spacing();
    return sides ? near.size + far.size + (sides - 1) * Spacing() : 0;
}

// One beside the other, and one of them in the middle: then the other side stays as free.
static f32 PairOf(bool isOwnMiddle, f32 own, bool isOtherMiddle, f32 other, f32 spacing) {
    if (isOwnMiddle) return 2 * (other + spacing) + own;
    if (isOtherMiddle) return 2 * (own + spacing) + other;
    return own + other + spacing;
}

static Coord2f NeededSize(const Layout & layout) {
    Coord2f need = {};
    for (u32 line = 0; line < PLACES; ++line) {
        need.x = std::max(need.x, LineOf(CellX(layout, PLACE_NEAR, line), CellX(layout, PLACE_MIDDLE, line),
                                         CellX(layout, PLACE_FAR, line)));
        need.y = std::max(need.y, LineOf(CellY(layout, line, PLACE_NEAR), CellY(layout, line, PLACE_MIDDLE),
                                         CellY(layout, line, PLACE_FAR)));
    }
    for (const FrameLayoutAnchor & anchor : layout.frame->anchors) {
        if (!(anchor.flags & FRAME_LAYOUT_ANCHORED) || !(anchor.flags & (BESIDE_X | BESIDE_Y))) continue;
        const Placed * sibling = FindSibling(layout, anchor.siblingCode);
        if (!sibling) continue;
        const u32 column = Column(anchor.flags), row = Row(anchor.flags);
        const u32 otherColumn = Column(sibling->point), otherRow = Row(sibling->point);
        const f32 spacing = anchor.flags & FRAME_LAYOUT_SPACED ? Spacing() : 0;
        const Cell x = CellX(layout, column, row), otherX = CellX(layout, otherColumn, otherRow);
        const Cell y = CellY(layout, column, row), otherY = CellY(layout, otherColumn, otherRow);
        if (anchor.flags & BESIDE_X)
            need.x = std::max(need.x, PairOf(column == PLACE_MIDDLE, x.size, otherColumn == PLACE_MIDDLE,
                                             otherX.size, spacing));
        if (anchor.flags & BESIDE_Y)
            need.y = std::max(
                need.y, PairOf(row == PLACE_MIDDLE, y.size, otherRow == PLACE_MIDDLE, otherY.size, spacing));
    }
    return need;
}

Coord2f FrameApplyAnchors(Frame * frame, const Coord2f & size, bool measure) {
    if (frame->anchors.empty()) return {};
    Layout layout = {frame, size, measure, {}, {}};
    Begin(&layout);
    for (usize index = 0; index < frame->anchors.size(); ++index) {  // who is measured may add some
        const FrameLayoutAnchor anchor = frame->anchors[index];
        PlaceChild(&layout, anchor);
        if (frame->IsDead()) return {};
    }
    return measure ? NeededSize(layout) : Coord2f{};
}

void FrameAnchorChild(FrameId id, u32 childCode, FrameLayout flags, u32 siblingCode) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    if (frame->anchors.empty())
        flags = flags | FRAME_LAYOUT_ANCHORED;
    else if (siblingCode == FRAME_PREVIOUS_ANCHOR)
        siblingCode = frame->anchors.back().childCode;
    frame->anchors.push_back({childCode, flags, siblingCode});
    FrameRecalcSize(id);
    if (!frame->IsDead()) FrameQueueLayout(frame);
}
