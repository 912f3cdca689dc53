// Queries of map.h that combine several layers. Without a map, they find nothing.
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "engine/map/environment/env.h"
#include "engine/map/mapint.h"
#include "engine/map/path/path.h"
#include "engine/map/polyedge/polyedge.h"
#include "engine/map/props/props.h"
#include "engine/map/sight/sight.h"
#include "engine/map/terrain/terrain.h"
#include "engine/model/mdlfile.h"
#include "engine/model/model.h"
#include <cmath>
#include <limits>

constexpr Coord3f UP = {0, 0, -1};

static bool IsFinite(f32 x, f32 y) { return std::isfinite(x) && std::isfinite(y); }
static bool IsFinite(const Coord3f & point) { return IsFinite(point.x, point.y) && std::isfinite(point.z); }
static f32 Distance(const MapPos & a, const MapPos & b) { return std::hypot(b.x - a.x, b.y - a.y); }

Rect2f MapGetRect() { return MapGetRecord() ? MapGetRecord()->params.rect : Rect2f{}; }

// --- Altitude and surface ---------------------------------------------------------------------------

// Moves positions outside the map slightly inside its edge.
static MapPos ClampToMap(const MapPos & pos, const Rect2f & rect) {
    constexpr f32 MARGIN = 1;
    if (pos.x >= rect.x0 && pos.y >= rect.y0 && pos.x <= rect.x1 && pos.y <= rect.y1) return pos;
    LogMsgAt(LOG_ERROR, __FILE__, __LINE__,
             "MapQueryAltitude() invalid params point=(%f,%f,%u) mapRect=(%f,%f,%f,%f)", pos.x, pos.y,
             pos.plane, rect.x0, rect.y0, rect.x1, rect.y1);
    const auto clamp = [](f32 value, f32 low, f32 high) {
        const f32 margin = MathMin(high - low, MARGIN);
        return MathMin(MathMax(value, low + margin), high - margin);
    };
    return {clamp(pos.x, rect.x0, rect.x1), clamp(pos.y, rect.y0, rect.y1), pos.plane};
}

bool MapQueryAltitude(const MapPos & requested, f32 radius, f32 * altitude, Coord3f * normal) {
    const MapRecord * map = MapGetRecord();
    f32 groundAltitude = 0;
    if (normal) *normal = UP;
    if (altitude) *altitude = 0;
    if (!map || !IsFinite(requested.x, requested.y)) return false;
    if (PeIsActive(map->polyEdge))
        return PeQueryAltitude(map->polyEdge, {requested.x, requested.y},
                               altitude ? altitude : &groundAltitude);

    const MapPos pos = ClampToMap(requested, map->params.rect);
    const bool isFound = TrnQueryAltitude(map->terrain, {{pos.x, pos.y}, radius}, &groundAltitude, normal);
    if (altitude) *altitude = groundAltitude;
    if (!pos.plane) return isFound;
    if (normal) *normal = UP;
    if (!altitude) return isFound;
    u32 prop, layer;
    f32 propAltitude;
    if (!PathGetProp(map->path, pos.plane, &prop, &layer) ||
        !PropsQueryAltitude(map->props, prop, layer, {pos.x, pos.y, groundAltitude}, radius, &propAltitude))
        return false;
    *altitude = std::min(groundAltitude, propAltitude);
    return true;
}

f32 MapGetAltitude(const MapPos & pos, f32 radius) {
    f32 altitude;
    return MapQueryAltitude(pos, radius, &altitude) ? altitude : 0;
}

f32 MapQueryTerrainAltitude(const Coord2f & point, f32 radius) {
    const MapRecord * map = MapGetRecord();
    f32 altitude = 0;
    if (map && IsFinite(point.x, point.y))
        TrnQueryAltitude(map->terrain, {point, radius}, &altitude, nullptr);
    return altitude;
}

bool MapQueryNormal(const MapPos & pos, f32 radius, Coord3f * normal) {
    const MapRecord * map = MapGetRecord();
    if (!map || !IsFinite(pos.x, pos.y)) return false;
    *normal = pos.plane ? UP : TrnQueryNormal(map->terrain, {{pos.x, pos.y}, radius});
    return true;
}

