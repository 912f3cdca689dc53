// Compares the rendered interface with a simple reference renderer without caches, after random changes.
#include "drawnframes.h"
#include <algorithm>
#include <memory>

// A smaller screen would have units smaller than a pixel.
static constexpr u32 WIDTH = 1024, HEIGHT = 768;

class FrameRenderTest : public DrawnFrameTest {
protected:
    FrameRenderTest() : DrawnFrameTest({WIDTH, HEIGHT}) {}
};

namespace {

struct Patch {  // a coloured rectangle in a layer, relative to the client area
    u32 layer;
    Rect2f rect;
    u32 color;
};

// The model of one frame. The real frame points to drawn and the draw function to the node, so
// nodes are held by unique_ptr and keep their address when the vectors grow.
struct Node {
    DrawnFrame drawn;
    FrameId id;
    Rect2f rect;  // in the parent's client area
    u32 styles = 0;
    i32 depth = 0;
    bool isHidden = false;
    std::vector<Patch> patches;
    Node * parent = nullptr;
    std::vector<std::unique_ptr<Node>> children;
};

// Without an overlap the result has x0 > x1 or y0 > y1. The callers treat that as empty.
Rect2f Intersect(const Rect2f & a, const Rect2f & b) {
    return {std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1), std::min(a.y1, b.y1)};
}

class ReferenceCanvas {
public:
    // Corner is the origin of the parent's client area, and clip is what the parents leave
    // visible, both in screen coordinates.
    void Paint(const Node & node, const Coord2f & corner, const Rect2f & clip) {
        const Rect2f outer = MathRectAdd(node.rect, {corner.x, corner.y, corner.x, corner.y});
        // Skips the children as well, even those that would reach back into the clip area. The
        // real frames must do the same to match.
        if (node.isHidden || MathRectIsEmpty(Intersect(outer, clip))) return;
        const FrameInsets & insets = node.drawn.insets;
        const Rect2f client = {outer.x0 + insets.left, outer.y0 + insets.bottom, outer.x1 - insets.right,
                               outer.y1 - insets.top};
        // Just a viewport narrows the clip area to its client area; children of other frames may
        // stick out of their parent.
        const Rect2f inner = node.styles & FRAME_STYLE_VIEWPORT ? Intersect(client, clip) : clip;
        const Coord2f origin = {client.x0, client.y0};
        for (u32 layer = 0; layer < FRAME_CONTENT_LAYERS; ++layer) {
            // The layers from face to overlay stay within the inner area. The rest may also cover
            // the insets, although they are placed relative to the client area too.
            const bool isInner = layer >= FRAME_LAYER_FACE && layer <= FRAME_LAYER_OVERLAY;
            for (const Patch & patch : node.patches) {
                if (patch.layer == layer) Fill(patch, origin, isInner ? inner : clip);
            }
        }
        std::vector<const Node *> children;
        for (const auto & child : node.children) children.push_back(child.get());
        // This sort is not stable, but that does no harm: RandomFrameTree gives no two frames the
        // same depth.
        std::ranges::sort(children, {}, &Node::depth);
        // Children come after all layers of their parent, so they cover even its overlay layer.
        for (const Node * child : children) Paint(*child, origin, inner);
    }

    // Starts in opaque black, the colour that Tick clears the screen to.
    std::vector<u32> pixels = std::vector<u32>(WIDTH * HEIGHT, 0xFF000000);

private:
    void Fill(const Patch & patch, const Coord2f & origin, const Rect2f & clip) {
        // Clipping to the screen keeps the pixel index in range. The coordinates are whole
        // numbers, so the casts below lose nothing.
        const Rect2f area = Intersect(MathRectAdd(patch.rect, {origin.x, origin.y, origin.x, origin.y}),
                                      Intersect(clip, {0, 0, WIDTH, HEIGHT}));
        for (i32 y = static_cast<i32>(area.y0); y < static_cast<i32>(area.y1); ++y) {
            // y counts from the bottom but rows are stored from the top: y = 0 goes to row 767.
            for (i32 x = static_cast<i32>(area.x0); x < static_cast<i32>(area.x1); ++x)
                pixels[(HEIGHT - 1 - static_cast<u32>(y)) * WIDTH + static_cast<u32>(x)] = patch.color;
        }
    }
};

}  // namespace

// Applies random changes to real frames and to their nodes alike, so that Paint can tell what the
// screen should show.
class RandomFrameTree {
public:
    explicit RandomFrameTree(FrameId root) : m_root(root) {
        for (u32 i = 0; i < 12; ++i) Add();
    }

    void Change() {
        Node * node = Pick();
        // With no frames left there is nothing to change, so one is added.
        switch (node ? m_random.Below(7) : 0) {
        case 0: return Add();
        case 1: return Remove(node);
        case 2:
            node->rect = RandomRect(60);
            return FrameSetRect(node->id, {node->rect.x0, node->rect.y0},
                                {node->rect.x1 - node->rect.x0, node->rect.y1 - node->rect.y0});
        case 3:
            node->isHidden = !node->isHidden;
            FrameShow(node->id, !node->isHidden);
            return;
        // The new depth is larger in size than all before, so the frame moves to the very front or
        // the very back of its siblings: after 12 comes 13 or -13.
        case 4: FrameSetDepth(node->id, node->depth = ++m_depth * (m_random.OneIn(2) ? 1 : -1)); return;
        // Clearing just marks the frame. Its draw function reads the new patches in the next tick.
        case 5: ReplacePatches(node); return FrameContentClear(node->id);
        case 6: {  // invalidates only one layer
            const u32 layer = PickLayer();
            // The patches of other layers stay as they are, so the image is right only if the
            // frame keeps their old content.
            std::erase_if(node->patches, [&](const Patch & patch) { return patch.layer == layer; });
            node->patches.push_back(MakePatch(layer));
            return FrameContentClearLayers(node->id, 1u << layer);
        }
        }
    }

