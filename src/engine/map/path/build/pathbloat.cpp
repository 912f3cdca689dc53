// Collects the outlines of a map, and writes its path planes.
#include "base/rtl/crc.h"
#include "base/rtl/log.h"
#include "engine/map/collision/collision.h"
#include "engine/map/path/build/pathbuild.h"
#include "engine/map/path/build/pathformat.h"
#include "engine/map/path/path.h"
#include "engine/map/path/pathobstacle.h"
#include "engine/map/props/props.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/zones/zones.h"
#include <cmath>

constexpr f32 MAX_COORD = 131071;  // limit for outlines and start points

// Start points are rounded to a grid of 4 units.
static Coord2d SnapStart(const Coord2f & start) {
    // Integer division truncates towards zero after rounding to the nearest integer: 10.6 becomes
    // 11 and then 8, and -7 becomes -4.
    const auto snap = [](f32 value) { return static_cast<f64>(MathRoundToInt(value) / 4 * 4); };
    return {snap(start.x), snap(start.y)};
}

// Fills plane 0 with the outlines of the flooded terrain. The flood gets the exact start points,
// the plane the snapped ones. Returns false if the flood yields no outline, which makes the whole
// conversion fail.
static bool AddGround(const MapBloatState & state, const TArray<Coord2f> & starts,
                      const TArray<Coord2f> & portalLines, PathPlaneInput * ground) {
    TArray<f32> heights;
    TrnCopyHeights(state.terrain, &heights);
    PathFloodGround(
        {state.params.rect, TrnGetDims(state.terrain), heights, state.params.flags, starts, portalLines},
        &ground->segments);
    for (const Coord2f & start : starts) ground->starts.Add(SnapStart(start));
    if (!ground->segments.IsEmpty()) return true;
    LogMsg(LOG_ERROR, "Path: No start point of the map lies on free ground");
    return false;
}

// Returns the sides from which a portal can be crossed. Its own flags are relative to the direction of its line, the
// result to the line from the upper end to the lower one.
static u32 GetOneWaySides(const PathPoint & point, bool isNextAbove) {
    constexpr u32 LEFT = PATH_ONE_WAY_FROM_LEFT, RIGHT = PATH_ONE_WAY_FROM_RIGHT;
    // PathMakeSegment stores a line from its upper to its lower end, so a climbing line is turned
    // round and its sides change places. PATH_POINT_ONE_WAY thus gives LEFT on a descending line
    // and RIGHT on a climbing one. With both flags set, both bits are returned.
    const u32 forwardSide = isNextAbove ? RIGHT : LEFT, reverseSide = isNextAbove ? LEFT : RIGHT;
    return (point.flags & PATH_POINT_ONE_WAY ? forwardSide : 0) |
           (point.flags & PATH_POINT_ONE_WAY_REVERSE ? reverseSide : 0);
}

// Consumes the points of one plane and leaves *index at the first point of another. Each point
// opens a segment to the one after it, so the list must be grouped by plane, with the order inside
// loops kept. Returns false on a coordinate out of range or a loop that is cut short.
static bool AddOutlines(const TArray<PathPoint> & outlines, u32 * index, PathPlaneInput * input) {
    for (; *index < outlines.Count() && outlines[*index].plane == input->plane; ++*index) {
        const PathPoint & point = outlines[*index];
        // Written as a negated comparison so that NaN is rejected too.
        if (!(std::abs(point.x) < MAX_COORD && std::abs(point.y) < MAX_COORD)) return false;
        const Coord2d position = {point.x, point.y};
        if (point.flags & PATH_POINT_START) {
            input->starts.Add(position);
            continue;
        }
        if (point.flags & PATH_POINT_LOOP_END) continue;
        if (*index + 1 == outlines.Count()) return false;  // a loop without its last point
        const PathPoint & next = outlines[*index + 1];
        if (next.plane != point.plane || !(std::abs(next.x) < MAX_COORD && std::abs(next.y) < MAX_COORD))
            return false;
        const Coord2d nextPosition = {next.x, next.y};
        // PathMakeSegment needs two different points. Skipping them before the portal is added
        // also keeps portals without a segment out of the list.
        if (position == nextPosition) {
            LogMsg(LOG_INFO, "Degenerate pathing segment at (%g, %g)", position.x, position.y);
            continue;
        }
        u32 portal = PATH_ABSENT;
        if (point.flags & PATH_POINT_PORTAL)
            portal = input->portals.Add(
                {point.farPlane, point.portal, GetOneWaySides(point, IsAbove(nextPosition, position))});
        input->segments.Add(PathMakeSegment(position, nextPosition, portal));
    }
    return true;
}

