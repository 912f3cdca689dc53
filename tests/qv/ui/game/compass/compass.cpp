// The compass: map, agents, markers, drawings, pings, and flags for heroes.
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
#include "sandbox/peer/game/party/gameparty.h"
#include "testlib/logcapture.h"
#include "testlib/player/gameharness.h"
#include "testlib/topicharness.h"
#include <cmath>

constexpr u32 TOWN = 5, WILDS = 6, HEROES = 2;

// --- stubs for the world and the camera

static MissionMap s_missionMap;
static Coord3f s_lookDir = {0, 1, 0};
static Coord2f s_ownPosition = {0, -3000};
static ActiveHero s_heroes[HEROES] = {{1, 201}, {2, 202}};

MissionMap MissionCliGetMap() { return s_missionMap; }
u32 MissionCliGetMapId() { return s_missionMap == MISSION_MAP_OUTPOST ? TOWN : WILDS; }
u32 MissionCliGetMapWorld() { return 0; }
bool MapIsCreated() { return true; }
Rect2f MapGetRect() {
    const f32 halfSide = s_missionMap == MISSION_MAP_OUTPOST ? 2 * MAP_CHUNK_SIZE : 5 * MAP_CHUNK_SIZE;
    return {-halfSide, -halfSide, halfSide, halfSide};
}
Coord3f CamGetLookDir(bool) { return s_lookDir; }

u32 AvGetFocusAgent() { return 1; }
bool AvValidate(u32 agent) { return agent && agent < 300; }
Coord3f AvGetPosition(u32 agent) {
    const f32 angle = static_cast<f32>(agent) * 2.4f,
              distance = agent == 1 ? 0 : 300 * std::sqrt(static_cast<f32>(agent));
    return {s_ownPosition.x + distance * std::cos(angle), s_ownPosition.y + distance * std::sin(angle), 0};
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
u32 AvGetNameColor(u32 agent, AvNameTone) {
    return agent == 1 ? 0xFF80FF80 : agent % 3 ? 0xFFFF5050 : 0xFFA0C0FF;
}
u32 AvSelectGetTarget() { return 7; }
void AvFlagPlace(u32, const MapPos &) {}
bool AvFlagRemove(u32) { return true; }

const ActiveHero * CharCliHeroEnum(u32 * cursor) {
    return *cursor < HEROES ? &s_heroes[(*cursor)++] : nullptr;
}
u32 CharCliHeroGetCount() { return HEROES; }
static std::vector<u32> s_sentKnotCounts;  // knots of each sent part of a drawn line
bool CharCliDrawMinimapSend(u32 path, u32 count, const Coord2i *) {
    s_sentKnotCounts.push_back(count);
    return TopicSend(MapDraw{.lineNumber = path});
}
bool PartyCliIsLeader() { return true; }

class CompassTest : public testing::Test {
protected:
    CompassTest() {
        s_missionMap = MISSION_MAP_GAME, s_lookDir = {0, 1, 0};
        GamePlayer & player = m_harness.ServerPlayer();
        player.instance->key.map = WILDS;
        player.hasLoadedMap = true;
        PEER_CHCLIMAP.onMapLoaded(player);
        m_harness.AnswerRequests();
        m_background = FrameCreate(FRAME_ROOT, 0, 2, [](const FrameMsg & msg) {  // instead of the world
            if (msg.Is<FrameMsgDraw>())
                FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().clientRect, 0xFF6E8290,
                                     FRAME_LAYER_BACKGROUND);
            FrameCallBaseProc(msg);
        });
        FrameSetRect(m_background, {0, 0}, {1024, 768});
        m_compass = FrameCreate(FRAME_ROOT, 0, 1, CompassProc);
        FrameSetRect(m_compass, {300, 200}, {SIDE, SIDE * 1.1f});
        m_harness.WaitUntilStill();
    }
    ~CompassTest() override { FrameDestroy(m_compass), FrameDestroy(m_background); }

    // Converts a position in the world to a point on the screen, while the camera looks north.
    Coord2f GetScreenPoint(const Coord2f & position) const {
        CompassView view;
        view.disc = {0, SIDE * 0.1f, SIDE, SIDE * 1.1f};
        view.centre = s_ownPosition;
        const Coord2f point = view.OffsetToFrame(view.WorldToOffset(position));
        return {300 + point.x, 200 + point.y};
    }
    u32 GetActiveFlag() { return CompassGetActiveFlag(m_compass); }

    static constexpr f32 SIDE = 256;
    GameHarness m_harness{{TOPIC_CHCLIMAP}};
    FrameId m_background, m_compass;
};

