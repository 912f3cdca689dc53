// Builds the line-of-sight tree of a map from all props and plants whose models have solids.
#include "base/rtl/owner.h"
#include "engine/gr/math/grvec.h"
#include "engine/map/props/props.h"
#include "engine/map/sight/sightint.h"
#include "engine/map/zones/zones.h"
#include "engine/model/collide/mdlcollide.h"
#include <cmath>
#include <limits>
#include <unordered_map>
#include <vector>

namespace {
// Offset 0 and index 0 are both valid, so a value outside the range marks what has not been
// written yet.
constexpr u32 NOT_WRITTEN = ~0u;

// The arrays run in parallel: solid i has flags[i] and planeCounts[i], and its planes follow those
// of the solids before it in planes.
struct Solids {  // solids of a model
    TArray<u32> flags;
    TArray<u32> planeCounts;
    TArray<GrPlane> planes;
    TArray<Coord3f> vertices;  // of all solids; empty: the model is not usable
    u32 offset = NOT_WRITTEN;  // byte offset in the models chunk
};
// The bounds cover only x and y, because the tree divides the map as seen from above. The pointer
// to the solids stays valid while models are added, since an unordered_map does not move its
// elements.
struct Placement {
    Solids * solids;
    f32 toWorld[3][4];
    Rect2f bounds;
    u32 key;
    u32 index = NOT_WRITTEN;
};
// Children are created in pairs, so either both indices are 0 or neither is. Index 0 is the root,
// which is nobody's child, and can therefore mean "none".
struct Node {
    Rect2f rect;
    bool splitsY;
    u32 depth;
    std::vector<u32> placements;
    u32 children[2] = {0, 0};
    u32 offset = 0;

    f32 Split() const { return splitsY ? (rect.y0 + rect.y1) / 2 : (rect.x0 + rect.x1) / 2; }
};

class Builder {
public:
    // The root at index 0 covers the whole map. InsertPlacement starts there and creates all other
    // nodes.
    Builder(const Rect2f & rect) {
        m_nodes.push_back({.rect = rect, .splitsY = false, .depth = 0, .placements = {}});
    }

    void AddModel(const char16_t * file, const Coord3f & position, const ModelOrientation & orientation,
                  f32 scale, u32 key);
    void Build();
    void Write(TArray<u8> * nodes, TArray<u8> * placements, TArray<u8> * models);

private:
    Solids * LoadSolids(const char16_t * file);
    void InsertPlacement(u32 node, u32 placement);
    void InsertIntoChildren(u32 node, u32 placement);

    // Keyed by pointer: each file has only one name string.
    std::unordered_map<const char16_t *, Solids> m_models;
    std::vector<Placement> m_placements;
    std::vector<Node> m_nodes;  // parents precede their children
};
}  // namespace

// --- Models -----------------------------------------------------------------------------------------

static bool IntersectPlanes(const GrPlane & a, const GrPlane & b, const GrPlane & c, Coord3f * point) {
    // Planes satisfy n * p + d = 0, and the point comes from Cramer's rule. For x = 2, y = 3 and z
    // = 4, the d values are -2, -3 and -4 and the determinant is 1, which gives (2, 3, 4). Nearly
    // parallel planes have a determinant close to 0; the point may then be infinite or NaN and
    // must not be used when the result is false.
    constexpr f32 MIN_DETERMINANT = 0.01f;
    const Coord3f bc = MathVecCross(b.n, c.n), ca = MathVecCross(c.n, a.n), ab = MathVecCross(a.n, b.n);
    const f32 determinant = MathDot3(a.n, bc);
    *point = (bc * a.d + ca * b.d + ab * c.d) * (-1 / determinant);
    return std::abs(determinant) >= MIN_DETERMINANT;
}

