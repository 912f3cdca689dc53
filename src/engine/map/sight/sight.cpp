/*
 * Tests whether a line through the map is blocked, and how far along it the first obstacle is.
 * Loading turns the file into flat arrays that refer to each other by index: nodes of a tree list
 * placements, placements use a range of solids, and solids a range of planes. A query walks down
 * the tree along the line, moves the line into the space of each placement it meets and clips it
 * against the planes of the solids. The nearest hit so far cuts the rest of the walk short. The
 * game can switch the state of a placement by its key between queries.
 */
#include "engine/map/sight/sight.h"
#include "engine/map/sight/sightint.h"
#include "engine/model/collide/mdlcollide.h"
#include <cmath>

namespace {
constexpr u32 NONE = ~0u;

// States of a placement that the game sets, for example of a door.
constexpr u32 STATE_CLOSED = 1, STATE_OPEN = 2;

// Convex volume: the space behind all of its planes, whose normals point outward.
struct Solid {
    u32 flags;
    u32 firstPlane;
    u32 planeCount;
};
// Needed only while loading, to find the solids of a placement by the offset stored in the file.
struct Model {
    u32 offset;  // byte offset in the file
    u32 firstSolid;
    u32 solidCount;
};
struct Placement {
    f32 toModel[3][4];
    f32 toModelScale;
    u32 firstSolid;
    u32 solidCount;
    u32 state;      // 0: not set by the game
    u32 lastQuery;  // last query that tested it
};
struct Node {
    // Child 0 holds what lies below the split, child 1 what lies above. While loading, these are
    // byte offsets until ReadNodes replaces them.
    u32 children[2];  // indices of nodes; NONE
    f32 split;
    u32 firstPlacementIndex;  // in StSight::indices
    u32 placementCount;
};
struct Key {
    u32 key;
    u32 placement;
};
}  // namespace

struct StSight {
    TArray<Node> nodes;
    TArray<u32> placementIndices;
    // Mutable because a query marks the placements it has tested. For this reason, queries on the
    // same StSight must not run at the same time.
    mutable TArray<Placement> placements;
    TArray<Solid> solids;
    TArray<GrPlane> planes;
    TArray<Key> keys;  // sorted by key
    mutable u32 lastQuery = 0;
};

StSight * SightCreate() { return new StSight; }
void SightDestroy(StSight * sight) { delete sight; }

// --- Loading ----------------------------------------------------------------------------------------

static bool ReadModels(MsReader data, StSight * sight, TArray<Model> * models) {
    const u8 * begin = data.Data();
    TArray<u32> offsets;
    while (data.IsGood() && !data.IsAtEnd()) {
        // The initializers run from left to right, so the offset is taken before Get moves the
        // reader past the count.
        Model model = {.offset = static_cast<u32>(data.Data() - begin),
                       .firstSolid = sight->solids.Count(),
                       .solidCount = data.Get<u32>()};
        offsets.Clear();
        if (!data.GetArray(&offsets, model.solidCount)) return false;
        for (const u32 offset : offsets) {
            // Solids must follow each other without gaps, in the order of their offsets. So a
            // first index and a count describe the solids of a model.
            if (offset != static_cast<u32>(data.Data() - begin)) return false;
            const auto header = data.Get<SightSolidHeader>();
            sight->solids.Add({.flags = header.flags,
                               .firstPlane = sight->planes.Count(),
                               .planeCount = header.planeCount});
            if (!data.GetArray(&sight->planes, header.planeCount)) return false;
        }
        models->Add(model);
    }
    // A single infinite or NaN component makes the sum non-finite, so one test covers all four.
    for (const GrPlane & plane : sight->planes)
        if (!std::isfinite(plane.n.x + plane.n.y + plane.n.z + plane.d)) return false;
    return data.IsGood();
}

