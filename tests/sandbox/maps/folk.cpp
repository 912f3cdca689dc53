// Who lives in the places that one can travel to, on their real grounds.
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamemap.h"
#include "tests/sandbox/peer/visitor.h"

// Strollers, too, of whom some go anywhere; and those who are played by nobody.
TEST(Folk, EverybodyCanBeReachedAndLivesInOnePlace) {
    constexpr u32 CROWD = 200, SECONDS = 3;
    GameMapsUse("build/release/topics/prepared");
    PeerGame game;
    std::map<std::u16string, u32> homes;
    for (const MapGroundOf & place : MAP_GROUNDS) {
        const bool isWild = GameIsWild(place.map);
        if (std::ranges::count(MAPS_NOT_OFFERED, place.map) || !(isWild || GameIsVisited(place.map)))
            continue;
        Visitor visitor(game, u"Maren Tal", place.map);
        GameInstance & here = *visitor.player.instance;
        for (u32 i = 0; i < SECONDS; ++i) game.Tick(1000);
        const auto livesHere = [&](const std::u16string & name) {
            EXPECT_TRUE(homes.emplace(name, place.map).second)
                << std::string(name.begin(), name.end()) << " in " << place.map;
        };
        for (const auto & [id, agent] : GameGetWorld(here).agents)
            if (agent.def == GAME_CHAR && !agent.player && !isWild) livesHere(agent.name);
        for (const GamePlayer * player : here.players)
            if (player->isScripted && player->character->name != u"Wren Hallow")  // she goes wherever he does
                livesHere(player->character->name);
        if (!isWild) GameAddCrowd(here, CROWD);
        const Coord2f start = GameGetMap(place.map).spawn;
        const PropContextScope scope(GameGetWorld(here).context);
        for (const auto & [id, agent] : GameGetWorld(here).agents) {
            if (agent.player || (isWild && agent.name.empty() && agent.def == GAME_CHAR)) continue;
            const MapPos end = GameFindPath({start.x, start.y}, {agent.home.x, agent.home.y}).back();
            const f32 reach = agent.def == GAME_CHAR ? 1.0f : 40.0f;  // things are no ground
            EXPECT_LT(std::hypot(end.x - agent.home.x, end.y - agent.home.y), reach)
                << std::string(agent.name.begin(), agent.name.end()) << " in " << place.map << ": "
                << agent.home.x << " " << agent.home.y;
        }
    }
    GameMapsUse("");
}
