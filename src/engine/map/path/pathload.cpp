// Loads the planes of a converted map. All indices in the file are checked here, so that queries can trust them.
#include "base/rtl/log.h"
#include "engine/map/path/build/pathformat.h"
#include "engine/map/path/pathint.h"
#include "engine/map/props/props.h"
#include <cmath>

// Turns the chunks of a map file into one PathState, or into nothing if a check fails. A
// PlaneReader handles one plane: it reads the counts first, because later chunks are checked
// against them, and appends to arrays shared by all planes, adding the plane's offsets to the
// file's trapezoid, portal and node indices. Tree references are resolved once the plane's leaves
// are known, and portals are paired after the last plane. A failure travels up as false to
// PathLoad, which destroys the partly filled state.
constexpr f32 MAX_COORD = 1e6f;  // distance from the world's origin

namespace {
// Read as one block, so the order and size of the fields must match the file.
struct PlaneCounts {  // layout of the file
    u32 starts;
    u32 vertices;
    u32 trapezoids;
    u32 lines;
    u32 points;
    u32 leaves;
    u32 portals;
    u32 portalTrapezoids;
};
struct PortalKey {
    u64 key;  // both planes, and the number that both sides of the portal share
    u32 plane;
    u32 portal;
};
enum Presence : bool {
    MUST_EXIST,
    MAY_BE_ABSENT,
};
struct PlaneReader {
    PathState * path;
    u32 plane;
    PlaneCounts counts;
    // Sizes of the shared arrays before this plane is added. The file counts from zero in each
    // plane, and these offsets make its indices global.
    u32 firstTrapezoid;
    u32 firstPortal;
    u32 firstPortalTrapezoid;
    u32 firstNode;
    TArray<Coord2f> vertices;
    // Global trapezoid indices in file order, kept so that ToNodeIndex can replace references to
    // leaves.
    TArray<u32> leaves;
    TArray<PortalKey> * portalKeys;

    bool Read(MsReader * data);

private:
    u32 ReadTrapezoidIndex(MsReader * data, Presence presence = MUST_EXIST);
    u32 ReadPortalIndex(MsReader * data);
    u32 ToNodeIndex(u32 index, bool * isGood) const;
    bool ReadCounts(MsReader data);
    bool ReadVertices(MsReader data);
    bool ReadTrapezoids(MsReader data);
    bool ReadRoot(MsReader data);
    bool ReadLines(MsReader data);
    bool ReadPoints(MsReader data);
    bool ReadLeaves(MsReader data);
    bool ReadPortalTrapezoids(MsReader data);
    bool ReadPortals(MsReader data);
};
}  // namespace

// A bad index marks the reader as failed and the returned value is then meaningless, so callers
// must check IsGood. With MUST_EXIST, PATH_NONE fails too, as it can't be below the count.
u32 PlaneReader::ReadTrapezoidIndex(MsReader * data, Presence presence) {
    const u32 index = data->Get<u32>();
    if (presence == MAY_BE_ABSENT && index == PATH_NONE) return PATH_NONE;
    if (index >= counts.trapezoids) data->Fail();
    return firstTrapezoid + index;
}

u32 PlaneReader::ReadPortalIndex(MsReader * data) {
    const u32 index = data->Get<u16>();
    // ReadCounts keeps the number of portals below this marker, so it is never the index of a real
    // portal.
    if (index == PATH_FILE_NO_PORTAL) return PATH_NONE;
    if (index >= counts.portals) data->Fail();
    return firstPortal + index;
}

// Converts a node reference of the file. Lines are stored before points; leaves are replaced by their trapezoids.
u32 PlaneReader::ToNodeIndex(u32 reference, bool * isGood) const {
    // Must be tested before the ranges: PATH_NONE is the highest u32 and would otherwise count as
    // a leaf.
    if (reference == PATH_NONE) return PATH_NONE;
    if (reference >= PATH_FILE_FIRST_LEAF) {
        reference -= PATH_FILE_FIRST_LEAF;
        if (reference < leaves.Count()) return PATH_LEAF | leaves[reference];
    } else if (reference >= PATH_FILE_FIRST_POINT) {
        reference -= PATH_FILE_FIRST_POINT;
        // With firstNode 10 and 3 lines, nodes 10 to 12 are the lines, and point 1 is node 10 + 3
        // + 1 = 14.
        if (reference < counts.points) return firstNode + counts.lines + reference;
    } else if (reference < counts.lines) {
        return firstNode + reference;
    }
    *isGood = false;
    return PATH_NONE;
}

