// The world map with the sandbox's game server: zoom, location tags and their icons, travel.
#include "qv/ui/game/worldmap/worldmap.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/map/map.h"
#include "net/gamelib/gmterritory.h"
#include "qv/agentview/avapi.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mscliscore.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/chcliprogress.h"
#include "qv/state/msg/gldclitown.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/map/mapwindow.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/game/worldmap/locationimages.h"
#include "qv/ui/game/worldmap/worldcamera.h"
#include "qv/ui/game/worldmap/worldtags.h"
#include "qv/ui/uievents.h"
#include "testlib/player/gameharness.h"
#include "testlib/topicharness.h"

constexpr u32 TOWN = 5, BREAKWATER = 22, CAVE = 30, FERRY = 20, SOUTH = 40, MILLRACE = 43, DYKE = 47;

// --- stubs for the world and the camera

static u32 s_map = TOWN;
static bool s_isHardMode, s_isInMatch;

MissionMap MissionCliGetMap() { return s_map == CAVE ? MISSION_MAP_GAME : MISSION_MAP_OUTPOST; }
u32 MissionCliGetMapId() { return s_map; }
u32 MissionCliGetOwnMapId() { return s_map; }
u32 MissionCliGetMapWorld() { return ConstMissionGet(s_map).world; }
u32 MissionCliGetPvmChapters() { return 1 << 1 | 1 << 3; }
bool MapIsCreated() { return true; }
Rect2f MapGetRect() {
    const f32 halfSize = s_map == CAVE ? 15360 : 6144;
    return {-halfSize, -halfSize, halfSize, halfSize};
}
Coord3f CamGetLookDir(bool) { return {0.7f, 0.7f, 0}; }
u32 CharCliAgentGetControlled() { return 1; }
u32 AvGetFocusAgent() { return 1; }
bool AvValidate(u32 agent) { return agent == 1; }
Coord3f AvGetPosition(u32) { return {400, -900, 0}; }
bool PartyCliGetModeFlag() { return s_isHardMode; }
bool MissionCliScoreIsInMatch() { return s_isInMatch; }
bool MissionCliIsPartyTravel() { return false; }

class WorldMapTest : public testing::Test {
protected:
    WorldMapTest() {
        s_isHardMode = s_isInMatch = false;
        GmContextCreate();
    }
    ~WorldMapTest() override {
        if (m_map) FrameDestroy(m_map);
        GmContextDestroy();
    }
    void OpenWorldMap(u32 map) {
        s_map = map;
        const u32 world = ConstMissionGet(map).world;
        m_map = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT | FRAME_STYLE_POPUP, 1, WorldMapProc, &world);
        GmWorldMapEnableMouse(m_map, true);
        m_harness.Advance(1200);  // not WaitUntilStill: animations never end
    }
    FrameId GetTag(u32 map) const { return FrameGetChild(m_map, WORLD_CHILD_TAGS + map); }
    Coord2f GetMiddle(FrameId frame) const {
        const Coord2f size = FrameGetGeometry(frame).size;
        return FrameMapPoint(frame, {size.x / 2, size.y / 2}, FRAME_ROOT);
    }

    GameHarness m_harness{{TOPIC_CHCLIMAP, TOPIC_CHCLIPROGRESS, TOPIC_GLDCLITOWN, TOPIC_GLDCLI}};
    FrameId m_map = FRAME_NONE;
};

TEST_F(WorldMapTest, DoubleClickOnLocationTravels) {
    OpenWorldMap(TOWN);
    m_harness.TakeScreenshot("world-first");
    EXPECT_FALSE(m_harness.Find("zoom")) << "this map is too small for it";
    ASSERT_TRUE(GetTag(TOWN));
    EXPECT_TRUE(GetTag(BREAKWATER));
    EXPECT_FALSE(GetTag(SOUTH)) << "it is in another world";
    EventSpy<TravelToDistrict> travelEvents;
    m_harness.Click(GetMiddle(FrameGetChild(GetTag(BREAKWATER), 0)));
    m_harness.Advance(300);
    m_harness.TakeScreenshot("world-place");
    EXPECT_EQ(travelEvents.TakeCount(), 0u);
    m_harness.DoubleClick(GetMiddle(FrameGetChild(GetTag(BREAKWATER), 0)));
    m_harness.Advance(20);
    EXPECT_EQ(travelEvents.TakeCount(), 1u);
    EXPECT_EQ(travelEvents.last.map, BREAKWATER);
    EXPECT_EQ(travelEvents.last.district, 0u);
}

TEST_F(WorldMapTest, TravelDialogWarnsDuringMatch) {
    constexpr u32 CHILD_MAP_INFO = 5;
    OpenWorldMap(CAVE);
    EventSpy<TravelToDistrict> travelEvents;
    ASSERT_TRUE(GetTag(TOWN));
    for (const bool isInMatch : {false, true}) {
        s_isInMatch = isInMatch;
        FrameNotify(GetTag(TOWN), BtnClicked{});  // the tag is outside the visible area
        EXPECT_EQ(travelEvents.TakeCount(), 0u);
        EXPECT_TRUE(FrameGetChild(m_map, CHILD_MAP_INFO));
        EXPECT_EQ(m_harness.Find("count as a loss") != FRAME_NONE, isInMatch);
    }
    FrameNotify(GetTag(TOWN), BtnClicked{.isDoubleClick = true});
    EXPECT_EQ(travelEvents.TakeCount(), 1u);
}