static bool ReadPlacements(MsReader data, TArray<Model> * models, StSight * sight) {
    // Only whole records are accepted, so the loop ends exactly at the end of the chunk.
    if (data.RemainingBytes() % sizeof(SightPlacement)) return false;
    while (!data.IsAtEnd()) {
        const auto storedPlacement = data.Get<SightPlacement>();
        u32 modelIndex;
        // The search works because ReadModels adds models in the order of their offsets.
        const Model * model = ArrayFindSorted(*models, &Model::offset, storedPlacement.model, &modelIndex);
        Placement placement = {};
        if (!model) return false;
        for (u32 i = 0; i < 12; ++i) {
            const f32 value = storedPlacement.toModel[i / 4][i % 4];
            if (!std::isfinite(value)) return false;
            placement.toModel[i / 4][i % 4] = value;
        }
        const f32(&row)[4] = placement.toModel[0];
        // The length of the first row stands for all three, so placements are taken to be scaled
        // evenly. With a length of 0.5, a radius of 2 on the map is 1 in the model.
        placement.toModelScale = std::sqrt(row[0] * row[0] + row[1] * row[1] + row[2] * row[2]);
        placement.firstSolid = model->firstSolid;
        placement.solidCount = model->solidCount;
        const u32 index = sight->placements.Add(placement);
        if (storedPlacement.key != SIGHT_NO_KEY) sight->keys.Add({storedPlacement.key, index});
    }
    // SightSetPlacementState searches by key. Only the keys are sorted; the placements stay in
    // place, as nodes refer to them by index.
    std::stable_sort(sight->keys.begin(), sight->keys.end(),
                     [](const Key & a, const Key & b) { return a.key < b.key; });
    return true;
}

// Works in two passes, because children come later in the file than their parents. The first
// collects all nodes with their offsets, the second turns the children's offsets into indices and
// checks the tree.
static bool ReadNodes(MsReader data, StSight * sight) {
    struct NodeEntry {
        u32 offset;
        u32 depth;  // 0: not referenced yet
    };
    const u8 * begin = data.Data();
    TArray<NodeEntry> entries;
    while (data.IsGood() && !data.IsAtEnd()) {
        const u32 offset = static_cast<u32>(data.Data() - begin);
        const auto header = data.Get<SightNodeHeader>();
        // Takes the count of indices before GetArray below appends those of this node, so it is
        // the start of the node's range.
        sight->nodes.Add({{header.children[0], header.children[1]},
                          header.split,
                          sight->placementIndices.Count(),
                          header.count});
        if (!std::isfinite(header.split) || !data.GetArray(&sight->placementIndices, header.count))
            return false;
        // The node at offset 0 is the root and starts with depth 1. Others get theirs from their
        // parent.
        entries.Add({offset, offset ? 0u : 1u});
    }
    for (const u32 index : sight->placementIndices)
        if (index >= sight->placements.Count()) return false;
    for (u32 i = 0; i < sight->nodes.Count(); ++i) {
        for (u32 & child : sight->nodes[i].children) {
            u32 index = NONE;
            // Offset 0 means no child, which is unambiguous because the root is nobody's child.
            // index then stays NONE.
            NodeEntry * entry = child ? ArrayFindSorted(entries, &NodeEntry::offset, child, &index) : nullptr;
            // Each node has one parent, which precedes it. So the tree has no cycles and a limited depth.
            if (child && (!entry || index <= i || entry->depth || !entries[i].depth)) return false;
            // Limits how deep VisitNode can recurse.
            if (entry && (entry->depth = entries[i].depth + 1) > SIGHT_MAX_DEPTH + 1) return false;
            child = index;
        }
    }
    return data.IsGood();
}

static bool ReadChunks(MsReader data, StSight * sight) {
    MsReader nodes, placements, modelChunk, end;
    TArray<Model> models;
    // The chunks are stored as nodes, placements, models, but parsed in reverse: placements look
    // up models, and nodes check their indices against the placements.
    return data.Get<u32>() == SIGHT_MAGIC && data.Get<u32>() == SIGHT_VERSION &&
           MsChunkRead(&data, SIGHT_CHUNK_NODES, &nodes) &&
           MsChunkRead(&data, SIGHT_CHUNK_PLACEMENTS, &placements) &&
           MsChunkRead(&data, SIGHT_CHUNK_MODELS, &modelChunk) && MsChunkRead(&data, MS_TAG_END, &end) &&
           ReadModels(modelChunk, sight, &models) && ReadPlacements(placements, &models, sight) &&
           ReadNodes(nodes, sight);
}

