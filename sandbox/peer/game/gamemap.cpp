#include "sandbox/peer/game/gamemap.h"
#include "base/rtl/owner.h"
#include "base/rtl/prop.h"
#include "base/services/riff.h"
#include "engine/map/mapfile.h"
#include "engine/map/path/pathint.h"
#include "engine/map/terrain/terrain.h"
#include "qv/const/constmission.h"
#include "sandbox/content/maps/townprops.h"
#include "sandbox/peer/game/peergame.h"
#include <algorithm>
#include <cmath>
#include <fstream>
#include <iterator>

static constexpr f32 HALF_SIZE = 15360;  // of a map without a file

// Every town has its road, and every road leads back to the town where ships land. Missions and matches have no way out but
// their end, and who visits a guild leaves by the map.
static GamePortal RoadOf(const MapToFile & place, const MapFileInfo & ground) {
    constexpr u32 SOUTH = 2;                 // a world
    constexpr f32 WIDE = 240, NARROW = 110;  // nobody shall miss it who looks for a fight, or find it in one
    constexpr Coord2f NOWHERE = {0, -100000};
    const ConstMission & row = ConstMissionGet(place.map);
    if (place.map == MAP_BREAKWATER) return {NOWHERE, 0, 22};
    if (row.type == MISSION_TYPE_MATCH || !ground.leadsTo) return {NOWHERE, 0, 5};
    return {ground.road, GameIsOutpost(place.map) ? WIDE : NARROW,
            row.world == SOUTH ? ground.leadsToInSouth : ground.leadsTo};
}
static std::vector<GameMap> MakeMaps() {
    constexpr f32 NORTHWARD = 1.5707964f;
    std::vector<GameMap> maps;
    for (const MapToFile & place : MAP_TO_FILE) {
        const MapFileInfo & ground = *std::ranges::find(MAP_FILES, place.file, &MapFileInfo::file);
        const TownPlace arrival = TownGetPlace(place.file, PLACE_ARRIVAL);
        const f32 facing = NORTHWARD - arrival.degrees * 3.1415927f / 180;
        maps.push_back({place.map, place.file, arrival.point, facing, {RoadOf(place, ground)}});
    }
    return maps;
}

static std::string s_folder;

const GameMap & GameGetMap(u32 map) {
    static const GameMap NONE = {};
    static const std::vector<GameMap> MAPS = MakeMaps();
    const auto found = std::ranges::find(MAPS, map, &GameMap::map);
    return found == MAPS.end() ? NONE : *found;
}

GameSpawn GameGetSpawn(u32 map, u32 gate) {
    constexpr f32 STEPS = 250;  // outside of it: a step back, or a click behind him, does not lead back
    const GameMap & here = GameGetMap(map);
    for (const GamePortal & portal : here.portals) {
        const f32 way = std::hypot(portal.point.x, portal.point.y), rest = 1 - (portal.radius + STEPS) / way;
        if (portal.map == gate && portal.radius > 0)  // towards the middle
            return {{portal.point.x * rest, portal.point.y * rest},
                    std::atan2(-portal.point.y, -portal.point.x)};
    }
    return {here.spawn, here.facing};
}

GameRoute GameFindRoute(u32 from, bool (*isWanted)(u32 map)) {
    std::vector<GameRoute> seen = {
        {nullptr, from}};  // the nearest first, each with the portal that leads towards it
    for (usize i = 0; i < seen.size(); ++i) {
        const GameRoute here = seen[i];
        if (i && isWanted(here.map)) return here;
        for (const GamePortal & portal : GameGetMap(here.map).portals)
            if (portal.radius > 0 && !std::ranges::count(seen, portal.map, &GameRoute::map))
                seen.push_back({i ? here.portal : &portal, portal.map});
    }
    return {};
}

// --- The prepared maps ------------------------------------------------------------------------------

void GameSetMapFolder(const std::string & folder) { s_folder = folder; }

static std::string PathOf(u32 map) { return s_folder + "/" + std::to_string(GameGetMap(map).file); }

std::vector<u32> GameMapFiles(u32 map) {
    std::ifstream list(PathOf(map) + ".files");
    return {std::istream_iterator<u32>(list), {}};
}

