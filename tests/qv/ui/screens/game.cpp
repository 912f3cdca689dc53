// The interface's state machine, driven by events of the game's state.
#include "base/rtl/handle.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/view/grtrans.h"
#include "host/window/window.h"
#include "net/const/netresult.h"
#include "qv/char/chcli.h"
#include "qv/cinematic/cicli.h"
#include "qv/download/dn.h"
#include "qv/mission/mscli.h"
#include "qv/mission/msclicreate.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "sandbox/peer/game/gamemap.h"
#include "testlib/player/player.h"
#include <cmath>

static void Leave(u32 code) { FrameBroadcast(GameLeft{code}); }

TEST(Game, EntersAndLeavesWorld) {
    Player player;
    FrameBroadcast(TravelBegan{5, false});
    EXPECT_EQ(UiGetState(), UI_STATE_LOADING);
    FrameBroadcast(PlayerControlGained{});
    EXPECT_EQ(UiGetState(), UI_STATE_GAME) << "while the loading screen fades";
    player.Wait(2000);
    for (const u32 reason : {u32{NET_CANCELLED}, 5u, 19u}) {  // the player stays in the world
        FrameBroadcast(TravelFailed{reason});
        if (reason != NET_CANCELLED) player.Click("OK");
        EXPECT_EQ(UiGetState(), UI_STATE_GAME) << reason;
    }

    player.PressKey(0x2B);  // F12: log out
    EXPECT_TRUE(player.CanSee("Log out?"));
    player.TakeScreenshot("leave");
    player.Click("No");
    EXPECT_EQ(UiGetState(), UI_STATE_GAME);
    player.PressKey(0x2B);
    player.Click("Switch character");
    EXPECT_LE(UiGetState(), UI_STATE_PREGAME) << "leaving needs no answer from the server";

    GameLeft left = {};
    AddrFromString(&left.server, u"127.0.0.1:6112", 0);
    for (const u32 code : {NET_CONNECTION_LOST, NET_NO_CONNECTION}) {
        FrameBroadcast(TravelBegan{5, false});
        left.code = code;
        FrameBroadcast(left);
        EXPECT_LE(UiGetState(), UI_STATE_PREGAME);
        player.WaitUntil([&] { return player.CanSee("OK"); });
        EXPECT_EQ(player.CanSee("127.0.0.1:6112"), code == NET_CONNECTION_LOST);
        player.Click("OK");
        EXPECT_FALSE(player.CanSee("OK"));
    }
}

TEST(Game, ClosingWindowSavesPreferences) {
    static constexpr u32 VOLUME = 30;
    const TestFolder home;
    RunPlayerProcess(home, [](Player & player) {
        FrameBroadcast(TravelBegan{5, false});
        FrameBroadcast(PlayerControlGained{});
        player.Wait(300);
        PrefSetValue(PREF_VALUE_VOL_MUSIC, VOLUME);
        HostMessagePost(GrDeviceGetWindow(nullptr), WM_CLOSE, 0, 0);
        player.WaitForExit();
    });
    RunPlayerProcess(home, [](Player &) { EXPECT_EQ(PrefGetValue(PREF_VALUE_VOL_MUSIC), VOLUME); });
}

// The hidden first frame on a map must use the camera of the arrival point. With that of the previous screen, the near
// plane would cut props, and these fade at once.
TEST(Game, FirstFrameShowsArrivalPoint) {
    Player player;
    const GameMap & town = GameGetMap(HOLLOW_QUAY);
    FrameBroadcast(TravelBegan{town.map, false});
    player.Wait(300);
    FrameBroadcast(MapLoad{.file = town.file,
                           .map = town.map,
                           .kind = 0,
                           .spawn = town.spawn,
                           .facing = town.facing,
                           .connectFlags = 0});
    Coord3f target = CamPreviewView(town.spawn, town.facing).target;
    GrTransformPoints(GR_TRANSFORM_VIEW, GR_FORWARD, 1, &target);
    EXPECT_NEAR(std::hypot(target.x, target.y), 0, 0.5f);
    EXPECT_NEAR(target.z, 400, 0.5f);
}

// Events in random order.
TEST(Game, RandomEventsLeaveValidState) {
    Player player;
    TestRandom random;
    const auto SendRandomEvent = [&] {
        switch (random.Below(13)) {
        case 0: FrameBroadcast(TravelBegan{random.Below(900), false}); break;
        case 1: FrameBroadcast(PlayerControlGained{}); break;
        case 2: Leave(random.Below(12)); break;
        case 3: FrameBroadcast(TravelFailed{random.Below(190)}); break;
        case 4: FrameBroadcast(PartyMessage{TextEncode(TextId{1145})}); break;
        case 5: FrameBroadcast(LeaveRequested{random.OneIn(2)}); break;
        case 6: FrameBroadcast(CreationReady{}); break;
        case 7: FrameBroadcast(TravelToDistrict{random.Below(877), 2, 0, 0}); break;
        case 8: FrameBroadcast(InstanceMessage{TextEncode(TextId{1262})}); break;
        case 9: player.PressKey(random.OneIn(2) ? 0x14 : 0x09); break;  // Enter, Escape
        case 10: FrameBroadcast(CinematicBegan{}); break;
        case 11: FrameBroadcast(QuitRequest{}); break;
        case 12: FrameBroadcast(PlayEnded{}); break;
        }
    };
    const auto ReturnToPregame = [&] {  // returns to the pre-game
        Leave(NET_SUCCESS);
        for (u32 i = 0; i < 8; ++i) player.PressKey(0x09);
        player.Wait(2000);
        return HandleCount();
    };
    for (u32 i = 0; i < 200; ++i) SendRandomEvent();
    const u32 oldCount = ReturnToPregame();
    for (u32 i = 0; i < 800; ++i) SendRandomEvent();
    EXPECT_NEAR(ReturnToPregame(), oldCount, 40);
    EXPECT_LE(UiGetState(), UI_STATE_PREGAME);
}
