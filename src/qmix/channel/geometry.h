// geometry.h - walls, and how much they occlude sounds.
//
// A wall is a flat polygon of an object, which can be moved and rotated. A tree of bounding boxes finds the walls
// between two points. It is rebuilt by the first query after a change.
#pragma once
#include "qmix/qmix.h"
#include <memory>
#include <vector>

namespace qmix {

struct GeometryWall {
    f32 directOcclusion = 1;  // 0 to 1
    f32 reverbOcclusion = 1;  // 0 to 1
    bool doubleSided = true;  // false: occludes only if the listener is behind it, and the source in front
    std::vector<Coord3f> corners;  // in order around the edge
};

struct GeometryBox {
    Coord3f min = {1e30f, 1e30f, 1e30f};
    Coord3f max = {-1e30f, -1e30f, -1e30f};
    void Add(const Coord3f & point);
    void Add(const GeometryBox & box);
    bool IsCrossedByLine(const Coord3f & from, const Coord3f & to) const;
};

// A binary tree of bounding boxes.
class GeometryTree {
public:
    void Build(const std::vector<GeometryBox> & boxes);
    // Calls `call` for the index of each box that a line crosses, until it returns false.
    template <class Call>
    bool VisitCrossedItems(const Coord3f & from, const Coord3f & to, const Call & call) const {
        return m_nodes.empty() || VisitCrossedItems(0, from, to, call);
    }
    const GeometryBox & GetBox() const { return m_nodes[0].box; }
    bool IsEmpty() const { return m_nodes.empty(); }

private:
    struct Node {
        GeometryBox box;
        u32 secondChild;  // the first child follows its parent
        u32 item;         // index of a leaf's box; NO_ITEM: an inner node
    };
    static constexpr u32 NO_ITEM = ~0u;
    void BuildNode(const std::vector<GeometryBox> & boxes, u32 * items, u32 count);
    template <class Call>
    bool VisitCrossedItems(u32 index, const Coord3f & from, const Coord3f & to, const Call & call) const {
        const Node & node = m_nodes[index];
        if (!node.box.IsCrossedByLine(from, to)) return true;
        if (node.item != NO_ITEM) return call(node.item);
        const u32 firstChild = index + 1;
        return VisitCrossedItems(firstChild, from, to, call) &&
               VisitCrossedItems(node.secondChild, from, to, call);
    }
    std::vector<Node> m_nodes;
};

class GeometryObject {
public:
    AudioResult AddWall(const GeometryWall & wall);  // in object space
    void SetTransform(const Coord3f & position, const Coord3f & right, const Coord3f & up,
                      const Coord3f & forward);
    void SetActive(bool active);

private:
    friend class GeometryWorld;
    struct Wall : GeometryWall {
        Coord3f normal;
        f32 distance;
    };
    GeometryBox GetWorldBox() const;
    Coord3f ToObjectSpace(const Coord3f & point) const;
    // Multiplies the gains by those of the walls between two points. False: the sound is inaudible.
    bool ApplyWalls(const Coord3f & from, const Coord3f & to, f32 * directGain, f32 * reverbGain) const;

    class GeometryWorld * m_world = nullptr;
    std::vector<Wall> m_walls;
    GeometryTree m_tree;
    bool m_changed = false;
    bool m_active = true;
    Coord3f m_position = {};
    Coord3f m_axes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
};

class GeometryWorld {
public:
    GeometryObject * CreateObject();
    void Destroy(GeometryObject * object);
    // Results are the occlusion, 0 to 1.
    void GetOcclusion(const Coord3f & listener, const Coord3f & source, f32 * directOcclusion,
                      f32 * reverbOcclusion);

private:
    friend class GeometryObject;
    std::vector<std::unique_ptr<GeometryObject>> m_objects;
    std::vector<GeometryObject *> m_activeObjects;  // in the order of the tree's items
    GeometryTree m_tree;
    bool m_changed = false;
};

}  // namespace qmix
