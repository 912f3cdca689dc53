// The map window and the rules of maps, with the sandbox's game server.
#include "engine/map/map.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclimap.h"
#include "qv/char/chcliquest.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/msg/chcliprogress.h"
#include "qv/state/msg/gldclitown.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/map/mapcamera.h"
#include "qv/ui/game/map/mapexplored.h"
#include "qv/ui/game/map/mapwindow.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "testlib/player/gameharness.h"
#include "testlib/topicharness.h"
#include <cmath>

constexpr u32 TOWN = 5, WILDS = 6, CONTESTED = 43;

// --- stubs for the world and the camera

static u32 s_map = WILDS;
static bool s_isObserver;
static u32 s_chapters = 0x6;
static u32 s_heroes = 1;
static Coord2f s_playerPosition = {0, -3000};
static Coord3f s_lookDir = {0, 1, 0};

MissionMap MissionCliGetMap() { return s_map == WILDS ? MISSION_MAP_GAME : MISSION_MAP_OUTPOST; }
u32 MissionCliGetMapId() { return s_map; }
u32 MissionCliGetMapWorld() { return ConstMissionGet(s_map).world; }
u32 MissionCliGetMapFlags() { return ConstMissionGet(s_map).flags; }
u32 MissionCliGetPvmChapters() { return s_chapters; }
bool MissionCliIsObserver() { return s_isObserver; }
bool MapIsCreated() { return true; }
Rect2f MapGetRect() {
    const f32 halfSize = s_map == WILDS ? 15360 : 6144;
    return {-halfSize, -halfSize, halfSize, halfSize};
}
Coord3f CamGetLookDir(bool) { return s_lookDir; }
u32 AvGetFocusAgent() { return 1; }
bool AvValidate(u32 agent) { return agent && agent < 30; }
Coord3f AvGetPosition(u32 agent) {
    const f32 direction = static_cast<f32>(agent) * 2.4f,
              distance = agent == 1 ? 0 : 700 * std::sqrt(static_cast<f32>(agent));
    return {s_playerPosition.x + distance * std::cos(direction),
            s_playerPosition.y + distance * std::sin(direction), 0};
}
void AvEnumAgents(AvMask mask, TArray<u32> * agents) {
    for (u32 agent = 1; agent < 24; ++agent)
        if (mask == (agent == 1 ? 0x801u : agent % 2 ? 0x1F808u : 0x1F8D0u)) agents->Add(agent);
}
u32 AvGetNameColor(u32 agent, bool) { return agent % 2 ? 0xFFFF5050 : 0xFF80FF80; }
void AvFlagPlace(u32, const MapPos &) {}
bool AvFlagRemove(u32) { return true; }

const ActiveHero * CharCliHeroEnum(u32 * cursor) {
    static const ActiveHero HERO = {1, 201};
    return *cursor >= s_heroes ? nullptr : ((*cursor)++, &HERO);
}
u32 CharCliHeroGetCount() { return s_heroes; }

class MapWindowTest : public testing::Test {
protected:
    MapWindowTest() {
        s_map = WILDS, s_isObserver = false, s_heroes = 1, s_playerPosition = {0, -3000},
        s_lookDir = {0, 1, 0};
        GmContextCreate();
    }
    ~MapWindowTest() override {
        if (m_window) FrameDestroy(m_window);
        GmContextDestroy();
    }
    void OpenMap(u32 map) {
        s_map = map;
        GamePlayer & player = m_harness.ServerPlayer();
        player.instance->key.map = map;
        player.hasLoadedMap = true;
        for (const PeerTopic * topic : {&PEER_CHCLIMAP, &PEER_CHCLIPROGRESS}) topic->onMapLoaded(player);
        m_harness.AnswerRequests();
        m_window = FrameCreate(FRAME_ROOT, 0, 1, GmMapWindowProc);
        FrameSetRect(m_window, CORNER, SIZE);
        m_harness.WaitUntilStill();
    }
    static void ExploreQuarters(u32 quarters) {  // of the world
        MapExploredMsg explored = {};
        explored.words.count = MAP_MAX_EXPLORED_WORDS;
        std::fill_n(explored.words.items, MAP_MAX_EXPLORED_WORDS * quarters / 4, ~0u);
        TopicHarness::Receive(explored);
    }
    // Converts a position in the world to a point on the screen.
    Coord2f ToScreenPoint(const Coord2f & position, const CGmMapCamera & camera) const {
        const Coord2f mapPoint = camera.WorldToMap(position);
        const Rect2f visibleRect = camera.ViewRect();
        return {CORNER.x + (mapPoint.x - visibleRect.x0) / (visibleRect.x1 - visibleRect.x0) * SIZE.x,
                CORNER.y + (visibleRect.y1 - mapPoint.y) / (visibleRect.y1 - visibleRect.y0) * SIZE.y};
    }