TEST_F(WorldMapTest, FerryTravelsToOtherWorld) {
    OpenWorldMap(TOWN);
    EventSpy<TravelToDistrict> travelEvents;
    ASSERT_TRUE(GetTag(FERRY));
    m_harness.Click(GetMiddle(FrameGetChild(GetTag(FERRY), 0)));
    m_harness.Advance(400);
    m_harness.TakeScreenshot("world-ferry");
    constexpr u32 CHILD_MAP_INFO = 5, CHILD_TRAVEL = 2;
    const FrameId mapInfo = FrameGetChild(m_map, CHILD_MAP_INFO);
    ASSERT_TRUE(mapInfo);
    CtlBtnClick(FrameGetChild(mapInfo, CHILD_TRAVEL));
    EXPECT_EQ(travelEvents.TakeCount(), 1u);
    EXPECT_EQ(travelEvents.last.map, SOUTH);
    EXPECT_FALSE(FrameIsValid(mapInfo));
}

TEST_F(WorldMapTest, TravelsToDisplayedDistrictAfterAbortedChoice) {
    constexpr u32 CHILD_MAP_INFO = 5, CHILD_TRAVEL = 2, CHILD_DISTRICT = 3;
    OpenWorldMap(TOWN);
    const auto openMapInfo = [&] {
        m_harness.Click(GetMiddle(FrameGetChild(GetTag(BREAKWATER), 0)));
        m_harness.Advance(300);
        return FrameGetChild(m_map, CHILD_MAP_INFO);
    };
    ASSERT_TRUE(openMapInfo());
    m_harness.Resize({900, 700});
    EXPECT_FALSE(FrameGetChild(m_map, CHILD_MAP_INFO)) << "its location has moved on the screen";
    const FrameId mapInfo = openMapInfo();
    ASSERT_TRUE(mapInfo);

    const FrameId districtList = FrameGetChild(FrameGetChild(mapInfo, CHILD_DISTRICT), 0);
    const auto chooseDistrict = [&](u32 item) {
        CtlDropListSetSelection(districtList, item);
        FrameNotify(districtList, ListSelected{item});
        m_harness.Advance(600);
    };
    const auto getShownDistrict = [&] {
        return std::u16string(CtlDropListGetItemText(districtList, CtlDropListGetSelection(districtList)));
    };
    chooseDistrict(CtlDropListGetCount(districtList) - 2);
    const std::u16string chosenDistrict = getShownDistrict();
    chooseDistrict(CtlDropListGetCount(districtList) - 1);
    m_harness.PressKey(OS_KEY_ESCAPE);
    m_harness.Advance(600);
    EXPECT_EQ(getShownDistrict(), chosenDistrict);
    EventSpy<TravelToDistrict> travelEvents;
    CtlBtnClick(FrameGetChild(mapInfo, CHILD_TRAVEL));
    EXPECT_EQ(travelEvents.TakeCount(), 1u);
    EXPECT_EQ(static_cast<i32>(travelEvents.last.territory), TERRITORY_INTERNATIONAL);
}

TEST_F(WorldMapTest, ClickZoomsOutAndIn) {
    OpenWorldMap(MILLRACE);
    m_harness.TakeScreenshot("world-contested");
    EXPECT_TRUE(m_harness.Find("Click to zoom"));
    m_harness.MoveMouse({900, 700});
    m_harness.PressMouse();
    m_harness.Advance(900);
    m_harness.ReleaseMouse();
    m_harness.Advance(300);
    m_harness.TakeScreenshot("world-far");
    EXPECT_TRUE(GetTag(SOUTH)) << "the complete world is visible";
    m_harness.Click({560, 160});  // south of everything
    m_harness.Advance(900);
    EXPECT_FALSE(GetTag(MILLRACE)) << "it is far outside the visible area";
    const FrameId southTag = GetTag(SOUTH);
    ASSERT_TRUE(southTag);
    const Coord2f previousMiddle = GetMiddle(southTag);
    m_harness.MoveMouse({500, 500});
    m_harness.PressMouse(FRAME_BUTTON_RIGHT);
    m_harness.MoveMouse({460, 520});
    m_harness.ReleaseMouse(FRAME_BUTTON_RIGHT);
    m_harness.Advance(50);
    EXPECT_NEAR(GetMiddle(GetTag(SOUTH)).x, previousMiddle.x - 40, 1.5f) << "the map follows the cursor";
    EXPECT_NEAR(GetMiddle(GetTag(SOUTH)).y, previousMiddle.y + 20, 1.5f);
}