StSight * SightLoad(MsReader data) {
    auto * sight = new StSight;
    if (ReadChunks(data, sight)) return sight;
    delete sight;
    return nullptr;
}

// --- Queries ----------------------------------------------------------------------------------------

namespace {
class Query {
public:
    Query(const StSight & sight, const Coord3f & from, const Coord3f & to, u32 mask, f32 radius)
        : m_sight(sight), m_from(from), m_to(to), m_mask(mask), m_radius(radius) {}

    // Visits a node that contains the line between the fractions begin and end.
    // The root splits x, its children y, and so on.
    void VisitNode(u32 index, bool splitsY = false, f32 entryFraction = 0, f32 exitFraction = 1);
    f32 Fraction() const { return m_fraction; }

private:
    void IntersectPlacement(const Placement & placement);
    bool IntersectSolid(const Solid & solid, const Coord3f & from, const Coord3f & to, f32 radius,
                        f32 * fraction) const;

    const StSight & m_sight;
    Coord3f m_from;
    Coord3f m_to;
    u32 m_mask;
    f32 m_radius;
    // Nearest hit so far as a fraction of the line; 1 means none. It only gets smaller.
    f32 m_fraction = 1;
};
}  // namespace

void Query::VisitNode(u32 index, bool splitsY, f32 entryFraction, f32 exitFraction) {
    constexpr f32 ROUNDING = 1;  // units; the solids are tested exactly
    // Stops where the line misses the node, or enters it no earlier than the nearest hit found.
    if (index == NONE || entryFraction > exitFraction || entryFraction >= m_fraction) return;
    const Node & node = m_sight.nodes[index];
    for (u32 i = 0; i < node.placementCount; ++i) {
        Placement & placement = m_sight.placements[m_sight.placementIndices[node.firstPlacementIndex + i]];
        // Several nodes can list the same placement. The mark makes each query test it once,
        // against the whole line and not just the part in this node.
        if (std::exchange(placement.lastQuery, m_sight.lastQuery) != m_sight.lastQuery)
            IntersectPlacement(placement);
    }
    const f32 start = splitsY ? m_from.y : m_from.x, delta = (splitsY ? m_to.y : m_to.x) - start;
    // Both sides are widened by the margin and overlap. For x from 0 to 100, split 40 and radius
    // 0, child 0 gets the fractions 0 to 0.41 and child 1 gets 0.39 to 1.
    const f32 margin = m_radius + ROUNDING, toBelow = node.split + margin - start,
              toAbove = node.split - margin - start;
    // The child on the side of the start goes first, as a hit there can spare the visit to the
    // other one.
    if (delta > 0) {
        VisitNode(node.children[0], !splitsY, entryFraction, MathMin(exitFraction, toBelow / delta));
        VisitNode(node.children[1], !splitsY, MathMax(entryFraction, toAbove / delta), exitFraction);
    } else if (delta < 0) {
        VisitNode(node.children[1], !splitsY, entryFraction, MathMin(exitFraction, toAbove / delta));
        VisitNode(node.children[0], !splitsY, MathMax(entryFraction, toBelow / delta), exitFraction);
    } else {
        // The line runs along the split, so there is nothing to divide by. Within the margin, both
        // children are visited.
        if (toBelow >= 0) VisitNode(node.children[0], !splitsY, entryFraction, exitFraction);
        if (toAbove <= 0) VisitNode(node.children[1], !splitsY, entryFraction, exitFraction);
    }
}

static Coord3f TransformPoint(const f32 (&rows)[3][4], const Coord3f & point) {
    const auto row = [&](u32 i) {
        return rows[i][0] * point.x + rows[i][1] * point.y + rows[i][2] * point.z + rows[i][3];
    };
    return {row(0), row(1), row(2)};
}

