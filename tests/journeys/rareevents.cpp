// Server messages that are rare in play. Chat commands of the sandbox trigger them.
#include "engine/model/post/postproc.h"
#include "net/gamelib/gmchat.h"
#include "qv/agentview/avchar.h"
#include "qv/agentview/avobject.h"
#include "qv/char/chcli.h"
#include "qv/char/chclimap.h"
#include "qv/cinematic/cicli.h"
#include "qv/comm/comm.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscli.h"
#include "qv/mission/msclistatus.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/view/gmview.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/town.h"
#include <cmath>

class RareEventTest : public testing::Test {
protected:
    RareEventTest() { EnterTown(player); }

    void SendCommand(const char16_t * command) {
        constexpr u32 REPLY_MS = 200;
        EXPECT_TRUE(CommSendChat(command, 0));
        player.Wait(REPLY_MS);
    }
    void SendCommand(const char16_t * command, const std::function<bool()> & condition) {
        SendCommand(command);
        player.WaitUntil(condition);
    }
    void ExpectShown(const char16_t * command, const char * text) {
        SendCommand(command, [&] { return player.CanSee(text); });
    }

    Player player;
};

TEST_F(RareEventTest, AgentAndScreenEffectsAreVisible) {
    const u32 ownAgent = CharCliAgentGetControlled();
    SendCommand(u"/disguise 4", [=] { return CharCliAgentGetModelOverride(ownAgent) != nullptr; });
    SendCommand(u"/wound 60", [=] { return std::abs(AvGetHealth(ownAgent).serverValue - 0.6f) < 0.05f; });
    SendCommand(u"/status 33");
    TArray<u32> gadgets;
    AvEnumAgents(AV_TYPE_GADGET, &gadgets);
    for (const u32 gadget : gadgets) {
        AvSelectSetTarget(gadget);
        player.Wait(100);
        if (player.CanSee("Gate Lever")) break;
    }
    EXPECT_TRUE(player.CanSee("Gate Lever")) << "a gadget with its own name";
    const auto hasMarkers = [] {
        u32 cursor = 0;
        MapMarker marker;
        return CharCliMarkerEnum(&cursor, &marker);
    };
    EXPECT_TRUE(hasMarkers());
    SendCommand(u"/markers 0", [&] { return !hasMarkers(); });
    PostProcEnable();
    EXPECT_TRUE(PostProcIsInitialized());
    SendCommand(u"/screen 4 0.9");
    player.Wait(1000);
    SendCommand(u"/mapeffect 622");
    player.TakeScreenshot("rare_effects");
    PostProcDisable();
    SendCommand(u"/disguise 0", [=] { return !CharCliAgentGetModelOverride(ownAgent); });
    player.Wait(200);
    player.TakeScreenshot("rare_effects_ended");
}

