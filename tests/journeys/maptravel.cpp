// Movement on the real maps: paths to all portals and NPCs, the same position on client and server, and travel between maps.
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
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/gameworld.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/merchant/gamevendor.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include "testlib/player/player.h"
#include "testlib/topicharness.h"
#include <cmath>

class MapTraveller : public Player {
public:
    explicit MapTraveller(const PlayerOptions & options = {}) : Player(options) {
        CharacterSummary character;
        GcLoginPortal(u"player@sandbox.invalid", u"sandbox", nullptr, nullptr);
        WaitUntil([&] { return GcGetCharacterByName(u"Sorrel Vane", &character); });
        GcPlayCharacter(u"Sorrel Vane");
        TravelToMap(5);
    }
    void TravelToMap(u32 map) {
        MissionCliTravel(
            {.gameType = MISSION_GAME_PVM, .map = map, .territory = TERRITORY_UNCHANGED, .language = ~0u});
        WaitForMap(map);
    }
    void WaitForMap(u32 map) {
        WaitUntil([&] { return MissionCliGetMapId() == map && CharCliAgentGetControlled(); });
        Wait(500);
    }
    MapPos Position() { return AgentGetPoint(CharCliAgentGetControlled()); }
    void CloseGate(bool isClosed) {
        Servers().Run(
            [&] { GameMoveGate(*Servers().Game().FindPlayer(u"Sorrel Vane")->instance, isClosed); });
    }
    MapPos ServerPosition() {
        MapPos point;
        Servers().Run([&] {
            GamePlayer * player = Servers().Game().FindPlayer(u"Sorrel Vane");
            point = GameGetMapPos(*player->instance, *GameFindPlayerAgent(*player));
        });
        return point;
    }
};

TEST(Maps, AllPortalsAreReachable) {
    GameSetMapFolder("build/release/topics/prepared");
    for (const MapToFile & entry : MAP_TO_FILE) {
        const GameMap & map = GameGetMap(entry.map);
        GameInstance instance;
        instance.key.map = entry.map;
        const PropContextScope scope(GameGetWorld(instance).context);
        for (const GamePortal & portal : map.portals) {
            if (portal.radius <= 0) continue;
            const MapPos destination =
                GameFindPath({map.spawn.x, map.spawn.y, 0}, {portal.point.x, portal.point.y, 0}).back();
            EXPECT_LT(std::hypot(destination.x - portal.point.x, destination.y - portal.point.y),
                      portal.radius)
                << entry.map;
        }
    }
    GameSetMapFolder("");
}

TEST(Maps, HiredGuildNpcsStandOnWalkableGround) {
    GameSetMapFolder("build/release/topics/prepared");
    GameInstance hall;
    hall.key.map = GAME_GUILD_HALL_MAP;
    const PropContextScope scope(GameGetWorld(hall).context);
    for (u32 service = 1; service < GUILD_SERVICES; ++service) GameAddTownspeople(hall, service);
    EXPECT_EQ(GameGetWorld(hall).agents.size(), 6u);
    for (const auto & [id, agent] : GameGetWorld(hall).agents)
        EXPECT_TRUE(GameIsWalkable({agent.spawnPoint.x, agent.spawnPoint.y}))
            << agent.spawnPoint.x << ' ' << agent.spawnPoint.y;
    GameSetMapFolder("");
}

TEST(Maps, ClientAndServerAgreeOnPosition) {
    MapTraveller player;
    TestRandom random;
    player.Servers().Run([&] { player.Servers().SetGameDelay(80, 60); });
    for (const u32 map : {5, 6}) {
        if (map == 6) player.TravelToMap(map);
        for (u32 walk = 0; walk < 4; ++walk) {
            for (u32 command = 1 + random.Below(4); command--;) {
                const MapPos from = player.Position();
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
            const MapPos clientPosition = player.Position(), serverPosition = player.ServerPosition();
            EXPECT_LT(std::hypot(clientPosition.x - serverPosition.x, clientPosition.y - serverPosition.y), 1)
                << "map " << map << " way " << walk;
            EXPECT_EQ(clientPosition.plane, serverPosition.plane);
            EXPECT_TRUE(MapIsInPathArea(clientPosition));
        }
    }
}

TEST(Maps, PortalsLeadToTheWildsAndBack) {
    MapTraveller player;
    EXPECT_TRUE(FileExists(nullptr, MAP_TOWN, 1)) << "the bloated map was not saved";
    const auto isClosed = [] {
        constexpr f32 MAX_LENGTH = 100000, DIRECT_LENGTH = 420;
        return MapQueryPathLength({0, TOWN_WALL_Y - 200}, {0, TOWN_WALL_Y + 200}, MAX_LENGTH) > DIRECT_LENGTH;
    };
    EXPECT_FALSE(isClosed());
    for (const bool closes : {true, false}) {
        player.CloseGate(closes);
        player.WaitUntil([&] { return isClosed() == closes; });
    }
    EventSpy<TravelBegan> began;
    CharCliGoToPoint({60, 2000});
    player.WaitForMap(6);
    EXPECT_TRUE(began.TakeCount() == 1 && !began.last.showsMapImage)
        << "the loading screen shows the town, not the destination";
    EXPECT_LT(player.Position().y, -8000);
    const MapPos start = player.Position();
    CharCliGoToPoint({start.x, start.y + 300});
    player.Wait(2000);
    EXPECT_GT(player.Position().y, start.y + 250);
    f32 maxDepth = 0;  // of the lake, where characters can walk
    for (f32 x = 5800; x < 10800; x += 40)
        for (f32 y = -8000; y < -2800; y += 40)
            if (MapIsOnPath({x, y, 0})) maxDepth = std::max(maxDepth, MapQueryTerrainAltitude({x, y}));
    EXPECT_GT(maxDepth, 20);
    EXPECT_LT(maxDepth, 50) << "characters are 75 units tall";
    CharCliGoToPoint({90, -8900});
    player.WaitForMap(5);
    EXPECT_GT(player.Position().y, 1500);
    for (const u32 map : {6, 5}) player.TravelToMap(map);  // as from the world map
    EXPECT_LT(player.Position().y, 1000);
}

// The client downloads the town while it loads, and then saves the bloated map.
TEST(Maps, NewInstallationDownloadsAndEntersTown) {
    MapTraveller player({.isNewInstallation = true});
    EXPECT_TRUE(FileExists(nullptr, MAP_TOWN, 1));
    EXPECT_TRUE(MapIsOnPath(player.Position()));
}