    static constexpr Coord2f CORNER = {200, 100}, SIZE = {500, 400};
    GameHarness m_harness{{TOPIC_CHCLIMAP, TOPIC_CHCLIPROGRESS, TOPIC_GLDCLITOWN}};
    FrameId m_window = FRAME_NONE;
};

TEST_F(MapWindowTest, ZoomsByWheelWithinLimits) {
    OpenMap(WILDS);
    ExploreQuarters(3);
    TopicHarness::Receive(MapFlagMsg{.point = {2500, -4200}});
    FrameBroadcast(QuestAdded{{3, {9000, 2000, 0}, WILDS, 0}});
    m_harness.Advance(400);
    m_harness.TakeScreenshot("map-wilds");
    m_harness.MoveMouse({450, 300});
    m_harness.Wheel(3);
    EXPECT_NEAR(GmContextGet()->mapZoom, 2.5f, 1e-3f);
    s_lookDir = {0.8f, 0.6f, 0.2f};
    m_harness.Advance(400);
    m_harness.TakeScreenshot("map-near");
    m_harness.Wheel(9);
    EXPECT_NEAR(GmContextGet()->mapZoom, GM_MAP_ZOOM_MAX, 1e-3f);
    FrameDestroy(m_window);
    m_window = FrameCreate(FRAME_ROOT, GM_MAP_EMBEDDED, 1, GmMapWindowProc);
    FrameSetRect(m_window, CORNER, SIZE);
    m_harness.Advance(400);
    m_harness.Wheel(1);
    EXPECT_NEAR(GmContextGet()->mapZoom, 1.5f, 1e-3f) << "embedded in the world map, it always has zoom 1";
}

// The map can be reopened before the server has sent the heroes.
TEST_F(MapWindowTest, ShowsFlagOfHeroWhoArrivesLater) {
    s_heroes = 0;
    OpenMap(WILDS);
    m_harness.Advance(400);
    const std::vector<u32> previousScreenshot = m_harness.TakeScreenshot("map-flag");
    m_harness.Advance(400);
    ASSERT_EQ(m_harness.TakeScreenshot("map-flag"), previousScreenshot) << "the map has no other animation";
    s_heroes = 1;
    TopicHarness::Receive(MapFlagMsg{.point = {5000, -8000}});
    m_harness.Advance(400);
    EXPECT_NE(m_harness.TakeScreenshot("map-flag"), previousScreenshot);
}

TEST_F(MapWindowTest, ObserverSelectsAgentByClick) {
    s_isObserver = true;
    OpenMap(WILDS);
    m_harness.Advance(200);
    m_harness.TakeScreenshot("map-observer");
    CGmMapCamera camera(m_window, false);
    camera.SetSize(SIZE);
    camera.SetCentre(camera.WorldToMap(s_playerPosition), CGmMapCamera::IMMEDIATE);
    EventSpy<AgentSelect> selections;
    const Coord3f otherPosition = AvGetPosition(3);
    m_harness.Click(ToScreenPoint({otherPosition.x, otherPosition.y}, camera));
    EXPECT_EQ(selections.TakeCount(), 1u);
    EXPECT_EQ(selections.last.agent, 3u);
}

TEST_F(MapWindowTest, CameraStaysWithinWorld) {
    OpenMap(WILDS);
    CGmMapCamera camera(m_window, false);
    EXPECT_EQ(camera.World(), 0u);
    camera.SetSize(SIZE);
    for (const Coord2f & position : {Coord2f{0, 0}, Coord2f{-9000, 12000}, Coord2f{15000, -15000}}) {
        const Coord2f converted = camera.MapToWorld(camera.WorldToMap(position));
        EXPECT_NEAR(converted.x, position.x, 0.1f);
        EXPECT_NEAR(converted.y, position.y, 0.1f);
    }
    camera.SetCentre({-5000, 90000}, CGmMapCamera::IMMEDIATE);
    const Rect2f view = camera.ViewRect();
    EXPECT_NEAR(view.x0, 0, 0.01f) << "nothing outside the world is visible";
    EXPECT_NEAR(view.y1, static_cast<f32>(ConstWorldGet(0).bounds.y1), 0.01f);
    camera.SetCentre({NAN, 5}, CGmMapCamera::IMMEDIATE);
    EXPECT_TRUE(GmMapIsValidPoint(camera.Centre()));
    EXPECT_NEAR(camera.PointerToMap({0, 0}).x, camera.Centre().x, 1e-3f);
}

