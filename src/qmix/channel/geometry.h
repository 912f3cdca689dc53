// geometry.h - walls, and how much of a sound comes through them.
//
// A wall is a flat polygon in an object, which can be moved and turned as a whole. A tree of boxes finds those that
// lie between two points; it is made anew when somebody asks after a change.
#pragma once
#include "qmix/qmix.h"
#include <memory>
#include <vector>

namespace qmix {

struct GeometryWall {
    f32 direct = 1;  // what it keeps back: 0 to 1
    f32 reverb = 1;
    bool doubleSided = true;       // else it stops only what comes from behind it
    std::vector<Coord3f> corners;  // in order round its edge
};

struct GeometryBox {
    Coord3f min = {1e30f, 1e30f, 1e30f};
    Coord3f max = {-1e30f, -1e30f, -1e30f};
    void Add(const Coord3f & point);
    void Add(const GeometryBox & box);
    bool IsCrossed(const Coord3f & from, const Coord3f & to) const;
};

// Boxes in boxes, two in each.
class GeometryTree {
public:
    void Build(const std::vector<GeometryBox> & boxes);
    // Calls back for each box that a line crosses, until the procedure gives false.
    template <class Call>
    bool Walk(const Coord3f & from, const Coord3f & to, const Call & call) const {
        return m_nodes.empty() || Walk(0, from, to, call);
    }
    const GeometryBox & GetBox() const { return m_nodes[0].box; }
    bool IsEmpty() const { return m_nodes.empty(); }

private:
    struct Node {
        GeometryBox box;
        u32 second;  // the first child stands next to its parent
        u32 item;    // of a leaf
    };
    static constexpr u32 NO_ITEM = ~0u;
    void BuildNode(const std::vector<GeometryBox> & boxes, u32 * items, u32 count);
    template <class Call>
    bool Walk(u32 index, const Coord3f & from, const Coord3f & to, const Call & call) const {
        const Node & node = m_nodes[index];
        if (!node.box.IsCrossed(from, to)) return true;
        if (node.item != NO_ITEM) return call(node.item);
        return Walk(index + 1, from, to, call) && Walk(node.second, from, to, call);
    }
    std::vector<Node> m_nodes;
};

class GeometryObject {
public:
    AudioResult AddWall(const GeometryWall & wall);  // in its own space
    void SetPlace(const Coord3f & position, const Coord3f & right, const Coord3f & up,
                  const Coord3f & forward);
    void SetActive(bool active);

private:
    friend class GeometryWorld;
    struct Wall : GeometryWall {
        Coord3f normal;
        f32 distance;
    };
    GeometryBox GetWorldBox() const;
    Coord3f ToOwn(const Coord3f & point) const;
    bool Pass(const Coord3f & from, const Coord3f & to, f32 * direct, f32 * reverb) const;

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
    // What does not come through: 0 to 1.
    void GetOcclusion(const Coord3f & listener, const Coord3f & source, f32 * direct, f32 * reverb);

private:
    friend class GeometryObject;
    std::vector<std::unique_ptr<GeometryObject>> m_objects;
    std::vector<GeometryObject *> m_active;  // as the tree numbers them
    GeometryTree m_tree;
    bool m_changed = false;
};

}  // namespace qmix
