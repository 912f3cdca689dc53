// The monsters of each explorable area, and where they live.
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include <cmath>
#include <span>

namespace {

// Spawn points are distributed between two radii. Their distance from the centre grows evenly, their direction is
// random.
struct SpawnArea {
    Coord2f center;
    f32 innerRadius, outerRadius;
    u32 monsterCount;
    f32 minDistance;  // to other spawn points, also those of later areas
    // In addition to the class's level: at the inner radius, and the increase to the outer one.
    u32 extraLevels, levelRange;
    std::span<const GameClass> monsterClasses;  // used in turn
};
constexpr f32 SOLITARY_DISTANCE = 900;  // large enough that other monsters don't join a fight
constexpr f32 GROUP_DISTANCE = 600;

// There are no monsters where players arrive, and the first ones are far apart, so that new players can defeat them.
// The level increases with the distance.
constexpr Coord2f ARRIVAL_POINT = {0, -8500};

// Gannet Moor, areas with the same map, and Humming Downs: wolves and spiders near the road, skeletons and brutes
// beyond the river.
constexpr GameClass MOOR_FIRST[] = {CLASS_WOLF, CLASS_RED_WOLF},
                    MOOR_NEAR[] = {CLASS_RED_WOLF, CLASS_SPIDER, CLASS_WOLF, CLASS_PALE_SPIDER,
                                   CLASS_DARK_WOLF},
                    MOOR_FAR[] = {CLASS_SPIDER, CLASS_DARK_WOLF,   CLASS_WOLF,      CLASS_SKELETON,
                                  CLASS_BRUTE,  CLASS_BLUE_SPIDER, CLASS_DARK_WOLF, CLASS_RED_WOLF};
constexpr SpawnArea MOOR[] = {{ARRIVAL_POINT, 950, 2500, 10, SOLITARY_DISTANCE, 0, 0, MOOR_FIRST},
                              {ARRIVAL_POINT, 2500, 4200, 14, GROUP_DISTANCE, 1, 4, MOOR_NEAR},
                              {ARRIVAL_POINT, 7000, 15000, 32, GROUP_DISTANCE, 8, 3, MOOR_FAR}};

// Sedge Fells: skeletons on both borders, spiders between the stones, brutes on the heights.
constexpr GameClass FELLS_DEAD[] = {CLASS_SKELETON}, FELLS_FIRST[] = {CLASS_WOLF, CLASS_SPIDER},
                    FELLS_STONES[] = {CLASS_BRUTE, CLASS_SPIDER, CLASS_WOLF, CLASS_BLUE_SPIDER},
                    FELLS_HEIGHTS[] = {CLASS_BRUTE, CLASS_DARK_WOLF, CLASS_SKELETON};
constexpr SpawnArea FELLS[] = {{{-2300, -4900}, 0, 1500, 4, GROUP_DISTANCE, 0, 0, FELLS_DEAD},
                               {{2300, -4900}, 0, 1500, 4, GROUP_DISTANCE, 0, 0, FELLS_DEAD},
                               {{-2600, 900}, 0, 2200, 6, GROUP_DISTANCE, 8, 2, FELLS_DEAD},
                               {{2600, 900}, 0, 2200, 6, GROUP_DISTANCE, 8, 2, FELLS_DEAD},
                               {ARRIVAL_POINT, 1050, 3000, 11, SOLITARY_DISTANCE, 0, 0, FELLS_FIRST},
                               {{0, -2200}, 500, 3200, 12, GROUP_DISTANCE, 3, 0, FELLS_STONES},
                               {{0, 4600}, 800, 5200, 16, GROUP_DISTANCE, 9, 3, FELLS_HEIGHTS}};

struct MonsterMap {
    u32 mapFile;
    std::span<const SpawnArea> spawnAreas;
};
constexpr MonsterMap MONSTER_MAPS[] = {{MAP_WILDS, MOOR}, {MAP_DOWNS, MOOR}, {MAP_FELLS, FELLS}};

}  // namespace

// Players who fight or loot there could enter the portal by accident.
static bool IsTowardsAnyPortal(const GameMap & map, const Coord2f & point) {
    const auto isTowardsPortal = [&](const GamePortal & portal) {
        // The dot product is positive if the two directions from the spawn point are less than 90 degrees apart.
        return (point.x - map.spawn.x) * (portal.point.x - map.spawn.x) +
                   (point.y - map.spawn.y) * (portal.point.y - map.spawn.y) >
               0;
    };
    return std::ranges::any_of(map.portals, isTowardsPortal);
}

void GameAddMonsters(GameInstance & instance) {
    constexpr u32 MAX_TRIES = 40, FULL_CIRCLE_CENTIRADIANS = 628;
    const GameMap & map = GameGetMap(instance.key.map);
    const auto monsterMap = std::ranges::find(MONSTER_MAPS, map.file, &MonsterMap::mapFile);
    if (monsterMap == std::end(MONSTER_MAPS)) return;
    std::vector<std::pair<Coord2f, f32>> spawnPoints;  // with the minimum distance of others
    for (const SpawnArea & area : monsterMap->spawnAreas)
        for (u32 i = 0; i < area.monsterCount; ++i) {
            const f32 fraction = static_cast<f32>(i) / static_cast<f32>(area.monsterCount);
            const f32 radius = area.innerRadius + (area.outerRadius - area.innerRadius) * fraction;
            for (u32 tries = 0; tries < MAX_TRIES; ++tries) {
                const f32 angle =
                    0.01f * static_cast<f32>(GameRandomBelow(instance, FULL_CIRCLE_CENTIRADIANS));
                const Coord2f point = {area.center.x + radius * std::cos(angle),
                                       area.center.y + radius * std::sin(angle)};
                {
                    const PropContextScope scope(GameGetWorld(instance).context);
                    if (!GameIsWalkable({point.x, point.y}) || IsTowardsAnyPortal(map, point)) continue;
                }
                const auto isNear = [&](const auto & pointAndMinDistance) {
                    return std::hypot(pointAndMinDistance.first.x - point.x,
                                      pointAndMinDistance.first.y - point.y) < pointAndMinDistance.second;
                };
                if (std::ranges::any_of(spawnPoints, isNear)) continue;
                spawnPoints.emplace_back(point, area.minDistance);
                GameAddAgent(instance,
                             GameMakeMonster(area.monsterClasses[i % area.monsterClasses.size()], point,
                                             area.extraLevels + i * area.levelRange / area.monsterCount));
                break;
            }
        }
}
