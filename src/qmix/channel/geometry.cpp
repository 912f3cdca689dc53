/*
 * Works out how much the walls between a listener and a source reduce direct and reverberant
 * sound. The search has two levels: the world's tree holds a box for each active object that has
 * walls, and each object's own tree holds its wall boxes in object space. Edits only set changed
 * flags, and GetOcclusion brings the trees up to date before it walks them. For each object box
 * crossed, ApplyWalls moves the line into object space and multiplies both gains by what each wall
 * hit lets through. Moving an object leaves its wall tree valid, so only the world's tree is
 * rebuilt.
 */
#include "qmix/channel/geometry.h"
#include "base/rtl/rtlmath.h"
#include <algorithm>
#include <cmath>

namespace qmix {

// Once both gains are below this, the walk stops early, so the results may leave out further walls
// but are both above 0.95.
constexpr f32 INAUDIBLE_GAIN = 0.05f;

void GeometryBox::Add(const Coord3f & point) {
    min = {std::min(min.x, point.x), std::min(min.y, point.y), std::min(min.z, point.z)};
    max = {std::max(max.x, point.x), std::max(max.y, point.y), std::max(max.z, point.z)};
}

// The other box must already contain a point: the inverted bounds of an empty one would stretch
// this box to 1e30 in every direction.
void GeometryBox::Add(const GeometryBox & box) {
    Add(box.min);
    Add(box.max);
}

// Narrows the part of the line, from 0 at its start to 1 at its end, that lies between the box's
// planes on each axis. Going from x = 0 to 10 through a box from 2 to 4 leaves 0.2 to 0.4.
bool GeometryBox::IsCrossedByLine(const Coord3f & from, const Coord3f & to) const {
    f32 entry = 0, exit = 1;
    const auto clipAxis = [&](f32 start, f32 end, f32 low, f32 high) {
        const f32 delta = end - start;
        // A line parallel to these planes has no crossing to divide for; it is between them along
        // its whole length or not at all.
        if (delta == 0) return start >= low && start <= high;
        const f32 lowCrossing = (low - start) / delta, highCrossing = (high - start) / delta;
        entry = std::max(entry, std::min(lowCrossing, highCrossing));
        exit = std::min(exit, std::max(lowCrossing, highCrossing));
        // Equality must count, because the box of an axis-aligned wall has no thickness.
        return entry <= exit;
    };
    return clipAxis(from.x, to.x, min.x, max.x) && clipAxis(from.y, to.y, min.y, max.y) &&
           clipAxis(from.z, to.z, min.z, max.z);
}

void GeometryTree::Build(const std::vector<GeometryBox> & boxes) {
    // Sorting moves these indices and not the boxes, so visitors get positions in the caller's own
    // array.
    std::vector<u32> items(boxes.size());
    for (u32 i = 0; i < items.size(); ++i) items[i] = i;
    m_nodes.clear();
    if (!items.empty()) BuildNode(boxes, items.data(), static_cast<u32>(items.size()));
}

// Splits the boxes in halves along the longest side.
void GeometryTree::BuildNode(const std::vector<GeometryBox> & boxes, u32 * items, u32 count) {
    // Kept as an index because the recursive calls grow m_nodes, which can move the nodes.
    const u32 index = static_cast<u32>(m_nodes.size());
    GeometryBox bounds;
    for (u32 i = 0; i < count; ++i) bounds.Add(boxes[items[i]]);
    m_nodes.push_back({bounds, 0, count == 1 ? items[0] : NO_ITEM});
    if (count == 1) return;
    const Coord3f size = MathSub3(bounds.max, bounds.min);
    // The key is twice the box's centre on the longest axis, which sorts the same as the centre.
    const auto getSortKey = [&](u32 item) {
        const GeometryBox & box = boxes[item];
        return size.x >= size.y && size.x >= size.z ? box.min.x + box.max.x
               : size.y >= size.z                   ? box.min.y + box.max.y
                                                    : box.min.z + box.max.z;
    };
    // Only the split matters, so a full sort is not needed. With count at least 2 neither half is
    // empty: 5 items become 2 and 3.
    std::nth_element(items, items + count / 2, items + count,
                     [&](u32 a, u32 b) { return getSortKey(a) < getSortKey(b); });
    BuildNode(boxes, items, count / 2);
    // Has to run between the two calls: the first subtree is then complete, and the next node
    // added is the second child.
    m_nodes[index].secondChild = static_cast<u32>(m_nodes.size());
    BuildNode(boxes, items + count / 2, count - count / 2);
}

AudioResult GeometryObject::AddWall(const GeometryWall & wall) {
    constexpr usize MAX_CORNERS = 65535;
    const usize corners = wall.corners.size();
    // The range test is negated so that NaN is rejected too.
    if (corners < 3 || corners > MAX_CORNERS ||
        !(wall.directOcclusion >= 0 && wall.directOcclusion <= 1 && wall.reverbOcclusion >= 0 &&
          wall.reverbOcclusion <= 1))
        return RESULT_BAD_ARGUMENT;
    Coord3f normal = {};
    // Sums the cross products of a fan of triangles around corner 0. The direction follows the
    // corner order, which thereby decides the front of a single-sided wall.
    for (usize i = 1; i + 1 < corners; ++i) {
        const Coord3f triangleNormal = MathVecCross(MathSub3(wall.corners[i], wall.corners[0]),
                                                    MathSub3(wall.corners[i + 1], wall.corners[0]));
        normal = {normal.x + triangleNormal.x, normal.y + triangleNormal.y, normal.z + triangleNormal.z};
    }
    const f32 length = std::sqrt(MathDot3(normal, normal));
    if (!(length > 0)) return RESULT_OK;  // has no area: occludes nothing
    normal = {normal.x / length, normal.y / length, normal.z / length};
    m_walls.push_back({wall, normal, MathDot3(normal, wall.corners[0])});
    m_changed = m_world->m_changed = true;
    return RESULT_OK;
}

void GeometryObject::SetTransform(const Coord3f & position, const Coord3f & right, const Coord3f & up,
                                  const Coord3f & forward) {
    m_position = position;
    m_axes[0] = right;
    m_axes[1] = up;
    m_axes[2] = forward;
    m_world->m_changed = true;
}

void GeometryObject::SetActive(bool active) {
    m_active = active;
    m_world->m_changed = true;
}

// Encloses the eight transformed corners of the object's box; the bits of the counter pick minimum
// or maximum, so 5 takes the maximum x and z and the minimum y. The tree must not be empty.
GeometryBox GeometryObject::GetWorldBox() const {
    const GeometryBox & objectBox = m_tree.GetBox();
    GeometryBox box;
    for (u32 corner = 0; corner < 8; ++corner) {
        const f32 x = corner & 1 ? objectBox.max.x : objectBox.min.x,
                  y = corner & 2 ? objectBox.max.y : objectBox.min.y,
                  z = corner & 4 ? objectBox.max.z : objectBox.min.z;
        const Coord3f * const axes = m_axes;
        box.Add(Coord3f{m_position.x + axes[0].x * x + axes[1].x * y + axes[2].x * z,
                        m_position.y + axes[0].y * x + axes[1].y * y + axes[2].y * z,
                        m_position.z + axes[0].z * x + axes[1].z * y + axes[2].z * z});
    }
    return box;
}

// The axes need not be unit vectors.
Coord3f GeometryObject::ToObjectSpace(const Coord3f & point) const {
    const Coord3f offset = MathSub3(point, m_position), &right = m_axes[0], &up = m_axes[1],
                  &forward = m_axes[2];
    // Solves for the coordinates along the three axes by Cramer's rule. A zero volume means that
    // the axes have no inverse; both ends of a line then map to the origin and cross no wall.
    const f32 volume = MathDot3(right, MathVecCross(up, forward));
    if (volume == 0) return {};
    return {MathDot3(offset, MathVecCross(up, forward)) / volume,
            MathDot3(offset, MathVecCross(forward, right)) / volume,
            MathDot3(offset, MathVecCross(right, up)) / volume};
}

bool GeometryObject::ApplyWalls(const Coord3f & worldFrom, const Coord3f & worldTo, f32 * directGain,
                                f32 * reverbGain) const {
    const Coord3f from = ToObjectSpace(worldFrom), to = ToObjectSpace(worldTo);
    return m_tree.VisitCrossedItems(from, to, [&](u32 index) {
        // Returns true to continue with the next wall, false when nothing is audible any more.
        const Wall & wall = m_walls[index];
        const f32 fromSide = MathDot3(wall.normal, from) - wall.distance,
                  toSide = MathDot3(wall.normal, to) - wall.distance;
        // Ends on the same side, or touching the plane, do not cross. What remains has opposite
        // signs, so the division below is never by zero.
        if ((fromSide >= 0 && toSide >= 0) || (fromSide <= 0 && toSide <= 0) ||
            (fromSide > 0 && !wall.doubleSided))
            return true;
        // Sides of -1 and 3 give -1 / -4 = 0.25, a quarter of the way.
        const Coord3f crossing = MathLerp3(from, to, fromSide / (fromSide - toSide));
        Coord3f previous = wall.corners.back();
        for (const Coord3f & corner : wall.corners) {
            // The cross product points out of the polygon at this edge, so a positive result means
            // that the crossing is outside. This relies on a convex outline.
            if (MathDot3(MathSub3(crossing, previous),
                         MathVecCross(MathSub3(corner, previous), wall.normal)) > 0)
                return true;
            previous = corner;
        }
        *directGain *= 1 - wall.directOcclusion;
        *reverbGain *= 1 - wall.reverbOcclusion;
        return *directGain >= INAUDIBLE_GAIN || *reverbGain >= INAUDIBLE_GAIN;
    });
}

// The world owns the object, and the pointer stays valid until Destroy or the end of the world.
// AddWall and the setters need the m_world link made here.
GeometryObject * GeometryWorld::CreateObject() {
    m_objects.push_back(std::make_unique<GeometryObject>());
    m_objects.back()->m_world = this;
    return m_objects.back().get();
}

void GeometryWorld::Destroy(GeometryObject * object) {
    std::erase_if(m_objects, [&](const auto & existing) { return existing.get() == object; });
    // m_activeObjects may still hold the destroyed pointer; the flag makes the next query refill
    // it before use.
    m_changed = true;
}

void GeometryWorld::GetOcclusion(const Coord3f & listener, const Coord3f & source, f32 * directOcclusion,
                                 f32 * reverbOcclusion) {
    if (m_changed) {
        std::vector<GeometryBox> boxes;
        m_activeObjects.clear();
        for (const auto & object : m_objects) {
            // Inactive objects are refreshed as well, so activating one later needs only the
            // world's tree.
            if (object->m_changed) {
                std::vector<GeometryBox> walls(object->m_walls.size());
                for (usize i = 0; i < walls.size(); ++i)
                    for (const Coord3f & corner : object->m_walls[i].corners) walls[i].Add(corner);
                object->m_tree.Build(walls);
                object->m_changed = false;
            }
            // An empty tree has no root box for GetWorldBox to read.
            if (!object->m_active || object->m_tree.IsEmpty()) continue;
            boxes.push_back(object->GetWorldBox());
            m_activeObjects.push_back(object.get());
        }
        m_tree.Build(boxes);
        m_changed = false;
    }
    f32 directGain = 1, reverbGain = 1;
    // Two walls of occlusion 0.5 leave a gain of 0.25, hence 0.75 in the result. A false from
    // ApplyWalls ends this outer walk too.
    m_tree.VisitCrossedItems(listener, source, [&](u32 i) {
        return m_activeObjects[i]->ApplyWalls(listener, source, &directGain, &reverbGain);
    });
    *directOcclusion = 1 - directGain;
    *reverbOcclusion = 1 - reverbGain;
}

}  // namespace qmix
