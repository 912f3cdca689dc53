// The client plays the sandbox's game on the real maps, and its server answers late.
#include "base/archive/file.h"
#include "engine/agent/agent.h"
#include "engine/map/map.h"
#include "qv/char/chcli.h"
#include "qv/char/chclimove.h"
#include "qv/comm/comm.h"
#include "qv/const/constguild.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/gamemission.h"
#include "sandbox/peer/game/gamevendor.h"
#include "sandbox/peer/game/gameworld.h"
#include "testlib/player/player.h"
#include "testlib/topicbench.h"
#include <cmath>

class Walker : public Player {
public:
    explicit Walker(const PlayerOptions & options = {}) : Player(options) {
        CharacterSummary character;
        GcLoginPortal(u"player@sandbox.invalid", u"sandbox", nullptr, nullptr);
        Until([&] { return GcGetCharacterByName(u"Sorrel Vane", &character); });
        GcPlayCharacter(u"Sorrel Vane");
        Go(5);
    }
    void Go(u32 map) {
        MissionCliTravel(
            {.gameType = MISSION_GAME_PVM, .map = map, .territory = TERRITORY_UNCHANGED, .value = ~0u});
        Arrive(map);
    }
    void Arrive(u32 map) {
        Until([&] { return MissionCliGetMapId() == map && CharCliAgentGetControlled(); });
        Wait(500);
    }
    MapPos Own() { return AgentGetPoint(CharCliAgentGetControlled()); }
    void MoveGate(bool isShut) {
        Servers().Run([&] { GameMoveGate(*Servers().Game().Find(u"Sorrel Vane")->instance, isShut); });
    }
    MapPos OwnAtServer() {
        MapPos point;
        Servers().Run([&] {
            GamePlayer * player = Servers().Game().Find(u"Sorrel Vane");
            point = GameGetMapPos(*player->instance, *GameFindPlayerAgent(*player));
        });
        return point;
    }
};

TEST(Walk, EachRoadCanBeWalked) {
    GameSetMapFolder("build/release/topics/prepared");
    for (const MapToFile & place : MAP_TO_FILE) {
        const GameMap & map = GameGetMap(place.map);
        GameInstance here;
        here.place.map = place.map;
        const PropContextScope scope(GameGetWorld(here).context);
        for (const GamePortal & road : map.portals) {
            if (road.radius <= 0) continue;
            const MapPos end =
                GameFindPath({map.spawn.x, map.spawn.y, 0}, {road.point.x, road.point.y, 0}).back();
            EXPECT_LT(std::hypot(end.x - road.point.x, end.y - road.point.y), road.radius) << place.map;
        }
    }
    GameSetMapFolder("");
}

TEST(Walk, WhomAGuildHiresCanBeReached) {
    GameSetMapFolder("build/release/topics/prepared");
    GameInstance hall;
    hall.place.map = GAME_HALL_MAP;
    const PropContextScope scope(GameGetWorld(hall).context);
    for (u32 service = 0; service < GUILD_SERVICES; ++service) GameVendorHire(hall, service);
    EXPECT_EQ(GameGetWorld(hall).agents.size(), 5u);
    for (const auto & [id, agent] : GameGetWorld(hall).agents)
        EXPECT_TRUE(GameIsWalkable({agent.spawnPoint.x, agent.spawnPoint.y}))
            << agent.spawnPoint.x << ' ' << agent.spawnPoint.y;
    GameSetMapFolder("");
}

TEST(Walk, BothAgreeWhereHeIs) {
    Walker player;
    TestRandom random;
    player.Servers().Run([&] { player.Servers().SetGameDelay(80, 60); });
    for (const u32 map : {5, 6}) {
        if (map == 6) player.Go(map);
        for (u32 way = 0; way < 4; ++way) {
            for (u32 turn = 1 + random.Below(4); turn--;) {
                const MapPos from = player.Own();
                const f32 angle = random.Unit() * 6.28f;
                if (random.OneIn(4))
                    CharCliGoToPoint({from.x + 900 * std::cos(angle), from.y + 900 * std::sin(angle)});
                else
                    CharCliMoveDirection({std::cos(angle), std::sin(angle)}, 768, 1,
                                         static_cast<i32>(random.Below(3)) - 1, true);
                player.Wait(100 + random.Below(1500));
            }
            CharCliReportPosition();
            player.Wait(3000);
            const MapPos here = player.Own(), there = player.OwnAtServer();
            EXPECT_LT(std::hypot(here.x - there.x, here.y - there.y), 1) << "map " << map << " way " << way;
            EXPECT_EQ(here.plane, there.plane);
            EXPECT_TRUE(MapIsInPathArea(here));
        }
    }
}

TEST(Walk, OutOfTheGateAndBack) {
    Walker player;
    EXPECT_TRUE(FileExists(nullptr, MAP_TOWN, 1)) << "a map is prepared once";
    const auto isShut = [] {
        constexpr f32 FAR = 100000, STRAIGHT_ON = 420;
        return MapQueryPathLength({0, TOWN_WALL_Y - 200}, {0, TOWN_WALL_Y + 200}, FAR, false) > STRAIGHT_ON;
    };
    EXPECT_FALSE(isShut());
    for (const bool shuts : {true, false}) {
        player.MoveGate(shuts);
        player.Until([&] { return isShut() == shuts; });
    }
    Heard<TravelBegan> began;
    CharCliGoToPoint({60, 2000});
    player.Arrive(6);
    EXPECT_TRUE(began.Take() == 1 && !began.last.showsMapStill) << "the town is not where he goes";
    EXPECT_LT(player.Own().y, -8000);
    const MapPos start = player.Own();
    CharCliGoToPoint({start.x, start.y + 300});
    player.Wait(2000);
    EXPECT_GT(player.Own().y, start.y + 250);
    f32 deepest = 0;  // that one can wade into the lake
    for (f32 x = 5800; x < 10800; x += 40)
        for (f32 y = -8000; y < -2800; y += 40)
            if (MapIsOnPath({x, y, 0})) deepest = std::max(deepest, MapQueryTerrainAltitude({x, y}));
    EXPECT_GT(deepest, 20);
    EXPECT_LT(deepest, 50) << "the water closes over who is 75 tall";
    CharCliGoToPoint({90, -8900});
    player.Arrive(5);
    EXPECT_GT(player.Own().y, 1500);
    for (const u32 map : {6, 5}) player.Go(map);  // by the map of the world
    EXPECT_LT(player.Own().y, 1000);
}

// What he meets comes from the file server while he waits for it; then the map is prepared.
TEST(Walk, IntoTheTownWithNothing) {
    Walker player({.isNew = true});
    EXPECT_TRUE(FileExists(nullptr, MAP_TOWN, 1));
    EXPECT_TRUE(MapIsOnPath(player.Own()));
}
