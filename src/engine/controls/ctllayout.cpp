#include "engine/controls/ctllayout.h"
#include <algorithm>

static constexpr f32 NO_LIMIT = 100000;

// --- building -----------------------------------------------------------------------------------------

CtlLayout::Node & CtlLayout::Add(Node::Type type, CtlLayoutX x, CtlLayoutY y, bool takesRoom) {
    static constexpr u32 FLAGS_X[] = {FRAME_MARGIN_LEFT, FRAME_MARGIN_CENTRE, FRAME_MARGIN_RIGHT,
                                      FRAME_MARGIN_FILL_WIDTH};
    static constexpr u32 FLAGS_Y[] = {FRAME_MARGIN_TOP, FRAME_MARGIN_CENTRE, FRAME_MARGIN_BOTTOM,
                                      FRAME_MARGIN_FILL_HEIGHT};
    Node & node = m_nodes.emplace_back();
    node.m_type = type;
    node.m_flags = FLAGS_X[x] | FLAGS_Y[y];
    if (takesRoom && x != CTLLAYOUT_CENTRE) node.m_flags |= FRAME_MARGIN_USE_WIDTH;
    if (takesRoom && y != CTLLAYOUT_MIDDLE) node.m_flags |= FRAME_MARGIN_USE_HEIGHT;
    return node;
}

CtlLayout::Node & CtlLayout::AddFrame(u32 childCode, CtlLayoutX x, CtlLayoutY y, bool takesRoom) {
    VERIFY(!m_nodes.empty());
    Node & node = Add(Node::FRAME, x, y, takesRoom);
    node.m_childCode = childCode;
    return node;
}

void CtlLayout::AddSpace(f32 space, CtlLayoutX x, CtlLayoutY y) {
    VERIFY(!m_nodes.empty() && x != CTLLAYOUT_FILL_WIDTH && y != CTLLAYOUT_FILL_HEIGHT);
    Add(Node::SPACE, x, y, true).m_space = space;
}

void CtlLayout::AddSpace(f32 space) { AddSpace(space, CTLLAYOUT_LEFT, CTLLAYOUT_TOP); }

