/*
 * Stores a layout as a flat list of nodes, in which a row or column is followed by its children
 * and an END node. Measuring returns the size that an element needs; laying out places the child
 * frames and shrinks the available rectangle on the way. Both recurse over the list with the one
 * cursor in Walker, and each handler must move it past the whole element before it returns. Laying
 * out also measures each row and column, whose size must be known before its children are placed.
 * Apply and Measure check IsComplete first, because the cursor has no end check.
 */
#include "engine/controls/ctllayout.h"
#include <algorithm>

static constexpr f32 UNLIMITED_SIZE = 100000;

// --- building -----------------------------------------------------------------------------------------

CtlLayout::Node & CtlLayout::AddNode(Node::Type type, CtlLayoutX alignX, CtlLayoutY alignY, bool usesSpace) {
    // Indexed by CtlLayoutX and CtlLayoutY, so the order must match these enums.
    static constexpr u32 FLAGS_X[] = {FRAME_MARGIN_LEFT, FRAME_MARGIN_CENTRE, FRAME_MARGIN_RIGHT,
                                      FRAME_MARGIN_FILL_WIDTH};
    static constexpr u32 FLAGS_Y[] = {FRAME_MARGIN_TOP, FRAME_MARGIN_CENTRE, FRAME_MARGIN_BOTTOM,
                                      FRAME_MARGIN_FILL_HEIGHT};
    Node & node = m_nodes.emplace_back();
    node.m_type = type;
    node.m_flags = FLAGS_X[alignX] | FLAGS_Y[alignY];
    // A centred element has no edge to take space from, so it gets no consume flag on that axis.
    // Both flags may be set here; GetFlagsInParent later keeps the one for the parent's direction.
    if (usesSpace && alignX != CTLLAYOUT_CENTRE) node.m_flags |= FRAME_MARGIN_CONSUME_WIDTH;
    if (usesSpace && alignY != CTLLAYOUT_MIDDLE) node.m_flags |= FRAME_MARGIN_CONSUME_HEIGHT;
    return node;
}

CtlLayout::Node & CtlLayout::AddFrame(u32 childCode, CtlLayoutX alignX, CtlLayoutY alignY, bool usesSpace) {
    // A frame cannot be the root: a row or column must come first.
    VERIFY(!m_nodes.empty());
    Node & node = AddNode(Node::FRAME, alignX, alignY, usesSpace);
    node.m_childCode = childCode;
    return node;
}

void CtlLayout::AddSpace(f32 space, CtlLayoutX alignX, CtlLayoutY alignY) {
    VERIFY(!m_nodes.empty() && alignX != CTLLAYOUT_FILL_WIDTH && alignY != CTLLAYOUT_FILL_HEIGHT);
    AddNode(Node::SPACE, alignX, alignY).m_space = space;
}

// Setting both edges makes this work in either parent: GetSpaceEdges keeps LEFT in a row and TOP
// in a column.
void CtlLayout::AddSpace(f32 space) { AddSpace(space, CTLLAYOUT_LEFT, CTLLAYOUT_TOP); }