u32 MapQuerySurface(const MapPos & pos) {
    enum : u32 {
        SURFACE_PLAIN = 4,
        SURFACE_WOOD = 12,
        SURFACE_STONE = 28,
        SURFACE_METAL = 40,
    };
    const MapRecord * map = MapGetRecord();
    if (!map || !IsFinite(pos.x, pos.y)) return 0;
    if (!pos.plane) {
        Coord2u vertex;
        if (!TrnWorldToVertex(map->terrain, {pos.x, pos.y}, &vertex)) return 0;
        const u32 surface = TrnTileKindAt(map->terrain, vertex) & TRN_KIND_SURFACE_MASK;
        return surface ? surface : SURFACE_PLAIN;
    }
    u32 prop, layer;
    if (!PathGetProp(map->path, pos.plane, &prop, &layer)) return 0;
    const HandleOwner<HModel> model = PropsGetModel(map->props, prop);
    const u32 flags = model ? ModelGetFlags(model) : 0;
    return flags & MDL_FLAG_STONE   ? SURFACE_STONE
           : flags & MDL_FLAG_METAL ? SURFACE_METAL
           : flags & MDL_FLAG_WOOD  ? SURFACE_WOOD
                                    : 0;
}

// --- Paths ------------------------------------------------------------------------------------------

constexpr f32 OVERSHOOT = 0.5f;  // makes sure that walks reach their target despite rounding

// Finds the direct path. Returns false if an obstacle blocks it.
static bool QueryStraightPath(const MapRecord & map, const MapPos & from, const MapPos & to, u32 maxCount,
                              u32 * count, MapPos * points) {
    const f32 length = Distance(from, to);
    const Coord2f direction = {(to.x - from.x) / length, (to.y - from.y) / length};
    PathQueryDir(map.path, from, direction, length + OVERSHOOT, MAP_STOP_AT_WALL, maxCount, count, points);
    if (!*count) return false;
    MapPos & lastPoint = points[*count - 1];
    if (Distance(from, lastPoint) < length || lastPoint.plane != to.plane ||
        !PathIsPositionOpen(map.path, to))
        return false;
    lastPoint = {to.x, to.y, to.plane};
    while (*count > 1 && points[*count - 2].x == to.x && points[*count - 2].y == to.y) {
        points[*count - 2].plane = points[*count - 1].plane;
        --*count;
    }
    return true;
}

void MapQueryPath(const MapPos & from, const MapPos & to, f32 limit, u32 maxCount, u32 * count,
                  MapPos * points) {
    constexpr f32 MAX_SAME_DISTANCE_SQ = 1.1920929e-7f;
    const MapRecord * map = MapGetRecord();
    *count = 0;
    if (!(map && VERIFY(maxCount && points)) || !IsFinite(from.x, from.y) || !IsFinite(to.x, to.y)) return;
    const f32 x = to.x - from.x, y = to.y - from.y;
    if (x * x + y * y <= MAX_SAME_DISTANCE_SQ) {
        points[(*count)++] = to;
        return;
    }
    if (PeIsActive(map->polyEdge)) return PeQueryPath(map->polyEdge, from, to, maxCount, count, points);
    if (!QueryStraightPath(*map, from, to, maxCount, count, points))
        PathQueryPath(map->path, from, to, limit, maxCount, count, points);
}

void MapQueryPathDir(const MapPos & from, const Coord2f & direction, MapWallMode wallMode, u32 maxCount,
                     u32 * count, MapPos * points) {
    const MapRecord * map = MapGetRecord();
    *count = 0;
    if (!(map && VERIFY(maxCount && points)) || !IsFinite(from.x, from.y) ||
        !IsFinite(direction.x, direction.y))
        return;
    if (PeIsActive(map->polyEdge))
        return PeQueryPathDir(map->polyEdge, from, direction, wallMode, maxCount, count, points);
    const f32 length = std::hypot(direction.x, direction.y);
    if (length == 0) {
        points[(*count)++] = from;
        return;
    }
    PathQueryDir(map->path, from, {direction.x / length, direction.y / length}, length + OVERSHOOT, wallMode,
                 maxCount, count, points);
}