TEST_F(RareEventTest, MissionAndServerNoticesAreShown) {
    ExpectShown(u"/popup 0", "The ferry leaves");
    player.Click("The ferry leaves when the lamp on the pier is lit.");
    player.WaitUntil([&] { return !player.CanSee("The ferry leaves"); });
    ExpectShown(u"/popup 0", "The ferry leaves");
    player.PressKey(OS_KEY_ESCAPE);
    player.WaitUntil([&] { return !player.CanSee("The ferry leaves"); });
    // An endless hint without a text must not block input.
    FrameBroadcast(HintCenter{{nullptr, 0, ~0u}});
    player.PressKey('I');
    player.WaitForFrame("Inventory");
    player.PressKey('I');
    ExpectShown(u"/popup 1", "The ferry leaves");
    ExpectShown(u"/partynotice 40", "Another party is waiting");
    SendCommand(u"/partyothers 3");
    ExpectShown(u"/partymessage", "Go without them?");
    SendCommand(u"/district 7", [] { return MissionCliGetDistrict() == 7; });
    player.TakeScreenshot("rare_notices");
    player.Click("No");
    SendCommand(u"/partynotice 0", [&] { return !player.CanSee("Another party is waiting"); });
    ExpectShown(u"/message", "The tide gates close");
    player.Click("OK");

    EXPECT_FALSE(MissionCliIsGameMaster());
    const auto toggleFreeCamera = [&] {  // returns whether the free camera is on afterwards
        player.PressKey('F', FRAME_MODIFIER_CTRL | FRAME_MODIFIER_SHIFT);
        player.Wait(100);
        return CamGetMode(CAM_MODE_FREE);
    };
    EXPECT_FALSE(toggleFreeCamera());
    SendCommand(u"/role master", [] { return MissionCliIsGameMaster(); });
    EXPECT_TRUE(toggleFreeCamera());
    EXPECT_FALSE(toggleFreeCamera());
    SendCommand(u"/role", [] { return !MissionCliIsGameMaster(); });
    EXPECT_FALSE(toggleFreeCamera());
    const u32 hall = GuildCliGetHallMap();
    SendCommand(u"/hall 0", [=] { return GuildCliGetHallMap() != hall; });

    for (const char16_t * command : {u"/objective", u"/objectivetext", u"/objectivedone"})
        SendCommand(command);
    const FrameId log = GmViewOpenWindow(GameView(), GM_WINDOW_QUESTS);
    player.Click("Mission objectives");
    player.WaitUntil([&] { return player.CanSee("The tide is late"); });
    ExpectShown(u"/objective Light the lamp on the pier.", "Light the lamp on the pier");
    player.TakeScreenshot("rare_objectives");
    FrameDestroy(log);

    ExpectShown(u"/scene", "The Lights in the Marsh");
    player.Wait(500);
    player.TakeScreenshot("rare_scene");
    CinematicCliRequestSkip();
    player.WaitUntil([] { return !CinematicCliIsRunning(); });
}

TEST_F(RareEventTest, DealtDeckOpensDeckBuilder) {
    constexpr u32 DEALERS_YARD = 823;
    PrefSetFlag(PREF_FLAG_DECK_SHOWS_LIST, true);
    TravelTo(player, DEALERS_YARD);
    player.WaitUntil([] { return PrefGetValue(PREF_VALUE_SEALED_SEED) != 0; });
    player.Click("SkillBar");
    player.WaitForFrame("DeckBuilder");
    player.TakeScreenshot("rare_deck");
}

TEST(News, UpdatesOnTheLoginScreen) {
    constexpr u32 NEWS_FILE = 10, LEVEL = 2;
    const std::string news = "[Tide]\nheader = \"High water\"\ntext = \"The quay is closed until noon.\"\n"
                             "[ChatFilter]\nherring = Censor\n";
    Player player;
    player.WaitUntil([&] { return player.CanSee("Welcome to Thalvenar"); });
    player.WaitUntil([&] {  // the servers notify connected clients only
        bool isConnected = false;
        player.Servers().Run([&] {
            for (const PeerClient & client : player.Servers().Listener().Clients())
                isConnected |= client.session && client.wire.Protocol() == MSG_PROTOCOL_LOGIN;
        });
        return isConnected;
    });
    player.Wait(2500);  // the servers check for changes once per second
    char16_t word[] = u"herring";
    ChatFilterApply(word, LEVEL);
    EXPECT_STREQ(ToUtf8(word).c_str(), "herring");
    player.Servers().Run(
        [&] { player.Servers().Files().Put(NEWS_FILE, {news.begin(), news.end()}, FILE_SET_START); });
    player.WaitUntil([&] { return player.CanSee("High water"); });
    EXPECT_FALSE(player.CanSee("Welcome to Thalvenar"));
    ChatFilterApply(word, LEVEL);
    EXPECT_STRNE(ToUtf8(word).c_str(), "herring");
    player.Wait(500);
    player.TakeScreenshot("news_changed");
}
