// Gathers what bounds the free areas of a map, and writes its planes.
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

constexpr f32 FARTHEST = 131071;  // from the middle of the world, where one may begin

// Starts lie on a coarse grid.
static Coord2d SnapStart(const Coord2f & start) {
    const auto snap = [](f32 value) { return static_cast<f64>(MathRoundToInt(value) / 4 * 4); };
    return {snap(start.x), snap(start.y)};
}

static bool AddGround(const MapBloatState & state, const TArray<Coord2f> & starts,
                      const TArray<Coord2f> & cuts, PathPlaneInput * ground) {
    TArray<f32> heights;
    TrnCopyHeights(state.terrain, &heights);
    PathFloodGround({state.params.rect, TrnGetDims(state.terrain), heights, state.params.flags, starts, cuts},
                    &ground->segments);
    for (const Coord2f & start : starts) ground->starts.Add(SnapStart(start));
    if (!ground->segments.IsEmpty()) return true;
    LogMsg(LOG_ERROR, "Path: No start point of the map lies on free ground");
    return false;
}

// Which way a marked portal can be walked through, seen along its edge from above.
static u32 PortalFlags(const PathPoint & point, bool isNextAbove) {
    const u32 up = isNextAbove ? 1 : 0;
    return (point.flags & PATH_POINT_ONE_WAY ? up + 1 : 0) |
           (point.flags & PATH_POINT_ONE_WAY_REVERSE ? 2 - up : 0);
}

static bool AddOutlines(const TArray<PathPoint> & outlines, u32 * at, PathPlaneInput * input) {
    for (; *at < outlines.Count() && outlines[*at].plane == input->plane; ++*at) {
        const PathPoint & point = outlines[*at];
        if (!(std::abs(point.x) < FARTHEST && std::abs(point.y) < FARTHEST)) return false;
        const Coord2d place = {point.x, point.y};
        if (point.flags & PATH_POINT_START) {
            input->starts.Add(place);
            continue;
        }
        if (point.flags & PATH_POINT_LOOP_END) continue;
        if (*at + 1 == outlines.Count()) return false;  // a loop without an end
        const PathPoint & next = outlines[*at + 1];
        if (next.plane != point.plane || !(std::abs(next.x) < FARTHEST && std::abs(next.y) < FARTHEST))
            return false;
        const Coord2d nextPlace = {next.x, next.y};
        if (place == nextPlace) {
            LogMsg(LOG_INFO, "Degenerate pathing segment at (%g, %g)", place.x, place.y);
            continue;
        }
        u32 portal = PATH_ABSENT;
        if (point.flags & PATH_POINT_PORTAL)
            portal = input->portals.Add(
                {point.farPlane, point.portal, PortalFlags(point, IsAbove(nextPlace, place))});
        input->segments.Add(PathMakeSegment(place, nextPlace, portal));
    }
    return true;
}

static bool BuildPlanes(const MapBloatState & state, const TArray<Coord2f> & starts, MapProgress * progress,
                        TArray<u8> * output) {
    TArray<PathPoint> outlines;
    TArray<Coord2f> cuts;
    CollisionToSegments(state.collision, &outlines, &cuts);
    u32 ownerCount = 1;
    if (state.props) {
        PropsGetPathData(state.props, &outlines, &cuts);
        PropsGetPolygonOwners(state.props, &ownerCount);
    }
    std::stable_sort(outlines.begin(), outlines.end(),
                     [](const PathPoint & a, const PathPoint & b) { return a.plane < b.plane; });

    const u32 place = output->Count();
    MsWrite(output, u32{0});
    PathSpans spans;
    u32 count = 0;
    for (u32 at = 0; count == 0 || at < outlines.Count(); ++count) {
        PathPlaneInput input;
        input.plane = count;
        if (!count && !AddGround(state, starts, cuts, &input)) return false;
        if (!AddOutlines(outlines, &at, &input) || input.segments.IsEmpty()) break;
        MapProgressScope scope(progress, count ? 0 : 1);
        if (!PathBuildPlane(input, &spans, progress, output)) {
            LogMsg(LOG_ERROR, "Failed to build path map for map index %d", count);
            return false;
        }
    }
    MemStore(output->Data() + place, count);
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
    constexpr u32 LOWEST_LEVEL = 2;
    TArray<ZonePlacement> placements;
    TArray<PathObstacle> obstacles;
    if (state.zones) ZonesGetPlacements(state.zones, LOWEST_LEVEL, true, &placements);
    for (const ZonePlacement & each : placements)
        obstacles.Add({each.position.x, each.position.y, each.radius});
    PathObstacleGrid grid;
    if (!PathObstaclesBuild(state.params.rect, obstacles, &grid))
        LogMsg(LOG_NOTICE, "Path: The map has more obstacles than fit; the thinnest are left out");
    return PathObstaclesWrite(grid, output);
}

