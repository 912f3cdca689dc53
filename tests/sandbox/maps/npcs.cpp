// NPCs and monsters on the real maps: they are reachable, visible and distributed sensibly.
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "tests/sandbox/peer/testplayer.h"

// Includes wanderers, which walk anywhere, and the players that the server simulates.
TEST(Npcs, AreReachableAndLiveInOneMap) {
    constexpr u32 WANDERERS = 200, SECONDS = 3;
    GameSetMapFolder("build/release/topics/prepared");
    PeerGame game;
    std::map<std::u16string, u32> homes;
    for (const MapToFile & entry : MAP_TO_FILE) {
        const bool isExplorable = GameIsExplorable(entry.map);
        if (std::ranges::count(MAPS_WITHOUT_TRAVEL, entry.map) ||
            !(isExplorable || GameIsPublicOutpost(entry.map)))
            continue;
        TestPlayer player(game, u"Maren Tal", entry.map);
        GameInstance & instance = *player.player.instance;
        for (u32 i = 0; i < SECONDS; ++i) game.Tick(1000);
        const auto addHome = [&](const std::u16string & name) {
            EXPECT_TRUE(homes.emplace(name, entry.map).second)
                << std::string(name.begin(), name.end()) << " in " << entry.map;
        };
        for (const auto & [id, agent] : GameGetWorld(instance).agents)
            if (agent.type == GAME_AGENT_CHARACTER && !agent.player && !isExplorable) addHome(agent.name);
        for (const GamePlayer * bot : instance.players)
            if (bot->isBot && bot->character->name != u"Wren Hallow")  // follows the player to each map
                addHome(bot->character->name);
        if (!isExplorable) GameAddCrowd(instance, WANDERERS);
        const GameMap & map = GameGetMap(entry.map);
        const std::vector<u32> henchmen = GameGetAvailableHenchmen(instance);
        const PropContextScope scope(GameGetWorld(instance).context);
        for (const auto & [id, agent] : GameGetWorld(instance).agents) {
            const bool isCharacter = agent.type == GAME_AGENT_CHARACTER;
            if (agent.player || (isExplorable && isCharacter && agent.name.empty())) continue;
            const std::string description =
                std::string(agent.name.begin(), agent.name.end()) + " in " + std::to_string(entry.map) +
                ": " + std::to_string(agent.spawnPoint.x) + " " + std::to_string(agent.spawnPoint.y);
            const MapPos destination =
                GameFindPath({map.spawn.x, map.spawn.y}, {agent.spawnPoint.x, agent.spawnPoint.y}).back();
            const f32 tolerance = isCharacter ? 1.0f : 40.0f;  // gadgets stand on ground that is not walkable
            EXPECT_LT(std::hypot(destination.x - agent.spawnPoint.x, destination.y - agent.spawnPoint.y),
                      tolerance)
                << description;
            EXPECT_LE(GameGetMapGroundZ(agent.spawnPoint), 0) << description << " is under water";
            const bool isChest = !isCharacter && agent.name.empty() && !isExplorable;
            if (!isChest && !std::ranges::count(henchmen, id)) continue;
            constexpr f32
                CAMERA_DISTANCE = 300,
                VIEW_SLOPE =
                    0.6f;  // the camera is behind the player, and sees 0.6 units to each side per unit of distance
            const Coord2f offset = {agent.spawnPoint.x - map.spawn.x, agent.spawnPoint.y - map.spawn.y};
            const f32 forwardDistance = offset.x * std::cos(map.facing) + offset.y * std::sin(map.facing),
                      sideDistance = offset.x * std::sin(map.facing) - offset.y * std::cos(map.facing);
            EXPECT_LT(std::fabs(sideDistance), VIEW_SLOPE * (forwardDistance + CAMERA_DISTANCE))
                << description << " is not in the first view";
        }
    }
    GameSetMapFolder("");
}