// Adds the vertices of a convex solid. Returns false if its planes enclose no volume.
static bool AddVertices(u32 count, const GrPlane * planes, TArray<Coord3f> * vertices) {
    // Tries each set of three planes and keeps the points that lie within all the others. A cube
    // has 20 such sets, of which 8 give its corners and 12 contain a parallel pair. A corner where
    // more than three planes meet is added several times, which does no harm because the vertices
    // only serve to find bounds.
    constexpr f32 TOLERANCE = 0.01f;
    const u32 first = vertices->Count();
    // Normals point outward, so inside means a distance of at most 0. The tolerance keeps corners
    // that rounding has pushed slightly out, as each corner is also tested against its own three
    // planes.
    const auto isInside = [&](const Coord3f & point) {
        return std::all_of(planes, planes + count, [&](const GrPlane & plane) {
            return MathDot3(plane.n, point) + plane.d <= TOLERANCE;
        });
    };
    for (u32 i = 0; i < count; ++i)
        for (u32 j = i + 1; j < count; ++j)
            for (u32 k = j + 1; k < count; ++k)
                if (Coord3f point;
                    IntersectPlanes(planes[i], planes[j], planes[k], &point) && isInside(point))
                    vertices->Add(point);
    return vertices->Count() > first;
}

Solids * Builder::LoadSolids(const char16_t * file) {
    // The entry is created before anything can fail. A model that is missing or unusable thus
    // stays in the map with no vertices, and its file is not opened again for the next placement.
    const auto [entry, isNew] = m_models.try_emplace(file);
    Solids * solids = &entry->second;
    if (!isNew) return solids;
    if (!FileExists(nullptr, ExtractArchiveFileId(file), 0)) return solids;
    const HandleOwner<HFile> collisionFile = ModelOpenCollision(file);
    if (!collisionFile ||
        !ModelReadSolids(collisionFile, &solids->flags, &solids->planeCounts, &solids->planes))
        return solids;
    const GrPlane * planes = solids->planes.Data();
    // The planes of all solids are in one array, so the pointer advances by the plane count of
    // each solid. A single solid without volume makes the whole model unusable.
    for (const u32 count : solids->planeCounts) {
        if (!AddVertices(count, planes, &solids->vertices)) {
            solids->vertices.Clear();  // AddModel ignores the model
            break;
        }
        planes += count;
    }
    return solids;
}

void Builder::AddModel(const char16_t * file, const Coord3f & position, const ModelOrientation & orientation,
                       f32 scale, u32 key) {
    constexpr f32 INF = std::numeric_limits<f32>::infinity();
    Solids * solids = LoadSolids(file);
    if (solids->vertices.IsEmpty()) return;
    // The bounds start inverted, so that the first vertex sets all four sides.
    Placement placement = {.solids = solids, .toWorld = {}, .bounds = {INF, INF, -INF, -INF}, .key = key};
    ModelBuildTransform(position, orientation.forward, orientation.up, scale, placement.toWorld);
    for (const Coord3f & vertex : solids->vertices) {
        // Multiplies by one row of the matrix. Only the rows for x and y are needed, because
        // height plays no part in the tree.
        const auto transformRow = [&](u32 i) {
            const f32(&row)[4] = placement.toWorld[i];
            return row[0] * vertex.x + row[1] * vertex.y + row[2] * vertex.z + row[3];
        };
        const f32 x = transformRow(0), y = transformRow(1);
        Rect2f & bounds = placement.bounds;
        bounds = {std::min(bounds.x0, x), std::min(bounds.y0, y), std::max(bounds.x1, x),
                  std::max(bounds.y1, y)};
    }
    m_placements.push_back(placement);
}

// --- Tree -------------------------------------------------------------------------------------------

static f32 Area(const Rect2f & rect) { return (rect.x1 - rect.x0) * (rect.y1 - rect.y0); }

// A placement goes down only if it covers at most a quarter of the node's area and the node has
// children or is full. In a node of 100 by 100, a placement of 50 by 50 may still go down. A node
// is full with five placements, so the sixth small one splits it. The depth limit ends the
// splitting where many placements overlap at the same spot.
void Builder::InsertPlacement(u32 index, u32 placement) {
    constexpr u32 MAX_PLACEMENTS = 4;
    constexpr f32 MAX_AREA_FRACTION = 0.25f;
    // This reference becomes invalid when nodes are added below, which is why the code after that
    // goes through m_nodes[index].
    const Node & node = m_nodes[index];
    const bool isSmall = Area(m_placements[placement].bounds) <= Area(node.rect) * MAX_AREA_FRACTION;
    const bool isFull = node.placements.size() > MAX_PLACEMENTS && node.depth < SIGHT_MAX_DEPTH;
    if (!isSmall || !(node.children[0] || isFull)) {
        m_nodes[index].placements.push_back(placement);
        return;
    }
    if (!node.children[0]) {
        const f32 split = node.Split();
        // Both halves start with the parent's area, then each gets one edge moved to the split. An
        // x range of 0 to 100 becomes 0 to 50 and 50 to 100, and the halves themselves split by y.
        Node below = {.rect = node.rect, .splitsY = !node.splitsY, .depth = node.depth + 1, .placements = {}},
             above = below;
        (node.splitsY ? below.rect.y1 : below.rect.x1) = split;
        (node.splitsY ? above.rect.y0 : above.rect.x0) = split;
        // The new nodes go to the end, behind their parent. Write keeps this order, which gives
        // the file its rule that nodes refer only to later ones.
        const u32 first = static_cast<u32>(m_nodes.size());
        m_nodes.push_back(below);
        m_nodes.push_back(above);
        m_nodes[index].children[0] = first;
        m_nodes[index].children[1] = first + 1;
        // The list is moved out first, because inserting can enlarge m_nodes and so move the node
        // that held it.
        for (const u32 moved : std::exchange(m_nodes[index].placements, {})) InsertIntoChildren(index, moved);
    }
    InsertIntoChildren(index, placement);
}