TEST_F(CompassTest, ConvertsPositionsInBothDirections) {
    CompassView view;
    view.disc = {0, 20, 300, 320}, view.centre = {1000, -500};
    for (f32 angle = 0; angle < 6; angle += 0.7f) {
        view.topDirection = {std::sin(angle), std::cos(angle)};
        const Coord2f position = {2200, 700},
                      convertedPosition = view.FrameToWorld(view.OffsetToFrame(view.WorldToOffset(position)));
        EXPECT_NEAR(convertedPosition.x, position.x, 1);
        EXPECT_NEAR(convertedPosition.y, position.y, 1);
        const Coord2f topOffset = view.WorldToOffset(
            {view.centre.x + view.topDirection.x * 900, view.centre.y + view.topDirection.y * 900});
        EXPECT_NEAR(topOffset.x, 0, 1e-4f);
        EXPECT_GT(topOffset.y, 0);
    }
}

TEST_F(CompassTest, ShowsAgentsDrawingsAndQuest) {
    MapExploredMsg exploredMap = {};
    exploredMap.words.count = MAP_MAX_EXPLORED_WORDS;  // 64 x 64 blocks
    std::fill_n(exploredMap.words.items, exploredMap.words.count, ~0u);
    TopicHarness::Receive(exploredMap);
    MapMarker bridgeMarker;
    ASSERT_TRUE(CharCliMarkerGet(1, &bridgeMarker));
    EXPECT_NE(bridgeMarker.name, nullptr);
    TopicHarness::Receive(MapFlagMsg{.point = {1500, -4200}});
    TopicHarness::Receive(MapFlagMsg{.agent = 201, .point = {-1800, -2400}});
    MapDrawingMsg drawing = {.agent = 5, .lineNumber = 3};
    drawing.knots.count = MAX_DRAW_KNOTS;
    for (u32 i = 0; i < MAX_DRAW_KNOTS; ++i) {
        const i32 x = static_cast<i32>(i) * 2 - 16,
                  y = -31 + static_cast<i32>(14 * std::sin(static_cast<f32>(i) * 0.5f));
        drawing.knots.items[i] = static_cast<u32>(y) << 16 | (static_cast<u32>(x) & 0xFFFF);
    }
    m_harness.Advance(600);
    s_isAlone = true;
    m_harness.Advance(100);
    const std::vector<u32> aloneImage = m_harness.TakeScreenshot("compass-alone");
    s_isAlone = false;
    m_harness.Advance(100);
    const std::vector<u32> peopleImage = m_harness.TakeScreenshot("compass-people");
    EXPECT_NE(peopleImage, aloneImage);
    TopicHarness::Receive(drawing);
    m_harness.Advance(100);
    const std::vector<u32> drawingImage = m_harness.TakeScreenshot("compass-drawn");
    EXPECT_NE(drawingImage, peopleImage);
    FrameBroadcast(QuestAdded{{3, {9000, 2000, 0}, WILDS, 0}});
    m_harness.Advance(600);
    EXPECT_NE(m_harness.TakeScreenshot("compass-quest"), drawingImage);
    TopicHarness::Receive(MapPingMsg{.knot = static_cast<u32>(-20) << 16 | 12, .color = 0xFF40C0FF});
    m_harness.Advance(300);
    m_harness.TakeScreenshot("compass-wilds");

    s_lookDir = {0.8f, 0.6f, 0.2f};
    m_harness.Advance(1200);
    m_harness.TakeScreenshot("compass-turned");
}

TEST_F(CompassTest, NewQuestHasEffectOnce) {
    constexpr u32 CHILD_BURST = 0;
    const QuestMarker firstQuest = {3, {9000, 2000, 0}, WILDS, 0},
                      secondQuest = {4, {9000, 2000, 0}, WILDS, 0};
    FrameBroadcast(QuestAdded{firstQuest});
    const FrameId burst = FrameGetChild(m_compass, CHILD_BURST);
    ASSERT_TRUE(burst);
    FrameBroadcast(QuestActivated{firstQuest});
    EXPECT_EQ(FrameGetChild(m_compass, CHILD_BURST), burst);
    FrameBroadcast(QuestActivated{secondQuest});
    EXPECT_NE(FrameGetChild(m_compass, CHILD_BURST), burst);
}

