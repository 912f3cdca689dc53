#include "base/rtl/log.h"
#include "engine/map/path/pathint.h"
#include "engine/map/props/props.h"

PathState * PathCreate(const MapParams & params) {
    auto * path = new PathState;
    path->params = params;
    return path;
}

void PathDestroy(PathState * path) {
    if (!VERIFY(path)) return;
    if (path->debugModel) HandleClose(path->debugModel);
    delete path;
}

bool PathIsUpToDate(const PathState * path) { return path->isUpToDate; }

// --- Planes on props --------------------------------------------------------------------------------

u32 PathFindPropMap(const PathState * path, u32 prop, u32 layer) {
    const u32 key = prop << 16 | layer;
    const auto found =
        std::lower_bound(path->propPlanes.begin(), path->propPlanes.end(), key,
                         [](const PathPropPlane & entry, u32 value) { return entry.key < value; });
    return found != path->propPlanes.end() && found->key == key ? found->plane : 0;  // 0: no such plane
}

bool PathGetProp(const PathState * path, u32 plane, u32 * prop, u32 * layer) {
    *prop = *layer = PROP_NONE;
    if (plane >= path->planes.Count()) {
        if (!path->planes.IsEmpty()) {
            const u32(&words)[4] = path->params.checkWords;
            LogMsgAt(LOG_NOTICE, __FILE__, __LINE__, "PathGetProp: Map=%d (guid=%08x-%08x-%08x-%08x)", plane,
                     words[0], words[1], words[2], words[3]);
            LogMsgAt(LOG_NOTICE, __FILE__, __LINE__, "PathGetProp: mission=%d map=%d", MapGetId(), plane);
        }
        return false;
    }
    if (path->planes[plane].prop == PROP_NONE) return false;
    *prop = path->planes[plane].prop;
    *layer = path->planes[plane].layer;
    return true;
}

void PathSetPlaneEnabled(PathState * path, u32 plane, bool isEnabled) {
    if (VERIFY(plane < path->planes.Count())) path->planes[plane].isDisabled = !isEnabled;
}

// --- Queries ----------------------------------------------------------------------------------------

void PathQueryPath(PathState * path, const MapPos & from, const MapPos & to, f32 maxLength, u32 maxCount,
                   u32 * count, MapPos * points) {
    *count = 0;
    if (VERIFY(maxCount && points)) PathFind(path, from, to, maxLength, maxCount, count, points);
}

void PathQueryDir(PathState * path, const MapPos & from, const Coord2f & unitDirection, f32 distance,
                  MapWallMode wallMode, u32 maxCount, u32 * count, MapPos * points) {
    *count = 0;
    if (VERIFY(maxCount && points))
        PathWalk(path, from, unitDirection, distance, wallMode, maxCount, count, points);
}

bool PathIsPositionOpen(PathState * path, const MapPos & pos) {
    Coord2f nearestPoint;
    return PathLocate(path, pos, &nearestPoint) != PATH_NONE && nearestPoint == Coord2f{pos.x, pos.y} &&
           !PathObstaclesContain(path->obstacles, path->params.rect, nearestPoint);
}

bool PathIsPositionNear(PathState * path, const MapPos & pos) {
    Coord2f nearestPoint;
    return PathLocate(path, pos, &nearestPoint) != PATH_NONE;
}

// --- Tile map ---------------------------------------------------------------------------------------

// Marks the tiles under a trapezoid, row by row.
static void FillTrapezoid(const PathTrapezoid & trapezoid, const Rect2f & rect, const Coord2u & dims,
                          u8 * tiles) {
    constexpr u8 WALKABLE = 1;
    const f32 height = trapezoid.top - trapezoid.bottom;
    if (!(height > 0) || trapezoid.top > rect.y1) return;
    const auto toColumn = [&](f32 x) {
        return std::min(MathFloorToUnsigned((x - rect.x0) / MAP_TILE_SIZE), dims.x - 1);
    };
    for (f32 y = trapezoid.top; y > trapezoid.bottom; y -= MAP_TILE_SIZE) {
        const u32 row = MathFloorToUnsigned((rect.y1 - y) / MAP_TILE_SIZE);
        if (row >= dims.y) break;
        const f32 fraction = (trapezoid.top - y) / height;
        const f32 left = trapezoid.topLeft + (trapezoid.bottomLeft - trapezoid.topLeft) * fraction;
        const f32 right = trapezoid.topRight + (trapezoid.bottomRight - trapezoid.topRight) * fraction;
        for (u32 x = toColumn(left); x <= toColumn(right); ++x) tiles[row * dims.x + x] = WALKABLE;
    }
}

const u8 * PathQueryTileMap(PathState * path, Coord2u * dims) {
    const Rect2f & rect = path->params.rect;
    *dims = {MathRoundToUnsigned((rect.x1 - rect.x0) / MAP_TILE_SIZE),
             MathRoundToUnsigned((rect.y1 - rect.y0) / MAP_TILE_SIZE)};
    path->tileMap.Clear();
    path->tileMap.SetCountZero(dims->x * dims->y);
    if (path->tileMap.IsEmpty()) return nullptr;
    for (const PathTrapezoid & trapezoid : path->trapezoids)
        if (trapezoid.plane == 0) FillTrapezoid(trapezoid, rect, *dims, path->tileMap.Data());
    return path->tileMap.Data();
}
