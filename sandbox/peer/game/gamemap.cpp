#include "sandbox/peer/game/gamemap.h"
#include "base/rtl/owner.h"
#include "base/rtl/prop.h"
#include "base/services/riff.h"
#include "engine/map/mapfile.h"
#include "engine/map/path/pathint.h"
#include "engine/map/terrain/terrain.h"
#include "qv/const/constmission.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/townprops.h"
#include "sandbox/peer/game/peergame.h"
#include <algorithm>
#include <cmath>
#include <fstream>
#include <iterator>

static constexpr f32 EMPTY_MAP_HALF_SIZE = 15360;  // of maps without a file

// Each town has a road to an explorable area. Missions, matches and guild halls have no portals.
static GamePortal MakeRoadPortal(const MapToFile & mapEntry, const MapFileInfo & fileInfo) {
    constexpr u32 SOUTHERN_WORLD = 2, MAIN_TOWN = 5;
    constexpr Coord2f UNREACHABLE = {0, -100000};
    const ConstMission & mission = ConstMissionGet(mapEntry.map);
    if (mapEntry.map == MAP_BREAKWATER)
        return {.point = UNREACHABLE, .radius = 0, .map = GAME_BREAKWATER_OUTPOST};
    if (mission.type == MISSION_TYPE_MATCH || !fileInfo.destinationMap)
        return {.point = UNREACHABLE, .radius = 0, .map = MAIN_TOWN};
    return {.point = fileInfo.exit.point,
            .halfWidth = EXIT_HALF_WIDTH,
            .radius = fileInfo.exit.radius,
            .map =
                mission.world == SOUTHERN_WORLD ? fileInfo.southernDestinationMap : fileInfo.destinationMap};
}
static std::vector<GameMap> MakeMaps() {
    constexpr f32 NORTH_ANGLE = 1.5707964f;
    std::vector<GameMap> maps;
    for (const MapToFile & mapEntry : MAP_TO_FILE) {
        const MapFileInfo & fileInfo = *std::ranges::find(MAP_FILES, mapEntry.file, &MapFileInfo::file);
        const TownPlace arrival = TownGetPlace(mapEntry.file, PLACE_ARRIVAL);
        const f32 facing = NORTH_ANGLE - arrival.degrees * 3.1415927f / 180;
        maps.push_back(
            {mapEntry.map, mapEntry.file, arrival.point, facing, {MakeRoadPortal(mapEntry, fileInfo)}});
    }
    return maps;
}

static std::string s_mapFolder;

const GameMap & GameGetMap(u32 map) {
    static const GameMap NONE = {};
    static const std::vector<GameMap> MAPS = MakeMaps();
    const auto found = std::ranges::find(MAPS, map, &GameMap::map);
    return found == MAPS.end() ? NONE : *found;
}

bool GameIsInPortal(const GamePortal & portal, const Coord2f & position) {
    const f32 dx = std::max(std::fabs(position.x - portal.point.x) - portal.halfWidth, 0.0f);
    return std::hypot(dx, position.y - portal.point.y) <= portal.radius;
}

u32 GameGetFirstTown(u32 chapter) {
    enum : u32 {
        SONGS_OF_TANN = 2,
        THE_AMBER_ROAD
    };
    switch (chapter) {
    case SONGS_OF_TANN: return CURLEW_SOUND;
    case THE_AMBER_ROAD: return AMBER_STAIR;
    default: return HOLLOW_QUAY;
    }
}

GameSpawn GameGetSpawn(u32 map, u32 arrivalPortalMap) {
    // Players arrive at a distance from the portal, so that a wrong click does not lead back through it.
    constexpr f32 PORTAL_MARGIN = 250;
    const GameMap & gameMap = GameGetMap(map);
    for (const GamePortal & portal : gameMap.portals) {
        const f32 distance = std::hypot(portal.point.x, portal.point.y),
                  scale = 1 - (portal.radius + PORTAL_MARGIN) / distance;
        if (portal.map == arrivalPortalMap && portal.radius > 0)  // towards the centre of the map
            return {{portal.point.x * scale, portal.point.y * scale},
                    std::atan2(-portal.point.y, -portal.point.x)};
    }
    return {gameMap.spawn, gameMap.facing};
}

u32 GameGetPortalDestination(const GamePlayer & player, const GamePortal & portal) {
    const u32 lastTown = GameGetSavedNumber(player.character->saveData, SAVE_KEY_LAST_TOWN);
    const auto leadsHere = [&](const GamePortal & townPortal) {
        return townPortal.radius > 0 && townPortal.map == player.instance->key.map;
    };
    return std::ranges::any_of(GameGetMap(lastTown).portals, leadsHere) ? lastTown : portal.map;
}

// --- prepared maps

void GameSetMapFolder(const std::string & folder) { s_mapFolder = folder; }