bool PlaneReader::ReadCounts(MsReader data) {
    counts = data.Get<PlaneCounts>();
    // Lines are numbered from zero, so with more of them their references would run into those of
    // the points.
    constexpr u32 MAX_ENTRIES = PATH_FILE_FIRST_POINT;
    return data.IsGood() && counts.lines < MAX_ENTRIES && counts.points < MAX_ENTRIES &&
           counts.trapezoids < MAX_ENTRIES && counts.leaves < MAX_ENTRIES &&
           counts.portals < PATH_FILE_NO_PORTAL;
}

bool PlaneReader::ReadVertices(MsReader data) {
    if (!data.GetArray(&vertices, counts.vertices)) return false;
    return std::all_of(vertices.begin(), vertices.end(), [](const Coord2f & v) {
        // NaN and infinity fail these comparisons as well.
        return std::abs(v.x) < MAX_COORD && std::abs(v.y) < MAX_COORD;
    });
}

bool PlaneReader::ReadTrapezoids(MsReader data) {
    for (u32 i = 0; i < counts.trapezoids && data.IsGood(); ++i) {
        PathTrapezoid trapezoid;
        for (u32 & index : trapezoid.above) index = ReadTrapezoidIndex(&data, MAY_BE_ABSENT);
        for (u32 & index : trapezoid.below) index = ReadTrapezoidIndex(&data, MAY_BE_ABSENT);
        // The portals themselves follow in a later chunk, so these indices are checked against the
        // count alone. ReadPortals then adds exactly that many or fails.
        for (u32 & index : trapezoid.portals) index = ReadPortalIndex(&data);
        trapezoid.top = data.GetFloat(-MAX_COORD, MAX_COORD);
        // The order of the reads matters: top limits bottom, and each left end limits the right
        // end that follows.
        trapezoid.bottom = data.GetFloat(-MAX_COORD, trapezoid.top);
        trapezoid.topLeft = data.GetFloat(-MAX_COORD, MAX_COORD);
        trapezoid.topRight = data.GetFloat(trapezoid.topLeft, MAX_COORD);
        trapezoid.bottomLeft = data.GetFloat(-MAX_COORD, MAX_COORD);
        trapezoid.bottomRight = data.GetFloat(trapezoid.bottomLeft, MAX_COORD);
        trapezoid.plane = plane;
        path->trapezoids.Add(trapezoid);
    }
    return data.IsGood();
}

// The root is the first node of its kind.
bool PlaneReader::ReadRoot(MsReader data) {
    constexpr u32 FIRST_REFERENCES[] = {0, PATH_FILE_FIRST_POINT, PATH_FILE_FIRST_LEAF};
    const u32 kind = data.GetBelow<u8>(ArrayLength(FIRST_REFERENCES));
    // Kinds 0, 1 and 2 select the first line, point or leaf. A plane of kind 0 without lines is
    // refused when the reference is converted.
    path->planes[plane].rootNode = FIRST_REFERENCES[kind];  // the file's reference, converted by ReadLeaves
    return data.IsGood();
}

bool PlaneReader::ReadLines(MsReader data) {
    for (u32 i = 0; i < counts.lines && data.IsGood(); ++i) {
        const u32 startVertex = data.GetBelow<u32>(counts.vertices),
                  endVertex = data.GetBelow<u32>(counts.vertices);
        PathTreeNode node = {};
        for (u32 & child : node.children) child = data.Get<u32>();
        // The vertex numbers are used as array indices next, so a failed read has to stop here.
        if (!data.IsGood()) break;
        node.point = vertices[startVertex];
        node.vector = {vertices[endVertex].x - vertices[startVertex].x,
                       vertices[endVertex].y - vertices[startVertex].y};
        path->nodes.Add(node);
    }
    return data.IsGood();
}

bool PlaneReader::ReadPoints(MsReader data) {
    for (u32 i = 0; i < counts.points && data.IsGood(); ++i) {
        const u32 vertex = data.GetBelow<u32>(counts.vertices);
        // The vector stays zero, which marks a point. Points must be added after all lines,
        // because ToNodeIndex skips counts.lines nodes to reach them.
        PathTreeNode node = {};
        for (u32 & child : node.children) child = data.Get<u32>();
        if (!data.IsGood()) break;
        node.point = vertices[vertex];
        path->nodes.Add(node);
    }
    return data.IsGood();
}

bool PlaneReader::ReadLeaves(MsReader data) {
    for (u32 i = 0; i < counts.leaves && data.IsGood(); ++i) leaves.Add(ReadTrapezoidIndex(&data));
    bool isGood = data.IsGood();
    // Starts at firstNode because nodes of earlier planes are already converted. Converting them
    // again would misread their global indices as file references.
    for (u32 i = firstNode; i < path->nodes.Count(); ++i)
        for (u32 & child : path->nodes[i].children) child = ToNodeIndex(child, &isGood);
    u32 & rootNode = path->planes[plane].rootNode;
    rootNode = ToNodeIndex(rootNode, &isGood);
    return isGood;
}