// In High Tarn, detours around a crate and around the henchmen led back to each other, and townspeople pushed through
// groups.
TEST(Npcs, WalkAroundGroups) {
    constexpr u32 HIGH_TARN = 44, MINUTES = 5, MAX_SECONDS = 6, MAX_TOUCHES = 5;
    constexpr f32 MIN_STEP = 30, TOUCHING_DISTANCE = 36;
    struct Stop {
        Coord2f position = {INFINITY, 0};
        u32 seconds = 0;
    };
    GameSetMapFolder("build/release/topics/prepared");
    PeerGame game;
    TestPlayer player(game, u"Maren Tal", HIGH_TARN);
    GameInstance & instance = *player.player.instance;
    std::map<u32, Stop> stops;
    u32 touches = 0;
    for (u32 i = 0; i < MINUTES * 60; ++i) {
        PassTime(game, 1000);
        for (const auto & [id, agent] : GameGetWorld(instance).agents) {
            const Coord2f position = GameGetPosition(instance, agent);
            Stop & stop = stops[id];
            const bool isStanding =
                std::hypot(position.x - stop.position.x, position.y - stop.position.y) < MIN_STEP;
            stop = agent.waypoints.empty() || !isStanding ? Stop{position}
                                                          : Stop{stop.position, stop.seconds + 1};
            ASSERT_LE(stop.seconds, MAX_SECONDS) << std::string(agent.name.begin(), agent.name.end());
            if (!agent.canWander || agent.waypoints.empty()) continue;
            touches += static_cast<u32>(
                std::ranges::count_if(GameGetWorld(instance).agents, [&](const auto & idAndAgent) {
                    const GameAgent & other = idAndAgent.second;
                    return other.type == GAME_AGENT_CHARACTER && other.waypoints.empty() &&
                           GameGetDistance(instance, agent, other) < TOUCHING_DISTANCE;
                }));
        }
    }
    EXPECT_LE(touches, MAX_TOUCHES);  // when somebody stops
    GameSetMapFolder("");
}

TEST(Npcs, WalkersMeetAndWaitForPlayers) {
    constexpr u32 SECONDS = 120, MAX_WAY_SECONDS = 20, TALK_SECONDS = 8;
    constexpr f32 TALKING_DISTANCE = 75;
    GameSetMapFolder("build/release/topics/prepared");
    PeerGame game;
    TestPlayer player(game, u"Maren Tal", HOLLOW_QUAY);
    GameInstance & instance = *player.player.instance;
    std::vector<GameAgent *> walkers;
    for (auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.canWander) walkers.push_back(&agent);
    ASSERT_FALSE(walkers.empty());
    const auto isFacing = [&](const GameAgent & agent, const GameAgent & other) {
        constexpr f32 MIN_COSINE = 0.95f;
        const Coord2f from = GameGetPosition(instance, agent), to = GameGetPosition(instance, other);
        const PropContextScope scope(GameGetWorld(instance).context);
        const Coord2f facing = AgentGetFacing(agent.id);
        return facing.x * (to.x - from.x) + facing.y * (to.y - from.y) >
               MIN_COSINE * std::hypot(to.x - from.x, to.y - from.y);
    };
    u32 meetings = 0;
    for (u32 i = 0; i < SECONDS; ++i) {
        PassTime(game, 1000);
        for (const GameAgent * first : walkers)
            for (const GameAgent * second : walkers)
                meetings += first < second && first->waypoints.empty() && second->waypoints.empty() &&
                            GameGetDistance(instance, *first, *second) < TALKING_DISTANCE &&
                            isFacing(*first, *second) && isFacing(*second, *first);
    }
    EXPECT_GT(meetings, 0u);

    const auto isWalking = [](const GameAgent * walker) { return !walker->waypoints.empty(); };
    for (u32 ms = 0; ms < 1000 * SECONDS && std::ranges::none_of(walkers, isWalking); ms += 50) game.Tick(50);
    ASSERT_TRUE(std::ranges::any_of(walkers, isWalking));
    const GameAgent & walker = **std::ranges::find_if(walkers, isWalking);
    player.Send(CharTalk{.agent = walker.id});
    for (u32 ms = 0; ms < 1000 * MAX_WAY_SECONDS && !walker.lastInteraction.first; ms += 50) game.Tick(50);
    ASSERT_EQ(walker.lastInteraction.first, player.player.agentId) << "not reached";
    const Coord2f position = GameGetPosition(instance, walker);
    PassTime(game, 1000 * TALK_SECONDS);
    const Coord2f laterPosition = GameGetPosition(instance, walker);
    EXPECT_EQ(std::hypot(laterPosition.x - position.x, laterPosition.y - position.y), 0);
    GameSetMapFolder("");
}