static bool BuildPlanes(const MapBloatState & state, const TArray<Coord2f> & starts, MapProgress * progress,
                        TArray<u8> * output) {
    TArray<PathPoint> outlines;
    TArray<Coord2f> portalLines;
    CollisionToSegments(state.collision, &outlines, &portalLines);
    u32 ownerCount = 1;
    if (state.props) {
        PropsGetPathData(state.props, &outlines, &portalLines);
        PropsGetPolygonOwners(state.props, &ownerCount);
    }
    // The sort must be stable, because neighbouring points of a loop form segments and have to
    // stay in order while the planes are grouped.
    std::stable_sort(outlines.begin(), outlines.end(),
                     [](const PathPoint & a, const PathPoint & b) { return a.plane < b.plane; });

    // The number of planes is known only after the loop, so a placeholder is written and patched.
    // An offset is kept instead of a pointer, because the output may move as it grows.
    const u32 position = output->Count();
    MsWrite(output, u32{0});
    PathPortalSpans spans;
    u32 count = 0;
    // Plane 0 is built even without outlines, because its ground comes from the terrain. A plane
    // number without points ends the loop: with outlines for planes 0, 1 and 3, plane 2 gets no
    // segments and count stays at 2, although points remain.
    for (u32 index = 0; count == 0 || index < outlines.Count(); ++count) {
        PathPlaneInput input;
        input.plane = count;
        if (!count && !AddGround(state, starts, portalLines, &input)) return false;
        if (!AddOutlines(outlines, &index, &input) || input.segments.IsEmpty()) break;
        MapProgressScope scope(progress, count ? 0 : 1);
        if (!PathBuildPlane(input, &spans, progress, output)) {
            LogMsg(LOG_ERROR, "Failed to build path map for map index %d", count);
            return false;
        }
    }
    MemStore(output->Data() + position, count);
    // The lower bound of 1 matters if an outline of plane 0 is damaged: the loop then ends with
    // count at 0, which must fail whatever ownerCount is.
    if (count == std::max(ownerCount, 1u)) return true;
    LogMsg(
        LOG_ERROR,
        "This map has %u pathable props but only %u pathing maps were built. This can happen when there "
        "are props that have nothing but degenerate pathing segments. Check for props that have been "
        "placed in ways that would invalidate their pathing.  For example a horizontal walkable plane that "
        "has been rotated making it vertical would cause this error.",
        ownerCount, count);
    return false;
}

static bool WriteObstacles(const MapBloatState & state, TArray<u8> * output) {
    constexpr u32 MIN_ZONE_LEVEL = 2;
    TArray<ZonePlacement> placements;
    TArray<PathObstacle> obstacles;
    if (state.zones) ZonesGetPlacements(state.zones, MIN_ZONE_LEVEL, ZONES_ONLY_OBSTACLES, &placements);
    for (const ZonePlacement & placement : placements)
        obstacles.Add({placement.position.x, placement.position.y, placement.radius});
    PathObstacleGrid grid;
    // Too many obstacles only cause a notice, and the grid is still written. Without zones the
    // list is empty, but the chunk is written all the same.
    if (!PathObstaclesBuild(state.params.rect, obstacles, &grid))
        LogMsg(LOG_NOTICE, "Path: The map has more obstacles than fit; the thinnest are left out");
    return PathObstaclesWrite(grid, output);
}