TEST_F(CompassTest, FootOfFlagIsOnItsPosition) {
    constexpr Coord2f HIGHER_POSITION = {-1500, -1500}, POSITION = {1500, -4200};
    constexpr u32 WIDTH = 1024, HEIGHT = 768;
    const auto renderFlagAt = [&](const Coord2f & position) {
        TopicHarness::Receive(MapFlagMsg{.point = position});
        m_harness.Advance(200);
        return m_harness.TakeScreenshot("compass-flag");
    };
    const std::vector<u32> previousImage = renderFlagAt(HIGHER_POSITION), image = renderFlagAt(POSITION);
    usize lowestPixel = 0;
    for (usize pixel = 0; pixel < image.size(); ++pixel)
        if (image[pixel] != previousImage[pixel]) lowestPixel = pixel;
    EXPECT_NEAR(static_cast<f32>(lowestPixel / WIDTH), HEIGHT - GetScreenPoint(POSITION).y, 3)
        << "the lowest pixel";
    EXPECT_NEAR(static_cast<f32>(lowestPixel % WIDTH), GetScreenPoint(POSITION).x, 3);
}

TEST_F(CompassTest, DrawingsExpireWhileWindowIsMinimized) {
    constexpr u32 EXPIRY_MS = 6000;
    const std::vector<u32> previousImage = m_harness.TakeScreenshot("compass-unseen");
    m_harness.Resize({0, 0});
    MapDrawingMsg drawing = {.agent = 5, .lineNumber = 3};
    drawing.knots.count = MAX_DRAW_KNOTS;
    for (u32 i = 0; i < MAX_DRAW_KNOTS; ++i) drawing.knots.items[i] = static_cast<u32>(-31) << 16 | i;
    TopicHarness::Receive(drawing);
    TopicHarness::Receive(MapPingMsg{.knot = static_cast<u32>(-20) << 16 | 12, .color = 0xFF40C0FF});
    m_harness.Advance(EXPIRY_MS);
    m_harness.Resize({1024, 768});
    m_harness.Advance(100);
    EXPECT_EQ(m_harness.TakeScreenshot("compass-unseen"), previousImage);
}

// The log has a warning for each frame that requests a redraw while it is drawn.
TEST_F(CompassTest, RequestsNoRedrawWhileDrawn) {
    LogCapture log;
    FrameSetTitle(m_compass, TextEncode(TEXT_UNKNOWN));
    m_harness.Advance(100);
    EXPECT_EQ(log.Take(), "") << "the title was decoded";
    FrameDestroy(m_compass);
    m_compass = FrameCreate(FRAME_ROOT, 0, 1, CompassProc);
    FrameSetRect(m_compass, {300, 200}, {SIDE, SIDE * 1.1f});
    m_harness.Advance(100);
    EXPECT_EQ(log.Take(), "") << "the first drawing, with markers";
}

// The map's image may still be downloading.
TEST_F(CompassTest, LoadsMapImageThatArrivesLater) {
    const u32 mapFile = ConstMissionGet(WILDS).imageFile;
    const std::vector<u32> completeImage = m_harness.TakeScreenshot("compass-map");
    std::string content;
    {
        const HandleOwner<HFile> file = FileOpenId(mapFile, FILE_OPEN_READ);
        ASSERT_TRUE(file);
        u32 bytes;
        const void * const data = FileLock(file, &bytes);
        content.assign(static_cast<const char *>(data), bytes);
        FileUnlock(file, data);
    }
    ASSERT_TRUE(FileDelete(nullptr, mapFile));
    FrameDestroy(m_compass);
    m_compass = FrameCreate(FRAME_ROOT, 0, 1, CompassProc);
    FrameSetRect(m_compass, {300, 200}, {SIDE, SIDE * 1.1f});
    m_harness.WaitUntilStill();
    EXPECT_NE(m_harness.TakeScreenshot("compass-late"), completeImage);
    {
        const HandleOwner<HFile> file = FileOpenId(mapFile, FILE_OPEN_WRITE);
        ASSERT_TRUE(FileWrite(file, content.data(), static_cast<u32>(content.size())));
    }
    m_harness.Advance(2500);
    EXPECT_EQ(m_harness.TakeScreenshot("compass-late"), completeImage);
}

