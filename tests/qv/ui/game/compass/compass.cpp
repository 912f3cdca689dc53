// The compass with the sandbox's game behind it: what is on it, what players draw, and flags for heroes.
#include "qv/ui/game/compass/compass.h"
#include "base/rtl/owner.h"
#include "engine/map/map.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclimap.h"
#include "qv/char/chcliquest.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/chclimap.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/compass/compassflags.h"
#include "qv/ui/game/compass/compassview.h"
#include "sandbox/peer/game/gameparty.h"
#include "testlib/logcapture.h"
#include "testlib/player/gameharness.h"
#include "testlib/topicharness.h"
#include <cmath>

constexpr u32 TOWN = 5, WILDS = 6, HEROES = 2;

// --- in the place of a world

static MissionMap s_map;
static Coord3f s_look = {0, 1, 0};
static Coord2f s_at = {0, -3000};
static ActiveHero s_heroes[HEROES] = {{1, 201}, {2, 202}};

MissionMap MissionCliGetMap() { return s_map; }
u32 MissionCliGetMapId() { return s_map == MISSION_MAP_OUTPOST ? TOWN : WILDS; }
u32 MissionCliGetMapWorld() { return 0; }
bool MapIsCreated() { return true; }
Rect2f MapGetRect() {
    const f32 half = s_map == MISSION_MAP_OUTPOST ? 2 * MAP_CHUNK_SIZE : 5 * MAP_CHUNK_SIZE;
    return {-half, -half, half, half};
}
Coord3f CamGetLookDir(bool) { return s_look; }

u32 AvGetFocusAgent() { return 1; }
bool AvValidate(u32 agent) { return agent && agent < 300; }
Coord3f AvGetPosition(u32 agent) {
    const f32 turn = static_cast<f32>(agent) * 2.4f,
              far = agent == 1 ? 0 : 300 * std::sqrt(static_cast<f32>(agent));
    return {s_at.x + far * std::cos(turn), s_at.y + far * std::sin(turn), 0};
}
static bool s_isAlone = false;
void AvEnumAgents(AvMask mask, TArray<u32> * agents) {
    if (mask == 0x801) agents->Add(1);
    if (s_isAlone) return;
    for (u32 agent = 2; agent < 24; ++agent)
        if ((mask == 0x1F808 && agent % 3 == 0) || (mask == 0x1F8D0 && agent % 3 == 1) ||
            (mask == 0x40001 && agent % 3 == 2))
            agents->Add(agent);
}
u32 AvGetNameColor(u32 agent, bool) { return agent == 1 ? 0xFF80FF80 : agent % 3 ? 0xFFFF5050 : 0xFFA0C0FF; }
u32 AvSelectGetTarget() { return 7; }
void AvFlagPlace(u32, const MapPos &) {}
bool AvFlagRemove(u32) { return true; }

const ActiveHero * CharCliHeroEnum(u32 * cursor) {
    return *cursor < HEROES ? &s_heroes[(*cursor)++] : nullptr;
}
u32 CharCliHeroGetCount() { return HEROES; }
static std::vector<u32> s_knots;  // of each part of a line that was sent
bool CharCliDrawMinimapSend(u32 path, u32 count, const Coord2i *) {
    s_knots.push_back(count);
    return TopicSend(MapDraw{.path = path});
}
bool PartyCliIsLeader() { return true; }