void CtlLayout::AddButtons(std::initializer_list<u32> childCodes, f32 width, f32 apart, CtlLayoutX x,
                           CtlLayoutY y) {
    BeginRow(x, y);
    for (const u32 & code : childCodes) {
        if (&code != childCodes.begin()) AddSpace(apart);
        AddFrame(code, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({width, 0});
    }
    End();
}

void CtlLayout::End() {
    VERIFY(!m_nodes.empty());
    m_nodes.emplace_back();
}

bool CtlLayout::IsWhole() const {  // one row or column that is ended, and all that was begun in it
    u32 depth = 0;
    for (const Node & node : m_nodes) {
        if (!depth && &node != m_nodes.data()) return false;
        if (node.m_type == Node::ROW || node.m_type == Node::COLUMN) ++depth;
        if (node.m_type == Node::END) --depth;
    }
    return !depth;
}

// --- the way through the nodes ------------------------------------------------------------------------

// Each function takes the node at the cursor with all that is in it, and leaves the cursor behind it. direction: in
// which the row or column around it gives room away, FRAME_MARGIN_USE_WIDTH or _HEIGHT.
class CtlLayout::Walk {
public:
    Walk(FrameId frame, const std::vector<Node> & nodes) : m_frame(frame), m_node(nodes.data()) {}

    Coord2f Measure(const Coord2f & most, u32 direction);
    void Apply(Rect2f * room, u32 direction);

private:
    Coord2f MeasureChildren(const Node & node, Coord2f room);
    Coord2f MeasureFrame(const Node & node, const Coord2f & room) const;
    void ApplyChildren(const Node & node, u32 flags, Rect2f * room);
    void ApplyFrame(const Node & node, u32 flags, Rect2f * room) const;
    void Skip();
    bool Counts(const Node & node) const;

    FrameId m_frame;
    const Node * m_node;
};

static u32 FlagsIn(u32 flags, u32 direction) {
    constexpr u32 USES = FRAME_MARGIN_USE_WIDTH | FRAME_MARGIN_USE_HEIGHT;
    if ((flags & ~USES) == FRAME_MARGIN_CENTRE) return FRAME_MARGIN_CENTRE;
    return flags & ~(USES & ~direction);
}

static u32 SpaceEdges(u32 flags) {  // at which a space takes room
    constexpr u32 X = FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT, Y = FRAME_MARGIN_BOTTOM | FRAME_MARGIN_TOP;
    return flags & ((flags & FRAME_MARGIN_USE_WIDTH ? X : 0) | (flags & FRAME_MARGIN_USE_HEIGHT ? Y : 0));
}

bool CtlLayout::Walk::Counts(const Node & node) const {
    if (node.m_type != Node::FRAME) return true;
    const FrameId child = FrameGetChild(m_frame, node.m_childCode);
    return child && FrameIsShown(child);
}

void CtlLayout::Walk::Skip() {
    u32 depth = 0;
    do {
        if (m_node->m_type == Node::ROW || m_node->m_type == Node::COLUMN) ++depth;
        if (m_node->m_type == Node::END) --depth;
        ++m_node;
    } while (depth);
}

// --- measuring ----------------------------------------------------------------------------------------

static f32 Less(f32 value, f32 amount) { return std::max(0.0f, value - amount); }

Coord2f CtlLayout::Walk::MeasureFrame(const Node & node, const Coord2f & room) const {
    return Counts(node) ? FrameCalcSize(FrameGetChild(m_frame, node.m_childCode), room) : Coord2f{0, 0};
}

Coord2f CtlLayout::Walk::MeasureChildren(const Node & node, Coord2f room) {
    const bool isRow = node.m_type == Node::ROW;
    const u32 direction = isRow ? FRAME_MARGIN_USE_WIDTH : FRAME_MARGIN_USE_HEIGHT;
    Coord2f size = {0, 0};
    for (++m_node; m_node->m_type != Node::END;) {
        const bool takesRoom = FlagsIn(m_node->m_flags, direction) & direction;
        const Coord2f child = Measure(room, direction);
        if (isRow) {
            size = {takesRoom ? size.x + child.x : std::max(size.x, child.x), std::max(size.y, child.y)};
            if (takesRoom) room.x = Less(room.x, child.x);
        } else {
            size = {std::max(size.x, child.x), takesRoom ? size.y + child.y : std::max(size.y, child.y)};
            if (takesRoom) room.y = Less(room.y, child.y);
        }
    }
    ++m_node;
    return size;
}

Coord2f CtlLayout::Walk::Measure(const Coord2f & most, u32 direction) {
    const Node & node = *m_node;
    const FrameInsets & margins = node.m_margins;
    const Coord2f limit = node.m_size;
    const auto choose = [&](f32 given, f32 own) {
        if (!own || node.m_limit == Node::NONE || node.m_limit == Node::MIN) return given;
        return node.m_limit == Node::EXACT ? own : std::min(given, own);
    };
    const Coord2f room = {Less(choose(most.x, limit.x), margins.left + margins.right),
                          Less(choose(most.y, limit.y), margins.bottom + margins.top)};
    Coord2f size = {0, 0};
    if (node.m_type == Node::SPACE) {
        const u32 edges = SpaceEdges(FlagsIn(node.m_flags, direction));
        if (edges & (FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT))
            size.x = node.m_space;
        else if (edges)
            size.y = node.m_space;
        ++m_node;
        return size;
    }
    if (node.m_limit == Node::EXACT && limit.x && limit.y)
        Skip();
    else if (node.m_type == Node::FRAME)
        size = MeasureFrame(*m_node++, room);
    else
        size = MeasureChildren(node, room);
    if (!Counts(node)) return {0, 0};
    const auto hold = [&](f32 measured, f32 own) {
        if (!own || node.m_limit == Node::NONE || node.m_limit == Node::MAX) return measured;
        return node.m_limit == Node::EXACT ? own : std::max(measured, own);
    };
    size = {hold(size.x, limit.x) + margins.left + margins.right,
            hold(size.y, limit.y) + margins.bottom + margins.top};
    return {room.x ? size.x : most.x, room.y ? size.y : most.y};
}

// --- placing ------------------------------------------------------------------------------------------

static Rect2f ShrinkByMargins(const Rect2f & rect, const FrameInsets & margins, u32 flags) {
    constexpr u32 X = FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT, Y = FRAME_MARGIN_BOTTOM | FRAME_MARGIN_TOP;
    const auto attaches = [flags](u32 edge, u32 both) { return (flags & edge) || !(flags & both); };
    Rect2f inner = rect;
    const auto inset = [&](f32 margin, FrameMargins edge, u32 both) {
        if (margin && attaches(edge, both)) FrameMarginsInset(margin, edge, &inner);
    };
    inset(margins.left, FRAME_MARGIN_LEFT, X);
    inset(margins.right, FRAME_MARGIN_RIGHT, X);
    inset(margins.bottom, FRAME_MARGIN_BOTTOM, Y);
    inset(margins.top, FRAME_MARGIN_TOP, Y);
    return inner;
}

// What a row or column of this size covers of its room.
static Rect2f Attach(const Rect2f & room, const Coord2f & size, u32 flags) {
    Rect2f rect = room;
    if (flags & FRAME_MARGIN_BOTTOM)
        rect.y1 = room.y0 + size.y;
    else if (flags & FRAME_MARGIN_TOP)
        rect.y0 = room.y1 - size.y;
    else if (!(flags & FRAME_MARGIN_FILL_HEIGHT))
        rect.y0 = (room.y0 + room.y1 - size.y) / 2, rect.y1 = rect.y0 + size.y;
    if (flags & FRAME_MARGIN_LEFT)
        rect.x1 = room.x0 + size.x;
    else if (flags & FRAME_MARGIN_RIGHT)
        rect.x0 = room.x1 - size.x;
    else if (!(flags & FRAME_MARGIN_FILL_WIDTH))
        rect.x0 = (room.x0 + room.x1 - size.x) / 2, rect.x1 = rect.x0 + size.x;
    return rect;
}

static void Use(f32 amount, u32 edges, Rect2f * room) {
    if (edges && amount) FrameMarginsInset(amount, static_cast<FrameMargins>(edges), room);
}

void CtlLayout::Walk::ApplyChildren(const Node & node, u32 flags, Rect2f * room) {
    constexpr u32 X = FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT, Y = FRAME_MARGIN_BOTTOM | FRAME_MARGIN_TOP;
    const FrameInsets & margins = node.m_margins;
    Walk measure = *this;
    const Coord2f outer = measure.Measure({room->x1 - room->x0 + margins.left + margins.right,
                                           room->y1 - room->y0 + margins.bottom + margins.top},
                                          flags & (FRAME_MARGIN_USE_WIDTH | FRAME_MARGIN_USE_HEIGHT));
    const Coord2f size = {Less(outer.x, margins.left + margins.right),
                          Less(outer.y, margins.bottom + margins.top)};
    Rect2f inner = Attach(*room, size, flags);
    const u32 direction = node.m_type == Node::ROW ? FRAME_MARGIN_USE_WIDTH : FRAME_MARGIN_USE_HEIGHT;
    for (++m_node; m_node->m_type != Node::END;) Apply(&inner, direction);
    ++m_node;
    if (flags & FRAME_MARGIN_USE_HEIGHT) Use(size.y, flags & Y, room);
    if (flags & FRAME_MARGIN_USE_WIDTH) Use(size.x, flags & X, room);
}

void CtlLayout::Walk::ApplyFrame(const Node & node, u32 flags, Rect2f * room) const {
    static constexpr u32 INPUTS_X[] = {0, FrameMarginsParams::WIDTH_AT_MOST,
                                       FrameMarginsParams::WIDTH_AT_LEAST, FrameMarginsParams::WIDTH_IS};
    static constexpr u32 INPUTS_Y[] = {0, FrameMarginsParams::HEIGHT_AT_MOST,
                                       FrameMarginsParams::HEIGHT_AT_LEAST, FrameMarginsParams::HEIGHT_IS};
    const FrameInsets & margins = node.m_margins;
    FrameMarginsParams params = {.given = node.m_size};
    if (node.m_size.x) params.inputMask |= INPUTS_X[node.m_limit];
    if (node.m_size.y) params.inputMask |= INPUTS_Y[node.m_limit];
    if (node.m_limit == Node::MAX)
        params.given = {Less(node.m_size.x, margins.left + margins.right),
                        Less(node.m_size.y, margins.bottom + margins.top)};
    FrameMarginsPlace(FrameGetChild(m_frame, node.m_childCode), static_cast<FrameMargins>(flags), room,
                      &params);
}

void CtlLayout::Walk::Apply(Rect2f * room, u32 direction) {
    const Node & node = *m_node;
    const u32 flags = FlagsIn(node.m_flags, direction);
    if (!Counts(node)) return Skip();
    if (node.m_type == Node::SPACE) {
        ++m_node;
        return Use(node.m_space, SpaceEdges(flags), room);
    }
    Rect2f inner = ShrinkByMargins(*room, node.m_margins, flags);
    if (node.m_type == Node::FRAME)
        ApplyFrame(*m_node++, flags, &inner);
    else
        ApplyChildren(node, flags, &inner);

    // The margin on the far side keeps the next one away too.
    if (flags & FRAME_MARGIN_USE_WIDTH) {
        if (flags & FRAME_MARGIN_LEFT) Use(node.m_margins.right, FRAME_MARGIN_LEFT, &inner);
        if (flags & FRAME_MARGIN_RIGHT) Use(node.m_margins.left, FRAME_MARGIN_RIGHT, &inner);
        room->x0 = inner.x0, room->x1 = inner.x1;
    }
    if (flags & FRAME_MARGIN_USE_HEIGHT) {
        if (flags & FRAME_MARGIN_BOTTOM) Use(node.m_margins.top, FRAME_MARGIN_BOTTOM, &inner);
        if (flags & FRAME_MARGIN_TOP) Use(node.m_margins.bottom, FRAME_MARGIN_TOP, &inner);
        room->y0 = inner.y0, room->y1 = inner.y1;
    }
}

// --- the whole ----------------------------------------------------------------------------------------

void CtlLayout::Apply(FrameId frame, const Coord2f & size) const {
    if (m_nodes.empty() || !VERIFY(IsWhole())) return;
    Rect2f room = {0, 0, size.x, size.y};
    Walk(frame, m_nodes).Apply(&room, FRAME_MARGIN_USE_HEIGHT);
}

Coord2f CtlLayout::Measure(FrameId frame, const Coord2f & limit) const {
    if (m_nodes.empty() || !VERIFY(IsWhole())) return {0, 0};
    const Coord2f most = {limit.x ? limit.x : NO_LIMIT, limit.y ? limit.y : NO_LIMIT};
    return Walk(frame, m_nodes).Measure(most, FRAME_MARGIN_USE_HEIGHT);
}

void CtlLayout::Measure(FrameId frame, FrameMsgMeasure * msg) const {
    const Coord2f size = Measure(frame, msg->limit);
    if (size.x || size.y) msg->size = size;
}