TEST_F(CompassTest, DrawnLineIsSentInParts) {
    m_harness.DiscardRequests();
    m_harness.MoveMouse(GetScreenPoint({0, -3000}));
    m_harness.PressMouse();
    for (u32 i = 1; i <= 20; ++i) {
        m_harness.MoveMouse(
            GetScreenPoint({static_cast<f32>(i) * 90, -3000 + static_cast<f32>(i % 5) * 100}));
        m_harness.Advance(40);
    }
    m_harness.ReleaseMouse();
    m_harness.Advance(400);
    EXPECT_GE(m_harness.CountRequests(), 3u) << "parts are sent during the drawing";
}

TEST_F(CompassTest, ClickWithSmallMoveSendsPing) {
    const Coord2f point = GetScreenPoint({900, -3600});
    s_sentKnotCounts.clear();
    m_harness.MoveMouse(point);
    m_harness.PressMouse();
    for (const f32 xOffset : {1, 0}) {
        m_harness.Advance(40);
        m_harness.MoveMouse({point.x + xOffset, point.y});
    }
    m_harness.ReleaseMouse();
    m_harness.Advance(300);
    EXPECT_EQ(s_sentKnotCounts, std::vector<u32>{1}) << "a single knot is a ping";
}

// With heroes that the server knows.
class CompassFlagsTest : public CompassTest {
protected:
    CompassFlagsTest() {
        GamePlayer & player = m_harness.ServerPlayer();
        m_harness.Game().Leave(&player);
        m_harness.Game().Enter(&player, {.map = TOWN});
        m_harness.Game().SendWorld(&player);
        for (const ActiveHero & hero : s_heroes) TopicSend(HeroAdd{.hero = hero.heroId});
        m_harness.AnswerRequests();
        const std::vector<PartyHero> & heroes = GameGetParty(player)->heroes;
        for (u32 i = 0; i < HEROES; ++i) s_heroes[i].agent = heroes.at(i).agent;
    }
    static MapPoint GetFirstHeroFlag() { return CharCliHeroFlagGet(s_heroes[0].agent); }
};

TEST_F(CompassFlagsTest, FlagKeyPlacesAndRemovesFlag) {
    CompassToggleFlag(m_compass, 1);
    EXPECT_EQ(GetActiveFlag(), u32{COMPASS_NO_FLAG}) << "waits for a possible double press";
    m_harness.Advance(300);
    EXPECT_EQ(GetActiveFlag(), 1u);
    CompassPlaceFlag(m_compass, {500, -2500});
    EXPECT_EQ(GetActiveFlag(), u32{COMPASS_NO_FLAG});
    m_harness.AnswerRequests();
    EXPECT_EQ(GetFirstHeroFlag().x, 500);
    EXPECT_TRUE(CompassFlagIsPlaced(1));

    CompassToggleFlag(m_compass, 1);
    CompassToggleFlag(m_compass, 1);
    m_harness.AnswerRequests();
    EXPECT_TRUE(std::isinf(GetFirstHeroFlag().x)) << "a double press removes the flag";
    CompassToggleFlag(m_compass, 5);
    m_harness.Advance(300);
    EXPECT_EQ(GetActiveFlag(), u32{COMPASS_NO_FLAG}) << "the player has no such hero";

    CompassToggleFlag(m_compass, 0);
    m_harness.Advance(300);
    CompassPlaceFlag(m_compass, {100, -100});
    m_harness.AnswerRequests();
    EXPECT_EQ(CharCliPartyFlagGet().x, 100);
    CompassClearFlags(m_compass);
    m_harness.AnswerRequests();
    EXPECT_TRUE(std::isinf(CharCliPartyFlagGet().x));

    s_missionMap = MISSION_MAP_OUTPOST;
    CompassToggleFlag(m_compass, 0);
    m_harness.Advance(300);
    EXPECT_EQ(GetActiveFlag(), u32{COMPASS_NO_FLAG}) << "heroes cannot be commanded in outposts";
}

