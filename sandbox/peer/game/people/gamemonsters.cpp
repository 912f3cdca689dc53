// The monsters of each explorable area, and where they live.
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include <array>
#include <cmath>
#include <numbers>
#include <span>

namespace {

// Groups are distributed between two radii. Their distance from the centre grows evenly, their direction is random.
using MonsterGroup = std::array<GameClass, 4>;  // zeros after the last member
struct SpawnArea {
    Coord2f center;
    f32 innerRadius, outerRadius;
    u32 groupCount;
    f32 minDistance;  // to other groups, also those of later areas
    // In addition to the class's level: at the inner radius, and the increase to the outer one.
    u32 extraLevels, levelRange;
    std::span<const MonsterGroup> groups;  // used in turn
};
constexpr f32 SOLITARY_DISTANCE = 900;  // large enough that other monsters don't join a fight
constexpr f32 GROUP_DISTANCE = 1250;

// There are no monsters where players arrive, and the first ones are alone, so that new players can defeat them.
// The level increases with the distance.
constexpr Coord2f ARRIVAL_POINT = {0, -8500};

// Gannet Moor, and areas with the same map: animals near the road, skeletons and brutes beyond the river.
constexpr MonsterGroup MOOR_FIRST[] = {{CLASS_WOLF}, {CLASS_RED_WOLF}},
                       MOOR_NEAR[] = {{CLASS_BOAR},
                                      {CLASS_SPIDER, CLASS_PALE_SPIDER},
                                      {CLASS_DARK_WOLF, CLASS_WOLF, CLASS_WOLF},
                                      {CLASS_PALE_SPIDER, CLASS_PALE_SPIDER}},
                       MOOR_FAR[] = {{CLASS_DARK_WOLF, CLASS_WOLF, CLASS_WOLF, CLASS_RED_WOLF},
                                     {CLASS_SKELETON, CLASS_SKELETON, CLASS_SKELETON},
                                     {CLASS_BLUE_SPIDER, CLASS_SPIDER, CLASS_SPIDER},
                                     {CLASS_BRUTE, CLASS_BRUTE},
                                     {CLASS_BOAR, CLASS_BOAR}};
constexpr SpawnArea MOOR[] = {{ARRIVAL_POINT, 950, 2500, 10, SOLITARY_DISTANCE, 0, 0, MOOR_FIRST},
                              {ARRIVAL_POINT, 3000, 6200, 9, GROUP_DISTANCE, 0, 5, MOOR_NEAR},
                              {ARRIVAL_POINT, 7000, 15000, 12, GROUP_DISTANCE, 8, 3, MOOR_FAR}};

// Humming Downs: skeletons guard the stone circles, spiders live in the groves, and brutes in the north.
constexpr MonsterGroup DOWNS_DEAD[] = {{CLASS_SKELETON, CLASS_SKELETON, CLASS_SKELETON}},
                       DOWNS_FIRST[] = {{CLASS_RED_WOLF}, {CLASS_PALE_SPIDER}},
                       DOWNS_NEAR[] = {{CLASS_BOAR},
                                       {CLASS_SPIDER, CLASS_PALE_SPIDER},
                                       {CLASS_RED_WOLF, CLASS_RED_WOLF, CLASS_RED_WOLF}},
                       DOWNS_FAR[] = {{CLASS_BRUTE, CLASS_BRUTE},
                                      {CLASS_BOAR, CLASS_BOAR},
                                      {CLASS_BLUE_SPIDER, CLASS_BLUE_SPIDER, CLASS_SPIDER},
                                      {CLASS_DARK_WOLF, CLASS_DARK_WOLF, CLASS_RED_WOLF, CLASS_RED_WOLF}};
constexpr SpawnArea DOWNS[] = {{{900, -3300}, 0, 0, 1, GROUP_DISTANCE, 3, 0, DOWNS_DEAD},
                               {{-1500, 600}, 0, 0, 1, GROUP_DISTANCE, 6, 0, DOWNS_DEAD},
                               {{420, 5750}, 0, 0, 1, GROUP_DISTANCE, 9, 0, DOWNS_DEAD},
                               {ARRIVAL_POINT, 1200, 2700, 9, SOLITARY_DISTANCE, 0, 0, DOWNS_FIRST},
                               {ARRIVAL_POINT, 3000, 6200, 7, GROUP_DISTANCE, 0, 5, DOWNS_NEAR},
                               {ARRIVAL_POINT, 6800, 15500, 12, GROUP_DISTANCE, 8, 3, DOWNS_FAR}};

// Sedge Fells: skeletons on both borders, spiders between the stones, brutes on the heights.
constexpr MonsterGroup FELLS_FIRST_DEAD[] = {{CLASS_SKELETON}},
                       FELLS_DEAD[] = {{CLASS_SKELETON, CLASS_SKELETON},
                                       {CLASS_SKELETON, CLASS_SKELETON, CLASS_SKELETON}},
                       FELLS_FIRST[] = {{CLASS_WOLF}, {CLASS_SPIDER}},
                       FELLS_STONES[] = {{CLASS_SPIDER, CLASS_BLUE_SPIDER},
                                         {CLASS_WOLF, CLASS_WOLF, CLASS_WOLF},
                                         {CLASS_BRUTE},
                                         {CLASS_BOAR, CLASS_BOAR}},
                       FELLS_HEIGHTS[] = {{CLASS_BRUTE, CLASS_BRUTE},
                                          {CLASS_DARK_WOLF, CLASS_DARK_WOLF, CLASS_DARK_WOLF},
                                          {CLASS_SKELETON, CLASS_SKELETON, CLASS_SKELETON}};
constexpr SpawnArea FELLS[] = {{{-2300, -4900}, 0, 1500, 2, GROUP_DISTANCE, 0, 0, FELLS_FIRST_DEAD},
                               {{2300, -4900}, 0, 1500, 2, GROUP_DISTANCE, 0, 0, FELLS_FIRST_DEAD},
                               {{-2600, 900}, 0, 2200, 2, GROUP_DISTANCE, 8, 2, FELLS_DEAD},
                               {{2600, 900}, 0, 2200, 2, GROUP_DISTANCE, 8, 2, FELLS_DEAD},
                               {ARRIVAL_POINT, 1050, 3000, 11, SOLITARY_DISTANCE, 0, 0, FELLS_FIRST},
                               {{0, -2200}, 500, 3200, 6, GROUP_DISTANCE, 1, 0, FELLS_STONES},
                               {{0, 4600}, 800, 5200, 7, GROUP_DISTANCE, 9, 3, FELLS_HEIGHTS}};

struct MonsterMap {
    u32 mapFile;
    std::span<const SpawnArea> spawnAreas;
};
constexpr MonsterMap MONSTER_MAPS[] = {{MAP_WILDS, MOOR}, {MAP_DOWNS, DOWNS}, {MAP_FELLS, FELLS}};

}  // namespace