class Compass : public testing::Test {
protected:
    Compass() {
        s_map = MISSION_MAP_GAME, s_look = {0, 1, 0};
        GamePlayer & player = m_harness.ServerPlayer();
        player.instance->place.map = WILDS;
        player.hasLoadedMap = true;
        PEER_CHCLIMAP.onView(player);
        m_harness.AnswerRequests();
        m_ground = FrameCreate(FRAME_ROOT, 0, 2, [](const FrameMsg & msg) {  // in the place of the world
            if (msg.Is<FrameMsgDraw>())
                FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().client, 0xFF6E8290,
                                     FRAME_LAYER_BACKGROUND);
            FrameCallBaseProc(msg);
        });
        FrameSetRect(m_ground, {0, 0}, {1024, 768});
        m_compass = FrameCreate(FRAME_ROOT, 0, 1, CompassProc);
        FrameSetRect(m_compass, {300, 200}, {SIDE, SIDE * 1.1f});
        m_harness.WaitUntilStill();
    }
    ~Compass() override { FrameDestroy(m_compass), FrameDestroy(m_ground); }

    // Where a place of the world is on the screen, north up.
    Coord2f At(const Coord2f & place) const {
        CompassView view;
        view.disc = {0, SIDE * 0.1f, SIDE, SIDE * 1.1f};
        view.centre = s_at;
        const Coord2f point = view.OffsetToFrame(view.WorldToOffset(place));
        return {300 + point.x, 200 + point.y};
    }
    u32 Active() { return CompassGetActiveFlag(m_compass); }

    static constexpr f32 SIDE = 256;
    GameHarness m_harness{{TOPIC_CHCLIMAP}};
    FrameId m_ground, m_compass;
};

TEST_F(Compass, PointsAndPlacesAgree) {
    CompassView view;
    view.disc = {0, 20, 300, 320}, view.centre = {1000, -500};
    for (f32 turn = 0; turn < 6; turn += 0.7f) {
        view.direction = {std::sin(turn), std::cos(turn)};
        const Coord2f there = {2200, 700},
                      back = view.FrameToWorld(view.OffsetToFrame(view.WorldToOffset(there)));
        EXPECT_NEAR(back.x, there.x, 1);
        EXPECT_NEAR(back.y, there.y, 1);
        const Coord2f ahead = view.WorldToOffset(
            {view.centre.x + view.direction.x * 900, view.centre.y + view.direction.y * 900});
        EXPECT_NEAR(ahead.x, 0, 1e-4f);
        EXPECT_GT(ahead.y, 0);
    }
}

TEST_F(Compass, ShowsWhatIsNear) {
    MapExploredMsg explored = {};
    explored.words.count = MAP_EXPLORED_WORDS;  // all 64 x 64 blocks
    std::fill_n(explored.words.items, explored.words.count, ~0u);
    TopicHarness::Receive(explored);
    MapMarker bridge;
    ASSERT_TRUE(CharCliMarkerGet(1, &bridge));
    EXPECT_NE(bridge.name, nullptr);
    TopicHarness::Receive(MapFlagMsg{.point = {1500, -4200}});
    TopicHarness::Receive(MapFlagMsg{.agent = 201, .point = {-1800, -2400}});
    MapDrawingMsg drawn = {.agent = 5, .path = 3};
    drawn.knots.count = MAX_DRAW_KNOTS;
    for (u32 i = 0; i < MAX_DRAW_KNOTS; ++i) {
        const i32 x = static_cast<i32>(i) * 2 - 16,
                  y = -31 + static_cast<i32>(14 * std::sin(static_cast<f32>(i) * 0.5f));
        drawn.knots.items[i] = static_cast<u32>(y) << 16 | (static_cast<u32>(x) & 0xFFFF);
    }
    m_harness.Advance(600);
    s_isAlone = true;
    m_harness.Advance(100);
    const std::vector<u32> alone = m_harness.TakeScreenshot("compass-alone");
    s_isAlone = false;
    m_harness.Advance(100);
    const std::vector<u32> before = m_harness.TakeScreenshot("compass-people");
    EXPECT_NE(before, alone);
    TopicHarness::Receive(drawn);
    m_harness.Advance(100);
    const std::vector<u32> lines = m_harness.TakeScreenshot("compass-drawn");
    EXPECT_NE(lines, before);
    FrameBroadcast(QuestAdded{{3, {9000, 2000, 0}, WILDS, 0}});
    m_harness.Advance(600);
    EXPECT_NE(m_harness.TakeScreenshot("compass-quest"), lines);
    TopicHarness::Receive(MapPingMsg{.knot = static_cast<u32>(-20) << 16 | 12, .color = 0xFF40C0FF});
    m_harness.Advance(300);
    m_harness.TakeScreenshot("compass-wilds");

    s_look = {0.8f, 0.6f, 0.2f};
    m_harness.Advance(1200);
    m_harness.TakeScreenshot("compass-turned");
}