TEST_F(WorldMapTest, CaveOpensLocalMap) {
    OpenWorldMap(CAVE);
    constexpr u32 CHILD_LOCAL_BUTTON = 2, CHILD_LOCAL_MAP = 6;
    if (!FrameGetChild(m_map, CHILD_LOCAL_MAP)) CtlBtnClick(FrameGetChild(m_map, CHILD_LOCAL_BUTTON));
    m_harness.Advance(600);
    m_harness.TakeScreenshot("world-cave");
    ASSERT_TRUE(FrameGetChild(m_map, CHILD_LOCAL_MAP));
    CtlBtnClick(FrameGetChild(m_map, CHILD_LOCAL_BUTTON));
    EXPECT_FALSE(FrameGetChild(m_map, CHILD_LOCAL_MAP));
}

// --- Icons

// Describes the icons of a location: "L7.1!" is image 1 of list 7, pulsing.
static std::string DescribeIcons(u32 map, const LocationImageParams & params) {
    std::string description;
    for (const LocationImage & image : LocationGetImages(map, params)) {
        constexpr char KINDS[] = {'L', 'F', 'E', 'S'};
        description += (description.empty() ? "" : " ") + std::string(1, KINDS[image.kind]);
        if (image.kind == LocationImage::ICON) description += std::to_string(image.iconList);
        description += "." + std::to_string(image.imageIndex) + (image.isPulsing ? "!" : "");
    }
    return description;
}

TEST_F(WorldMapTest, IconsShowProgress) {
    const auto setProgress = [](u32 set, u32 map, u32 bitsPerMap, u32 value) {
        ProgressSetMsg message = {.set = set};
        message.words.count = PROGRESS_WORDS;
        message.words.items[map * bitsPerMap / 32] = value << map * bitsPerMap % 32;
        TopicHarness::Receive(message);
    };
    const auto makeZoomedInParams = [](bool isHovered = false, bool isHardMode = false) {
        return LocationImageParams{false, isHovered, isHardMode};
    };
    for (u32 set = 0; set < PROGRESS_SETS; ++set) setProgress(set, 0, 1, 0);
    EXPECT_EQ(DescribeIcons(BREAKWATER, makeZoomedInParams()), "L7.0 L8.0!");
    setProgress(PROGRESS_PRIMARY, BREAKWATER, 1, 1);
    EXPECT_EQ(DescribeIcons(BREAKWATER, makeZoomedInParams(true)), "L9.0 L7.1");
    setProgress(PROGRESS_SECONDARY, BREAKWATER, 1, 1);
    EXPECT_EQ(DescribeIcons(BREAKWATER, makeZoomedInParams()), "L10.0 L9.0 L7.0");
    EXPECT_EQ(DescribeIcons(BREAKWATER, makeZoomedInParams(false, true)), "L50.0 L51.0!")
        << "hard mode has its own progress";
    setProgress(PROGRESS_HARD_PRIMARY, BREAKWATER, 1, 1),
        setProgress(PROGRESS_HARD_SECONDARY, BREAKWATER, 1, 1);
    EXPECT_EQ(DescribeIcons(BREAKWATER, makeZoomedInParams(false, true)), "L53.0 L52.0 L55.0");

    EXPECT_EQ(DescribeIcons(DYKE, makeZoomedInParams()), "L16.0 F.0 E.0 L17.0!");
    setProgress(PROGRESS_MEDALS, DYKE, 2, 2);
    EXPECT_EQ(DescribeIcons(DYKE, makeZoomedInParams()), "L16.0 F.0 E.0 L18.0 L19.0");
    EXPECT_EQ(DescribeIcons(MILLRACE, makeZoomedInParams(true)), "L23.1 F.1 E.1");
    EXPECT_EQ(DescribeIcons(FERRY, makeZoomedInParams()), "L3.0 L12.0");
    EXPECT_EQ(DescribeIcons(TOWN, makeZoomedInParams()), "L13.0");
    EXPECT_EQ(DescribeIcons(TOWN, {true, false, false}), "L1.5") << "zoomed out";
    EXPECT_EQ(DescribeIcons(FERRY, {true, false, false}), "L4.0");
}

TEST(WorldCamera, ConvertsPointsInBothDirections) {
    WorldCamera camera({0, 0, 4096, 3000});
    camera.SetSize({1280, 720});
    for (const f32 zoom : {0.0f, 0.3f, 1.0f}) {
        camera.SetZoom(zoom);
        camera.SetCentre({700, 2900}, WorldCamera::IMMEDIATE);
        const Rect2f view = camera.ViewRect();
        const Coord2f mapPoint = camera.FrameToMap({300, 200}), framePoint = camera.MapToFrame(mapPoint);
        EXPECT_NEAR(framePoint.x, 300, 0.01f);
        EXPECT_NEAR(framePoint.y, 200, 0.01f);
        EXPECT_LE(view.y1, 3000.01f);
        EXPECT_NEAR((view.x1 - view.x0) / (view.y1 - view.y0), 1280.0f / 720, 1e-3f)
            << "the aspect ratio is kept";
    }
}