// Returns whether the point is near the line of a portal, or beyond it. Players who fight or loot there could enter the
// portal by accident.
static bool IsBesideAnyPortal(const GameMap & map, const Coord2f & point) {
    constexpr f32 MARGIN = 500;
    const auto isBeside = [&](const GamePortal & portal) {
        const f32 distance =
            map.spawn.y > portal.point.y ? point.y - portal.point.y : portal.point.y - point.y;
        return distance < portal.radius + MARGIN;
    };
    return std::ranges::any_of(map.portals, isBeside);
}

// Spiders live beside trees, rocks and ruins, wolves on open ground.
static bool IsInHabitat(GameClass monsterClass, const Coord2f & point) {
    constexpr u32 DIRECTIONS = 12;
    const GameClass species = GameGetSpecies(monsterClass);
    if (species != CLASS_SPIDER && species != CLASS_WOLF) return true;
    bool isOpen = true;
    for (const f32 distance : {50.0f, 90.0f, 130.0f})
        for (u32 i = 0; i < DIRECTIONS; ++i) {
            const f32 angle = static_cast<f32>(i) * 2 * std::numbers::pi_v<f32> / DIRECTIONS;
            isOpen &=
                GameIsWalkable({point.x + distance * std::cos(angle), point.y + distance * std::sin(angle)});
        }
    return isOpen == (species == CLASS_WOLF);
}

static void AddGroup(GameInstance & instance, const MonsterGroup & group, const Coord2f & center,
                     u32 extraLevels) {
    constexpr u32 MAX_OFFSET = 130;
    const auto randomOffset = [&] {
        return static_cast<f32>(GameRandomBelow(instance, 2 * MAX_OFFSET)) - MAX_OFFSET;
    };
    GameAddAgent(instance, GameMakeMonster(group[0], center, extraLevels));
    for (usize i = 1; i < group.size() && group[i]; ++i) {
        const MapPos position =
            GameFindFreePosition(instance, {center.x + randomOffset(), center.y + randomOffset()});
        GameAddAgent(instance, GameMakeMonster(group[i], {position.x, position.y}, extraLevels));
    }
}

void GameAddMonsters(GameInstance & instance) {
    constexpr u32 MAX_TRIES = 200, TRIES_IN_HABITAT = 150, FULL_CIRCLE_CENTIRADIANS = 628;
    const GameMap & map = GameGetMap(instance.key.map);
    const auto monsterMap = std::ranges::find(MONSTER_MAPS, map.file, &MonsterMap::mapFile);
    if (monsterMap == std::end(MONSTER_MAPS)) return;
    std::vector<std::pair<Coord2f, f32>> centers;  // of groups, with the minimum distance to others
    for (const SpawnArea & area : monsterMap->spawnAreas)
        for (u32 i = 0; i < area.groupCount; ++i) {
            const MonsterGroup & group = area.groups[i % area.groups.size()];
            const f32 fraction = static_cast<f32>(i) / static_cast<f32>(area.groupCount);
            const f32 radius = area.innerRadius + (area.outerRadius - area.innerRadius) * fraction;
            for (u32 tries = 0; tries < MAX_TRIES; ++tries) {
                const f32 angle =
                    0.01f * static_cast<f32>(GameRandomBelow(instance, FULL_CIRCLE_CENTIRADIANS));
                const Coord2f point = {area.center.x + radius * std::cos(angle),
                                       area.center.y + radius * std::sin(angle)};
                const auto isNear = [&](const auto & centerAndMinDistance) {
                    return std::hypot(centerAndMinDistance.first.x - point.x,
                                      centerAndMinDistance.first.y - point.y) <
                           std::max(centerAndMinDistance.second, area.minDistance);
                };
                if (IsBesideAnyPortal(map, point) || std::ranges::any_of(centers, isNear)) continue;
                {
                    const PropContextScope scope(GameGetWorld(instance).context);
                    if (!GameIsWalkable({point.x, point.y}) || GameGetMapGroundZ(point) > 0 ||  // under water
                        (tries < TRIES_IN_HABITAT && !IsInHabitat(group[0], point)))
                        continue;
                }
                centers.emplace_back(point, area.minDistance);
                AddGroup(instance, group, point, area.extraLevels + i * area.levelRange / area.groupCount);
                break;
            }
        }
}