// Both explorable maps have the monsters that quests require, but in different positions.
TEST(Npcs, MonstersDifferBetweenMaps) {
    constexpr f32 MIN_SPAWN_DISTANCE = 900, MIN_DIFFERENT_DISTANCE = 400;
    GameSetMapFolder("build/release/topics/prepared");
    PeerGame game;
    std::vector<Coord2f> previousPositions;
    for (const u32 map : {6, 49}) {
        TestPlayer player(game, u"Maren Tal", map);
        GameInstance & instance = *player.player.instance;
        const Coord2f arrival = GameGetMap(map).spawn;
        std::map<u32, u32> countByClass;
        std::vector<Coord2f> homes;
        for (const auto & [id, agent] : GameGetWorld(instance).agents) {
            if (agent.team != GAME_TEAM_MONSTERS || !agent.name.empty()) continue;
            ++countByClass[agent.ownerData - CHAR_OWNER_CLASS];
            homes.push_back(agent.spawnPoint);
            EXPECT_GT(std::hypot(agent.spawnPoint.x - arrival.x, agent.spawnPoint.y - arrival.y),
                      MIN_SPAWN_DISTANCE)
                << map;
        }
        EXPECT_GE(countByClass[CLASS_WOLF], 5u) << map;
        EXPECT_GE(countByClass[CLASS_SPIDER], 5u) << map;
        const auto isShared = [&](const Coord2f & home) {
            return std::ranges::any_of(previousPositions, [&](const Coord2f & previousHome) {
                return std::hypot(home.x - previousHome.x, home.y - previousHome.y) < MIN_DIFFERENT_DISTANCE;
            });
        };
        EXPECT_LT(std::ranges::count_if(homes, isShared), homes.size() / 4) << map;
        previousPositions = homes;
    }
    GameSetMapFolder("");
}

// Players who fight or flee there would leave the map by accident.
TEST(Exits, HaveNoMonstersBesideThem) {
    constexpr f32 MIN_DISTANCE = 300;
    GameSetMapFolder("build/release/topics/prepared");
    PeerGame game;
    for (const u32 map : {6, 49, 52}) {
        TestPlayer player(game, u"Maren Tal", map);
        GamePortal surroundings = GameGetMap(map).portals.at(0);
        surroundings.radius += MIN_DISTANCE;
        for (const auto & [id, agent] : GameGetWorld(*player.player.instance).agents)
            EXPECT_FALSE(agent.team == GAME_TEAM_MONSTERS && GameIsInPortal(surroundings, agent.spawnPoint))
                << map << ": " << agent.spawnPoint.x << " " << agent.spawnPoint.y;
    }
    GameSetMapFolder("");
}

// Elsewhere, hills beside the road keep players from walking past the exit.
TEST(Exits, ReachFromShoreToShore) {
    constexpr f32 STEP = 30, MAP_HALF_SIZE = 15000, TOLERANCE = 5;
    GameSetMapFolder("build/release/topics/prepared");
    PeerGame game;
    for (const u32 island : {51, 52}) {
        TestPlayer player(game, u"Maren Tal", island);
        const GameMap & map = GameGetMap(island);
        const GamePortal & portal = map.portals.at(0);
        const PropContextScope scope(GameGetWorld(*player.player.instance).context);
        for (f32 x = -MAP_HALF_SIZE; x < MAP_HALF_SIZE; x += STEP) {
            const MapPos beside = {x, portal.point.y};
            if (GameIsInPortal(portal, {x, portal.point.y}) || !GameIsWalkable(beside)) continue;
            const MapPos end = GameFindPath({map.spawn.x, map.spawn.y}, beside).back();
            ASSERT_GT(std::hypot(end.x - beside.x, end.y - beside.y), TOLERANCE) << island << ": " << x;
        }
    }
    GameSetMapFolder("");
}