// InsertPlacement and this function call each other down the tree. A placement that crosses the
// split goes into both halves, so one placement can be listed by several nodes.
void Builder::InsertIntoChildren(u32 index, u32 placement) {
    const Node node = {
        .rect = m_nodes[index].rect, .splitsY = m_nodes[index].splitsY, .depth = 0, .placements = {}};
    const u32 below = m_nodes[index].children[0], above = m_nodes[index].children[1];
    const Rect2f & bounds = m_placements[placement].bounds;
    const f32 split = node.Split();
    // With a split at 50, a range of 40 to 50 goes only below, 50 to 60 only above, and 40 to 60
    // into both. The last condition catches a range of zero width exactly on the split, which
    // would otherwise be in neither half.
    if ((node.splitsY ? bounds.y0 : bounds.x0) < split) InsertPlacement(below, placement);
    if ((node.splitsY ? bounds.y1 : bounds.x1) > split || (node.splitsY ? bounds.y0 : bounds.x0) >= split)
        InsertPlacement(above, placement);
}

// Placements outside the map's area are kept too: they are only compared with the splits and so
// end up in the outermost halves.
void Builder::Build() {
    for (u32 i = 0; i < m_placements.size(); ++i) InsertPlacement(0, i);
}

// --- File format ------------------------------------------------------------------------------------

static void WriteModel(Solids * solids, TArray<u8> * models) {
    // Offsets count from the start of the models chunk, not from the model. For a first model with
    // two solids of six planes each, the count is at 0, the table at 4, the first solid at 12 and
    // the second at 12 + 8 + 6 * 16 = 116.
    solids->offset = models->Count();
    const u32 count = solids->flags.Count(), offsetTable = solids->offset + sizeof(u32);
    MsWrite(models, count);
    // Makes room for the offset table, whose entries are filled in as the position of each solid
    // becomes known.
    models->SetCount(models->Count() + count * static_cast<u32>(sizeof(u32)));
    const GrPlane * planes = solids->planes.Data();
    for (u32 i = 0; i < count; ++i) {
        MemStore(models->Data() + offsetTable + i * sizeof(u32), models->Count());
        MsWrite(models, SightSolidHeader{solids->flags[i], solids->planeCounts[i]});
        for (const GrPlane * end = planes + solids->planeCounts[i]; planes < end; ++planes)
            MsWrite(models, *planes);
    }
}

static void InvertMatrix(const f32 (&rows)[3][4], f32 (&inverse)[3][4]) {
    const Coord3f x = {rows[0][0], rows[0][1], rows[0][2]}, y = {rows[1][0], rows[1][1], rows[1][2]},
                  z = {rows[2][0], rows[2][1], rows[2][2]};
    // The cross products of the rows, divided by the determinant, are the columns of the inverse.
    // The translation is then the inverse applied to the negated position. A scale of 2 at x = 10
    // gives a first row of 0.5, 0, 0, -5, which takes world x = 10 back to 0.
    const Coord3f columns[3] = {MathVecCross(y, z), MathVecCross(z, x), MathVecCross(x, y)};
    // The matrix is always invertible: positions and axes were checked when loading, and the scale is above 0.
    const f32 determinant = MathDot3(x, columns[0]);
    const auto component = [](const Coord3f & v, u32 i) { return i == 0 ? v.x : i == 1 ? v.y : v.z; };
    for (u32 i = 0; i < 3; ++i) {
        inverse[i][3] = 0;
        for (u32 j = 0; j < 3; ++j) {
            inverse[i][j] = component(columns[j], i) / determinant;
            inverse[i][3] -= inverse[i][j] * rows[j][3];
        }
    }
}