static std::string GetMapPath(u32 map) { return s_mapFolder + "/" + std::to_string(GameGetMap(map).file); }

std::vector<u32> GameGetMapFiles(u32 map) {
    std::ifstream list(GetMapPath(map) + ".files");
    return {std::istream_iterator<u32>(list), {}};
}

static bool LoadTerrainAndPaths(u32 map, MapRecord * record) {
    std::ifstream file(GetMapPath(map), std::ios::binary);
    const std::vector<char> bytes{std::istreambuf_iterator(file), {}};
    const HandleOwner<HRiff> riff(
        bytes.empty() ? nullptr : RiffOpen(RIFF_OPEN_NO_COPY, static_cast<u32>(bytes.size()), bytes.data()));
    if (!riff) return false;
    const auto getChunk = [&](MapChunkKind kind) {
        u32 size = 0;
        const void * data = RiffLockChunk(riff, MapChunkId(MAP_STAGE_BLOAT, MAP_CHUNK_DATA, kind), &size);
        return MsReader(data, data ? size : 0);
    };
    char16_t name[FILE_ID_MAX_PATH];
    MapProgress progress;
    FileIdToPath(GameGetMap(map).file, name);
    if (!MapParamsRead(name, getChunk(MAP_CHUNK_PARAMETERS), &record->params)) return false;
    record->terrain = TrnCreateFromData(record->params.rect, record->params.flags,
                                        getChunk(MAP_CHUNK_TERRAIN), {}, &progress, MAP_FOR_BLOAT);
    record->path = PathLoad(record->params, getChunk(MAP_CHUNK_PATH), &progress);
    return record->terrain && record->path;
}

MapRecord * GameLoadMap(u32 map) {
    auto * record = new MapRecord;
    if (!GameGetMap(map).file || !LoadTerrainAndPaths(map, record)) {
        record->params = {
            .rect = {-EMPTY_MAP_HALF_SIZE, -EMPTY_MAP_HALF_SIZE, EMPTY_MAP_HALF_SIZE, EMPTY_MAP_HALF_SIZE}};
        record->path = PathCreate(record->params);
    }
    PropSet(PROP_MAP, reinterpret_cast<uptr>(record));
    return record;
}

void GameFreeMap(MapRecord * map) {
    PropSet(PROP_MAP, 0);
    PathDestroy(map->path);
    if (map->terrain) TrnDestroy(map->terrain);
    delete map;
}

// --- paths

static bool HasWalls() { return !MapGetRecord()->path->planes.IsEmpty(); }

static MapPos ClampToMap(const MapPos & point) {
    const Rect2f & rect = MapGetRecord()->params.rect;
    return {std::clamp(point.x, rect.x0, rect.x1), std::clamp(point.y, rect.y0, rect.y1), point.plane};
}

std::deque<MapPos> GameFindPath(const MapPos & from, const MapPos & to) {
    constexpr u32 MAX_POINTS = 64;
    constexpr f32 MAX_LENGTH = 60000;
    MapPos points[MAX_POINTS];
    u32 count = 0;
    if (!HasWalls()) return {ClampToMap(to)};
    MapQueryPath(from, to, MAX_LENGTH, MAX_POINTS, &count, points);
    return count ? std::deque<MapPos>(points, points + count) : std::deque<MapPos>{from};
}

std::deque<MapPos> GameFindSlidingPath(const MapPos & from, const Coord2f & delta) {
    constexpr u32 MAX_POINTS = 64;
    MapPos points[MAX_POINTS];
    u32 count = 0;
    if (!HasWalls()) return {ClampToMap({from.x + delta.x, from.y + delta.y})};
    MapQueryPathDir(from, delta, MAP_SLIDE_ALONG_WALLS, MAX_POINTS, &count, points);
    return count ? std::deque<MapPos>(points, points + count) : std::deque<MapPos>{from};
}

f32 GameGetMapGroundZ(const Coord2f & point) {
    return MapGetRecord()->terrain ? MapQueryTerrainAltitude(point, 0) : 0;
}
void GameSetPlanesEnabled(const Coord2f & point, bool isEnabled) {
    PathState * path = MapGetRecord()->path;
    for (u32 plane = 1; plane < path->planes.Count(); ++plane)
        // "Open": the plane exists at this position.
        if (PathIsPositionOpen(path, {point.x, point.y, plane})) PathSetPlaneEnabled(path, plane, isEnabled);
}
MapPos GameSnapToPlane(const MapPos & point) {
    PathState * const path = MapGetRecord()->path;
    if (PathIsPositionNear(path, point)) return point;
    for (u32 plane = 0; plane < path->planes.Count(); ++plane)
        if (PathIsPositionNear(path, {point.x, point.y, plane})) return {point.x, point.y, plane};
    return point;
}
bool GameIsWalkable(const MapPos & point) { return !HasWalls() || MapIsOnPath(point); }
