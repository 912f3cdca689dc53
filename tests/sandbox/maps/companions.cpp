// Companions on the real maps, between houses, counters, trees and water.
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include "tests/sandbox/peer/testplayer.h"

// A place that the player can reach by walking, at most `maxOffset` from the centre on each axis.
static MapPos ChoosePlace(GameInstance & instance, TestRandom * random, const MapPos & center,
                          f32 maxOffset) {
    constexpr f32 PORTAL_MARGIN = 100;
    const GameMap & map = GameGetMap(instance.key.map);
    GamePortal portal = map.portals.at(0);
    portal.radius += PORTAL_MARGIN;
    const PropContextScope scope(GameGetWorld(instance).context);
    for (;;) {
        const MapPos place = {center.x + maxOffset * (2 * random->Unit() - 1),
                              center.y + maxOffset * (2 * random->Unit() - 1)};
        if (!GameIsWalkable(place) || GameIsInPortal(portal, {place.x, place.y})) continue;
        const MapPos end = GameFindPath({map.spawn.x, map.spawn.y}, place).back();
        if (end.x == place.x && end.y == place.y) return place;
    }
}

TEST(Companions, ComeToRestNearPlayer) {
    constexpr u32 COMPANIONS = 7, STOPS_PER_MAP = 10, REST_MS = 5000, MAX_EXCEPTIONS = 2;
    constexpr f32 TOWN_SIZE = 2200, EXPLORABLE_SIZE = 9000, MAX_START_OFFSET = 900, MAX_STEP = 20,
                  MAX_WALKING_DISTANCE = 400;
    GameSetMapFolder("build/release/topics/prepared");
    PeerGame game;
    game.areMonstersPassive = true;
    u32 exceptions = 0;
    std::string places;  // of the exceptions
    for (const u32 map : {5, 21, 22, 25, 40, 44, 51, 60, 6, 52}) {
        TestPlayer client(game, u"Maren Tal", map);
        GameInstance & instance = *client.player.instance;
        TestRandom random(map);
        std::vector<GameAgent *> companions;
        for (u32 i = 0; i < COMPANIONS; ++i)
            companions.push_back(
                &GameAddFollower(client.player, GameMakeNpc(CLASS_GUARD, u"Alden Frew", {})));
        for (u32 stop = 0; stop < STOPS_PER_MAP; ++stop) {
            const MapPos end = ChoosePlace(instance, &random, {},
                                           GameIsExplorable(map) ? EXPLORABLE_SIZE : TOWN_SIZE),
                         start = ChoosePlace(instance, &random, end, MAX_START_OFFSET);
            GameTeleport(instance, client.GetAgent(), start);
            for (GameAgent * companion : companions)
                GameTeleport(instance, *companion, GameFindFreePosition(instance, start, *companion));
            client.Send(CharMoveTo{.position = {end.x, end.y}});
            while (!client.GetAgent().waypoints.empty()) game.Tick(50);
            PassTime(game, REST_MS);
            std::vector<Coord2f> positions;
            for (const GameAgent * companion : companions)
                positions.push_back(GameGetPosition(instance, *companion));
            PassTime(game, 1000);
            bool hasException = false;
            for (u32 i = 0; i < COMPANIONS; ++i) {
                const MapPos position = GameGetMapPos(instance, *companions[i]);
                const PropContextScope scope(GameGetWorld(instance).context);
                hasException |=
                    std::hypot(position.x - positions[i].x, position.y - positions[i].y) > MAX_STEP ||
                    MapQueryPathLength(position, end, MAX_WALKING_DISTANCE) > MAX_WALKING_DISTANCE;
            }
            if (!hasException) continue;
            ++exceptions;
            places += "map " + std::to_string(map) + ": " + std::to_string(end.x) + " " +
                      std::to_string(end.y) + "\n";
        }
    }
    EXPECT_LE(exceptions, MAX_EXCEPTIONS) << places;
    GameSetMapFolder("");
}

TEST(Companions, ComeToRestAtClosedGate) {
    constexpr u32 COMPANIONS = 7, TOWN = 5;
    GameSetMapFolder("build/release/topics/prepared");
    // The way around the town's wall is so long that companions are moved to the player before they arrive. In the
    // mission there is none.
    for (const u32 map : {TOWN, MAP_BREAKWATER}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", map);
        GameInstance & instance = *client.player.instance;
        PassTime(game, 15000);  // the mission begins with a cinematic
        GameTeleport(instance, client.GetAgent(), {0, TOWN_WALL_Y - 60});
        std::vector<GameAgent *> companions;
        for (u32 i = 0; i < COMPANIONS; ++i) {
            companions.push_back(
                &GameAddFollower(client.player, GameMakeNpc(CLASS_GUARD, u"Alden Frew", {})));
            GameTeleport(instance, *companions[i], {45 * static_cast<f32>(i) - 135, TOWN_WALL_Y + 90});
        }
        GameMoveGate(instance, true);
        PassTime(game, 15000);
        for (const GameAgent * companion : companions) {
            EXPECT_FALSE(GameIsWalking(instance, *companion)) << "map " << map;
            EXPECT_EQ(GameGetPosition(instance, *companion).y < TOWN_WALL_Y, map == TOWN);
        }
    }
    GameSetMapFolder("");
}