void Query::IntersectPlacement(const Placement & placement) {
    // The transform keeps fractions along the line unchanged, so hits in different placements can
    // be compared directly.
    const Coord3f from = TransformPoint(placement.toModel, m_from),
                  to = TransformPoint(placement.toModel, m_to);
    const u32 state = placement.state == STATE_CLOSED ? MODEL_SOLID_WHEN_CLOSED
                      : placement.state == STATE_OPEN ? MODEL_SOLID_WHEN_OPEN
                                                      : 0;
    const f32 radius = m_radius * placement.toModelScale;
    constexpr u32 STATE_FLAGS = MODEL_SOLID_WHEN_CLOSED | MODEL_SOLID_WHEN_OPEN;
    for (u32 i = 0; i < placement.solidCount; ++i) {
        const Solid & solid = m_sight.solids[placement.firstSolid + i];
        f32 fraction;
        // A solid tied to a state counts only in that state: a closed door skips the solids for
        // open, and a placement with no state set skips both kinds. Solids without these flags are
        // always considered.
        if (solid.flags & m_mask && !(solid.flags & STATE_FLAGS & ~state) &&
            IntersectSolid(solid, from, to, radius, &fraction))
            m_fraction = std::min(m_fraction, fraction);
    }
}

// Clips the line against each plane in turn. The part inside the solid lies between the last entry
// and the first exit, so an entry behind the exit is a miss.
bool Query::IntersectSolid(const Solid & solid, const Coord3f & from, const Coord3f & to, f32 radius,
                           f32 * fraction) const {
    f32 entry = -1, exit = 2;  // fractions of the line; at first beyond its ends
    bool startsOutside = false;
    for (u32 i = 0; i < solid.planeCount; ++i) {
        const GrPlane & plane = m_sight.planes[solid.firstPlane + i];
        // Subtracting the radius moves the plane outward, so that a thick line can be treated as a
        // thin one.
        const f32 start = MathDot3(plane.n, from) + plane.d - radius;
        const f32 end = MathDot3(plane.n, to) + plane.d - radius;
        if (start > 0) {
            if (end > 0) return false;
            startsOutside = true;
            // Distances of 3 at the start and -1 at the end give 3 / 4 = 0.75. The divisor is
            // above 0, as only the start is outside.
            entry = std::max(entry, start / (start - end));
        } else if (end > 0) {
            exit = std::min(exit, start / (start - end));
        }
    }
    *fraction = std::max(entry, 0.0f);
    // A line that starts inside a solid passes, unless it has a radius.
    return startsOutside ? entry < exit : radius > 0 && solid.planeCount;
}

bool SightQueryLine(const StSight * sight, const Coord3f & from, const Coord3f & to, u32 mask, f32 * fraction,
                    f32 radius) {
    constexpr u32 BLOCKING_FLAGS = MODEL_SOLID_BLOCKS_SIGHT | MODEL_SOLID_BLOCKS_SHOTS;
    // Returns before *fraction is written.
    if (!VERIFY(sight) || sight->nodes.IsEmpty()) return false;
    // A new number makes the marks of earlier queries stale, so it has to change before the walk
    // begins.
    ++sight->lastQuery;
    // Mask 0 asks for what blocks shots. Bits other than sight and shots are dropped, and a mask
    // of only such bits hits nothing.
    Query query(*sight, from, to, (mask ? mask : MODEL_SOLID_BLOCKS_SHOTS) & BLOCKING_FLAGS, radius);
    constexpr u32 ROOT = 0;
    query.VisitNode(ROOT);
    *fraction = query.Fraction();
    // An obstacle touched just at the end of the line gives 1 and does not count.
    return *fraction < 1;
}

// Affects queries made from now on. An unknown key changes nothing, and a state other than closed
// or open acts like one never set.
void SightSetPlacementState(StSight * sight, u32 key, u32 state) {
    u32 keyIndex;
    if (!VERIFY(sight)) return;
    if (const Key * found = ArrayFindSorted(sight->keys, &Key::key, key, &keyIndex))
        sight->placements[found->placement].state = state;
}