static bool ReadStarts(MsReader * data, TArray<Coord2f> * starts) {
    if (!MsTagRead(data, PATH_CHUNK_STARTS) || !data->GetArray(starts, data->Get<u16>())) return false;
    for (const Coord2f & start : *starts)
        if (!(std::abs(start.x) < MAX_COORD && std::abs(start.y) < MAX_COORD)) return false;
    return true;
}

// Writes a chunk with the function `write`, and combines its CRC into *checksum.
template <class F>
static bool WriteChunkWithChecksum(TArray<u8> * output, PathChunk tag, u32 * checksum, const F & write) {
    const u32 chunkBegin = MsChunkWriteBegin(output, tag), bodyBegin = output->Count();
    // On failure the chunk stays open and the checksum unchanged, so the caller has to give up the
    // output. The CRC covers only the body, without what MsChunkWriteBegin wrote.
    if (!write()) return false;
    *checksum ^= Crc32(0, output->Data() + bodyBegin, output->Count() - bodyBegin);
    MsChunkWriteEnd(output, chunkBegin);
    return true;
}

// Converts the stored start points and checksum into the full path data, computing planes and
// obstacles from the map. The output is appended along the way, so it may hold partial data when
// the result is false. The input has to end right after its status chunk.
bool PathBloat(const MapBloatState & state, MsReader data, MapProgress * progress, TArray<u8> * output) {
    TArray<Coord2f> starts;
    if (!VERIFY(state.terrain)) return false;
    if (data.Get<u32>() != PATH_FILE_MAGIC || data.Get<u8>() != PATH_FILE_VERSION) return false;
    const u32 sequence = data.Get<u32>();
    if (!ReadStarts(&data, &starts)) return false;

    // The version is a single byte in the input, but a 32-bit word here.
    for (const u32 word : {PATH_FILE_MAGIC, PATH_FILE_VERSION, sequence}) MsWrite(output, word);
    const u32 startsChunk = MsChunkWriteBegin(output, PATH_CHUNK_STARTS);
    MsWrite(output, static_cast<u16>(starts.Count()));
    for (const Coord2f & start : starts) MsWrite(output, start);
    MsChunkWriteEnd(output, startsChunk);

    // Combines the planes and obstacles by XOR. Start points and prop owners are not part of it.
    u32 checksum = 0;
    if (!WriteChunkWithChecksum(output, PATH_CHUNK_PLANES, &checksum,
                                [&] { return BuildPlanes(state, starts, progress, output); }))
        return false;

    u32 ownerCount = 1;
    const u16 groundOwner = 0;
    const u16 * owners = state.props ? PropsGetPolygonOwners(state.props, &ownerCount) : &groundOwner;
    const u32 propsChunk = MsChunkWriteBegin(output, PATH_CHUNK_PROPS);
    MsWrite(output, static_cast<u16>(ownerCount));
    for (u32 i = 0; i < ownerCount; ++i) MsWrite(output, owners[i]);
    MsChunkWriteEnd(output, propsChunk);

    if (!WriteChunkWithChecksum(output, PATH_CHUNK_OBSTACLES, &checksum,
                                [&] { return WriteObstacles(state, output); }))
        return false;

    if (!MsTagRead(&data, PATH_CHUNK_STATUS)) return false;
    const u32 storedChecksum = data.Get<u32>();
    data.Get<u8>();  // replaced below
    const u32 statusChunk = MsChunkWriteBegin(output, PATH_CHUNK_STATUS);
    MsWrite(output, storedChecksum);
    // A different checksum does not fail the conversion: the stored value is kept, and this byte
    // becomes 1.
    MsWrite(output, static_cast<u8>(storedChecksum != checksum));
    MsChunkWriteEnd(output, statusChunk);
    MsChunkWrite(output, MS_TAG_END, nullptr, 0);
    return MsTagRead(&data, MS_TAG_END);
}
