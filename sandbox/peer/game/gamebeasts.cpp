// Which beasts live in each land, and where.
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamepeople.h"
#include <cmath>
#include <span>

namespace {

// Their homes lie in a ring, evenly from its inner edge to the outer one, and anywhere around it.
struct Haunt {
    Coord2f middle;
    f32 nearest, farthest;
    u32 beasts;
    f32 apart;          // from each other, and from those of later rows
    u32 level, levels;  // more than their kind has: at the inner edge, and from there to the outer one
    std::span<const GameClass> kinds;  // in turn
};
constexpr f32 ALONE = 900, APART = 600;  // others do not come to help; not all come at once

// In each land nobody lurks where players come in, and the first ones that they meet are each by itself: a newcomer can fight
// them. The farther out, the stronger.
constexpr Coord2f ARRIVAL = {0, -8500};

// Gannet Moor, and what shares its ground: wolves along the way, brutes beyond the river
constexpr GameClass MOOR_FIRST[] = {CLASS_WOLF},
                    MOOR_NEAR[] = {CLASS_WOLF, CLASS_SKELETON, CLASS_SPIDER, CLASS_WOLF},
                    MOOR_FAR[] = {CLASS_SPIDER, CLASS_WOLF,   CLASS_WOLF, CLASS_SKELETON,
                                  CLASS_BRUTE,  CLASS_SPIDER, CLASS_WOLF, CLASS_WOLF};
constexpr Haunt MOOR[] = {{ARRIVAL, 950, 1712.5f, 6, ALONE, 0, 0, MOOR_FIRST},
                          {ARRIVAL, 1712.5f, 4000, 18, APART, 2, 6, MOOR_NEAR},
                          {ARRIVAL, 7000, 15000, 32, APART, 8, 3, MOOR_FAR}};

// Sedge Fells: the dead still hold both frontiers, spiders live among the stones between them, brutes on the heights
constexpr GameClass FELLS_DEAD[] = {CLASS_SKELETON}, FELLS_FIRST[] = {CLASS_WOLF, CLASS_SPIDER},
                    FELLS_STONES[] = {CLASS_SPIDER, CLASS_WOLF, CLASS_SPIDER, CLASS_BRUTE},
                    FELLS_HEIGHTS[] = {CLASS_BRUTE, CLASS_WOLF, CLASS_SKELETON};
constexpr Haunt FELLS[] = {{{-2300, -4900}, 0, 1500, 4, APART, 2, 1, FELLS_DEAD},
                           {{2300, -4900}, 0, 1500, 4, APART, 2, 1, FELLS_DEAD},
                           {{-2600, 900}, 0, 2200, 6, APART, 8, 2, FELLS_DEAD},
                           {{2600, 900}, 0, 2200, 6, APART, 8, 2, FELLS_DEAD},
                           {ARRIVAL, 1050, 1900, 6, ALONE, 0, 1, FELLS_FIRST},
                           {{0, -2200}, 500, 3200, 12, APART, 4, 3, FELLS_STONES},
                           {{0, 4600}, 800, 5200, 16, APART, 9, 3, FELLS_HEIGHTS}};

struct Land {
    u32 ground;
    std::span<const Haunt> haunts;
};
constexpr Land LANDS[] = {{MAP_WILDS, MOOR}, {MAP_FELLS, FELLS}};

}  // namespace

// Whoever went there for a fight or its loot would travel.
static bool IsBehindPortal(const GameMap & map, const Coord2f & point) {
    const auto isOnTheWay = [&](const GamePortal & portal) {
        return (point.x - map.spawn.x) * (portal.point.x - map.spawn.x) +
                   (point.y - map.spawn.y) * (portal.point.y - map.spawn.y) >
               0;
    };
    return std::ranges::any_of(map.portals, isOnTheWay);
}

void GameAddMonsters(GameInstance & instance) {
    constexpr u32 TRIES = 40, WHOLE_TURN = 628;
    const GameMap & map = GameGetMap(instance.place.map);
    const auto land = std::ranges::find(LANDS, map.file, &Land::ground);
    if (land == std::end(LANDS)) return;
    std::vector<std::pair<Coord2f, f32>> homes;  // and how far others keep from them
    for (const Haunt & haunt : land->haunts)
        for (u32 i = 0; i < haunt.beasts; ++i) {
            const f32 part = static_cast<f32>(i) / static_cast<f32>(haunt.beasts);
            const f32 way = haunt.nearest + (haunt.farthest - haunt.nearest) * part;
            for (u32 tries = 0; tries < TRIES; ++tries) {
                const f32 turn = 0.01f * static_cast<f32>(GameRandomBelow(instance, WHOLE_TURN));
                const Coord2f point = {haunt.middle.x + way * std::cos(turn),
                                       haunt.middle.y + way * std::sin(turn)};
                {
                    const PropContextScope scope(GameGetWorld(instance).context);
                    if (!GameIsWalkable({point.x, point.y}) || IsBehindPortal(map, point)) continue;
                }
                const auto isNear = [&](const auto & home) {
                    return std::hypot(home.first.x - point.x, home.first.y - point.y) < home.second;
                };
                if (std::ranges::any_of(homes, isNear)) continue;
                homes.emplace_back(point, haunt.apart);
                GameAddAgent(instance, GameMakeMonster(haunt.kinds[i % haunt.kinds.size()], point,
                                                       haunt.level + i * haunt.levels / haunt.beasts));
                break;
            }
        }
}