TEST_F(Compass, ANewQuestShinesOnce) {
    constexpr u32 BURST = 0;
    const QuestMarker first = {3, {9000, 2000, 0}, WILDS, 0}, second = {4, {9000, 2000, 0}, WILDS, 0};
    FrameBroadcast(QuestAdded{first});
    const FrameId burst = FrameGetChild(m_compass, BURST);
    ASSERT_TRUE(burst);
    FrameBroadcast(QuestActivated{first});
    EXPECT_EQ(FrameGetChild(m_compass, BURST), burst);
    FrameBroadcast(QuestActivated{second});
    EXPECT_NE(FrameGetChild(m_compass, BURST), burst);
}

TEST_F(Compass, FlagsStandWhereTheyWerePut) {
    constexpr Coord2f HIGHER = {-1500, -1500}, PLACE = {1500, -4200};
    constexpr u32 WIDTH = 1024, HEIGHT = 768;
    const auto put = [&](const Coord2f & place) {
        TopicHarness::Receive(MapFlagMsg{.point = place});
        m_harness.Advance(200);
        return m_harness.TakeScreenshot("compass-flag");
    };
    const std::vector<u32> before = put(HIGHER), after = put(PLACE);
    usize lowest = 0;
    for (usize i = 0; i < after.size(); ++i)
        if (after[i] != before[i]) lowest = i;
    EXPECT_NEAR(static_cast<f32>(lowest / WIDTH), HEIGHT - At(PLACE).y, 3) << "its foot";
    EXPECT_NEAR(static_cast<f32>(lowest % WIDTH), At(PLACE).x, 3);
}

TEST_F(Compass, ForgetsWhatCameWhileNobodyLooked) {
    constexpr u32 LONG_MS = 6000;
    const std::vector<u32> before = m_harness.TakeScreenshot("compass-unseen");
    m_harness.Resize({0, 0});
    MapDrawingMsg drawn = {.agent = 5, .path = 3};
    drawn.knots.count = MAX_DRAW_KNOTS;
    for (u32 i = 0; i < MAX_DRAW_KNOTS; ++i) drawn.knots.items[i] = static_cast<u32>(-31) << 16 | i;
    TopicHarness::Receive(drawn);
    TopicHarness::Receive(MapPingMsg{.knot = static_cast<u32>(-20) << 16 | 12, .color = 0xFF40C0FF});
    m_harness.Advance(LONG_MS);
    m_harness.Resize({1024, 768});
    m_harness.Advance(100);
    EXPECT_EQ(m_harness.TakeScreenshot("compass-unseen"), before);
}

// The map may still be on its way from the file servers.
TEST_F(Compass, TakesTheMapThatComesLater) {
    const u32 map = ConstMissionGet(WILDS).imageFile;
    const std::vector<u32> whole = m_harness.TakeScreenshot("compass-map");
    std::string content;
    {
        const HandleOwner<HFile> file = FileOpenId(map, FILE_OPEN_READ);
        ASSERT_TRUE(file);
        u32 bytes;
        const void * const data = FileLock(file, &bytes);
        content.assign(static_cast<const char *>(data), bytes);
        FileUnlock(file, data);
    }
    ASSERT_TRUE(FileDelete(nullptr, map));
    FrameDestroy(m_compass);
    m_compass = FrameCreate(FRAME_ROOT, 0, 1, CompassProc);
    FrameSetRect(m_compass, {300, 200}, {SIDE, SIDE * 1.1f});
    m_harness.WaitUntilStill();
    EXPECT_NE(m_harness.TakeScreenshot("compass-late"), whole);
    {
        const HandleOwner<HFile> file = FileOpenId(map, FILE_OPEN_WRITE);
        ASSERT_TRUE(FileWrite(file, content.data(), static_cast<u32>(content.size())));
    }
    m_harness.Advance(2500);
    EXPECT_EQ(m_harness.TakeScreenshot("compass-late"), whole);
}

