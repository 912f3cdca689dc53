#include "sandbox/peer/game/gamemap.h"
#include <algorithm>
#include <cmath>

static constexpr f32        HALF_SIZE = 5000;
static constexpr GamePortal TOWN_GATE[] = {{{0, 1400}, 90, 6}};
static constexpr GamePortal WAY_HOME[] = {{{0, -2400}, 90, 5}};
static const GameMap        MAPS[] = {
           {5, 0, {0, 0}, 1.5707964f, TOWN_GATE},
           {6, 0, {0, -2200}, 1.5707964f, WAY_HOME},
           {7, 0, {0, 0}, 0, {}},
};

const GameMap & GameGetMap(u32 map) {
    static constexpr GameMap NONE = {};
    const auto               found =
        std::find_if(std::begin(MAPS), std::end(MAPS), [=](const GameMap & one) { return one.map == map; });
    return found == std::end(MAPS) ? NONE : *found;
}

Coord2f GameGetSpawn(u32 map, u32 fromMap) {
    constexpr f32   STEPS = 200;
    const GameMap & here = GameGetMap(map);
    for (const GamePortal & portal : here.portals) {
        const f32 way = std::hypot(portal.point.x, portal.point.y);
        if (portal.map == fromMap)  // towards the middle
            return {portal.point.x * (1 - STEPS / way), portal.point.y * (1 - STEPS / way)};
    }
    return here.spawn;
}

std::deque<Coord2f> GameFindPath(u32, const Coord2f &, const Coord2f & to) {
    return {{std::clamp(to.x, -HALF_SIZE, HALF_SIZE), std::clamp(to.y, -HALF_SIZE, HALF_SIZE)}};
}