TEST_F(MapWindowTest, ExploredBlockHasSoftEdge) {
    OpenMap(WILDS);
    EXPECT_TRUE(GmMapExploredArea().Dims().x);
    MapExploredMsg explored = {};
    explored.words.count = MAP_MAX_EXPLORED_WORDS;
    explored.words.items[2 * 10] = 1u << 5;  // only block {5, 10}; a row has 64 blocks
    TopicHarness::Receive(explored);
    const GmMapExploredArea exploredMap;
    EXPECT_TRUE(exploredMap.IsBlockExplored(5, 10));
    EXPECT_FALSE(exploredMap.IsBlockExplored(4, 10));
    EXPECT_FALSE(exploredMap.IsBlockExplored(-59, 11)) << "a negative column must not read the previous row";
    EXPECT_EQ(exploredMap.GetNeighbourMask(5, 10), 1u << 4);
    EXPECT_EQ(exploredMap.GetNeighbourMask(6, 11), 1u << 0);
    const GmMapCorners blockCorners = exploredMap.GetCornerFractions(5, 10),
                       rightCorners = exploredMap.GetCornerFractions(6, 10);
    for (const f32 corner :
         {blockCorners.topLeft, blockCorners.topRight, blockCorners.bottomLeft, blockCorners.bottomRight})
        EXPECT_EQ(corner, 0.25f);
    EXPECT_EQ(rightCorners.topLeft, 0.25f);
    EXPECT_EQ(rightCorners.topRight, 0);
    EXPECT_TRUE(exploredMap.IsPointExplored({5.5f * 32, 10.5f * 32}));
    for (const Coord2f & invalidPoint :
         {Coord2f{NAN, 0}, Coord2f{-1, 330}, Coord2f{INFINITY, 0}, Coord2f{1e30f, 1e30f}})
        EXPECT_FALSE(exploredMap.IsPointExplored(invalidPoint));
    EXPECT_FALSE(GmMapExploredArea(Coord2u{128, 128}).IsBlockExplored(5, 10))
        << "the dimensions are those of another world";
}

TEST_F(MapWindowTest, TravelNeedsUnlockedMap) {
    constexpr u32 PORT_OF_SOUTH = 40, FERRY = 20, LANDMARK = 27, LOCKED_MAP = 26, CAVE = 30, CAMP = 60,
                  MISSION_MAP = 64;
    constexpr u32 ALL_FLAGS = GM_MAP_TRAVEL_FLAG_TRAVEL | GM_MAP_TRAVEL_FLAG_IMAGE | GM_MAP_TRAVEL_FLAG_NAME;
    OpenMap(WILDS);
    EXPECT_EQ(GmMapGetTravelFlags(TOWN), ALL_FLAGS);
    EXPECT_EQ(GmMapGetTravelFlags(WILDS), u32{GM_MAP_TRAVEL_FLAG_NAME});
    EXPECT_EQ(GmMapGetTravelFlags(LANDMARK), u32{GM_MAP_TRAVEL_FLAG_IMAGE});
    EXPECT_EQ(GmMapGetTravelFlags(FERRY), ALL_FLAGS);
    EXPECT_EQ(GmMapGetTravelFlags(LOCKED_MAP), 0u);
    EXPECT_EQ(GmMapGetTravelFlags(CAVE), 0u) << "caves are not on the world map";
    for (const u32 chapters : {0xA, 0x8}) {  // the port that all chapters share is always listed
        s_chapters = chapters;
        EXPECT_EQ(GmMapGetPortList(0), (std::vector<u32>{PORT_OF_SOUTH, TOWN}));
    }
    s_chapters = 0x6;
    const ConstRect & worldBounds = ConstWorldGet(0).bounds;
    for (const u32 map : {CAMP, MISSION_MAP}) {  // the map shows the player's position
        const Coord2f point = GmMapGetMissionPoint(map);
        EXPECT_TRUE(point.x > 0 && point.y > 0 && point.x < static_cast<f32>(worldBounds.x1) &&
                    point.y < static_cast<f32>(worldBounds.y1))
            << map;
    }
    TopicHarness::Receive(ProgressSetMsg{.set = PROGRESS_UNLOCKED});
    EXPECT_EQ(GmMapGetTravelFlags(TOWN), 0u);
    EXPECT_EQ(GmMapGetTravelFlags(FERRY), ALL_FLAGS) << "ports need no unlocking";
    EXPECT_TRUE(GmMapGetPortList(0).empty());
}

TEST_F(MapWindowTest, FactionBalanceDecidesWhoControlsTown) {
    OpenMap(CONTESTED);
    for (const auto & [balance, faction] : {std::pair(199, 1u), std::pair(200, 0u), std::pair(-5, 1u)}) {
        TopicHarness::Receive(TownBalanceMsg{.balance = static_cast<u32>(balance)});
        EXPECT_EQ(GmMapGetMissionFaction(CONTESTED), faction) << balance;
    }
    EXPECT_EQ(GmMapGetMissionFaction(TOWN), GM_MAP_FACTION_NONE);
    TopicHarness::Receive(TownBalanceMsg{.balance = 300});
    m_harness.Advance(300);
    m_harness.TakeScreenshot("map-contested");
}