TEST_F(Compass, LinesGoToTheOthersAndBack) {
    m_harness.DiscardRequests();
    m_harness.MoveMouse(At({0, -3000}));
    m_harness.PressMouse();
    for (u32 i = 1; i <= 20; ++i) {
        m_harness.MoveMouse(At({static_cast<f32>(i) * 90, -3000 + static_cast<f32>(i % 5) * 100}));
        m_harness.Advance(40);
    }
    m_harness.ReleaseMouse();
    m_harness.Advance(400);
    EXPECT_GE(m_harness.CountRequests(), 3u) << "while it is drawn";
}

TEST_F(Compass, AClickShowsAPlaceThoughTheHandMoves) {
    const Coord2f at = At({900, -3600});
    s_knots.clear();
    m_harness.MoveMouse(at);
    m_harness.PressMouse();
    for (const f32 moved : {1, 0}) {
        m_harness.Advance(40);
        m_harness.MoveMouse({at.x + moved, at.y});
    }
    m_harness.ReleaseMouse();
    m_harness.Advance(300);
    EXPECT_EQ(s_knots, std::vector<u32>{1}) << "then the others see a ping";
}

// The servers know only heroes whom he has.
class CompassOrders : public Compass {
protected:
    CompassOrders() {
        GamePlayer & player = m_harness.ServerPlayer();
        m_harness.Game().Leave(&player);
        m_harness.Game().Enter(&player, {.map = TOWN});
        m_harness.Game().Show(&player);
        for (const ActiveHero & hero : s_heroes) TopicSend(HeroAdd{.hero = hero.hero});
        m_harness.AnswerRequests();
        const std::vector<PartyHero> & heroes = GameGetParty(player)->heroes;
        for (u32 i = 0; i < HEROES; ++i) s_heroes[i].agent = heroes.at(i).agent;
    }
    static MapPoint FlagOfFirst() { return CharCliHeroFlagGet(s_heroes[0].agent); }
};

TEST_F(CompassOrders, AreGivenAndTakenAway) {
    CompassToggleFlag(m_compass, 1);
    EXPECT_EQ(Active(), u32{COMPASS_FLAGS}) << "perhaps it comes twice";
    m_harness.Advance(300);
    EXPECT_EQ(Active(), 1u);
    CompassPlaceFlag(m_compass, {500, -2500});
    EXPECT_EQ(Active(), u32{COMPASS_FLAGS});
    m_harness.AnswerRequests();
    EXPECT_EQ(FlagOfFirst().x, 500);
    EXPECT_TRUE(CompassFlagIsPlaced(1));

    CompassToggleFlag(m_compass, 1);
    CompassToggleFlag(m_compass, 1);
    m_harness.AnswerRequests();
    EXPECT_TRUE(std::isinf(FlagOfFirst().x)) << "twice takes it away";
    CompassToggleFlag(m_compass, 5);
    m_harness.Advance(300);
    EXPECT_EQ(Active(), u32{COMPASS_FLAGS}) << "there is no such hero";

    CompassToggleFlag(m_compass, 0);
    m_harness.Advance(300);
    CompassPlaceFlag(m_compass, {100, -100});
    m_harness.AnswerRequests();
    EXPECT_EQ(CharCliPartyFlagGet().x, 100);
    CompassClearFlags(m_compass);
    m_harness.AnswerRequests();
    EXPECT_TRUE(std::isinf(CharCliPartyFlagGet().x));

    s_map = MISSION_MAP_OUTPOST;
    CompassToggleFlag(m_compass, 0);
    m_harness.Advance(300);
    EXPECT_EQ(Active(), u32{COMPASS_FLAGS}) << "nobody is commanded in towns";
}