bool PlaneReader::ReadPortalTrapezoids(MsReader data) {
    for (u32 i = 0; i < counts.portalTrapezoids && data.IsGood(); ++i)
        path->portalTrapezoids.Add(ReadTrapezoidIndex(&data));
    return data.IsGood();
}

bool PlaneReader::ReadPortals(MsReader data) {
    for (u32 i = 0; i < counts.portals && data.IsGood(); ++i) {
        PathPortal portal = {};
        portal.trapezoidCount = data.Get<u16>();
        const u32 firstIndex = data.Get<u16>();
        // The far plane may be one that is not loaded yet: ReadPlanes sets the size of the array
        // before it reads the first plane.
        portal.farPlane = data.GetBelow<u16>(path->planes.Count());
        const u32 sharedId = data.Get<u16>();
        portal.flags = data.Get<u8>();
        portal.pair = PATH_NONE;
        portal.firstTrapezoid = firstPortalTrapezoid + firstIndex;
        // Both numbers have 16 bits in the file, so the sum can't overflow. With 7 entries, first
        // index 4 and count 3 just fit.
        if (firstIndex + portal.trapezoidCount > counts.portalTrapezoids) return data.Fail();

        // Sorting the two planes gives both sides the same key: shared number 7 between planes 5
        // and 2 becomes 2 << 32 | 5 << 16 | 7 on either side. ReadPlanes limits the planes to
        // 16-bit indices, so the parts don't overlap.
        const u64 lowPlane = std::min(plane, portal.farPlane), highPlane = std::max(plane, portal.farPlane);
        portalKeys->Add({lowPlane << 32 | highPlane << 16 | sharedId, plane, path->portals.Add(portal)});
    }
    return data.IsGood();
}

bool PlaneReader::Read(MsReader * data) {
    // The offsets must be taken before the chunks are read, since reading makes these arrays grow.
    firstTrapezoid = path->trapezoids.Count();
    firstPortal = path->portals.Count();
    firstPortalTrapezoid = path->portalTrapezoids.Count();
    firstNode = path->nodes.Count();
    // Listed in reading order: vertices come before the nodes that copy them, and leaves after all
    // nodes. A null method ignores the content, but the chunk is still read to get past it.
    struct {
        u32 tag;
        bool (PlaneReader::*read)(MsReader data);
    } static constexpr CHUNKS[] = {
        {PATH_PLANE_COUNTS, &PlaneReader::ReadCounts},
        {PATH_PLANE_STARTS, nullptr},
        {PATH_PLANE_VERTICES, &PlaneReader::ReadVertices},
        {PATH_PLANE_TRAPEZOIDS, &PlaneReader::ReadTrapezoids},
        {PATH_PLANE_ROOT, &PlaneReader::ReadRoot},
        {PATH_PLANE_LINES, &PlaneReader::ReadLines},
        {PATH_PLANE_POINTS, &PlaneReader::ReadPoints},
        {PATH_PLANE_LEAVES, &PlaneReader::ReadLeaves},
        {PATH_PLANE_PORTAL_TRAPEZOIDS, &PlaneReader::ReadPortalTrapezoids},
        {PATH_PLANE_PORTALS, &PlaneReader::ReadPortals},
    };
    for (const auto & chunk : CHUNKS) {
        MsReader body;
        if (!MsChunkRead(data, chunk.tag, &body)) return false;
        // Each method works on its own copy of the reader, so only the returned value tells that
        // it failed.
        if (chunk.read && !(this->*chunk.read)(body)) return false;
    }
    return true;
}

// Portals without a partner lead nowhere.
static void PairPortals(PathState * path, TArray<PortalKey> * keys) {
    // Brings portals with equal keys together. The index as second criterion makes the pairing
    // reproducible, because std::sort may reorder equal elements.
    std::sort(keys->begin(), keys->end(), [](const PortalKey & a, const PortalKey & b) {
        return a.key != b.key ? a.key < b.key : a.portal < b.portal;
    });
    const PortalKey * unpaired = nullptr;
    for (const PortalKey & entry : *keys) {
        PathPortal & portal = path->portals[entry.portal];
        if (unpaired && unpaired->key != entry.key) unpaired = nullptr;
        // The first portal of a key waits for one that leads to its plane. If portals 3 and 4 on
        // plane 0 and portal 9 on plane 1 share a key, 4 is passed over, 3 and 9 become partners,
        // and 4 keeps PATH_NONE.
        if (!unpaired) {
            unpaired = &entry;
        } else if (unpaired->plane == portal.farPlane) {
            portal.pair = unpaired->portal;
            path->portals[unpaired->portal].pair = entry.portal;
            unpaired = nullptr;
        }
    }
}