f32 MapQueryPathLength(const MapPos & a, const MapPos & b, f32 limit, bool isStraight) {
    constexpr u32 MAX_POINTS = 20;
    constexpr f32 NEAR_DISTANCE = 1, EXTRA_LIMIT = 500;
    const MapRecord * map = MapGetRecord();
    // Any result above the limit means: no path, or a longer one.
    if (!map || !IsFinite(a.x, a.y) || !IsFinite(b.x, b.y)) return limit + 1;
    // Swap the ends if necessary, so that both directions have the same length.
    const bool isInOrder = a.plane != b.plane ? a.plane > b.plane : a.y != b.y ? a.y > b.y : a.x >= b.x;
    const MapPos &from = isInOrder ? a : b, &to = isInOrder ? b : a;
    const f32 directDistance = Distance(from, to);
    if (isStraight || (from.plane == to.plane && directDistance <= NEAR_DISTANCE))
        return std::min(directDistance, limit + 1);

    MapPos points[MAX_POINTS];
    u32 count;
    PathQueryPath(map->path, from, to, limit + EXTRA_LIMIT, MAX_POINTS, &count, points);
    if (!count) return limit + 1;
    f32 length = Distance(from, points[0]) + Distance(points[count - 1], to);
    for (u32 i = 1; i < count; ++i) length += Distance(points[i - 1], points[i]);
    return std::min(length, limit + 1);
}

bool MapIsOnPath(const MapPos & pos) {
    return MapGetRecord() && PathIsPositionOpen(MapGetRecord()->path, pos);
}
bool MapIsInPathArea(const MapPos & pos) {
    return MapGetRecord() && PathIsPositionNear(MapGetRecord()->path, pos);
}

f32 MapQueryPathObstacle(const MapPos & from, const Coord2f & velocity, f32 radius, const Rect2f & search,
                         Coord2f * centre, f32 * obstacleRadius) {
    if (!MapGetRecord()) return std::numeric_limits<f32>::infinity();
    return PathQueryObstacle(MapGetRecord()->path, from, velocity, radius, search, centre, obstacleRadius);
}

// --- Line of sight ----------------------------------------------------------------------------------

bool MapQueryLineOfSight(const Coord3f & from, const Coord3f & to, u32 mask, f32 * fraction, f32 radius) {
    const MapRecord * map = MapGetRecord();
    if (!map || from == to || !IsFinite(from) || !IsFinite(to)) return false;
    const bool isBlocked = SightQueryLine(map->sight, from, to, mask, fraction, radius);
    f32 terrainFraction;
    if (!(mask & MAP_OBSTACLE_TERRAIN) || !TrnQuerySegment(map->terrain, from, to, &terrainFraction))
        return isBlocked;
    if (!isBlocked || terrainFraction < *fraction) *fraction = terrainFraction;
    return true;
}

bool MapQueryRayHit(const Coord3f & origin, const Coord3f & direction, Coord3f * point, u32 * plane) {
    constexpr f32 MAX_DISTANCE = 25000;
    const MapRecord * map = MapGetRecord();
    *point = {};
    *plane = 0;
    if (!map || !IsFinite(origin) || !IsFinite(direction)) return false;
    f32 distance = MAX_DISTANCE;
    u32 prop, layer;
    const bool isOnProp = PropsPickLayer(map->props, origin, direction, &distance, &prop, &layer);
    if (isOnProp) *plane = PathFindPropMap(map->path, prop, layer - 1);  // models count their layers from 1
    const bool isOnGround = TrnQueryRay(map->terrain, origin, direction, &distance);
    if (isOnGround) *plane = 0;
    if (!isOnProp && !isOnGround) return false;
    *point = {origin.x + direction.x * distance, origin.y + direction.y * distance,
              origin.z + direction.z * distance};
    return true;
}

bool MapQueryPropRay(const Coord3f & origin, const Coord3f & direction, f32 * length, u32 * prop) {
    const MapRecord * map = MapGetRecord();
    bool isHit = false;
    if (!map || !IsFinite(origin) || !IsFinite(direction)) return false;
    for (u32 i = 0; i < PropsGetCount(map->props); ++i) {
        if (!PropsIntersectBounds(map->props, i, origin, direction, *length)) continue;
        if (!PropsIntersectModels(map->props, i, origin, direction, length)) continue;
        *prop = i;
        isHit = true;
    }
    return isHit;
}

bool MapQueryTerrainRay(const Coord3f & origin, const Coord3f & direction, f32 * length) {
    const MapRecord * map = MapGetRecord();
    return map && IsFinite(origin) && IsFinite(direction) &&
           TrnQueryRay(map->terrain, origin, direction, length);
}

bool MapQueryTerrainLine(const Coord2f & from, const Coord2f & to, TArray<Coord3f> * points) {
    const MapRecord * map = MapGetRecord();
    return map && IsFinite(from.x, from.y) && IsFinite(to.x, to.y) &&
           TrnQueryLine(map->terrain, from, to, points);
}