static bool LoadPath(u32 map, MapRecord * record) {
    std::ifstream file(PathOf(map), std::ios::binary);
    const std::vector<char> bytes{std::istreambuf_iterator(file), {}};
    const HandleOwner<HRiff> riff(
        bytes.empty() ? nullptr : RiffOpen(RIFF_OPEN_NO_COPY, static_cast<u32>(bytes.size()), bytes.data()));
    if (!riff) return false;
    const auto chunk = [&](MapChunkKind kind) {
        u32 size = 0;
        const void * data = RiffLockChunk(riff, MapChunkId(MAP_STAGE_BLOAT, MAP_CHUNK_DATA, kind), &size);
        return MsReader(data, data ? size : 0);
    };
    char16_t name[FILE_ID_MAX_PATH];
    MapProgress progress;
    FileIdToPath(GameGetMap(map).file, name);
    if (!MapParamsRead(name, chunk(MAP_CHUNK_PARAMETERS), &record->params)) return false;
    record->terrain = TrnCreateFromData(record->params.rect, record->params.flags, chunk(MAP_CHUNK_TERRAIN),
                                        {}, &progress, TRN_FOR_BLOAT);
    record->path = PathLoad(record->params, chunk(MAP_CHUNK_PATH), &progress);
    return record->terrain && record->path;
}

MapRecord * GameMapLoad(u32 map) {
    auto * record = new MapRecord;
    if (!GameGetMap(map).file || !LoadPath(map, record)) {
        record->params = {.rect = {-HALF_SIZE, -HALF_SIZE, HALF_SIZE, HALF_SIZE}};
        record->path = PathCreate(record->params);
    }
    PropSet(PROP_MAP, reinterpret_cast<uptr>(record));
    return record;
}

void GameMapFree(MapRecord * map) {
    PropSet(PROP_MAP, 0);
    PathDestroy(map->path);
    if (map->terrain) TrnDestroy(map->terrain);
    delete map;
}

// --- Ways -------------------------------------------------------------------------------------------

static bool HasWalls() { return !MapGetRecord()->path->planes.IsEmpty(); }

static MapPos Within(const MapPos & point) {
    const Rect2f & rect = MapGetRecord()->params.rect;
    return {std::clamp(point.x, rect.x0, rect.x1), std::clamp(point.y, rect.y0, rect.y1), point.plane};
}

std::deque<MapPos> GameFindPath(const MapPos & from, const MapPos & to) {
    constexpr u32 MOST = 64;
    constexpr f32 FARTHEST = 60000;
    MapPos points[MOST];
    u32 count = 0;
    if (!HasWalls()) return {Within(to)};
    MapQueryPath(from, to, FARTHEST, MOST, &count, points);
    return count ? std::deque<MapPos>(points, points + count) : std::deque<MapPos>{from};
}

std::deque<MapPos> GameFindSlidingPath(const MapPos & from, const Coord2f & way) {
    constexpr u32 MOST = 64;
    MapPos points[MOST];
    u32 count = 0;
    if (!HasWalls()) return {Within({from.x + way.x, from.y + way.y})};
    MapQueryPathDir(from, way, false, MOST, &count, points);
    return count ? std::deque<MapPos>(points, points + count) : std::deque<MapPos>{from};
}

f32 GameGetMapGroundZ(const Coord2f & point) {
    return MapGetRecord()->terrain ? MapQueryTerrainAltitude(point, 0) : 0;
}
void GameSetFloor(const Coord2f & point, bool isOpen) {
    PathState * path = MapGetRecord()->path;
    for (u32 plane = 1; plane < path->planes.Count(); ++plane)
        if (PathIsPositionOpen(path, {point.x, point.y, plane})) PathSetPlaneEnabled(path, plane, isOpen);
}
MapPos GameSnapToFloor(const MapPos & point) {
    PathState * const path = MapGetRecord()->path;
    if (PathIsPositionNear(path, point)) return point;
    for (u32 plane = 0; plane < path->planes.Count(); ++plane)
        if (PathIsPositionNear(path, {point.x, point.y, plane})) return {point.x, point.y, plane};
    return point;
}
bool GameIsWalkable(const MapPos & point) { return !HasWalls() || MapIsOnPath(point); }