TEST_F(CompassOrders, GoFromTheirButtonToAPlace) {
    constexpr Coord2f HERO = {300 + 117, 200 + 22};
    m_harness.Click(HERO);
    m_harness.Advance(50);
    EXPECT_EQ(Active(), 1u);
    m_harness.Click(At({1500, -4000}));
    m_harness.Advance(50);
    m_harness.AnswerRequests();
    EXPECT_EQ(Active(), u32{COMPASS_FLAGS});
    EXPECT_NEAR(FlagOfFirst().x, 1500, 50);
    EXPECT_NEAR(FlagOfFirst().y, -4000, 50);
    m_harness.Click(HERO);
    m_harness.Advance(50);
    m_harness.Click(HERO);
    m_harness.Advance(50);
    EXPECT_EQ(Active(), u32{COMPASS_FLAGS}) << "the button takes it back";
}

// The flag goes while the pointer rests on its button.
TEST_F(CompassOrders, AreExplainedAsTheyStand) {
    constexpr Coord2f HERO = {300 + 117, 200 + 22}, ALL = {300 + 211, 200 + 55};
    constexpr char WHERE_TO_STAND[] = "Sets a flag where", AWAY[] = "Cancel";
    const auto place = [&] {
        CharCliHeroFlagSet(s_heroes[0].agent, {500, -2500, 0});
        m_harness.AnswerRequests();
        m_harness.WaitUntilStill();
    };
    m_harness.MoveMouse(HERO);
    m_harness.Advance(1000);
    EXPECT_TRUE(m_harness.Find(WHERE_TO_STAND));
    place();
    EXPECT_FALSE(m_harness.Find(WHERE_TO_STAND));
    m_harness.DoubleClick(HERO);
    m_harness.AnswerRequests();
    m_harness.Advance(1000);
    EXPECT_FALSE(CompassFlagIsPlaced(1));
    EXPECT_TRUE(m_harness.Find(WHERE_TO_STAND));

    place();
    m_harness.MoveMouse(ALL);
    m_harness.Advance(1000);
    EXPECT_TRUE(m_harness.Find(AWAY));
    m_harness.Click(ALL);
    m_harness.AnswerRequests();
    m_harness.Advance(1000);
    EXPECT_FALSE(CompassFlagAnyPlaced());
    EXPECT_FALSE(m_harness.Find(AWAY));
}

TEST_F(Compass, BelievesNoWildMessage) {
    LogCapture log;
    TopicHarness::Receive(MapFlagMsg{.agent = 999, .point = {1, 1}});
    TopicHarness::Receive(MapFlagMsg{.point = {NAN, 1}});
    TopicHarness::Receive(MapMarkerMsg{.marker = 7, .point = {INFINITY, 0}});
    TopicHarness::Receive(MapMarkerMsg{.marker = 60000});
    MapExploredMsg explored = {.firstWord = 60000};
    explored.words.count = MAP_EXPLORED_WORDS;
    TopicHarness::Receive(explored);
    MapMarker marker;
    EXPECT_FALSE(CharCliMarkerGet(7, &marker));
    EXPECT_TRUE(std::isinf(CharCliPartyFlagGet().x));
    for (u32 i = 0; i < 2000; ++i) {  // far more than anybody can draw
        MapDrawingMsg drawn = {.agent = 5, .path = i};
        drawn.knots.count = MAX_DRAW_KNOTS;
        for (u32 & knot : drawn.knots.items) knot = i * 2654435761u;
        TopicHarness::Receive(drawn);
    }
    constexpr u32 SIGNS = 300;
    for (u32 i = 0; i < 3 * SIGNS; ++i) {  // ever new ones
        TopicHarness::Receive(
            MapMarkerMsg{.marker = 100 + i % SIGNS, .point = {0, -3000}, .flags = 3, .image = 1000 + i});
        if (i % SIGNS == SIGNS - 1) m_harness.Advance(200);
    }
    s_look = {NAN, NAN, NAN};
    m_harness.Advance(200);
    s_at = {1e9f, -1e9f};
    m_harness.Advance(200);
    s_at = {0, -3000};
}
