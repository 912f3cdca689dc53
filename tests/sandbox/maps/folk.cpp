// Who lives in the places that one can travel to, on their real grounds.
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamemap.h"
#include "tests/sandbox/peer/visitor.h"

// Strollers, too, of whom some go anywhere; and those who are played by nobody.
TEST(Folk, EverybodyCanBeReachedAndLivesInOnePlace) {
    constexpr u32 CROWD = 200, SECONDS = 3;
    GameSetMapFolder("build/release/topics/prepared");
    PeerGame game;
    std::map<std::u16string, u32> homes;
    for (const MapToFile & place : MAP_TO_FILE) {
        const bool isWild = GameIsExplorable(place.map);
        if (std::ranges::count(MAPS_WITHOUT_TRAVEL, place.map) || !(isWild || GameIsPublicOutpost(place.map)))
            continue;
        TestPlayer visitor(game, u"Maren Tal", place.map);
        GameInstance & here = *visitor.player.instance;
        for (u32 i = 0; i < SECONDS; ++i) game.Tick(1000);
        const auto livesHere = [&](const std::u16string & name) {
            EXPECT_TRUE(homes.emplace(name, place.map).second)
                << std::string(name.begin(), name.end()) << " in " << place.map;
        };
        for (const auto & [id, agent] : GameGetWorld(here).agents)
            if (agent.type == GAME_AGENT_CHARACTER && !agent.player && !isWild) livesHere(agent.name);
        for (const GamePlayer * player : here.players)
            if (player->isBot && player->character->name != u"Wren Hallow")  // she goes wherever he does
                livesHere(player->character->name);
        if (!isWild) GameAddCrowd(here, CROWD);
        const GameMap & map = GameGetMap(place.map);
        const std::vector<u32> henchmen = GameGetAvailableHenchmen(here);
        const PropContextScope scope(GameGetWorld(here).context);
        for (const auto & [id, agent] : GameGetWorld(here).agents) {
            const bool isPerson = agent.type == GAME_AGENT_CHARACTER;
            if (agent.player || (isWild && isPerson && agent.name.empty())) continue;
            const std::string who = std::string(agent.name.begin(), agent.name.end()) + " in " +
                                    std::to_string(place.map) + ": " + std::to_string(agent.spawnPoint.x) +
                                    " " + std::to_string(agent.spawnPoint.y);
            const MapPos end =
                GameFindPath({map.spawn.x, map.spawn.y}, {agent.spawnPoint.x, agent.spawnPoint.y}).back();
            const f32 reach = isPerson ? 1.0f : 40.0f;  // things are no ground
            EXPECT_LT(std::hypot(end.x - agent.spawnPoint.x, end.y - agent.spawnPoint.y), reach) << who;
            EXPECT_LE(GameGetMapGroundZ(agent.spawnPoint), 0) << who << " is under water";
            const bool isChest = !isPerson && agent.name.empty() && !isWild;
            if (!isChest && !std::ranges::count(henchmen, id)) continue;
            constexpr f32 CAMERA = 300, VIEW = 0.6f;  // behind him; half as wide as it is far
            const Coord2f to = {agent.spawnPoint.x - map.spawn.x, agent.spawnPoint.y - map.spawn.y};
            const f32 ahead = to.x * std::cos(map.facing) + to.y * std::sin(map.facing),
                      side = to.x * std::sin(map.facing) - to.y * std::cos(map.facing);
            EXPECT_LT(std::fabs(side), VIEW * (ahead + CAMERA)) << who << " is not in the first view";
        }
    }
    GameSetMapFolder("");
}

// Between a crate and the henchmen of High Tarn, each detour leads back to the other one.
TEST(Folk, NobodyWalksOnTheSpot) {
    constexpr u32 HIGH_TARN = 44, MINUTES = 5, MAX_SECONDS = 6;
    constexpr f32 SPOT = 30;
    struct Stop {
        Coord2f position = {INFINITY, 0};
        u32 seconds = 0;
    };
    GameSetMapFolder("build/release/topics/prepared");
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", HIGH_TARN);
    GameInstance & here = *visitor.player.instance;
    std::map<u32, Stop> stops;
    for (u32 i = 0; i < MINUTES * 60; ++i) {
        Pass(game, 1000);
        for (const auto & [id, agent] : GameGetWorld(here).agents) {
            const Coord2f at = GameGetPosition(here, agent);
            Stop & stop = stops[id];
            const bool isThere = std::hypot(at.x - stop.position.x, at.y - stop.position.y) < SPOT;
            stop = agent.waypoints.empty() || !isThere ? Stop{at} : Stop{stop.position, stop.seconds + 1};
            ASSERT_LE(stop.seconds, MAX_SECONDS) << std::string(agent.name.begin(), agent.name.end());
        }
    }
    GameSetMapFolder("");
}

// In each land there are those whom quests ask for; who comes to the other one meets others, elsewhere.
TEST(Folk, EachLandHasBeastsOfItsOwn) {
    constexpr f32 LURKS = 900, SAME = 400;
    GameSetMapFolder("build/release/topics/prepared");
    PeerGame game;
    std::vector<Coord2f> others;
    for (const u32 land : {6, 49}) {
        TestPlayer visitor(game, u"Maren Tal", land);
        GameInstance & here = *visitor.player.instance;
        const Coord2f arrival = GameGetMap(land).spawn;
        std::map<u32, u32> kinds;
        std::vector<Coord2f> homes;
        for (const auto & [id, agent] : GameGetWorld(here).agents) {
            if (agent.team != GAME_TEAM_MONSTERS || !agent.name.empty()) continue;
            ++kinds[agent.ownerData - CHAR_OWNER_CLASS];
            homes.push_back(agent.spawnPoint);
            EXPECT_GT(std::hypot(agent.spawnPoint.x - arrival.x, agent.spawnPoint.y - arrival.y), LURKS)
                << land;
        }
        EXPECT_GE(kinds[CLASS_WOLF], 5u) << land;
        EXPECT_GE(kinds[CLASS_SPIDER], 5u) << land;
        const auto isOld = [&](const Coord2f & home) {
            return std::ranges::any_of(others, [&](const Coord2f & other) {
                return std::hypot(home.x - other.x, home.y - other.y) < SAME;
            });
        };
        EXPECT_LT(std::ranges::count_if(homes, isOld), homes.size() / 4) << land;
        others = homes;
    }
    GameSetMapFolder("");
}