// Adds a complete row with its own End. Three codes with width 80 and spacing 8 need at least 3 *
// 80 + 2 * 8 = 256.
void CtlLayout::AddButtons(std::initializer_list<u32> childCodes, f32 width, f32 spacing, CtlLayoutX alignX,
                           CtlLayoutY alignY) {
    BeginRow(alignX, alignY);
    for (const u32 & code : childCodes) {
        // Compares addresses, not codes, so code must stay a reference: a copy would never match
        // begin(), and the first button would get a space, too.
        if (&code != childCodes.begin()) AddSpace(spacing);
        AddFrame(code, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({.x = width});
    }
    End();
}

void CtlLayout::End() {
    VERIFY(!m_nodes.empty());
    m_nodes.emplace_back();  // of type END
}

// True if there is one row or column at the top, and each row and column has its End.
bool CtlLayout::IsComplete() const {
    u32 depth = 0;
    for (const Node & node : m_nodes) {
        // Depth 0 after the first node means that the root is already closed: COLUMN, END, ROW
        // fails at ROW.
        if (!depth && &node != m_nodes.data()) return false;
        if (node.m_type == Node::ROW || node.m_type == Node::COLUMN) ++depth;
        if (node.m_type == Node::END) --depth;
    }
    return !depth;
}

// --- traversal ----------------------------------------------------------------------------------------

// Each method handles the current node and its children, and moves to the node after them. direction: whether the
// parent is a row (FRAME_MARGIN_CONSUME_WIDTH) or a column (FRAME_MARGIN_CONSUME_HEIGHT).
class CtlLayout::Walker {
public:
    Walker(FrameId frame, const std::vector<Node> & nodes) : m_frame(frame), m_node(nodes.data()) {}

    Coord2f MeasureNode(const Coord2f & available, u32 parentDirection);
    void LayOutNode(Rect2f * available, u32 parentDirection);

private:
    Coord2f MeasureChildren(const Node & node, Coord2f available);
    Coord2f MeasureFrame(const Node & node, const Coord2f & available) const;
    void LayOutChildren(const Node & node, u32 flags, Rect2f * available);
    void LayOutFrame(const Node & node, u32 flags, Rect2f * available) const;
    void SkipNode();
    bool IsNodeShown(const Node & node) const;

    FrameId m_frame;
    // Points into the layout's vector, which must not change during a walk. Only the END nodes
    // stop the loops.
    const Node * m_node;
};

// Drops the consume flag of the other axis. A LEFT | TOP button in a row uses up width, but leaves
// the full height to the next element.
static u32 GetFlagsInParent(u32 flags, u32 parentDirection) {
    constexpr u32 CONSUME_FLAGS = FRAME_MARGIN_CONSUME_WIDTH | FRAME_MARGIN_CONSUME_HEIGHT;
    if ((flags & ~CONSUME_FLAGS) == FRAME_MARGIN_CENTRE) return FRAME_MARGIN_CENTRE;
    return flags & ~(CONSUME_FLAGS & ~parentDirection);  // in a row, children only consume width
}

static u32 GetSpaceEdges(u32 flags) {  // the edges at which a space reduces the available rectangle
    constexpr u32 HORIZONTAL = FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT,
                  VERTICAL = FRAME_MARGIN_BOTTOM | FRAME_MARGIN_TOP;
    return flags & ((flags & FRAME_MARGIN_CONSUME_WIDTH ? HORIZONTAL : 0) |
                    (flags & FRAME_MARGIN_CONSUME_HEIGHT ? VERTICAL : 0));
}

// Rows, columns and spaces count as shown even if all frames around or in them are hidden, so
// their margins and spacing still take room.
bool CtlLayout::Walker::IsNodeShown(const Node & node) const {
    if (node.m_type != Node::FRAME) return true;
    const FrameId child = FrameGetChild(m_frame, node.m_childCode);
    return child && FrameIsShown(child);
}

// Passes one node, or a row or column with everything nested in it. ROW, FRAME, END gives the
// depths 1, 1, 0 and stops after END. A single FRAME stays at 0, so the test must follow the first
// step.
void CtlLayout::Walker::SkipNode() {
    u32 depth = 0;
    do {
        if (m_node->m_type == Node::ROW || m_node->m_type == Node::COLUMN) ++depth;
        if (m_node->m_type == Node::END) --depth;
        ++m_node;
    } while (depth);
}

// --- measuring ----------------------------------------------------------------------------------------

static f32 SubtractClamped(f32 value, f32 amount) { return std::max(0.0f, value - amount); }

Coord2f CtlLayout::Walker::MeasureFrame(const Node & node, const Coord2f & available) const {
    return IsNodeShown(node) ? FrameCalcSize(FrameGetChild(m_frame, node.m_childCode), available)
                             : Coord2f{0, 0};
}

// Children that consume space are added up and leave less for the next ones; the others only raise
// the maximum. In a row offered 200, a button of 80, a space of 8 and a button of 80 give the
// widths 80, 88, 168, and leave 120, 112, 32.
Coord2f CtlLayout::Walker::MeasureChildren(const Node & node, Coord2f available) {
    const bool isRow = node.m_type == Node::ROW;
    const u32 direction = isRow ? FRAME_MARGIN_CONSUME_WIDTH : FRAME_MARGIN_CONSUME_HEIGHT;
    Coord2f size = {0, 0};
    for (++m_node; m_node->m_type != Node::END;) {
        // Must be read before MeasureNode, which moves m_node on.
        const bool usesSpace = GetFlagsInParent(m_node->m_flags, direction) & direction;
        const Coord2f child = MeasureNode(available, direction);
        if (isRow) {
            size = {usesSpace ? size.x + child.x : std::max(size.x, child.x), std::max(size.y, child.y)};
            if (usesSpace) available.x = SubtractClamped(available.x, child.x);
        } else {
            size = {std::max(size.x, child.x), usesSpace ? size.y + child.y : std::max(size.y, child.y)};
            if (usesSpace) available.y = SubtractClamped(available.y, child.y);
        }
    }
    ++m_node;
    return size;
}

Coord2f CtlLayout::Walker::MeasureNode(const Coord2f & available, u32 parentDirection) {
    const Node & node = *m_node;
    const FrameInsets & margins = node.m_margins;
    const Coord2f nodeSize = node.m_size;
    // EXACT replaces the space offered, even with a larger value. MIN does not change it and is
    // applied to the result below.
    const auto limitAvailable = [&](f32 value, f32 limit) {
        if (!limit || node.m_limit == Node::NONE || node.m_limit == Node::MIN) return value;
        return node.m_limit == Node::EXACT ? limit : std::min(value, limit);
    };
    const Coord2f innerAvailable = {
        SubtractClamped(limitAvailable(available.x, nodeSize.x), margins.left + margins.right),
        SubtractClamped(limitAvailable(available.y, nodeSize.y), margins.bottom + margins.top)};
    Coord2f size = {0, 0};
    if (node.m_type == Node::SPACE) {
        // At most one axis is left here, so a space has a width or a height, never both.
        const u32 edges = GetSpaceEdges(GetFlagsInParent(node.m_flags, parentDirection));
        if (edges & (FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT))
            size.x = node.m_space;
        else if (edges)
            size.y = node.m_space;
        ++m_node;
        return size;
    }
    // With both dimensions fixed, the content cannot change the result and is skipped unmeasured.
    if (node.m_limit == Node::EXACT && nodeSize.x && nodeSize.y)
        SkipNode();
    else if (node.m_type == Node::FRAME)
        size = MeasureFrame(*m_node++, innerAvailable);
    else
        size = MeasureChildren(node, innerAvailable);
    // Comes after the branches above, so that m_node has moved on. A hidden frame loses its
    // margins, too.
    if (!IsNodeShown(node)) return {0, 0};
    const auto limitSize = [&](f32 value, f32 limit) {
        if (!limit || node.m_limit == Node::NONE || node.m_limit == Node::MAX) return value;
        return node.m_limit == Node::EXACT ? limit : std::max(value, limit);
    };
    // A maximum includes the margins, a minimum does not: with margins of 10 on both sides, a
    // maximum of 100 offers 80 to the content, and a minimum of 100 gives at least 120.
    size = {limitSize(size.x, nodeSize.x) + margins.left + margins.right,
            limitSize(size.y, nodeSize.y) + margins.bottom + margins.top};
    // Without room inside the margins, the element reports what it was offered, not more: 15
    // offered with margins of 10 on both sides gives 15, not 20.
    return {innerAvailable.x ? size.x : available.x, innerAvailable.y ? size.y : available.y};
}

// --- applying -----------------------------------------------------------------------------------------

static Rect2f ShrinkByMargins(const Rect2f & rect, const FrameInsets & margins, u32 flags) {
    constexpr u32 HORIZONTAL = FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT,
                  VERTICAL = FRAME_MARGIN_BOTTOM | FRAME_MARGIN_TOP;
    const auto isAligned = [flags](u32 edge, u32 axis) { return (flags & edge) || !(flags & axis); };
    Rect2f inner = rect;
    const auto inset = [&](f32 margin, FrameMargins edge, u32 axis) {
        if (margin && isAligned(edge, axis)) FrameMarginsInset(margin, edge, &inner);
    };
    inset(margins.left, FRAME_MARGIN_LEFT, HORIZONTAL);
    inset(margins.right, FRAME_MARGIN_RIGHT, HORIZONTAL);
    inset(margins.bottom, FRAME_MARGIN_BOTTOM, VERTICAL);
    inset(margins.top, FRAME_MARGIN_TOP, VERTICAL);
    return inner;
}

// Returns the rectangle of a row or column with this size.
static Rect2f AlignRect(const Rect2f & available, const Coord2f & size, u32 flags) {
    // y points up, so BOTTOM keeps y0 and TOP keeps y1. Centring a height of 40 in 0 to 100 gives
    // (0 + 100 - 40) / 2 = 30 and 70.
    Rect2f rect = available;
    if (flags & FRAME_MARGIN_BOTTOM)
        rect.y1 = available.y0 + size.y;
    else if (flags & FRAME_MARGIN_TOP)
        rect.y0 = available.y1 - size.y;
    else if (!(flags & FRAME_MARGIN_FILL_HEIGHT))
        rect.y0 = (available.y0 + available.y1 - size.y) / 2, rect.y1 = rect.y0 + size.y;
    if (flags & FRAME_MARGIN_LEFT)
        rect.x1 = available.x0 + size.x;
    else if (flags & FRAME_MARGIN_RIGHT)
        rect.x0 = available.x1 - size.x;
    else if (!(flags & FRAME_MARGIN_FILL_WIDTH))
        rect.x0 = (available.x0 + available.x1 - size.x) / 2, rect.x1 = rect.x0 + size.x;
    return rect;
}

static void ConsumeSpace(f32 amount, u32 edges, Rect2f * available) {
    if (edges && amount) FrameMarginsInset(amount, static_cast<FrameMargins>(edges), available);
}

void CtlLayout::Walker::LayOutChildren(const Node & node, u32 flags, Rect2f * available) {
    constexpr u32 HORIZONTAL = FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT,
                  VERTICAL = FRAME_MARGIN_BOTTOM | FRAME_MARGIN_TOP;
    const FrameInsets & margins = node.m_margins;
    // Measures with a copy, so that m_node stays at the start for the layout below. Nested rows
    // and columns are measured again at each level, so deep nesting costs time.
    Walker measuringWalker = *this;
    // MeasureNode subtracts both margins, so they are added first: with 10 on both sides, a width
    // of 100 is passed as 120 and becomes 100 again.
    const Coord2f outer =
        measuringWalker.MeasureNode({available->x1 - available->x0 + margins.left + margins.right,
                                     available->y1 - available->y0 + margins.bottom + margins.top},
                                    flags & (FRAME_MARGIN_CONSUME_WIDTH | FRAME_MARGIN_CONSUME_HEIGHT));
    const Coord2f size = {SubtractClamped(outer.x, margins.left + margins.right),
                          SubtractClamped(outer.y, margins.bottom + margins.top)};
    Rect2f inner = AlignRect(*available, size, flags);
    const u32 direction = node.m_type == Node::ROW ? FRAME_MARGIN_CONSUME_WIDTH : FRAME_MARGIN_CONSUME_HEIGHT;
    // The children use up inner, their own rectangle. Afterwards the whole measured size is taken
    // from available, however much of it they used.
    for (++m_node; m_node->m_type != Node::END;) LayOutNode(&inner, direction);
    ++m_node;
    if (flags & FRAME_MARGIN_CONSUME_HEIGHT) ConsumeSpace(size.y, flags & VERTICAL, available);
    if (flags & FRAME_MARGIN_CONSUME_WIDTH) ConsumeSpace(size.x, flags & HORIZONTAL, available);
}

void CtlLayout::Walker::LayOutFrame(const Node & node, u32 flags, Rect2f * available) const {
    // Indexed by Node::Limit, so the order must match that enum.
    static constexpr u32 LIMIT_FLAGS_X[] = {0, FrameMarginsParams::WIDTH_AT_MOST,
                                            FrameMarginsParams::WIDTH_AT_LEAST, FrameMarginsParams::WIDTH_IS};
    static constexpr u32 LIMIT_FLAGS_Y[] = {0, FrameMarginsParams::HEIGHT_AT_MOST,
                                            FrameMarginsParams::HEIGHT_AT_LEAST,
                                            FrameMarginsParams::HEIGHT_IS};
    const FrameInsets & margins = node.m_margins;
    FrameMarginsParams params = {.childSize = node.m_size};
    if (node.m_size.x) params.inputMask |= LIMIT_FLAGS_X[node.m_limit];
    if (node.m_size.y) params.inputMask |= LIMIT_FLAGS_Y[node.m_limit];
    // The maximum includes the margins, as in MeasureNode, but childSize is for the frame alone:
    // 100 with margins of 10 on both sides becomes 80.
    if (node.m_limit == Node::MAX)
        params.childSize = {SubtractClamped(node.m_size.x, margins.left + margins.right),
                            SubtractClamped(node.m_size.y, margins.bottom + margins.top)};
    FrameMarginsPlace(FrameGetChild(m_frame, node.m_childCode), static_cast<FrameMargins>(flags), available,
                      &params);
}

// Works on inner, a copy, and writes back only the axis that the parent's direction uses. So in a
// row, an element's top margin does not lower the next element.
void CtlLayout::Walker::LayOutNode(Rect2f * available, u32 parentDirection) {
    const Node & node = *m_node;
    const u32 flags = GetFlagsInParent(node.m_flags, parentDirection);
    if (!IsNodeShown(node)) return SkipNode();
    if (node.m_type == Node::SPACE) {
        ++m_node;
        return ConsumeSpace(node.m_space, GetSpaceEdges(flags), available);
    }
    Rect2f inner = ShrinkByMargins(*available, node.m_margins, flags);
    if (node.m_type == Node::FRAME)
        LayOutFrame(*m_node++, flags, &inner);
    else
        LayOutChildren(node, flags, &inner);

    // The element's opposite margin also separates it from the next one.
    if (flags & FRAME_MARGIN_CONSUME_WIDTH) {
        // In a row from 0 to 200, a LEFT row of width 80 with margins 10 and 5 has left 90 to 200
        // so far; this makes it 95 to 200.
        if (flags & FRAME_MARGIN_LEFT) ConsumeSpace(node.m_margins.right, FRAME_MARGIN_LEFT, &inner);
        if (flags & FRAME_MARGIN_RIGHT) ConsumeSpace(node.m_margins.left, FRAME_MARGIN_RIGHT, &inner);
        available->x0 = inner.x0, available->x1 = inner.x1;
    }
    if (flags & FRAME_MARGIN_CONSUME_HEIGHT) {
        if (flags & FRAME_MARGIN_BOTTOM) ConsumeSpace(node.m_margins.top, FRAME_MARGIN_BOTTOM, &inner);
        if (flags & FRAME_MARGIN_TOP) ConsumeSpace(node.m_margins.bottom, FRAME_MARGIN_TOP, &inner);
        available->y0 = inner.y0, available->y1 = inner.y1;
    }
}

// --- interface ----------------------------------------------------------------------------------------

void CtlLayout::Apply(FrameId frame, const Coord2f & size) const {
    if (m_nodes.empty() || !VERIFY(IsComplete())) return;
    Rect2f available = {0, 0, size.x, size.y};
    // The root is handled like the child of a column. What remains of available is not used.
    Walker(frame, m_nodes).LayOutNode(&available, FRAME_MARGIN_CONSUME_HEIGHT);
}

Coord2f CtlLayout::Measure(FrameId frame, const Coord2f & limit) const {
    if (m_nodes.empty() || !VERIFY(IsComplete())) return {0, 0};
    // MeasureNode treats 0 as no room and would return 0 for that axis, so a missing limit needs a
    // large number.
    const Coord2f available = {limit.x ? limit.x : UNLIMITED_SIZE, limit.y ? limit.y : UNLIMITED_SIZE};
    return Walker(frame, m_nodes).MeasureNode(available, FRAME_MARGIN_CONSUME_HEIGHT);
}

void CtlLayout::Measure(FrameId frame, FrameMsgMeasure * msg) const {
    const Coord2f size = Measure(frame, msg->limit);
    // A layout that measures 0 on both axes, for example because all its frames are hidden, also
    // keeps the message's size.
    if (size.x || size.y) msg->size = size;
}