static bool ReadStarts(MsReader * data, TArray<Coord2f> * starts) {
    if (!MsTagRead(data, PATH_CHUNK_STARTS) || !data->GetArray(starts, data->Get<u16>())) return false;
    for (const Coord2f & start : *starts)
        if (!(std::abs(start.x) < FARTHEST && std::abs(start.y) < FARTHEST)) return false;
    return true;
}

// Gives the CRC of a chunk's body, which `write` appends; false when that fails.
template <class F>
static bool WriteChecked(TArray<u8> * output, PathChunk tag, u32 * checksum, const F & write) {
    const u32 place = MsChunkWriteBegin(output, tag), begin = output->Count();
    if (!write()) return false;
    *checksum ^= Crc32(0, output->Data() + begin, output->Count() - begin);
    MsChunkWriteEnd(output, place);
    return true;
}

bool PathBloat(const MapBloatState & state, MsReader data, MapProgress * progress, TArray<u8> * output) {
    TArray<Coord2f> starts;
    if (!VERIFY(state.terrain)) return false;
    if (data.Get<u32>() != PATH_FILE_MAGIC || data.Get<u8>() != PATH_FILE_VERSION) return false;
    const u32 sequence = data.Get<u32>();
    if (!ReadStarts(&data, &starts)) return false;

    for (const u32 word : {PATH_FILE_MAGIC, PATH_FILE_VERSION, sequence}) MsWrite(output, word);
    const u32 place = MsChunkWriteBegin(output, PATH_CHUNK_STARTS);
    MsWrite(output, static_cast<u16>(starts.Count()));
    for (const Coord2f & start : starts) MsWrite(output, start);
    MsChunkWriteEnd(output, place);

    u32 checksum = 0;
    if (!WriteChecked(output, PATH_CHUNK_PLANES, &checksum,
                      [&] { return BuildPlanes(state, starts, progress, output); }))
        return false;

    u32 ownerCount = 1;
    const u16 ground = 0;
    const u16 * owners = state.props ? PropsGetPolygonOwners(state.props, &ownerCount) : &ground;
    const u32 props = MsChunkWriteBegin(output, PATH_CHUNK_PROPS);
    MsWrite(output, static_cast<u16>(ownerCount));
    for (u32 i = 0; i < ownerCount; ++i) MsWrite(output, owners[i]);
    MsChunkWriteEnd(output, props);

    if (!WriteChecked(output, PATH_CHUNK_OBSTACLES, &checksum, [&] { return WriteObstacles(state, output); }))
        return false;

    if (!MsTagRead(&data, PATH_CHUNK_STATUS)) return false;
    const u32 stored = data.Get<u32>();
    data.Get<u8>();
    const u32 status = MsChunkWriteBegin(output, PATH_CHUNK_STATUS);
    MsWrite(output, stored);
    MsWrite(output, static_cast<u8>(stored != checksum));
    MsChunkWriteEnd(output, status);
    MsChunkWrite(output, MS_TAG_END, nullptr, 0);
    return MsTagRead(&data, MS_TAG_END);
}