    std::vector<u32> Paint() const {
        ReferenceCanvas canvas;
        for (const auto & child : Sorted()) canvas.Paint(*child, {0, 0}, {0, 0, WIDTH, HEIGHT});
        return canvas.pixels;
    }

private:
    std::vector<const Node *> Sorted() const {
        std::vector<const Node *> top;
        for (const auto & node : m_top) top.push_back(node.get());
        std::ranges::sort(top, {}, &Node::depth);
        return top;
    }
    f32 RandomInteger(u32 below) { return static_cast<f32>(m_random.Below(below)); }
    // x runs from -100 to 667 and y from -100 to 475, so frames often stick out of the screen or
    // their parent. With a minimum of 30 and insets of up to 7 per side, at least 16 units remain
    // for the client area.
    Rect2f RandomRect(u32 minSize) {
        const f32 x = RandomInteger(WIDTH * 3 / 4) - 100, y = RandomInteger(HEIGHT * 3 / 4) - 100;
        return {x, y, x + static_cast<f32>(minSize) + RandomInteger(500),
                y + static_cast<f32>(minSize) + RandomInteger(500)};
    }
    u32 PickLayer() {  // without the caret layer, which is only visible with the keyboard focus
        const u32 layer = m_random.Below(FRAME_CONTENT_LAYERS);
        return layer == FRAME_LAYER_CARET ? u32{FRAME_LAYER_OVERLAY} : layer;
    }
    Patch MakePatch(u32 layer) {
        const f32 x = RandomInteger(300) - 60, y = RandomInteger(300) - 60;
        return {layer,
                {x, y, x + 5 + RandomInteger(300), y + 5 + RandomInteger(300)},
                0xFF000000 | static_cast<u32>(m_random.Next() & 0xFFFFFF)};
    }
    // Four draws leave one to four patches, as a repeated layer replaces its earlier patch.
    void ReplacePatches(Node * node) {
        node->patches.clear();
        for (u32 i = 0; i < 4; ++i) {  // one per layer, because the order within a layer is undefined
            const Patch patch = MakePatch(PickLayer());
            std::erase_if(node->patches, [&](const Patch & other) { return other.layer == patch.layer; });
            node->patches.push_back(patch);
        }
    }
    void Collect(const std::vector<std::unique_ptr<Node>> & nodes, std::vector<Node *> * allNodes) {
        for (const auto & node : nodes) {
            allNodes->push_back(node.get());
            Collect(node->children, allNodes);
        }
    }
    Node * Pick() {
        std::vector<Node *> allNodes;
        Collect(m_top, &allNodes);
        return allNodes.empty() ? nullptr : allNodes[m_random.Below(static_cast<u32>(allNodes.size()))];
    }
    void Add() {
        // About a third of the new frames go directly below the root, as do all while the tree is
        // empty.
        Node * parent = m_random.OneIn(3) ? nullptr : Pick();
        auto & siblings = parent ? parent->children : m_top;
        siblings.push_back(std::make_unique<Node>());
        Node * node = siblings.back().get();
        node->parent = parent;
        node->rect = RandomRect(30);
        node->styles = m_random.OneIn(3) ? FRAME_STYLE_VIEWPORT : 0;
        node->drawn.insets = {RandomInteger(8), RandomInteger(8), RandomInteger(8), RandomInteger(8)};
        node->drawn.draw = [node](FrameId id, const FrameMsgDraw & draw) {
            for (const Patch & patch : node->patches) {
                // Adds just the layers asked for. The others still have their content and would
                // get it twice.
                if (draw.layers >> patch.layer & 1)
                    FrameContentAddColor(id, patch.rect, patch.color, static_cast<FrameLayer>(patch.layer));
            }
        };
        ReplacePatches(node);
        node->id = FrameCreate(parent ? parent->id : m_root, node->styles, 0, DrawnFrameProc, &node->drawn);
        FrameSetRect(node->id, {node->rect.x0, node->rect.y0},
                     {node->rect.x1 - node->rect.x0, node->rect.y1 - node->rect.y0});
        FrameSetDepth(node->id, node->depth = ++m_depth);
    }
    void Remove(Node * node) {
        // The real frame must go first, because erasing the node frees the drawn object that the
        // frame points to, and the nodes of its children.
        FrameDestroy(node->id);
        std::erase_if(node->parent ? node->parent->children : m_top,
                      [&](const auto & child) { return child.get() == node; });
    }

    FrameId m_root;
    TestRandom m_random;
    i32 m_depth = 0;
    std::vector<std::unique_ptr<Node>> m_top;
};

TEST_F(FrameRenderTest, MatchesNaiveRenderer) {
    RandomFrameTree tree(FrameRoot()->id);
    for (u32 step = 0; step < 60; ++step) {
        Draw("frames-random");
        const std::vector<u32> expected = tree.Paint();
        u32 wrong = 0;
        for (u32 i = 0; i < expected.size(); ++i) wrong += expected[i] != pixels[i];
        // Written before the assertion, which leaves the test at the first step that differs.
        if (wrong) TestWriteImage("frames-expected", expected.data(), WIDTH, HEIGHT);
        ASSERT_EQ(wrong, 0u) << "step " << step;
        // One, two or three changes in turn, so that changes also have to work in combination.
        for (u32 changes = 1 + step % 3; changes; --changes) tree.Change();
    }
}