static bool ReadPlanes(PathState * path, MsReader data, MapProgress * progress) {
    constexpr u32 MIN_PLANE_BYTES = 50;
    const u32 count = data.Get<u32>();
    TArray<PortalKey> portalKeys;
    // Refuses an impossible count before memory is reserved for it: 1000 planes need at least
    // 50000 remaining bytes. The limit of 0xFFFF keeps plane indices and layers within 16 bits, as
    // the portal and prop keys require.
    if (!count || count > 0xFFFF || count > data.RemainingBytes() / MIN_PLANE_BYTES) return false;
    path->planes.SetCountZero(count);
    for (u32 i = 0; i < count; ++i) {
        PlaneReader reader = {};
        reader.path = path;
        reader.plane = i;
        reader.portalKeys = &portalKeys;
        if (!reader.Read(&data)) return false;
        progress->Set(static_cast<f32>(i + 1) / static_cast<f32>(count));
    }
    // Has to wait for the last plane, as a partner can be on any of them.
    PairPortals(path, &portalKeys);
    return true;
}

static bool ReadProps(PathState * path, MsReader data) {
    const u32 count = data.Get<u16>();
    if (count > path->planes.Count()) return false;
    // The file may list fewer props than there are planes; the remaining planes keep this value.
    for (PathPlane & plane : path->planes) plane.prop = PROP_NONE;
    for (u32 i = 0; i < count; ++i) {
        const u32 prop = data.Get<u16>();
        // The entry of plane 0 is still read above, to reach the next one.
        if (!i) continue;  // plane 0 is the ground
        PathPlane & plane = path->planes[i];
        plane.prop = prop;
        // Planes of the same prop are consecutive.
        plane.layer = path->planes[i - 1].prop == prop ? path->planes[i - 1].layer + 1 : 0;
        // Planes 1 to 3 with props 7, 7 and 9 get layers 0, 1 and 0, and keys 0x70000, 0x70001 and
        // 0x90000.
        path->propPlanes.Add({prop << 16 | plane.layer, i});
    }
    // If a prop appears in two separate runs, both start at layer 0 and keys repeat. The stable
    // sort keeps such planes in index order.
    std::stable_sort(path->propPlanes.begin(), path->propPlanes.end(),
                     [](const PathPropPlane & a, const PathPropPlane & b) { return a.key < b.key; });
    return data.IsGood();
}

static bool ReadPath(PathState * path, MsReader data, MapProgress * progress) {
    MsReader body;
    if (data.Get<u32>() != PATH_FILE_MAGIC || data.Get<u32>() != PATH_FILE_VERSION) return false;
    if (data.Get<u32>() == PATH_FILE_UNFINISHED) return false;
    if (!MsChunkRead(&data, PATH_CHUNK_STARTS, &body)) return false;
    {
        MapProgressScope scope(progress, 0.9f);
        if (!MsChunkRead(&data, PATH_CHUNK_PLANES, &body) || !ReadPlanes(path, body, progress)) return false;
    }
    if (!MsChunkRead(&data, PATH_CHUNK_PROPS, &body) || !ReadProps(path, body)) return false;
    if (!MsChunkRead(&data, PATH_CHUNK_OBSTACLES, &body) || !PathObstaclesRead(body, &path->obstacles))
        return false;
    if (!MsChunkRead(&data, PATH_CHUNK_STATUS, &body)) return false;
    body.Get<u32>();  // a checksum, which only the converter needs
    // The byte is stored inverted: zero means up to date.
    path->isUpToDate = !body.Get<u8>();
    // Requires the end tag, so a file that stops after the status is refused.
    return body.IsGood() && MsChunkRead(&data, MS_TAG_END, &body);
}

// Returns null if the file is refused; otherwise the caller receives the new state.
PathState * PathLoad(const MapParams & params, MsReader data, MapProgress * progress) {
    PathState * path = PathCreate(params);
    if (!ReadPath(path, data, progress)) {
        PathDestroy(path);
        return nullptr;
    }
    // Search nodes are found by trapezoid index, so this must follow loading, when the number of
    // trapezoids is final.
    path->searchNodes.SetCountZero(path->trapezoids.Count());
    for (PathSearchNode & node : path->searchNodes) node.link.index = PriQLink::NONE;
    return path;
}