// Needs two passes, because a node stores the offsets of children that come after it. The first
// pass writes placements and models and reserves space for each node; the second fills in the
// nodes. The arrays must be empty at the start, as offsets are taken from their sizes.
void Builder::Write(TArray<u8> * nodes, TArray<u8> * placements, TArray<u8> * models) {
    u32 count = 0;
    for (Node & node : m_nodes) {
        for (const u32 index : node.placements) {
            Placement & placement = m_placements[index];
            // A placement listed by several nodes is stored once, and so is a model used by
            // several placements. Placements are numbered in the order in which the nodes first
            // list them, not in the order they were added.
            if (placement.index != NOT_WRITTEN) continue;
            if (placement.solids->offset == NOT_WRITTEN) WriteModel(placement.solids, models);
            placement.index = count++;
            SightPlacement stored = {.model = placement.solids->offset, .toModel = {}, .key = placement.key};
            InvertMatrix(placement.toWorld, stored.toModel);
            MsWrite(placements, stored);
        }
        node.offset = nodes->Count();
        nodes->AddUninit(static_cast<u32>(sizeof(SightNodeHeader) + node.placements.size() * sizeof(u32)));
    }
    for (const Node & node : m_nodes) {
        const auto getChildOffset = [&](u32 i) {
            // The root has offset 0, so 0 can mean "no child" in the file as well.
            return node.children[i] ? m_nodes[node.children[i]].offset : 0;
        };
        u8 * target = nodes->Data() + node.offset;
        MemStore(target, SightNodeHeader{{getChildOffset(0), getChildOffset(1)},
                                         node.Split(),
                                         static_cast<u32>(node.placements.size())});
        target += sizeof(SightNodeHeader);
        for (const u32 index : node.placements) {
            MemStore(target, m_placements[index].index);
            target += sizeof(u32);
        }
    }
}

// Props keep their id as the key, so that their state can be changed later. Plants have no state
// and get SIGHT_NO_KEY. They also have no heading of their own and use the default forward
// direction.
static void AddPlacements(const MapBloatState & state, Builder * builder) {
    TArray<PropPlacement> props;
    if (state.props) PropsGetPlacements(state.props, &props);
    for (const PropPlacement & prop : props)
        if (!(prop.flags & PROP_FLAG_SEE_THROUGH))
            builder->AddModel(prop.file, prop.position, {prop.forward, prop.up}, prop.scale, prop.id);
    constexpr u32 MIN_ZONE_LEVEL = 1;
    TArray<ZonePlacement> plants;
    if (state.zones) ZonesGetPlacements(state.zones, MIN_ZONE_LEVEL, ZONES_ONLY_OBSTACLES, &plants);
    for (const ZonePlacement & plant : plants)
        builder->AddModel(plant.file, plant.position, {MODEL_ORIENTATION_DEFAULT.forward, plant.up},
                          plant.scale, SIGHT_NO_KEY);
}

// The input holds nothing but a header and an end tag; the content is computed from the props and
// zones in the state. These must therefore be ready before this is called. If either is null, its
// models are left out.
bool SightBloat(const MapBloatState & state, MsReader data, TArray<u8> * output) {
    if (data.Get<u32>() != SIGHT_MAGIC || data.Get<u32>() != SIGHT_VERSION || !MsTagRead(&data, MS_TAG_END))
        return false;
    Builder builder(state.params.rect);
    AddPlacements(state, &builder);
    builder.Build();
    TArray<u8> chunks[3];
    builder.Write(&chunks[SIGHT_CHUNK_NODES], &chunks[SIGHT_CHUNK_PLACEMENTS], &chunks[SIGHT_CHUNK_MODELS]);
    MsWrite(output, SIGHT_MAGIC);
    MsWrite(output, SIGHT_VERSION);
    // The index in the array doubles as the chunk's tag, so the order is that of SightChunk.
    for (u32 i = 0; i < ArrayLength(chunks); ++i)
        MsChunkWrite(output, i, chunks[i].Data(), chunks[i].Count());
    MsChunkWrite(output, MS_TAG_END, nullptr, 0);
    return true;
}