TEST_F(CompassFlagsTest, ButtonAndClickPlaceFlag) {
    constexpr Coord2f HERO_BUTTON = {300 + 117, 200 + 22};
    m_harness.Click(HERO_BUTTON);
    m_harness.Advance(50);
    EXPECT_EQ(GetActiveFlag(), 1u);
    m_harness.Click(GetScreenPoint({1500, -4000}));
    m_harness.Advance(50);
    m_harness.AnswerRequests();
    EXPECT_EQ(GetActiveFlag(), u32{COMPASS_NO_FLAG});
    EXPECT_NEAR(GetFirstHeroFlag().x, 1500, 50);
    EXPECT_NEAR(GetFirstHeroFlag().y, -4000, 50);
    m_harness.Click(HERO_BUTTON);
    m_harness.Advance(50);
    m_harness.Click(HERO_BUTTON);
    m_harness.Advance(50);
    EXPECT_EQ(GetActiveFlag(), u32{COMPASS_NO_FLAG}) << "a second click cancels the flag";
}

// The flag is placed and removed while the cursor stays on its button.
TEST_F(CompassFlagsTest, ButtonTipFollowsState) {
    constexpr Coord2f HERO_BUTTON = {300 + 117, 200 + 22}, PARTY_BUTTON = {300 + 211, 200 + 55};
    constexpr char SET_TIP[] = "Sets a flag where", CANCEL_TIP[] = "Cancel";
    const auto placeFlag = [&] {
        CharCliHeroFlagSet(s_heroes[0].agent, {500, -2500, 0});
        m_harness.AnswerRequests();
        m_harness.WaitUntilStill();
    };
    m_harness.MoveMouse(HERO_BUTTON);
    m_harness.Advance(1000);
    EXPECT_TRUE(m_harness.Find(SET_TIP));
    placeFlag();
    EXPECT_FALSE(m_harness.Find(SET_TIP));
    m_harness.DoubleClick(HERO_BUTTON);
    m_harness.AnswerRequests();
    m_harness.Advance(1000);
    EXPECT_FALSE(CompassFlagIsPlaced(1));
    EXPECT_TRUE(m_harness.Find(SET_TIP));

    placeFlag();
    m_harness.MoveMouse(PARTY_BUTTON);
    m_harness.Advance(1000);
    EXPECT_TRUE(m_harness.Find(CANCEL_TIP));
    m_harness.Click(PARTY_BUTTON);
    m_harness.AnswerRequests();
    m_harness.Advance(1000);
    EXPECT_FALSE(CompassFlagIsAnyPlaced());
    EXPECT_FALSE(m_harness.Find(CANCEL_TIP));
}

TEST_F(CompassTest, InvalidMessagesAreRejected) {
    LogCapture log;
    TopicHarness::Receive(MapFlagMsg{.agent = 999, .point = {1, 1}});
    TopicHarness::Receive(MapFlagMsg{.point = {NAN, 1}});
    TopicHarness::Receive(MapMarkerMsg{.marker = 7, .point = {INFINITY, 0}});
    TopicHarness::Receive(MapMarkerMsg{.marker = 60000});
    MapExploredMsg exploredMap = {.firstWord = 60000};
    exploredMap.words.count = MAP_MAX_EXPLORED_WORDS;
    TopicHarness::Receive(exploredMap);
    MapMarker marker;
    EXPECT_FALSE(CharCliMarkerGet(7, &marker));
    EXPECT_TRUE(std::isinf(CharCliPartyFlagGet().x));
    for (u32 i = 0; i < 2000; ++i) {  // more than players can draw
        MapDrawingMsg drawing = {.agent = 5, .lineNumber = i};
        drawing.knots.count = MAX_DRAW_KNOTS;
        for (u32 & knot : drawing.knots.items) knot = i * 2654435761u;
        TopicHarness::Receive(drawing);
    }
    constexpr u32 MARKERS = 300;
    for (u32 i = 0; i < 3 * MARKERS; ++i) {  // each with a new image
        TopicHarness::Receive(MapMarkerMsg{
            .marker = 100 + i % MARKERS, .point = {0, -3000}, .flags = 3, .imageFile = 1000 + i});
        if (i % MARKERS == MARKERS - 1) m_harness.Advance(200);
    }
    s_lookDir = {NAN, NAN, NAN};
    m_harness.Advance(200);
    s_ownPosition = {1e9f, -1e9f};
    m_harness.Advance(200);
    s_ownPosition = {0, -3000};
}
