// Who lives in the places that one can travel to, on their real grounds.
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamemap.h"
#include "tests/sandbox/peer/visitor.h"

TEST(Folk, EverybodyCanBeReachedAndLivesInOnePlace) {
    GameMapsUse("build/release/topics/prepared");
    PeerGame game;
    std::map<std::u16string, u32> homes;
    for (const MapGroundOf & place : MAP_GROUNDS) {
        if (std::ranges::count(MAPS_NOT_OFFERED, place.map) || !GameIsVisited(place.map)) continue;
        Visitor visitor(game, u"Maren Tal", place.map);
        GameInstance & here = *visitor.player.instance;
        const Coord2f start = GameGetMap(place.map).spawn;
        const PropContextScope scope(GameGetWorld(here).context);
        for (const auto & [id, agent] : GameGetWorld(here).agents) {
            if (agent.player) continue;
            const std::string who =
                std::string(agent.name.begin(), agent.name.end()) + " in " + std::to_string(place.map);
            const MapPos end = GameFindPath({start.x, start.y}, {agent.home.x, agent.home.y}).back();
            const f32 reach = agent.def == GAME_CHAR ? 1.0f : 40.0f;  // things are no ground
            EXPECT_LT(std::hypot(end.x - agent.home.x, end.y - agent.home.y), reach)
                << who << ": " << agent.home.x << " " << agent.home.y;
            if (agent.def == GAME_CHAR) EXPECT_TRUE(homes.emplace(agent.name, place.map).second) << who;
        }
    }
    GameMapsUse("");
}
